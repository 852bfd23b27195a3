/*
 * Carries one tool call from its first row in the store to its result. The caller gets an object
 * to ask with, to show output and to end the call, and behind it a single `item` holds the current
 * state, which is written in the same commit as the event that tells of it. Permission is settled
 * by the posture first, then by grants, and last by asking the person and waiting. The end of an
 * activity that ran is parked in `work.pastActivities`, to be told with something later.
 */
import type { ToolItem, ToolStart } from '#engine/agent/provider.ts'
import { keepPictures, pictureOf } from '#engine/artifacts/artifacts.ts'
import type { ApprovalRecord, ItemMetadata, ItemRecord } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import { activityOf } from './activity.ts'
import type { Decision } from './asks.ts'
import { saveAsk } from './asks.ts'
import type { NewEvent } from './events.ts'
import { isGranted, lastingKey, ruleOf } from './grants.ts'
import { newId } from './ids.ts'
import { saveItem } from './items.ts'
import { judge } from './posture.ts'
import { fitEvent } from './shorten.ts'
import { about } from './text.ts'
import { loadThread, saveThread } from './threads.ts'
import { watchCall } from './watch.ts'
import type { Work } from './work.ts'

/**
 * Compared with the length of the grant key: one of 1000 characters can still be offered as a
 * standing rule, one of 1001 can't.
 */
const longestRule = 1000

