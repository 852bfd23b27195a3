/**
 * Follows what happens in one mission: by the Engine's stream, and once that has ended by asking again and again. Each
 * event is told once.
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import { FleetEvent } from '#core/engine/fleet.ts'
import { isRecord, read } from '#core/records/open.ts'
import type { StreamFrame } from '#core/records/streams.ts'
import type { Off } from '#core/signal.ts'
import { replayFleetEvents } from './client.ts'
import { isFleetCursor } from './mailText.ts'

export type FleetStreamStatus = 'connecting' | 'live' | 'reconnecting' | 'error'

export interface FleetEventStream {
  api: Pick<HostApi, 'request' | 'subscribe'>
  workspace: string | null
  runId: string
  /** Those after it. */
  after?: string | null
  /** `truncated`: what was before is no longer kept. A `cursor` of null begins anew. */
  onEvents(events: FleetEvent[], about: { truncated: boolean; cursor: string | null }): void
  onStatus(status: FleetStreamStatus): void
  onError(text: string): void
  clock?: Clock
}

const pageSize = 50
/**
 * The pauses between two questions: this one when a page was the last, the shorter `moreMs` while
 * more pages wait, `anewMs` after a lost cursor and `failedMs` after a failure that may pass.
 */
const quietMs = 2500
const moreMs = 250
const anewMs = 500
const failedMs = 3000
const mostSeen = 2000

/**
 * The stream and the polling share `cursor` and `seen`, so polling goes on where the stream
 * stopped. The function that is returned ends both.
 */
export function followFleetEvents(needs: FleetEventStream): Off {
  const { api, workspace, runId, after, onEvents, onStatus, onError, clock = systemClock } = needs
  const seen = new Set<string>()
  let cursor = isFleetCursor(after) ? after : null
  let isStopped = false
  // Goes to false once and never back: after the stream has ended, only polling follows.
  let isStreaming = true
  let cancelPoll: Off = () => {}

  function hand(events: readonly FleetEvent[], truncated = false) {
    // Has to come before the loop below, which puts these very events among the seen.
    const fresh = events.filter((event) => !seen.has(event.cursor))
    for (const event of events) {
      if (isFleetCursor(event.cursor)) cursor = event.cursor
      seen.add(event.cursor)
    }
    // A set keeps the order of insertion, so the oldest go first: of 2,030 cursors the first 30
    // are dropped.
    for (const old of seen) {
      if (seen.size <= mostSeen) break
      seen.delete(old)
    }
    // A gap is told even when no new event came with it.
    if (fresh.length || truncated) onEvents(fresh, { truncated, cursor })
  }

  /** What follows the cursor isn't kept any more. */
  function beginAnew() {
    // Both are emptied before the caller hears of it: it must get a null cursor, and events that
    // are replayed from the start would otherwise be held back as seen.
    cursor = null
    seen.clear()
    hand([], true)
    onStatus('reconnecting')
  }

  function hear({ kind, frame }: StreamFrame) {
    // Frames may still arrive after the stop or the change to polling, and would then be told
    // beside the polled ones.
    if (isStopped || !isStreaming) return
    if (kind === 'open') return onStatus('live')
    if (kind === 'reconnecting') return onStatus('reconnecting')
    // The end of the stream and its errors lead to polling alike.
    if (kind !== 'event' || frame?.event === 'fleet.stream.error') return fallBack()
    if (frame?.event === 'fleet.replay.truncated') return hand([], true)
    if (frame?.event === 'fleet.replay.cursor_unavailable') {
      beginAnew()
      return fallBack()
    }
    const event = isRecord(frame?.data) && read(FleetEvent, frame.data)
    if (event) hand([event])
  }

  function close() {
    isStreaming = false
    // The subscription may still be opening, so it is let go of as soon as it is there. If it
    // fails instead, there is nothing to let go of.
    void line.then((off) => off()).catch(() => {})
  }

  function fallBack() {
    // An end frame and a failed subscription can both lead here; the second finds `isStreaming`
    // false, so only one chain of polls begins.
    if (isStopped || !isStreaming) return
    onStatus('reconnecting')
    close()
    void poll()
  }

  async function poll() {
    const page = await replayFleetEvents(api, workspace, runId, { after: cursor, limit: pageSize })
    // The stop can come while the page is under way. Nothing is told then and no timer is set.
    if (isStopped) return
    const again = (ms: number) => {
      cancelPoll = clock.after(ms, () => void poll())
    }
    if (page.ok) {
      const { events, next_cursor: next, has_more: hasMore, history_truncated: truncated } = page.data
      // Taken even from an empty page. Where there are events, `hand` then sets the cursor to the
      // last usable one among them.
      if (isFleetCursor(next)) cursor = next
      hand(events, truncated)
      onStatus('live')
      return again(hasMore ? moreMs : quietMs)
    }
    // A 409 without a cursor isn't about the cursor, so it falls through to the error instead of
    // beginning anew for ever.
    if (page.status === 409 && cursor !== null) {
      beginAnew()
      return again(anewMs)
    }
    onStatus('error')
    onError(page.error)
    // Failures such as a 404 end the polling for good. A missing answer arrives here as 503 and is
    // tried again.
    if (page.status >= 500 || page.status === 429 || page.status === 408) again(failedMs)
  }

  onStatus('connecting')
  const line = api.subscribe(
    {
      ...{ stream: 'engine-fleet', id: runId, cursor, limit: pageSize },
      ...(workspace !== null && { expectedWorkspace: workspace }),
    },
    hear,
  )
  line.catch(fallBack)
  return () => {
    isStopped = true
    cancelPoll()
    // After the change to polling the stream has been closed already, and the timer was all that
    // was left.
    if (isStreaming) close()
  }
}
