/** Conversations that this window begins, the Vuzez's own among them. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { readPref } from '#renderer/foundation/kept/prefs.ts'
import { newListing } from '#renderer/foundation/state/list/listings.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { type Beginning, beginConversation } from './create.ts'
import type { createLists } from './lists.ts'

interface Needs {
  api: Pick<HostApi, 'request'>
  lists: ReturnType<typeof createLists>
  place(): Pick<HostState, 'scratchFolder' | 'homeDir'>
  home: {
    /** Null when it no longer exists. */
    known(): string | null
    remember(id: string): void
  }
}

/** One at a time in all windows, so that there is only one home. */
const alone = <Result>(run: () => Promise<Result>): Promise<Result> =>
  navigator.locks ? (navigator.locks.request('ridavuz.home', run) as Promise<Result>) : run()

export function createBeginnings({ api, lists, place, home }: Needs) {
  /** Answers its id, or null; then `onFailure` hears why. `take` gets it the moment that it is listed. */
  async function begin(beginning: Beginning, take: (id: string) => unknown, onFailure?: (message: string) => void) {
    const begun = await beginConversation(api, beginning)
    if (begun.id === null) {
      if (begun.problem) onFailure?.(begun.problem)
      return null
    }
    const { id, hasAgent: agent } = begun
    lists.add(newListing('thread', id, { agent, preset: agent ? null : (beginning.preset ?? null) }))
    if (beginning.home) home.remember(id)
    lists.sync()
    // A reading that began earlier doesn't know it.
    void lists.refresh()
    await take(id)
    return id
  }

  /** It opens nothing: what reports there may be set up from anywhere. */
  function ensureHome(): Promise<string | null> {
    const known = home.known()
    if (known !== null) return Promise.resolve(known)
    return alone(async () => {
      const kept = readPref('vuzez-home-2')
      // Another window was faster, or an earlier call in this one.
      if (kept !== null && kept !== home.known()) {
        home.remember(kept)
        await lists.refresh()
      }
      if (home.known() !== null) return home.known()
      const { scratchFolder, homeDir } = place()
      return begin({ key: newOperationKey(), folder: scratchFolder ?? homeDir ?? null, home: true }, () => {})
    })
  }

  return { begin, ensureHome }
}
