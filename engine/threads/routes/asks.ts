/*
 * Takes the person's answers to approvals and questions, and takes back permissions once given. A
 * body is read before the store is touched; then one write loads the ask, makes sure that it still
 * waits, and lets `settle` save the answer, lower the attention count and add the event. An
 * approval allowed for longer also becomes a grant, which may answer other open approvals of the
 * same leader and its helpers.
 */
import { askLines } from '#core/engine/asks.ts'
import { blockLines } from '#core/engine/autoReview.ts'
import { Author } from '#core/engine/turns.ts'
import { read } from '#core/records/open.ts'
import { answers } from '#engine/http/answers.ts'
import { fields, ok, problem, type Route, text } from '#engine/http/route.ts'
import type { Answer, GrantRecord } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Writing } from '#engine/store/writer.ts'
import { type Ask, type Decision, loadAsk, ofTurn, openAsks, saveAsk } from '#engine/threads/asks.ts'
import { addEvents, type NewEvent } from '#engine/threads/events.ts'
import {
  addGrant,
  type Grant,
  grantsFor,
  isGranted,
  lastingKey,
  removeGrant,
  ruleInWords,
} from '#engine/threads/grants.ts'
import { helpersOf, leaderOf } from '#engine/threads/helpers.ts'
import { newId } from '#engine/threads/ids.ts'
import { keyOf, once } from '#engine/threads/operations.ts'
import { loadThread, runningIn, saveThread } from '#engine/threads/threads.ts'
import { isBound } from '#engine/threads/whereabouts.ts'
import { noThread, now, type ThreadNeeds } from './needs.ts'

type Approval = Extract<Ask, { kind: 'approval' }>

const gone = () => problem(404, 'not_found', 'This is no longer asked.')
/**
 * Names who was faster, where that is known.
 */
const answered = (by?: Author) =>
  problem(409, 'already_answered', 'This has already been answered.', by && { answered_by: by })
/** Nobody has answered it, and nobody can any more. */
const over = () => problem(409, 'ask_over', 'This ended before it was answered.')

/** Answers of the person. The first one counts; the same one again is no mistake, since callers repeat themselves. */
export function askRoutes({ store, clock, rulesChanged, answeredLater }: ThreadNeeds): Route[] {
  // Expects the ask with its answer already in it, and trusts the caller to have checked that it
  // was still open; a second call for one ask would lower the count twice.
  const settle = (sql: Writing, ask: Ask, events: NewEvent[]) => {
    saveAsk(sql, { ...ask, answered_at: now(clock) })
    const thread = loadThread(sql, ask.thread)
    if (thread) {
      saveThread(sql, { ...thread, pending_attention_count: Math.max(0, thread.pending_attention_count - 1) })
    }
    addEvents(sql, ask.thread, events, now(clock))
  }
  // An ask of a turn waits only while that very turn runs: once the next one has begun, it is
  // over. An ask without a turn waits however long it takes.
  const isWaiting = (sql: Sql, ask: Ask) =>
    !isBound(sql, ask.thread) && (!ask.turn || runningIn(sql, ask.thread)?.turn === ask.turn)

  const decide = (sql: Writing, ask: Approval, decision: Decision, grant: Grant | null) => {
    const { author } = decision
    const payload = {
      approval_id: ask.record.id,
      tool_call_id: ask.record.tool_call_id,
      decision: decision.decision,
      remember: grant !== null,
      ...(author && { author }),
      ...(grant ? { grant_id: grant.record.grant_id } : {}),
      ...(grant?.record.scope === 'workspace' ? { remember_scope: 'workspace' } : {}),
    }
    settle(sql, { ...ask, answer: decision }, [{ event: 'approval.decided', turn_id: ask.turn, payload }])
  }

  /** Agents that work side by side may wait for the very same. Nobody has to say it twice. */
  const allowOthers = (sql: Writing, decision: Decision, grant: Grant) => {
    // The leader comes first, then its helpers, since a grant is kept under the leader's thread.
    for (const id of [grant.thread, ...helpersOf(sql, grant.thread)]) {
      for (const ask of openAsks(sql, id)) {
        // Questions stay open, and so do approvals that no grant covers.
        const isSame = ask.kind === 'approval' && isWaiting(sql, ask) && isGranted(sql, id, ask.grantKey)
        if (isSame) decide(sql, ask, decision, grant)
      }
    }
  }

  return answers(
    { ...askLines, ...blockLines },
    {
      'POST /v1/approvals/{id}'({ params: { id }, body }) {
        const decision = readDecision(body)
        if (!decision) return problem(400, 'invalid_decision', 'A decision is "allow" or "deny".')
        return store.write((sql) => {
          const ask = loadAsk(sql, id)
          if (ask?.kind !== 'approval') return gone()
          // An answered ask is over only if it was cancelled, an unanswered one as soon as its
          // turn has stopped waiting.
          if (ask.answer ? ask.answer.cancelled : !isWaiting(sql, ask)) return over()
          // Only the decision is compared. A second "allow" with another scope is accepted, but
          // makes no grant.
          if (ask.answer) return ask.answer.decision === decision.decision ? ok({}) : answered(ask.answer.author)
          const grant = decision.scope === 'once' ? null : grantOf(sql, ask, decision, now(clock))
          decide(sql, ask, decision, grant)
          if (grant) {
            // The grant must be stored before the others are looked through, because `isGranted`
            // has to find it.
            addGrant(sql, grant, now(clock))
            allowOthers(sql, decision, grant)
            rulesChanged(grant.workspace)
          }
          return ok({})
        })
      },
      async 'POST /v1/user-input/{thread}/{input}'({ params: { thread, input }, body }) {
        const answers = readAnswers(body.answers)
        const author = read(Author, fields(body).author)
        if (!answers) return problem(400, 'invalid_answers', 'The answers can’t be read.')
        // Set inside the write but used after it, so `answeredLater` hears only of an answer that
        // is stored. It stays false for refusals and repeats, which are not passed on.
        let isForLater = false
        const answer = await store.write((sql) => {
          const ask = loadAsk(sql, input)
          // A helper's question may be answered under its own thread or under its leader's.
          if (ask?.kind !== 'question' || ![ask.thread, leaderOf(sql, ask.thread)].includes(thread)) return gone()
          const { answer: known } = ask
          if (known && 'cancelled' in known) return over()
          if (!known && !isWaiting(sql, ask)) return over()
          // Compared as text, so the same answers in another order count as different ones.
          if (known) return JSON.stringify(known.answers) === JSON.stringify(answers) ? ok({}) : answered(known.author)
          settle(sql, { ...ask, answer: { answers, ...(author && { author }) } }, [
            { event: 'user_input.answered', ...ofTurn(ask), payload: { input_id: input } },
          ])
          isForLater = !ask.turn
          return ok({})
        })
        if (isForLater) await answeredLater?.(input, answers)
        return answer
      },
      'DELETE /v1/threads/{id}/approval-grants/{grant}': ({ params: { id, grant: name }, body, headers }) =>
        store.write((sql) =>
          once(sql, 'revoke', keyOf({ headers, body }), id, () => {
            // A repeat with the same key gets the stored answer; without a key the second call
            // finds no grant and gets a 404.
            const grant = grantsFor(sql, id).find(({ record }) => record.grant_id === name)
            if (!grant) return problem(404, 'grant_not_found', 'This permission is no longer given.')
            removeGrant(sql, grant, now(clock))
            rulesChanged(grant.workspace)
            return ok({ ok: true, revoked: true, grant_id: name })
          }),
        ),
      // Nobody but the person reviews here, so nothing is ever stopped unasked.
      'GET /v1/threads/{id}/vive-dizevi/blocks': ({ params: { id } }) =>
        store.read((sql) => loadThread(sql, id)) ? ok({ thread_id: id, blocks: [] }) : noThread(),
    },
  )
}

