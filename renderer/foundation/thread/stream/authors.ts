/**
 * Who did what in a shared conversation. The Engine tells that a turn began or an approval was decided; the platform
 * tells who did it, in an event of its own that comes a little earlier or later. An event that lacks its author waits a
 * moment for it, and everything after it waits too, so that the order stays.
 */
import type { Clock } from '#core/clock.ts'
import type { ThreadAction } from '#renderer/foundation/thread/types.ts'
import type { EngineEvent } from '#renderer/foundation/wire/events.ts'
import { isRecord, type PersonRef } from '#core/records/open.ts'
import type { NormalizedPlatformEvent } from '#renderer/foundation/wire/platformEvents.ts'

/** An event that waits for its author, with all that came after it. */
export interface AuthorHold {
  key: string
  actions: ThreadAction[]
}

const patienceMs = 2000
const most = 1000

/** Keeps the latest entries. */
function createRecent<Value>() {
  const entries = new Map<string, Value>()
  return {
    get: (key: string) => entries.get(key),
    set(key: string, value: Value) {
      entries.delete(key)
      entries.set(key, value)
      if (entries.size > most) entries.delete(entries.keys().next().value!)
    },
    clear: () => entries.clear(),
  }
}

/** `pass` takes what needs to wait no longer. */
export function createAuthors(clock: Clock, pass: (action: ThreadAction) => void) {
  const turns = createRecent<PersonRef>()
  const answers = createRecent<{ decision: string; author: PersonRef }>()
  let hold: AuthorHold | null = null

  function release() {
    const held = hold
    hold = null
    for (const action of held?.actions ?? []) {
      pass(action.type === 'engine' ? { ...action, event: withAuthor(action.event) } : action)
    }
  }

  function withAuthor(event: EngineEvent): EngineEvent {
    const missing = missingAuthor(event)
    if (!missing) return event
    const { payload, turnId, approvalId } = missing
    const answer = approvalId === undefined ? undefined : answers.get(approvalId)
    const author = turnId === undefined ? answer?.decision === payload.decision && answer?.author : turns.get(turnId)
    return author ? { ...event, payload: { ...payload, author } } : event
  }

  /** What the event waits for; null when it needs no author, or can't have one. */
  function keyFor(event: EngineEvent): string | null {
    const missing = missingAuthor(event)
    if (!missing) return null
    const { payload, turnId, approvalId } = missing
    if (turnId !== undefined) return turns.get(turnId) ? null : `turn:${turnId}`
    const byNobody = payload.auto === true || payload.cancelled === true || payload.timeout === true
    return byNobody || answers.get(approvalId!) ? null : `approval:${approvalId}`
  }

  return {
    release,
    take(action: ThreadAction) {
      if (hold) hold.actions.push(action)
      else pass(action)
    },
    /** In a conversation of one there is nobody to tell apart. */
    takeEngineEvent(raw: EngineEvent, people: number) {
      const event = withAuthor(raw)
      const key = hold === null && people > 1 ? keyFor(event) : null
      if (key === null) return this.take({ type: 'engine', event })
      const own: AuthorHold = { key, actions: [{ type: 'engine', event }] }
      hold = own
      clock.after(patienceMs, () => {
        if (hold === own) release()
      })
    },
    learn({ turn, answer }: NormalizedPlatformEvent) {
      if (turn) turns.set(turn.id, turn.author)
      if (answer) answers.set(answer.approvalId, answer)
      if (hold && (hold.key === `turn:${turn?.id}` || hold.key === `approval:${answer?.approvalId}`)) release()
    },
    ofTurn: (id: string) => turns.get(id) ?? null,
    forget() {
      turns.clear()
      answers.clear()
    },
  }
}

/** For an event that should name its author and doesn't: by what the author can be found. */
function missingAuthor({ event, turn_id, payload }: EngineEvent) {
  if (!isRecord(payload) || payload.author) return null
  if (event === 'turn.started' && turn_id) {
    return isRecord(payload.turn) && payload.turn.author ? null : { payload, turnId: turn_id }
  }
  if (event !== 'approval.decided' || typeof payload.approval_id !== 'string') return null
  return { payload, approvalId: payload.approval_id }
}
