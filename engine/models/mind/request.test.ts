/*
 * Runs whole requests against a model that only replays a given list of stream parts, and checks
 * the message and calls put together from them. Rows that show nothing stand in for the display,
 * so just the reading of the stream is tested.
 */
import { ReadableStream } from 'node:stream/web'
import type { LanguageModelV3, LanguageModelV3StreamPart } from '@ai-sdk/provider'
import { expect, it } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { request } from './request.ts'
import { noRows } from './rows.ts'

const usage = { inputTokens: {}, outputTokens: {} }
const needs = { rows: noRows, clock: systemClock, answers: async () => {} }

function modelThatSays(parts: Iterable<unknown>) {
  // The stream is made once and can be read once, so each model made here serves a single request.
  const stream = ReadableStream.from(parts as Iterable<LanguageModelV3StreamPart>)
  return { doStream: async () => ({ stream }) } as unknown as LanguageModelV3
}

it('tells two calls apart that a service has given the same id', async () => {
  const call = { type: 'tool-call', toolCallId: 'x', toolName: 'look', input: '{}' }
  // Without a finish part the request would throw, as if the line had been closed.
  const finish = { type: 'finish', finishReason: { unified: 'tool-calls', raw: 'tool_calls' }, usage }
  const { calls, message } = await request(modelThatSays([call, call, finish]), { prompt: [] }, needs)
  // The suffix is the call's place in the answer: one call is there already, so the second gets 2.
  expect(calls.map(({ id }) => id)).toEqual(['x', 'x_2'])
  expect(message.content).toMatchObject([{ toolCallId: 'x' }, { toolCallId: 'x_2' }])
})

it('takes a very long answer as quickly at its end as at its beginning', async () => {
  function* parts() {
    // No text-start comes first; the first delta opens the text itself. Work that grew with the
    // text already written would add up over so many pieces and run into the test's time limit.
    for (let piece = 0; piece < 100_000; piece++) yield { type: 'text-delta', id: '0', delta: 'words ' }
    yield { type: 'finish', finishReason: { unified: 'stop', raw: 'stop' }, usage }
  }
  const { message } = await request(modelThatSays(parts()), { prompt: [] }, needs)
  expect(message.content).toMatchObject([{ type: 'text', text: 'words '.repeat(100_000) }])
})
