/*
 * Turns a question into its answer: finds the calls that may have changed the path, then reads
 * their patches as a stream, newest first.
 */
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import type { Question } from './asked.ts'
import { provenanceSearch, type Place, touchesOf } from './reading.ts'
import { groupByThread, type LineOrigin, type LaterTouch, type Touch, traceLineOrigin } from './trace.ts'

export type Answer =
  | { kind: 'line'; origin: LineOrigin | null }
  /** The conversations that have changed the file, the newest first. */
  | { kind: 'file'; threads: readonly LaterTouch[] }

export async function answerTo(host: EngineHost, place: Place, question: Question): Promise<Answer> {
  const calls = await provenanceSearch(host, place, question.path)
  const touches = touchesOf(host, calls, question.path)
  // Passes the stream on unread, so that tracing can stop early and spare the remaining requests.
  // The history below reads it to the end.
  if (question.kind === 'line') return { kind: 'line', origin: await traceLineOrigin(touches, question) }
  const all: Touch[] = []
  for await (const touch of touches) all.push(touch)
  return { kind: 'file', threads: groupByThread(all) }
}