/** A call of a tool, from its first appearance to its result. */
export async function beginTool(work: Work, call: ToolStart): Promise<ToolItem> {
  const id = newId('item')
  const watch = watchCall(work, call, id)
  const activity_kind = activityOf(call)
  let item: ItemRecord = fitEvent({
    id,
    turn_id: work.turnId,
    kind: call.kind,
    status: 'in_progress',
    summary: call.summary,
    metadata: {
      ...{ tool_name: call.name, tool_use_id: id, tool_input: JSON.stringify(call.input) },
      ...(call.callId !== undefined && { model_call_id: call.callId }),
      activity_kind,
    },
  })

  const write = (sql: Sql, change: Partial<ItemRecord>, metadata: ItemMetadata) => {
    // Metadata is merged key by key, so an approval noted earlier is still there when the end of
    // the call brings metadata of its own.
    item = fitEvent({ ...item, ...change, metadata: { ...item.metadata, ...metadata } })
    saveItem(sql, work.threadId, item)
  }

  const activity = (change: 'started' | 'completed', more: object): NewEvent => ({
    event: `operation.activity_${change}`,
    turn_id: work.turnId,
    payload: { span_id: id, activity_kind, ...more },
  })

  async function save(
    event: string,
    change: Partial<ItemRecord>,
    metadata: ItemMetadata = {},
    keepMore?: (sql: Sql) => void,
  ) {
    // Emptied in the same step as it is read, before anything is awaited, so that no two saves
    // tell the same end.
    const past = work.pastActivities.splice(0)
    // Holds only for a call that ran: a beginning has no status, and a refusal or a withdrawal
    // comes with `executed: false`.
    const wasDone = change.status && metadata.executed !== false
    await work.commit((sql, at) => {
      keepMore?.(sql)
      // A change with a status ends the item and gets `ended_at`; the one without, from
      // 'item.started', gets `started_at`.
      write(sql, { ...(change.status ? { ended_at: at } : { started_at: at }), ...change }, metadata)
      const told = [...past, { event, ...about(item), payload: { item } }]
      if (wasDone) return told
      const now = change.status
        ? activity('completed', { outcome: 'canceled' })
        : activity('started', { observed_at: at })
      return [...told, now]
    })
    // Added only after the commit, so that a rejected write leaves no end behind to be told.
    if (wasDone) work.pastActivities.push(activity('completed', { outcome: change.status }))
  }

  /** The call begins only now: how long the person thought about it is no time of its own. */
  const begin = (metadata: ItemMetadata) =>
    work.commit((sql, at) => {
      write(sql, { started_at: at }, metadata)
      return [{ event: 'tool.execution_started', turn_id: item.turn_id, payload: { item } }]
    })

  /** The beginning of the summary is what readers tell a refusal by. */
  const refuse = (why: string, metadata: ItemMetadata = {}) =>
    save(
      'item.failed',
      { status: 'failed', summary: `Tool '${call.name}' ${why} — ${call.summary}` },
      { executed: false, is_error: true, ...metadata },
    )

  /** Whether it may run. */
  const decide: ToolItem['allowed'] = async ({ kind, summary, description, grantKey, trusted, ...more }) => {
    const { permission_posture: posture = 'ask', mode, executor } = work.thread()
    // Without `trusted` the posture of the conversation is passed over: even where it would allow
    // the call, the request is judged as 'ask'. The mode counts either way.
    const verdict = judge(kind, trusted ? posture : 'ask', mode)
    if (verdict === 'allow') return 'yes'
    // Comes before the grants are looked at, so a standing grant doesn't carry a call past Plan
    // mode.
    if (verdict === 'refuse') {
      await refuse('is not available in Plan mode')
      return 'plan'
    }
    if (more.isAllowed || work.read((sql) => isGranted(sql, work.threadId, grantKey))) {
      // Changed in memory only; it reaches the store with the next write, from `show` or `end`.
      item.metadata = { ...item.metadata, approval: { decision: 'approved_with_policy' } }
      return 'yes'
    }
    /** They have said something instead: it can be asked again once that is heard. Agent programs hear nothing yet. */
    const leave = async () => {
      await save('item.canceled', { status: 'canceled' }, { executed: false })
      return 'unanswered' as const
    }
    if (!executor && work.hasSteers()) return leave()
    const record: ApprovalRecord = {
      id: newId('ask'),
      turn_id: work.turnId,
      tool_name: call.name,
      tool_call_id: id,
      input: JSON.parse(String(item.metadata?.tool_input)),
      summary,
      description: description ?? '',
      ...(description ? { intent_summary: description } : {}),
      // Only what the person can be shown whole is offered for good.
      ...(grantKey.length <= longestRule &&
        !more.makesNoRule && { standing_rule_candidates: [ruleOf(call.name, lastingKey(grantKey))] }),
    }
    // The ask has to be stored before `work.answered` looks for its answer by this id. The count
    // of what waits for the person rises in the same write, so the two can't disagree.
    await work.commit((sql, at) => {
      const ask = { thread: work.threadId, turn: work.turnId, asked_at: at }
      saveAsk(sql, { kind: 'approval', ...ask, record, grantKey, answer: null })
      const thread = loadThread(sql, work.threadId)
      if (thread) saveThread(sql, { ...thread, pending_attention_count: thread.pending_attention_count + 1 })
      const { id: approval_id, turn_id, ...payload } = record
      return [{ event: 'approval.required', turn_id, item_id: id, payload: { approval_id, ...payload } }]
    })
    // Rejects when the turn ends before an answer comes, and then nothing below runs.
    const { decision, scope, cancelled } = (await work.answered(record.id)) as Decision
    // Looked at before the decision, so that a withdrawn ask ends as 'unanswered' and not as a
    // denial.
    if (cancelled) return leave()
    const asked = { scope, ...(description ? { intent_summary: description } : {}) }
    if (decision === 'allow') {
      await begin({ approval: { decision: 'approved_by_user', ...asked } })
      return 'yes'
    }
    await refuse('denied by user', { approval: { decision: 'denied_by_user', ...asked } })
    return 'denied'
  }

  // Awaited before the caller gets anything to work with, so the item is stored before it can be
  // asked about, shown or ended.
  await save('item.started', {})

  return {
    id,
    async allowed(request) {
      watch.waits()
      const answer = await decide(request)
      // What lay in the folder has to be known before the call may touch it, so the yes is held
      // back until then.
      if (answer === 'yes') await watch.before(request.kind)
      return answer
    },
    show: (detail) =>
      work.commit((sql) => {
        // Without a status the item stays in progress, and as this goes past `save`, neither its
        // start time nor its activity is told anew. Readers recognise the row by its id.
        write(sql, { detail }, {})
        return [{ event: 'item.started', ...about(item), payload: { item } }]
      }),
    async end({ status, summary = call.summary, detail, metadata, wrote, images = [] }) {
      // Whoever hears that it has ended may ask at once what it has changed.
      if (metadata?.executed === false) watch.waits()
      await watch.after(wrote)
      const pictures = images.flatMap((image) => pictureOf(image, id) ?? [])
      const artifacts = pictures.map(({ record }) => record)
      // Without a `detail` the last one shown stays. The pictures are kept in the same commit as
      // the item that lists them.
      await save(
        `item.${status}`,
        { status, summary, ...(detail === undefined ? {} : { detail }), ...(artifacts.length > 0 && { artifacts }) },
        metadata,
        (sql) => keepPictures(sql, work, pictures),
      )
    },
  }
}
