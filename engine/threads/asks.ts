import { PendingApproval } from '#core/engine/conversation.ts'
import type { Author } from '#core/engine/turns.ts'
import type { Answer, ApprovalRecord, QuestionSetRecord } from '#engine/records.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'

/** Something that waits for the person. Without a turn (''), it waits until they answer, whatever else ends. */
export type Ask = { thread: string; turn: string; asked_at?: string; answered_at?: string } & (
  | { kind: 'approval'; record: ApprovalRecord; grantKey: string; answer: Decision | null }
  | { kind: 'question'; record: QuestionSetRecord; answer: Given | Cancelled | null }
)

export interface Given {
  answers: Answer[]
  /** Who has answered, where several people can. */
  author?: Author
}

export const ofTurn = ({ turn }: Pick<Ask, 'turn'>) => (turn ? { turn_id: turn } : {})

export interface Decision {
  decision: 'allow' | 'deny'
  /** For how long: this call, the conversation, or everything that is done in the folder. */
  scope: 'once' | 'conversation' | 'workspace'
  cancelled?: true
  /** Who has decided, where several people can. */
  author?: Author
}

export interface Cancelled {
  cancelled: true
}

interface Row {
  thread: string
  turn: string
  kind: 'approval' | 'question'
  json: string
  answer: string | null
}

/** None when it is damaged: nobody can answer what they can't be shown. */
function read({ json, answer, ...row }: Row): Ask[] {
  const kept = readKept<Pick<Ask, 'record'>>(json)
  const given = answer === null ? null : readKept<Ask['answer']>(answer)
  const isWhole = given !== undefined && (row.kind === 'question' || PendingApproval.safeParse(kept?.record).success)
  return kept && isWhole ? [{ ...kept, ...row, answer: given } as Ask] : []
}

export function saveAsk(sql: Sql, ask: Ask) {
  const { thread, turn, kind, answer, ...rest } = ask
  sql.run(
    `insert into asks (id, thread, turn, kind, json, answer) values (?, ?, ?, ?, ?, ?)
     on conflict (id) do update set json = excluded.json, answer = excluded.answer`,
    ask.record.id,
    thread,
    turn,
    kind,
    JSON.stringify(rest),
    answer ? JSON.stringify(answer) : null,
  )
}

export function loadAsk(sql: Sql, id: string): Ask | null {
  const row = sql.get<Row>('select thread, turn, kind, json, answer from asks where id = ?', id)
  return (row && read(row)[0]) ?? null
}

/** In the order in which they were asked. */
export const openAsks = (sql: Sql, thread: string): Ask[] =>
  sql
    .all<Row>(
      'select thread, turn, kind, json, answer from asks where thread = ? and answer is null order by rowid',
      thread,
    )
    .flatMap(read)

/** Of all conversations, the newest first, answered or not. */
export const latestApprovals = (sql: Sql, limit: number) =>
  sql
    .all<Row>(
      "select thread, turn, kind, json, answer from asks where kind = 'approval' order by rowid desc limit ?",
      limit,
    )
    .flatMap(read)
    .flatMap((ask) => (ask.kind === 'approval' ? [ask] : []))

/** So many characters of what was asked before go out with a conversation. */
const mostAnswered = 1_000_000

/** What was asked in conversations that work for this one, and answered. The newest of them, in their order. */
export const answeredForLeader = (sql: Sql, leader: string) =>
  sql
    .all<Row>(
      `select thread, turn, kind, json, answer from (
         select rowid as n, thread, turn, kind, json, answer, sum(length(json)) over (order by rowid desc) as size
         from asks where thread in (select id from threads where leader = ?) and kind = 'approval' and answer is not null)
       where size <= ? order by n`,
      leader,
      mostAnswered,
    )
    .flatMap(read)
    .flatMap((ask) =>
      ask.kind === 'approval' && ask.answer && !ask.answer.cancelled ? [{ ...ask, answer: ask.answer }] : [],
    )

const asksOf = (sql: Sql, thread: string, turn: string): Ask[] =>
  sql
    .all<Row>(
      'select thread, turn, kind, json, answer from asks where thread = ? and turn = ? order by rowid',
      thread,
      turn,
    )
    .flatMap(read)

/** Whether a call still waited for the person when its turn was over. */
export const wasLeftWaiting = (sql: Sql, thread: string, turn: string, call: string): boolean =>
  asksOf(sql, thread, turn).some(
    ({ kind, record, answer }) =>
      kind === 'approval' && record.tool_call_id === call && answer !== null && 'cancelled' in answer,
  )

/** How long a turn has waited for the person, in milliseconds. Of questions at the same time, each moment counts once. */
export function waitedFor(sql: Sql, thread: string, turn: string): number {
  let waited = 0
  let until = 0
  for (const { asked_at = '', answered_at = '' } of asksOf(sql, thread, turn)) {
    const from = Math.max(until, Date.parse(asked_at))
    const end = Date.parse(answered_at)
    if (!(end > from)) continue
    waited += end - from
    until = end
  }
  return waited
}