/**
 * "allow" with `remember: true` lasts for the conversation, or for the workspace if
 * `remember_scope` says so. "deny" is for once whatever else is sent, and so is "allow" when
 * `remember` is anything but true itself.
 */
function readDecision(body: Record<string, unknown>): Decision | null {
  const { decision, remember, remember_scope } = body
  const author = read(Author, body.author)
  if (decision !== 'allow' && decision !== 'deny') return null
  const lasting = decision === 'allow' && remember === true
  const scope = !lasting ? 'once' : remember_scope === 'workspace' ? 'workspace' : 'conversation'
  return { decision, scope, ...(author && { author }) }
}

const kinds = ['choice', 'custom', 'skipped']

/**
 * Takes 1 to 1000 answers, and one bad entry refuses them all. Each is rebuilt from four fields,
 * so anything else a caller sends is dropped. A missing label or value counts as empty text.
 */
function readAnswers(given: unknown): Answer[] | null {
  if (!Array.isArray(given) || !given.length || given.length > 1000) return null
  const answers = given.map((one) => {
    const { id, kind, label = '', value = '' } = fields(one)
    return { id: text(id), kind, label: text(label), value: text(value) }
  })
  const good = answers.every(
    ({ id, kind, label, value }) => id && kinds.includes(kind as string) && label !== undefined && value !== undefined,
  )
  return good ? (answers as Answer[]) : null
}

/**
 * Where the thread has no workspace, a grant meant for one falls back to the conversation.
 */
function grantOf(sql: Sql, ask: Approval, { scope }: Decision, at: string): Grant {
  const workspace = scope === 'workspace' ? loadThread(sql, ask.thread)?.workspace : undefined
  const { tool_name, summary } = ask.record
  // A workspace grant may get a wider or different key than the ask had. Its summary is then
  // written from that key, so that the person reads what the rule really covers.
  const key = workspace === undefined ? ask.grantKey : lastingKey(ask.grantKey)
  const record: GrantRecord = {
    ...{ grant_id: newId('grant'), tool_name, scope: workspace === undefined ? 'conversation' : 'workspace' },
    summary: key === ask.grantKey ? summary : `Run ${ruleInWords(tool_name, key).command}`,
    granted_at: at,
  }
  return { thread: leaderOf(sql, ask.thread), workspace: workspace ?? null, key, record }
}
