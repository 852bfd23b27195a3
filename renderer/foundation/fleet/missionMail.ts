/** What the members of a mission write to each other: one list for all, numbered, that only grows. */
import { useEffect, useState } from 'react'
import { AgentMailEnvelope } from '#core/engine/agentMail.ts'
import type { FleetMembership } from '#core/engine/fleet.ts'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { read, record } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import type { Off } from '#core/signal.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { readFleetCapabilities } from './capabilities.ts'
import { askFleet, type FleetResult, refuse } from './client.ts'
import { isMailMessageId, longestMail, longestMailLabel, sanitizeMailText } from './mailText.ts'

export type MissionMembership = FleetMembership

/** Null where it can't be written to now. */
export const memberThreads = ({ coordinator, workers }: MissionMembership): string[] =>
  [coordinator, ...workers].flatMap((member) => member?.thread_id ?? [])

/**
 * Who takes part now, and through which thread. `postMissionMail` asks this anew for every letter,
 * because threads come and go.
 */
export async function readMissionMembership(
  api: EngineHost,
  workspace: string | null,
  runId: string,
): Promise<FleetResult<MissionMembership>> {
  const told = await askFleet(api, 'fleet.error.members', 'GET /v1/fleet/runs/{id}/membership', {
    params: { id: runId },
    expectedWorkspace: workspace,
  })
  // An answer about another run is treated as a bad answer, not as an empty membership.
  return told.ok && told.data.run_id !== runId ? refuse(502, translate('fleet.error.members')) : told
}

export interface MissionMailEvent {
  sequence: number
  envelope: AgentMailEnvelope
}

export interface MissionMailPage {
  /** In the order in which they were written. */
  events: MissionMailEvent[]
  /** From here on the next ones can be asked for. */
  nextAfter: number
  hasMore: boolean
}

/**
 * Used for pages and for the stream alike.
 */
export const MISSION_MAIL_PAGE_SIZE = 50

/** Nobody speaks for another, or to themselves. */
const isSound = ({ source, destination, sender, message_id }: AgentMailEnvelope) =>
  isMailMessageId(message_id) && source.thread_id !== destination.thread_id && sender.identity === source.thread_id

/**
 * `after` is the last number already known, and 0 starts from the beginning. The page is checked
 * as a whole, so a caller can append its events without looking for doubles within it.
 */
export async function readMissionMailPage(
  api: EngineHost,
  workspace: string | null,
  runId: string,
  after = 0,
): Promise<FleetResult<MissionMailPage>> {
  const told = await askFleet(api, 'fleet.error.board', 'GET /v1/fleet/runs/{id}/board', {
    params: { id: runId },
    query: { after, limit: MISSION_MAIL_PAGE_SIZE },
    expectedWorkspace: workspace,
  })
  if (!told.ok) return told
  const { run_id, events, next_after: nextAfter, has_more: hasMore } = told.data
  // Each number has to be above the one before, and the first above `after`. After 5, the numbers
  // 6 and 8 pass, while 5 or a second 6 fails; gaps are allowed.
  const isRising = events.every(({ sequence }, at) => sequence > (events[at - 1]?.sequence ?? after))
  // Otherwise the next page would begin anywhere, or here again for ever.
  const leadsOn = nextAfter === (events.at(-1)?.sequence ?? after) && (events.length > 0 || !hasMore)
  // A single unsound envelope refuses the page, so a bad message is never skipped silently.
  const isPage = run_id === runId && isRising && leadsOn && events.every(({ envelope }) => isSound(envelope))
  return isPage ? { ok: true, data: { events, nextAfter, hasMore } } : refuse(502, translate('fleet.error.board'))
}

/**
 * The id is chosen by the caller, so that it can repeat the same letter after an unclear failure.
 */
export interface NewMissionMail {
  /** The same again sends nothing twice. */
  messageId: string
  sourceThreadId: string
  destinationThreadId: string
  deliveryMode: AgentMailEnvelope['delivery_mode']
  /** Refused when it is too long: nobody's words are cut here. */
  summary: string
  senderDisplayLabel: string
}

export interface MissionMailReceipt {
  envelope: AgentMailEnvelope
  /** It had been sent before. */
  idempotentReplay: boolean
}

/**
 * Goes in a fixed order: check the text, read the membership, ask whether the caller still wants
 * it, post, and hold the receipt against what was sent. A refusal before the post means that
 * nothing was sent.
 */
