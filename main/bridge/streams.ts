/**
 * Event streams that the host holds open for pages: a conversation, a shared conversation, the board of a fleet. Each
 * item reaches the page as it comes, under the id that subscribing answered.
 */
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import type { StreamSubscription } from '#core/records/streams.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { discard } from '#main/engine/answer.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createPersonCheck, type PersonNeeds, type PlatformAccount } from './account.ts'
import { readEventStream, type StreamPart } from './eventStream.ts'
import type { Fence, RaiseFence } from './fence.ts'
import { IpcRefusedError } from './sender.ts'
import type { Sharing } from './sharing.ts'
import { type ResolveTarget, reaches, type Target } from './targets.ts'

export interface StreamNeeds extends PersonNeeds {
  clock: Clock
  uuid(): string
  account: PlatformAccount
  fence: RaiseFence
  resolveRequestTarget: ResolveTarget
  sharing: Pick<Sharing, 'end'>
  /** A turn has ended, and with it perhaps the room on the disk. */
  refreshDiskSpaceNow(window: WindowContext): void
}

interface OpenStream {
  /** From when the page asked for it. */
  before: Fence
  /** The Engine that held the account when it was opened; undefined where no account matters. */
  accountEngine?: EngineSupervisor | null
  deliver(part: StreamPart): void
  ended: AbortController
}

/** Where a stream comes from, or the one frame that says why it can't come now. */
type Source = { target: Target; fetch: Fetch } | { last: StreamPart }

const signedOut: StreamPart = { kind: 'error', status: 401, retryable: false }
const later: StreamPart = { kind: 'end', retryable: true }

/** Why a stream was aborted when its page knows of it. */
const knownToPage = new Error('The page knows')

