/** What the person does with facts, in the sheet and in a conversation: each says what came of it, and can be taken back. */
import { useState } from 'react'
import type { MemoryCommand } from '#core/engine/memory.ts'
import { useHost, useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import type { TextValues } from '#renderer/foundation/texts/createTexts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { showUndoToast } from '#renderer/kit/toast/undoToast.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { type MemoryFact, memoryFactLine, runMemoryLensAction } from './lens.ts'
import { knownFact, reloadChangedMemory } from './lensStore.ts'

type Known = Pick<MemoryFact, 'id' | 'revision'>

/** The key of something that has no id yet. */
export const newFact = 'new'

export function useFactActions() {
  const api = useHost(({ api }) => api)
  const name = useVuzezStatus(({ name }) => name)
  const toasts = useToastManager()
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set())

  async function run(
    key: string,
    command: MemoryCommand,
    done?: { title: TextKey; values?: TextValues },
  ): Promise<boolean> {
    setBusy((all) => new Set(all).add(key))
    const outcome = await runMemoryLensAction(api, command)
    await reloadChangedMemory()
    setBusy((all) => new Set([...all].filter((one) => one !== key)))
    if (outcome !== 'ok') {
      toasts.add({ title: translateLive(outcome === 'changed' ? 'your_vuzez.memory.changed' : 'actions.not_done') })
    } else if (done) {
      toasts.add({ title: translateLive(done.title, done.values) })
    }
    return outcome === 'ok'
  }

  const written = (text: string) => ({ request_key: newOperationKey(), title: memoryFactLine(text), body: text })
  const replace = ({ id, revision }: Known, text: string): MemoryCommand => ({
    ...{ action: 'replace', id, revision },
    ...written(text),
  })
  const saved = 'your_vuzez.memory.saved'

  return {
    busy,
    keep: ({ id, revision }: Known) =>
      run(id, { action: 'approve', id, revision }, { title: 'your_vuzez.memory.kept', values: { name } }),
    reject: ({ id, revision }: Known) => run(id, { action: 'reject', id, revision }),
    add: (text: string) => run(newFact, { action: 'remember', ...written(text), global: true }, { title: saved }),
    /** What was forgotten is there again. */
    bringBack: (fact: Known, text: string) => run(fact.id, replace(fact, text), { title: saved }),

    async edit(fact: MemoryFact, text: string) {
      const isSaved = await run(fact.id, replace(fact, text))
      // What somebody else makes of it from now on isn't taken back.
      const now = knownFact(fact.id) ?? fact
      if (isSaved) showUndoToast(toasts, translateLive(saved), () => void run(fact.id, replace(now, fact.text)))
      return isSaved
    },

    /** At once: a conversation that begins a moment later doesn't know of it. Its words are here, to be taken back. */
    async remove(fact: MemoryFact) {
      const { id, revision } = knownFact(fact.id) ?? fact
      if (!(await run(id, { action: 'forget', id, revision }))) return
      showUndoToast(toasts, translateLive('your_vuzez.memory.removed'), () => void run(id, replace(fact, fact.text)))
    },
  }
}

export type FactActions = ReturnType<typeof useFactActions>
