import type { ToolItem, ToolStart, Written } from '#engine/agent/provider.ts'
import type { Work } from './work.ts'

/** So long what was stopped may take to be gone. */
const grace = 1000

/** Sees to it that what a call changes in its folder is kept. */
export function watchCall({ watched, threadId, turnId, signal }: Work, start: ToolStart, id: string) {
  const call = watched && { thread: threadId, turn: turnId, call: id, folder: watched.folder }
  const trail = watched?.trail
  const names = start.kind === 'file_change' ? (start.files ?? []) : []
  /** At work; it ends once it is known what lay there before. */
  let begun: Promise<void> | null = null
  let isAllowed = false
  if (start.hasBegun) trail?.began(id, names, start.hasBegun.at)

  /** Once: whoever was stopped may tell its end all the same, and sooner than that is known. */
  function end(delay?: number) {
    void begun?.then(() => watched?.changes.end(id, delay))
    begun = null
  }

  return {
    /** It does nothing yet, whatever was said of it before. */
    waits() {
      if (!isAllowed) trail?.drop(id)
    },
    /** It may run now, and does so after this. */
    async before(kind: Parameters<ToolItem['allowed']>[0]['kind']) {
      isAllowed = true
      if (!call || kind === 'read' || kind === 'network') return
      if (trail) return trail.begin(id, names)
      if (start.tellsFiles) return watched.changes.makeWay(call.folder)
      begun = watched.changes.begin(call)
      await begun
      if (signal.aborted) return end()
      // Nobody need tell the end of what is stopped.
      signal.addEventListener('abort', () => end(grace), { once: true })
    },
    async after(wrote: Written | undefined) {
      if (call && wrote) await watched.changes.wrote(call, wrote)
      trail?.end(id)
      end()
    },
  }
}

/** Sees to it for calls that nobody is asked about before they begin. */
export async function followCalls({ watched, threadId: thread, turnId: turn, signal }: Work) {
  if (!watched || signal.aborted) return
  if (watched.trail) return watched.trail.renew()
  const trail = await watched.changes.follow({ thread, turn, folder: watched.folder })
  watched.trail = trail
  const stop = () => trail.stop(grace)
  if (signal.aborted) return stop()
  signal.addEventListener('abort', stop, { once: true })
}
