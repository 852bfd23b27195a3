/** The keys by which the person asks the Vuzez from every program. */
import { useEffect, useState } from 'react'
import type { FloatingPrefs } from '#core/records/floating.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'

export type GlobalProblem = 'invalid' | 'taken' | 'not_saved'

export function useGlobalShortcut() {
  const { api } = useSettingsWindow()
  const [prefs, setPrefs] = useState<FloatingPrefs | null>(null)
  const [problem, setProblem] = useState<GlobalProblem | null>(null)

  useEffect(() => {
    let isOver = false
    // A host that can't say has no such window.
    api.floatingVuzez?.get().then(
      (read) => !isOver && setPrefs(read),
      () => {},
    )
    return () => {
      isOver = true
    }
  }, [api])

  async function set(accelerator: string | null) {
    setProblem(null)
    const answer = await api.floatingVuzez.setShortcut(accelerator).catch(() => null)
    if (answer) setPrefs(answer.prefs)
    setProblem(answer ? answer.problem : 'not_saved')
  }

  return {
    /** Null where there are no such keys. */
    prefs: prefs?.everywhere ? prefs : null,
    isChanged: prefs !== null && prefs.accelerator !== prefs.fallback,
    problem,
    set,
    dismiss: () => setProblem(null),
  }
}

export type GlobalKeys = ReturnType<typeof useGlobalShortcut>
