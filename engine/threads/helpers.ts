/**
 * Conversations that do a part of another one's work. No list shows them: what they ask the person is asked in the other one
 * too, one answer settles both, and what is allowed there holds in here.
 */
import type { HelperListing } from '#core/engine/threads.ts'
import type { AnsweredApproval } from '#core/engine/conversation.ts'
import type { ApprovalRecord, EngineEvent, Posture, QuestionSetRecord, ThreadSummary } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import { answeredForLeader, openAsks } from './asks.ts'
import { loadThread, saveThread } from './threads.ts'

type Told = Pick<EngineEvent, 'event' | 'payload'>
type Helper = NonNullable<ThreadSummary['helps']>
export type Listed = ThreadSummary & { helpers?: HelperListing[] }

/** Itself, or the one that it works for. */
export const leaderOf = (sql: Sql, thread: string) =>
  sql.get<{ leader: string | null }>('select leader from threads where id = ?', thread)?.leader ?? thread

export const helpersOf = (sql: Sql, thread: string) =>
  sql.all<{ id: string }>('select id from threads where leader = ? order by rowid', thread).map(({ id }) => id)

/** Of so many lists tell, the latest first. */
const mostListed = 50

/** What lists say of conversations, with those who work for them. */
export function withHelpers(sql: Sql, threads: ThreadSummary[]): Listed[] {
  const latest = sql.all<{ id: string; leader: string }>(
    'select id, leader from threads where leader is not null and archived = 0 order by updated_at desc limit ?',
    mostListed,
  )
  const listed = ({ id }: { id: string }): HelperListing[] => {
    const { helps, title = helps?.name, latest_turn_status, pending_attention_count } = loadThread(sql, id)!
    return helps ? [{ id, agent_id: helps.agent_id, title, latest_turn_status, pending_attention_count }] : []
  }
  return threads.map((thread) => {
    const own = latest.filter(({ leader }) => leader === thread.id)
    return own.length ? { ...thread, helpers: own.flatMap(listed) } : thread
  })
}

/** For how many answers it waits, with those who work for it. */
export const waitingIn = (sql: Sql, thread: string) =>
  sql.get<{ count: number }>(
    `select count(*) as count from asks
     where answer is null and thread in (select ? union all select id from threads where leader = ?)`,
    thread,
    thread,
  )?.count ?? 0

const freedom: Posture[] = ['never', 'ask', 'accept_edits', 'auto_review', 'full_access']

/** It may do what the other one may at this moment, unless its own rights are tighter. */
export function withPosture<Thread extends ThreadSummary>(sql: Sql, thread: Thread): Thread {
  const { helps } = thread
  if (!helps) return thread
  const { permission_posture: theirs = 'ask' } = loadThread(sql, helps.thread) ?? {}
  const { most = theirs } = helps
  const permission_posture = freedom.indexOf(most) < freedom.indexOf(theirs) ? most : theirs
  return { ...thread, permission_posture, auto_approve: permission_posture === 'full_access' }
}

const withName = (request: unknown, { name }: Helper) => {
  const { questions } = request as QuestionSetRecord['request']
  return { questions: questions.map((one) => ({ ...one, header: name })) }
}

/** What helpers ask, as it is shown in the conversation that they work for. */
export const askedByHelpers = (sql: Sql, thread: string) => {
  const asks = helpersOf(sql, thread).flatMap((id) => {
    const helper = loadThread(sql, id)?.helps
    return helper ? openAsks(sql, id).map((ask) => ({ ask, helper })) : []
  })
  return {
    approvals: asks.flatMap(({ ask, helper }): ApprovalRecord[] =>
      ask.kind === 'approval' ? [{ ...ask.record, agent_id: helper.agent_id }] : [],
    ),
    // Without a turn: else they would end with one of this conversation.
    questions: asks.flatMap(({ ask: { kind, record }, helper }): QuestionSetRecord[] =>
      kind === 'question'
        ? [
            {
              id: record.id,
              input_id: record.input_id,
              agent_id: helper.agent_id,
              request: withName(record.request, helper),
            },
          ]
        : [],
    ),
  }
}

/** What helpers were allowed or refused, as it has been shown there. */
export const answeredToHelpers = (sql: Sql, thread: string): AnsweredApproval[] =>
  answeredForLeader(sql, thread).map(({ thread: id, record, answer: { decision, scope }, asked_at, answered_at }) => ({
    ...{ approval: { ...record, agent_id: loadThread(sql, id)?.helps?.agent_id }, decision, scope },
    ...{ asked_at, answered_at },
  }))

const asks = /^(?:approval\.(?:required|decided|timeout)|user_input\.)/
const steps = ['tool_call', 'file_change', 'command_execution']

/** What the conversation that it works for hears of these events. Its record moves along. */
export function tellLeader(sql: Sql, thread: string, events: readonly Told[], at: string) {
  if (!events.some(({ event }) => asks.test(event) || event === 'item.started')) return null
  if (leaderOf(sql, thread) === thread) return null
  const helper = loadThread(sql, thread)?.helps
  const leader = helper && loadThread(sql, helper.thread)
  if (!leader) return null
  const told = events.flatMap((one) => asHeard(sql, one, helper))
  if (told.some(({ event }) => asks.test(event))) {
    saveThread(sql, { ...leader, pending_attention_count: waitingIn(sql, leader.id), updated_at: at })
  }
  return { leader: leader.id, events: told }
}

function asHeard(sql: Sql, { event, payload }: Told, helper: Helper): Told[] {
  const { agent_id, name: agent_name } = helper
  if (event === 'user_input.required') {
    return [{ event, payload: { ...payload, agent_id, request: withName(payload.request, helper) } }]
  }
  if (asks.test(event)) return [{ event, payload: { ...payload, agent_id } }]
  const { item } = payload as { item?: { kind: string; summary: string; turn_id: string; detail?: string } }
  // One that shows what it has brought so far has begun before.
  if (event !== 'item.started' || !item || !steps.includes(item.kind) || item.detail !== undefined) return []
  const step = sql.get<{ count: number }>(
    "select count(*) as count from items where turn = ? and kind in ('tool_call', 'file_change', 'command_execution')",
    item.turn_id,
  )?.count
  return [
    { event: 'agent.progress', payload: { agent_id, agent_name, worker_status: 'running', step, label: item.summary } },
  ]
}
