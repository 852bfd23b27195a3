/**
 * Words that a person sent to a running turn. The answer to the request and the Engine's own word on it come in either
 * order; whichever is first waits for the other, so that words which came too late always go back to the composer.
 */
import type { EngineEvent, Payload } from '#renderer/foundation/wire/events.ts'
import { entryFromItem, removeEntry, upsertEntry, withoutTurnMeta } from './entries.ts'
import { withValue } from './state.ts'
import type { SentSteer, SteerEcho, ThreadAction, ThreadState } from './types.ts'

export const steerMatches = (steer: SentSteer, echo: SteerEcho) =>
  steer.itemId !== null
    ? steer.itemId === echo.itemId
    : steer.turnId === echo.turnId && steer.text.trim() === echo.input.trim()

const isOpenMatch = (echo: SteerEcho) => (steer: SentSteer) => !steer.dropped && steerMatches(steer, echo)

const most = 20

/** The oldest go. Those that the composer still has to take back all stay. */
export function capSentSteers(steers: readonly SentSteer[]): readonly SentSteer[] {
  let over = steers.filter(({ dropped }) => !dropped).length - most
  return over > 0 ? steers.filter(({ dropped }) => dropped || over-- <= 0) : steers
}

export function removeSentSteer(steers: readonly SentSteer[], echo: SteerEcho): readonly SentSteer[] {
  const place = steers.findIndex(isOpenMatch(echo))
  return place < 0 ? steers : steers.toSpliced(place, 1)
}

/** Null when this page sent no such words, or doesn't know yet that it did. */
export function markSteerDropped(state: ThreadState, echo: SteerEcho): ThreadState | null {
  const place = state.sentSteers.findIndex(isOpenMatch(echo))
  if (place < 0) return null
  const steer = state.sentSteers[place]!
  const itemId = steer.itemId ?? echo.itemId
  return { ...state, sentSteers: state.sentSteers.with(place, { ...steer, itemId, dropped: true }) }
}

/** On this computer all words are the person's own, and any page gives them back: the one that sent them may be gone. */
const isForAnyPage = ({ conversationId }: ThreadState, { itemId, input }: SteerEcho) =>
  conversationId === null && itemId !== null && input.trim() !== ''

/** The same for words that this page doesn't know. */
export function takeUpDropped(state: ThreadState, echo: SteerEcho): ThreadState {
  const { itemId, turnId, input } = echo
  if (!isForAnyPage(state, echo) || state.sentSteers.some((steer) => steer.itemId === itemId)) return state
  const steer = { key: itemId!, turnId: turnId ?? '', itemId, text: withoutTurnMeta(input), dropped: true }
  return { ...state, sentSteers: [...state.sentSteers, steer] }
}

/** The words were taken, says the answer to the request. */
export function recordSentSteer(
  state: ThreadState,
  { key, turnId, itemId, text }: Extract<ThreadAction, { type: 'steer.sent' }>,
): ThreadState {
  const steer: SentSteer = { key, turnId, itemId, text, dropped: false }
  const others = state.sentSteers.filter((sent) => sent.key !== key)
  const add = (dropped: boolean) => capSentSteers([...others, { ...steer, dropped }])

  const taken = state.steeredSteers.findIndex((echo) => steerMatches(steer, echo))
  if (taken >= 0) return { ...state, sentSteers: others, steeredSteers: state.steeredSteers.toSpliced(taken, 1) }
  const late = state.droppedSteers.findIndex((echo) => steerMatches(steer, echo))
  if (late >= 0) {
    const sentSteers = isForAnyPage(state, state.droppedSteers[late]!) ? others : add(true)
    return { ...state, sentSteers, droppedSteers: state.droppedSteers.toSpliced(late, 1) }
  }
  return { ...state, sentSteers: add(false) }
}

/** Nobody has to take these words back, whether the answer to their request has come or not. */
function settled(state: ThreadState, echo: SteerEcho): ThreadState {
  const sentSteers = removeSentSteer(state.sentSteers, echo)
  return sentSteers === state.sentSteers
    ? { ...state, steeredSteers: [...state.steeredSteers, echo].slice(-most) }
    : { ...state, sentSteers }
}

/** The turn has read the words. */
export function steered(state: ThreadState, payload: Payload<'turn.steered'>, event: EngineEvent): ThreadState {
  const itemId = event.item_id
  if (!itemId) return state
  const next = settled(state, { itemId, turnId: payload.turn_id ?? event.turn_id ?? null, input: payload.input ?? '' })
  if (!payload.author && !state.conversationId) return next

  const author = payload.author ?? state.itemAuthors.get(itemId) ?? null
  const named = { ...next, itemAuthors: withValue(state.itemAuthors, itemId, author) }
  const entry = named.entries.get(itemId)
  return entry?.kind === 'person' ? upsertEntry(named, { ...entry, author }) : named
}

/** The turn ended before it read the words. */
export function steerDropped(
  state: ThreadState,
  { turn_id, input, item, reason }: Payload<'turn.steer_dropped'>,
  event: EngineEvent,
  at: string | null,
): ThreadState {
  const itemId = event.item_id ?? item?.id ?? null
  const entry = item && entryFromItem(state, item, at)
  const next = entry ? upsertEntry(state, entry) : removeEntry(state, itemId ?? '')
  const echo = { itemId, turnId: turn_id ?? event.turn_id ?? null, input: input ?? item?.detail ?? '' }
  // The platform has made them the next message.
  if (reason === 'said_again') return settled(next, echo)
  const noted = { ...next, droppedSteers: [...next.droppedSteers, echo].slice(-most) }
  return markSteerDropped(next, echo) ?? takeUpDropped(noted, echo)
}
