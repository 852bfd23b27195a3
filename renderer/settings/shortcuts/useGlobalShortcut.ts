/** The small window on the desktop, and the keys by which the person asks the Vuzez from every program. */
import { useEffect, useState } from 'react'
import type { FloatingPrefs } from '#core/records/floating.ts'
import { useFloatingState } from '#renderer/foundation/state/floating.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'

export type GlobalProblem = 'invalid' | 'taken' | 'not_saved'

export function useGlobalShortcut() {
  const { api } = useSettingsWindow()
  /** Another one whenever it is shown or hidden, also by itself or from a menu. */
  const state = useFloatingState()
  const [prefs, setPrefs] = useState<FloatingPrefs | null>(null)
  const [hasNone, setNone] = useState(false)
  const [problem, setProblem] = useState<GlobalProblem | null>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another state means other preferences
  useEffect(() => {
    let isOver = false
    // A host that can't say has no such window.
    api.floatingVuzez?.get().then(
      (read) => !isOver && setPrefs(read),
      () => setNone(true),
    )
    return () => {
      isOver = true
    }
  }, [api, state])

  async function set(accelerator: string | null) {
    setProblem(null)
    const answer = await api.floatingVuzez.setShortcut(accelerator).catch(() => null)
    if (answer) setPrefs(answer.prefs)
    setProblem(answer ? answer.problem : 'not_saved')
  }

  async function show(shown: boolean) {
    setProblem(null)
    setPrefs((old) => old && { ...old, shown })
    const answer = await api.floatingVuzez.setShown(shown).catch(() => null)
    if (answer) return setPrefs(answer)
    setProblem('not_saved')
    setPrefs((old) => old && { ...old, shown: !shown })
  }

  return {
    /** Null while nobody knows, and for good where there is no such window. */
    isShown: prefs?.shown ?? null,
    hasNone,
    show,
    /** Null where there are no such keys. */
    prefs: prefs?.everywhere ? prefs : null,
    isChanged: prefs !== null && prefs.accelerator !== prefs.fallback,
    problem,
    set,
    dismiss: () => setProblem(null),
  }
}

export type GlobalKeys = ReturnType<typeof useGlobalShortcut>
