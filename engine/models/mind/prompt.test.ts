/*
 * Checks how stored entries become the messages that go out, run wholly in memory. One test grows
 * a conversation look by look and compares each prompt with the one before; the other sends
 * repeated call ids through and reads back the ids on both sides.
 */
import { expect, it } from 'vitest'
import { type Entry, resultOf } from './entries.ts'
import { promptFor } from './prompt.ts'

/**
 * The results follow in the order of their calls, which matters when ids repeat: renaming hands
 * the new ids out first in, first out.
 */
const answer = (by: string, ...ids: string[]): Entry[] => [
  {
    by,
    message: {
      role: 'assistant',
      content: ids.map((toolCallId) => ({ type: 'tool-call', toolCallId, toolName: 'look', input: {} })),
    },
  },
  ...ids.map((toolCallId, at) => resultOf({ toolCallId, toolName: 'look' }, { type: 'text', value: `${at}` })),
]

it('carries few pictures of screens, and loses the cache rarely', () => {
  const route = { routeId: 'p', model: 'm', format: 'responses', facts: { efforts: [] } } as const
  const entries: Entry[] = []
  let [lost, before] = [0, '']
  for (let look = 1; look <= 60; look++) {
    const call = { toolCallId: `c${look}`, toolName: 'computer' }
    const picture = { type: 'image-data' as const, mediaType: 'image/png', data: `picture ${look}` }
    entries.push({ by: 'p m', message: { role: 'assistant', content: [{ type: 'tool-call', ...call, input: {} }] } })
    entries.push(resultOf(call, { type: 'content', value: [{ type: 'text', text: `Look ${look}` }, picture] }))
    // Without the closing bracket, a prompt that was only added to begins with the whole of the
    // last one.
    const sent = JSON.stringify(promptFor('', entries, route)).slice(0, -1)
    const pictures = sent.match(/picture \d+/g)!
    expect(pictures.length).toBeLessThanOrEqual(20)
    expect(pictures.at(-1)).toBe(`picture ${look}`)
    if (!sent.startsWith(before)) lost++
    before = sent
  }
  // Pictures go in batches of 15, whenever 20 have gathered: at looks 20, 35 and 50, so three
  // prompts differ from their forerunners.
  expect(lost).toBeLessThanOrEqual(4)
})

it('gives each call an id of its own, and its result the same', () => {
  const route = { routeId: 'p', model: 'm', format: 'chat', facts: { efforts: [] } } as const
  const prompt = promptFor('', [...answer('other', 'x', 'x'), ...answer('p m', 'a', 'a'), ...answer('p m', 'a')], route)
  const ids = prompt.map(({ content }) =>
    Array.isArray(content) ? content.map((part) => 'toolCallId' in part && part.toolCallId) : [],
  )
  // The system message has no parts, hence the empty list. The count also rises for a call that
  // keeps its id: 'a' is the third, so the next new name ends in 4.
  expect(ids).toEqual([
    [],
    ...[
      ['call00001', 'call00002'],
      ['call00001', 'call00002'],
    ],
    ...[
      ['a', 'call00004'],
      ['a', 'call00004'],
    ],
    ...[['call00005'], ['call00005']],
  ])
})
