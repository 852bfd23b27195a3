import type { ToolItem, ToolStart, Written } from '#engine/agent/provider.ts'
import type { Work } from './work.ts'

/** So long what was stopped may take to be gone. */
const grace = 1000

/** Sees to it that what a call changes in its folder is kept. */
export function watchCall({ watched, threadId, turnId, signal }: Work, { tellsFiles }: ToolStart, id: string) {
  const call = watched && { thread: threadId, turn: turnId, call: id, folder: watched.folder }
  /** At work; it ends once it is known what lay there before. */
  let begun: Promise<void> | null = null

  /** Once: whoever was stopped may tell its end all the same, and sooner than that is known. */
  function end(delay?: number) {
    void begun?.then(() => watched?.changes.end(id, delay))
    begun = null
  }

  return {
    /** It may run now, and does so after this. */
    async before(kind: Parameters<ToolItem['allowed']>[0]['kind']) {
      if (!call || kind === 'read' || kind === 'network') return
      if (tellsFiles) return watched.changes.makeWay(call.folder)
      // An agent program can ask more than once.
      begun ??= watched.changes.begin(call)
      await begun
      if (signal.aborted) return end()
      // Nobody need tell the end of what is stopped.
      signal.addEventListener('abort', () => end(grace), { once: true })
    },
    async after(wrote: Written | undefined) {
      if (call && wrote) await watched.changes.wrote(call, wrote)
      end()
    },
  }
}
