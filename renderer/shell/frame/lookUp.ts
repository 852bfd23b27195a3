/** Finds the conversation of a link that the window doesn't list: lists hold the newest ones, and none from the archive. */
import type { StoreApi } from 'zustand/vanilla'
import { look } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { requestComposerFocus } from '#renderer/foundation/slots.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import { loadCloudThreadSummaries } from '#renderer/foundation/state/list/listings.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { change } from '#renderer/shell/stores/hook.ts'
import { LinkStore } from '#renderer/shell/stores/link.ts'

/** How long who doesn't answer is left alone: longer each time. */
const pauses = { first: 2_000, longest: 60_000 }

interface LookUpNeeds {
  app: StoreApi<AppState>
  host: StoreApi<HostView>
  /** There is no such conversation, for sure. */
  onMissing(id: string): void
}

export function createLookUp({ app, host, onMissing }: LookUpNeeds) {
  const begin = latest()
  /** What was last asked, and of whom. Once that is another, the answer comes too late. */
  let question = ''

  async function find(id: string) {
    const isLatest = begin()
    let pause = pauses.first
    let isOpen = false
    while (isLatest()) {
      const isThere = await exists(host.getState(), id)
      if (!isLatest()) return
      if (isThere === false) return onMissing(id)
      if (isThere) {
        // Once it is open, the next list has it too.
        if (!isOpen) app.getState().open(id)
        isOpen = true
        await app.getState().refresh()
      }
      await new Promise((done) => setTimeout(done, pause))
      pause = Math.min(2 * pause, pauses.longest)
    }
  }

  return {
    /**
     * Opens the conversation once it is known to exist. The window shows it from the first moment, so that nothing is
     * written elsewhere meanwhile. To be called again whenever anything has changed that the answer could depend on.
     */
    seek(id: string) {
      const { engine, workspace, account } = host.getState().state
      // Of an Engine that won't come, the conversation that is open tells more.
      const sought = ['starting', 'ready', 'reconnecting'].includes(engine.state) ? id : null
      if (sought !== null && LinkStore.getState().sought !== sought) requestComposerFocus()
      change(LinkStore, { sought })

      const hasLists = app.getState().threads !== null
      const next = [id, engine.state, workspace, account.person?.id, account.signedIn, hasLists].join()
      if (next === question) return
      question = next
      begin()
      if (hasLists) void find(id)
    },
    stop() {
      begin()
      question = ''
      change(LinkStore, { sought: null })
    },
  }
}

/** Null when nobody can say: that a service is away doesn't mean that something is gone. */
async function exists(host: HostView, id: string): Promise<boolean | null> {
  const isThread = HOST_CAN.thisComputer ? await isOfEngine(host, id) : false
  if (isThread) return true
  const isShared = await isOfPlatform(host, id)
  return isShared || isThread === false ? isShared : null
}

async function isOfEngine({ api, state: { engine, workspace } }: HostView, id: string): Promise<boolean | null> {
  if (engine.state !== 'ready') return null
  const asked = { query: { thread_ids: id, limit: 1 }, expectedWorkspace: workspace }
  return has(await look(api, 'GET /v1/threads/summary', asked), id)
}

async function isOfPlatform({ api, state: { account } }: HostView, id: string): Promise<boolean | null> {
  if (account.person === null || account.expired) return false
  return account.signedIn ? has(await loadCloudThreadSummaries(api), id) : null
}

const has = (list: readonly { id: string }[] | null, id: string) => list?.some((one) => one.id === id) ?? null