export async function postMissionMail(
  api: EngineHost,
  workspace: string | null,
  runId: string,
  mail: NewMissionMail,
  isCurrent: () => boolean,
): Promise<FleetResult<MissionMailReceipt>> {
  const { messageId, sourceThreadId: source, destinationThreadId: destination, deliveryMode } = mail
  const [summary, label] = [mail.summary.trim(), mail.senderDisplayLabel.trim()]
  // Cleaning must change nothing. A bell character, a carriage return or more than 2048 bytes
  // makes the cleaned text differ, and the letter is refused instead of altered.
  const isClean =
    summary === sanitizeMailText(summary, longestMail, { lines: true }) &&
    label === sanitizeMailText(label, longestMailLabel)
  if (!summary || !label || !isClean) return refuse(400, translate('fleet.error.board_text'))

  const members = await readMissionMembership(api, workspace, runId)
  // Asked after the wait and right before anything is sent, since the view may have moved to
  // another mission meanwhile. It comes before the look at `members`, so a caller that has moved
  // on hears this and not a failure of the old request.
  if (!isCurrent()) return refuse(409, translate('fleet.error.board_scope'))
  if (!members.ok) return members
  const threads = memberThreads(members.data)
  // Only threads that can be written to now are in the list, so a member without a thread is
  // refused as sender and as receiver.
  const areMembers = source !== destination && threads.includes(source) && threads.includes(destination)
  if (!areMembers) return refuse(409, translate('fleet.error.board_member'))

  const wakes = deliveryMode === 'wake_at_safe_boundary'
  const told = await askFleet(api, 'fleet.error.board_post', 'POST /v1/fleet/runs/{id}/board', {
    params: { id: runId },
    body: {
      ...{ message_id: messageId, source_thread_id: source, destination_thread_id: destination },
      ...{ sender: { identity: source, display_label: label }, summary },
      ...{ delivery_mode: deliveryMode, trigger_turn: wakes, hop_count: 0 },
    },
    expectedWorkspace: workspace,
  })
  if (!told.ok) return told
  const { envelope, idempotent_replay: idempotentReplay } = told.data
  // The Engine has answered, but success is claimed only if the envelope is the very letter that
  // was posted. This also catches an id that was used before for another text.
  const isMine =
    isSound(envelope) &&
    envelope.message_id === messageId &&
    envelope.source.thread_id === source &&
    envelope.destination.thread_id === destination &&
    envelope.summary === summary &&
    envelope.trigger_turn === wakes
  return isMine
    ? { ok: true, data: { envelope, idempotentReplay } }
    : refuse(502, translate('fleet.error.board_receipt'))
}

/**
 * Numbers start at 1, which leaves 0 free to mean before the first message.
 */
const Heard = record(() => ({ sequence: z.int().min(1), envelope: AgentMailEnvelope }))

interface MissionMailHandlers {
  onEvent(event: MissionMailEvent): void
  /** Nothing follows. */
  onError(text: string): void
}

/** Follows what is written after the message of that number. */
export function subscribeMissionMail(
  api: Pick<HostApi, 'subscribe'>,
  workspace: string,
  runId: string,
  after: number,
  { onEvent, onError }: MissionMailHandlers,
): Off {
  // Once set, no handler is called again, whatever still arrives.
  let isOver = false
  let last = after
  // Also works while the subscription is still being opened: the line is a promise, and its `off`
  // runs as soon as there is one. A failure to open is swallowed here because it is handled at the
  // end.
  const end = () => {
    isOver = true
    void line.then((off) => off()).catch(() => {})
  }
  // Ends first and tells afterwards, so `onError` is called at most once, and not at all after the
  // caller has stopped.
  const fail = (text: string) => {
    if (isOver) return
    end()
    onError(text)
  }
  const line = api.subscribe(
    {
      ...{ stream: 'engine-fleet', channel: 'mail', id: runId },
      ...{ expectedWorkspace: workspace, cursor: after, limit: MISSION_MAIL_PAGE_SIZE },
    },
    ({ kind, frame }) => {
      // Opening and reconnecting carry no mail, and neither ends the subscription.
      if (isOver || kind === 'open' || kind === 'reconnecting') return
      // Any other kind, an event without a frame, or an error sent by the stream itself is final.
      if (kind !== 'event' || !frame || frame.event === 'fleet.mail.error') {
        return fail(translate('fleet.error.board_ended'))
      }
      // Events with other names are passed over without ending the line.
      if (frame.event !== 'fleet.mail') return
      const event = read(Heard, frame.data)
      // A message that can't be read or isn't sound ends the line, as it would refuse a page;
      // going on would leave a hole in the list.
      if (!event || !isSound(event.envelope)) return fail(translate('fleet.error.board'))
      // Drops what was told already. With `after` at 7, a 7 is ignored, 8 is told, and a second 8
      // is ignored.
      if (event.sequence <= last) return
      last = event.sequence
      onEvent(event)
    },
  )
  // The line could not be opened at all, which no frame would report.
  line.catch(() => fail(translate('fleet.error.board_stream')))
  return end
}

/** 'legacy': this Engine has mail from one conversation to another, and none for missions. */
export type MissionBoardMode = 'loading' | 'mission' | 'legacy' | 'error'

/** Asked anew with another `retrySeq`. */
export function useMissionBoardMode(
  api: EngineHost,
  workspace: string | null,
  enabled: boolean,
  retrySeq: number,
): MissionBoardMode {
  // While `enabled` is false the mode stays 'loading', because nothing is asked.
  const [mode, setMode] = useState<MissionBoardMode>('loading')
  // biome-ignore lint/correctness/useExhaustiveDependencies: another number is the reason to ask again
  useEffect(() => {
    // Set back before each new question, so that the answer for an earlier workspace doesn't
    // linger.
    setMode('loading')
    if (!enabled || workspace === null) return
    // Belongs to this run of the effect alone: an answer that comes after a change or after
    // unmounting is dropped and can't overwrite a newer one.
    let isOver = false
    void readFleetCapabilities(api, workspace).then((can) => {
      // No capabilities means that the question failed, which is kept apart from an Engine that
      // answers and has no mission board.
      if (!isOver) setMode(!can ? 'error' : can.missionBoard ? 'mission' : 'legacy')
    })
    return () => {
      isOver = true
    }
  }, [api, workspace, enabled, retrySeq])
  // Without a workspace there is nobody to ask, so the result doesn't wait for the effect, whose
  // state would stay at 'loading'.
  return workspace === null ? 'legacy' : mode
}