export function createStreams(needs: StreamNeeds) {
  const { clock, account, fence, resolveRequestTarget, sharing } = needs
  const { isPersonKnown, comparePerson } = createPersonCheck(needs)
  const open = new Set<OpenStream>()

  /** Answers the stream's id as soon as it has been started; what the service says follows in frames. */
  async function openSubscription(window: WindowContext, subscription: StreamSubscription): Promise<string> {
    const { stream, cursor } = subscription
    if (stream !== 'engine-fleet' && typeof cursor === 'string' && !/^\d+$/.test(cursor)) {
      throw new IpcRefusedError('Invalid cursor')
    }
    const before = fence(window)
    // A page can still open some in the moment in which it is loaded anew.
    for (const one of [...open]) if (!one.before.holds('page')) one.ended.abort()
    const folder = stream === 'engine-fleet' ? subscription.expectedWorkspace : undefined
    const source = stream === 'conversation' ? await findPlatform(window) : await findEngine(window, before, folder)
    const id = needs.uuid()
    // A page that was loaded anew meanwhile knows nothing of this stream, and nobody would ever end it.
    if (before.holds('page')) follow(window, before, subscription, source, id)
    return id
  }

  async function findEngine(window: WindowContext, before: Fence, folder: string | undefined): Promise<Source> {
    const changed = () => new IpcRefusedError('Workspace changed')
    if (folder !== undefined && folder !== before.folder) throw changed()
    const target = await resolveRequestTarget(window, 'engine')
    const same = before.holds('folder', 'engine', 'connection') && target && reaches(target, before.connection)
    if (folder !== undefined && !same) throw changed()
    return target ? { target, fetch: target.fetch } : { last: later }
  }

  async function findPlatform(window: WindowContext): Promise<Source> {
    if (!(await isPersonKnown(window))) return { last: later }
    const before = fence(window)
    const target = await resolveRequestTarget(window, 'platform')
    const now = await comparePerson(window, () => before.holds('person'))
    if (now === 'other' || before.person === null) return { last: signedOut }
    // Without a key, though somebody is signed in, the Engine can't reach the platform to renew it.
    if (now === 'unknown' || !target || target.token === null) return { last: later }
    return { target, fetch: renewingFetch(window, before, target.token) }
  }

  /** Asks once more with a new key when the platform refuses the old one. */
  function renewingFetch(window: WindowContext, before: Fence, token: string): Fetch {
    const { platformStreamFetch, refreshPlatformToken } = account
    return async (url, options) => {
      const first = await platformStreamFetch(url, options)
      if (first.status !== 401) return first
      const renewed = await refreshPlatformToken(needs.accountEngineFor(window), token)
      const now = await comparePerson(window, () => before.holds('person'))
      if (now !== 'unknown' && (now === 'other' || renewed === null || renewed === token)) return first
      void discard(first)
      if (now === 'unknown') throw new Error('Nobody can say who is signed in')
      const headers = { ...(options?.headers as Record<string, string>), authorization: `Bearer ${renewed}` }
      return platformStreamFetch(url, { ...options, headers })
    }
  }

  function follow(window: WindowContext, before: Fence, subscription: StreamSubscription, source: Source, id: string) {
    const { stream, cursor } = subscription
    const isShared = stream === 'conversation'
    const ended = new AbortController()
    const push = (part: StreamPart) => window.window.page.push('vl:frame', { subscription: id, ...part })

    function deliver(part: StreamPart) {
      if (ended.signal.aborted) return
      if (!before.holds('page')) return ended.abort()
      if (part.kind === 'event') sharing.end(isShared ? 'platform' : 'engine')
      push(part)
      if (stream === 'engine-thread' && isTurnCompletedFrame(part)) needs.refreshDiskSpaceNow(window)
      if (part.kind === 'end' || part.kind === 'error') ended.abort(knownToPage)
    }

    const own: OpenStream = {
      before,
      deliver,
      ended,
      ...(isShared && { accountEngine: needs.accountEngineFor(window) }),
    }
    open.add(own)
    window.subscriptions.set(id, ended)
    ended.signal.addEventListener('abort', () => {
      open.delete(own)
      window.subscriptions.delete(id)
      // Its window goes to another folder. Pages begin anew there with what belongs to the folder, but not with this.
      if (isShared && ended.signal.reason !== knownToPage && before.holds('page')) push(later)
    })
    if ('last' in source) return void clock.after(0, () => deliver(source.last))
    const { base, token } = source.target
    void readEventStream({
      url: streamUrl(base, subscription),
      headers: {
        accept: 'text/event-stream',
        ...(token !== null && { authorization: `Bearer ${token}` }),
        ...(stream !== 'engine-fleet' && cursor !== null && { 'last-event-id': `${cursor}` }),
      },
      signal: ended.signal,
      deliver,
      room: window.window.page.room,
      fetch: source.fetch,
      clock,
    })
  }

  function endConversations(last: StreamPart, of?: EngineSupervisor | null) {
    for (const { accountEngine, deliver } of [...open]) {
      if (accountEngine !== undefined && (of === undefined || of === accountEngine)) deliver(last)
    }
  }

  return {
    openSubscription,
    /** Another person, or nobody, is signed in at an Engine (or at all): what they followed is not for this page. */
    endSubscriptions: (accountEngine?: EngineSupervisor | null) =>
      endConversations({ kind: 'error', retryable: false }, accountEngine),
    /** The lines to the platform are dead: pages open them anew. */
    endPlatformStreams: () => endConversations(later),
    handlers: {
      'vl:subscribe': openSubscription,
      'vl:unsubscribe'(window, id) {
        window.subscriptions.get(id)?.abort(knownToPage)
        window.subscriptions.delete(id)
      },
    } satisfies Partial<Handlers<WindowContext>>,
  }
}

export function isTurnCompletedFrame({ frame }: StreamPart) {
  const inside = (frame?.data as { event?: unknown } | null | undefined)?.event
  return frame?.event === 'turn.completed' || inside === 'turn.completed'
}

function streamUrl(base: URL, subscription: StreamSubscription) {
  if (subscription.stream === 'engine-fleet') return fleetEventsUrl(base, subscription)
  const { stream, id, cursor } = subscription
  const thread = `/v1/threads/${encodeURIComponent(id)}`
  const url = new URL(stream === 'conversation' ? `${thread}/envelopes?stream=1` : `${thread}/events`, base)
  if (cursor !== null) url.searchParams.set('since_seq', `${cursor}`)
  return url
}

export function fleetEventsUrl(base: URL, subscription: Extract<StreamSubscription, { stream: 'engine-fleet' }>) {
  const { id, cursor, limit } = subscription
  const url = new URL(
    `/v1/fleet/runs/${encodePathSegment(id)}/${'channel' in subscription ? 'board/events' : 'events'}`,
    base,
  )
  url.searchParams.set('limit', `${limit}`)
  // The board counts from 0, the run has names for its events.
  if (cursor !== null && cursor !== 0) url.searchParams.set('after', `${cursor}`)
  return url
}
