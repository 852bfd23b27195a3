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

/** An open stream of a shared conversation. */
interface Conversation {
  window: WindowContext
  /** The Engine that held the account when it was opened. */
  accountEngine: EngineSupervisor | null
  /** Tells the page a last frame and ends it. */
  end(last: StreamPart): void
}

const signedOut: StreamPart = { kind: 'error', status: 401, retryable: false }
const later: StreamPart = { kind: 'end', retryable: true }

export function createStreams(needs: StreamNeeds) {
  const { clock, account, fence, resolveRequestTarget, sharing } = needs
  const { isPersonKnown, comparePerson } = createPersonCheck(needs)
  const conversations = new Set<Conversation>()

  /** Answers at once; what the service says follows in frames. */
  async function openSubscription(window: WindowContext, subscription: StreamSubscription): Promise<string> {
    const { stream, cursor } = subscription
    const service = stream === 'conversation' ? 'platform' : 'engine'
    if (stream !== 'engine-fleet' && typeof cursor === 'string' && !/^\d+$/.test(cursor)) {
      throw new IpcRefusedError('Invalid cursor')
    }
    const folder = stream === 'engine-fleet' ? subscription.expectedWorkspace : undefined
    const asked = fence(window)
    const changed = () => new IpcRefusedError('Workspace changed')
    if (folder !== undefined && folder !== asked.folder) throw changed()
    const known = service === 'engine' || (await isPersonKnown(window))
    const before = service === 'engine' ? asked : fence(window)
    const target = await resolveRequestTarget(window, service)
    if (folder !== undefined) {
      const same = before.holds('folder', 'engine', 'connection') && target && reaches(target, before.connection)
      if (!same) throw changed()
    }
    const refusal = service === 'platform' ? await refusalFor(window, before, known, target) : null

    const id = needs.uuid()
    // A page that was reloaded meanwhile knows nothing of this stream, and nobody would ever end it.
    if (!asked.holds('page')) return id
    const ended = new AbortController()
    window.subscriptions.set(id, ended)
    const conversation: Conversation = {
      window,
      accountEngine: before.accountEngine,
      end(last) {
        deliver(last)
        ended.abort()
      },
    }
    if (stream === 'conversation') conversations.add(conversation)
    ended.signal.addEventListener('abort', () => conversations.delete(conversation))

    function deliver(part: StreamPart) {
      if (ended.signal.aborted) return
      if (!asked.holds('page')) return ended.abort()
      if (part.kind === 'event') sharing.end(service)
      if (part.kind === 'end' || part.kind === 'error') {
        window.subscriptions.delete(id)
        conversations.delete(conversation)
      }
      window.window.page.push('vl:frame', { subscription: id, ...part })
      if (stream === 'engine-thread' && isTurnCompletedFrame(part)) needs.refreshDiskSpaceNow(window)
    }

    const last = refusal ?? (target ? null : later)
    if (last || !target) clock.after(0, () => deliver(last ?? later))
    else {
      void readEventStream({
        url: streamUrl(target.base, subscription),
        headers: {
          accept: 'text/event-stream',
          ...(target.token !== null && { authorization: `Bearer ${target.token}` }),
          ...(stream !== 'engine-fleet' && cursor !== null && { 'last-event-id': `${cursor}` }),
        },
        signal: ended.signal,
        deliver,
        fetch: service === 'platform' ? renewingFetch(window, before, target, ended.signal) : target.fetch,
        clock,
      })
    }
    return id
  }

  /** Why a shared conversation can't be followed now. */
  async function refusalFor(window: WindowContext, before: Fence, known: boolean, target: Target | null) {
    if (!known) return later
    const now = await comparePerson(window, before)
    if (now === 'unknown') return later
    if (now === 'other' || before.person === null) return signedOut
    // Signed in, but the Engine has no key at the moment.
    return target && target.token === null ? later : null
  }

  /** Asks once more with a new key when the platform refuses the old one. */
  function renewingFetch(window: WindowContext, before: Fence, { token }: Target, ended: AbortSignal): Fetch {
    const { platformStreamFetch, refreshPlatformToken } = account
    return async (url, options) => {
      const first = await platformStreamFetch(url, options)
      if (first.status !== 401 || token === null || ended.aborted || !before.holds('person')) return first
      const renewed = await refreshPlatformToken(before.accountEngine, token)
      const now = await comparePerson(window, before)
      if (now === 'unknown') throw new Error('Nobody can say who is signed in')
      if (renewed === null || renewed === token || now === 'other' || ended.aborted) return first
      void discard(first)
      const headers = { ...(options?.headers as Record<string, string>), authorization: `Bearer ${renewed}` }
      return platformStreamFetch(url, { ...options, headers })
    }
  }

  function endConversations(which: (conversation: Conversation) => boolean, last: StreamPart) {
    for (const conversation of [...conversations]) if (which(conversation)) conversation.end(last)
  }

  return {
    openSubscription,
    /** Another person, or nobody, is signed in at an Engine (or at all): their conversations are not for this page. */
    endSubscriptions(accountEngine?: EngineSupervisor | null) {
      endConversations((one) => accountEngine === undefined || one.accountEngine === accountEngine, {
        kind: 'error',
        retryable: false,
      })
    },
    /** The line is dead, or its window goes to another folder: pages open these streams anew. */
    endPlatformStreams(window?: WindowContext) {
      endConversations((one) => window === undefined || one.window === window, later)
    },
    handlers: {
      'vl:subscribe': openSubscription,
      'vl:unsubscribe'(window, id) {
        window.subscriptions.get(id)?.abort()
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
