/** Reads the platform's own events of a shared conversation into the form that the page works with. */
import { isRecord, type PersonRef, read } from '#core/records/open.ts'
import { PlatformEvent, personRefOf } from './platform.ts'

export interface NormalizedPlatformEvent {
  /**
   * Null both for a raw event that has no form here and for one whose fields don't fit, so a
   * caller can't tell these apart. A turn or an answer may still come beside it.
   */
  event: PlatformEvent | null
  /** Who began a turn. The Engine, which says that the turn began, doesn't know. */
  turn?: { id: string; author: PersonRef }
  /** Who answered an approval, likewise. */
  answer?: { approvalId: string; decision: string; author: PersonRef }
}

/** `nameOf` gives the name of a person of the conversation. */
export function normalizePlatformEvent(
  raw: unknown,
  actor: PersonRef | null,
  nameOf: (id: string) => string | null,
): NormalizedPlatformEvent {
  // An event already in the page's form passes straight through, without turn or answer. Only one
  // that doesn't fit is looked at by its raw type.
  const ready = read(PlatformEvent, raw)
  if (ready) return { event: ready }
  if (!isRecord(raw) || typeof raw.type !== 'string') return { event: null }

  const field = (name: string) => textOf(raw[name])
  // Reads the result against PlatformEvent once more, so the cases below needn't check each field.
  // A "member.left" without userId puts null into member_id, which is refused, and the event
  // becomes null.
  const make = (event: PlatformEvent['event'], payload: object) =>
    read(PlatformEvent, { event, timestamp: field('timestamp'), payload })

  switch (raw.type) {
    case 'member.joined': {
      if (raw.role === 'owner') return { event: null }
      const inviter = field('invitedBy')
      // An inviter whose name isn't known gives null, and invited_by below is then null too, not
      // an id without a name.
      const name = inviter && nameOf(inviter)
      const member = { id: field('userId'), name: field('displayName') ?? '', role: raw.role }
      return { event: make('member.joined', { member, invited_by: name ? { id: inviter, name } : null }) }
    }
    case 'member.left':
    case 'member.removed':
      return { event: make('member.removed', { member_id: field('userId'), name: field('displayName') }) }
    case 'member.role_changed':
      return { event: make('member.role_changed', { member_id: field('userId'), role: raw.to }) }
    case 'queue.added': {
      const author = personRefOf(raw.author)
      // A steering message goes into the running turn and so isn't shown as waiting; a message
      // without a readable author is left out as well.
      if (!author || raw.kind === 'steer') return { event: null }
      return { event: make('queue.added', { message: { id: field('entryId'), text: field('prompt') ?? '', author } }) }
    }
    case 'queue.started': {
      const author = personRefOf(raw.author)
      const turn = field('engineTurnId')
      // The event doesn't depend on the author. The turn is added only if the author and the turn
      // id are known and the mode isn't "steer", because a steering message begins no turn.
      return {
        event: make('queue.started', { message_id: field('entryId'), turn_id: turn }),
        ...(author && turn && raw.mode !== 'steer' ? { turn: { id: turn, author } } : {}),
      }
    }
    case 'queue.dropped':
      return { event: make('queue.dropped', { message_id: field('entryId'), reason: field('reason') }) }
    case 'stop.requested':
      return {
        event: make('stop.requested', { kind: raw.kind, target_id: field('targetId'), state: field('state') }),
      }
    case 'approval.answered': {
      const approvalId = field('approvalId')
      const decision = field('decision')
      // The author is the actor passed in, not a field of the raw event, so without an actor there
      // is no answer to report.
      const known = actor && approvalId && decision && raw.state === 'confirmed'
      return { event: null, ...(known ? { answer: { approvalId, decision, author: actor } } : {}) }
    }
    case 'publication.recorded': {
      // The rest of the raw event is the payload itself; PublicationRecord picks out what it
      // knows.
      const { type: _, ...publication } = raw
      return { event: make('publication.recorded', publication) }
    }
    case 'agent.dispatched':
    case 'agent.dispatch_updated':
      return { event: dispatched(raw, raw.type, field, make) }
    default:
      return { event: null }
  }
}

function dispatched(
  raw: Record<string, unknown>,
  type: 'agent.dispatched' | 'agent.dispatch_updated',
  field: (name: string) => string | null,
  make: (event: PlatformEvent['event'], payload: object) => PlatformEvent | null,
) {
  const { dispatch } = raw
  const agentId = field('agentId')
  // Without an agent id or a dispatch object there is nothing to build, and the caller gets a null
  // event.
  if (!agentId || !isRecord(dispatch)) return null
  const { environment, issue } = dispatch
  // Trims first and tests for emptiness afterwards, so "  " becomes null and " Fix " becomes
  // "Fix". The function field doesn't trim.
  const trimmed = (value: unknown) => textOf(typeof value === 'string' ? value.trim() : null)
  return make(type, {
    agent_id: agentId,
    run_id: trimmed(dispatch.runId),
    agent_name: trimmed(dispatch.agentName),
    title: trimmed(dispatch.title),
    profile_id: trimmed(dispatch.profileId),
    fleet_role: trimmed(dispatch.fleetRole),
    model: trimmed(dispatch.model),
    dispatch: {
      title: trimmed(dispatch.title),
      environment: trimmed(isRecord(environment) ? environment.name : environment),
      cloud: true,
      repository: trimmed(dispatch.repository),
      base: trimmed(dispatch.baseRef),
      branch: trimmed(dispatch.branch),
      issue:
        isRecord(issue) && typeof issue.number === 'number' && typeof issue.url === 'string'
          ? { number: issue.number, url: issue.url }
          : null,
      requester: personRefOf(dispatch.requester),
    },
  })
}

/**
 * Empty text counts as missing, which lets the callers use ?? for their fallbacks. It stands below
 * the functions that use it, which works because they run only after the module has loaded.
 */
const textOf = (value: unknown) => (typeof value === 'string' && value ? value : null)
