import type { LanguageModelV3, LanguageModelV3StreamPart } from '@ai-sdk/provider'
import { expect, it } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { request } from './request.ts'
import { noRows } from './rows.ts'

it('tells two calls apart that a service has given the same id', async () => {
  const call = { type: 'tool-call', toolCallId: 'x', toolName: 'look', input: '{}' } as const
  const usage = { inputTokens: {}, outputTokens: {} }
  const finish = { type: 'finish', finishReason: { unified: 'tool-calls', raw: 'tool_calls' }, usage }
  const stream = new ReadableStream<LanguageModelV3StreamPart>({
    start(out) {
      for (const part of [call, call, finish]) out.enqueue(part as LanguageModelV3StreamPart)
      out.close()
    },
  })
  const model = { doStream: async () => ({ stream }) } as unknown as LanguageModelV3
  const needs = { rows: noRows, clock: systemClock, answers: async () => {} }
  const { calls, message } = await request(model, { prompt: [] }, needs)
  expect(calls.map(({ id }) => id)).toEqual(['x', 'x_2'])
  expect(message.content).toMatchObject([{ toolCallId: 'x' }, { toolCallId: 'x_2' }])
})
