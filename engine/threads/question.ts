/*
 * Puts questions to the person, with or without a turn that waits. `askPerson` stores a tool call
 * and the ask, sleeps until the answer is there, then completes the item and returns the answers.
 * `askLater` only saves the ask and hands its event back, so its caller has to add that event. In
 * both, one id serves as record id and input id.
 */
import type { Answer, ItemRecord, Question, QuestionSetRecord } from '#engine/records.ts'
import { type Given, saveAsk } from './asks.ts'
import type { Writing } from '#engine/store/writer.ts'
import { newId } from './ids.ts'
import { saveItem } from './items.ts'
import { about } from './text.ts'
import { loadThread, saveThread } from './threads.ts'
import type { Work } from './work.ts'

/**
 * Asks what no turn waits for. Whoever wants the answer is told by `answeredLater` of the thread routes, and understands
 * only the options.
 */
export function askLater(sql: Writing, thread: string, questions: Question[], at: string) {
  const id = newId('item')
  const request = { require_typed_answers: true, questions }
  saveAsk(sql, {
    ...{ kind: 'question', thread, turn: '', asked_at: at, answer: null },
    record: { id, input_id: id, request },
  })
  return { id, event: { event: 'user_input.required', payload: { input_id: id, request } } }
}

/** Asks the person a few questions and waits. Null when every one of them was skipped. */
export async function askPerson(work: Work, questions: Question[]): Promise<Answer[] | null> {
  // The question card finds its tool row by this id.
  const id = newId('item')
  const record: QuestionSetRecord = { id, input_id: id, turn_id: work.turnId, request: { questions } }
  // Replaced when the answer is in; the start time set by the first commit is carried over.
  let item: ItemRecord = {
    id,
    turn_id: work.turnId,
    kind: 'tool_call',
    status: 'in_progress',
    summary: questions.map((one) => one.question).join(' '),
    metadata: { tool_name: 'request_user_input', tool_use_id: id, tool_input: JSON.stringify({ questions }) },
  }
  // Taking them out of the shared list lets them be told just once, ahead of this item.
  const past = work.pastActivities.splice(0)
  // Item, ask and count are stored together before the wait begins, so whoever sees the event can
  // answer at once.
  await work.commit((sql, at) => {
    item.started_at = at
    saveItem(sql, work.threadId, item)
    const ask = { thread: work.threadId, turn: work.turnId, asked_at: at }
    saveAsk(sql, { kind: 'question', ...ask, record, answer: null })
    const thread = loadThread(sql, work.threadId)
    if (thread) saveThread(sql, { ...thread, pending_attention_count: thread.pending_attention_count + 1 })
    return [
      ...past,
      { event: 'item.started', ...about(item), payload: { item } },
      { event: 'user_input.required', ...about(item), payload: { input_id: id, request: record.request } },
    ]
  })
  const { answers: given, author } = (await work.answered(id)) as Given
  // One choice and one skip give both back; two skips give null, though the item's detail keeps
  // them.
  const answers = given.every((answer) => answer.kind === 'skipped') ? null : given
  // The attention count isn't touched here, since the answer route lowers it when it saves the
  // answer.
  await work.commit((sql, at) => {
    const metadata = { ...item.metadata, ...(author && { answered_by: author }) }
    item = { ...item, status: 'completed', detail: JSON.stringify({ answers: given }), ended_at: at, metadata }
    saveItem(sql, work.threadId, item)
    return [{ event: 'item.completed', ...about(item), payload: { item } }]
  })
  return answers
}
