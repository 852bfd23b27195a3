import { expect, it } from 'vitest'
import { type Entry, resultOf } from './entries.ts'
import { promptFor } from './prompt.ts'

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

it('gives each call an id of its own, and its result the same', () => {
  const route = { routeId: 'p', model: 'm', format: 'chat', facts: { efforts: [] } } as const
  const prompt = promptFor('', [...answer('other', 'x', 'x'), ...answer('p m', 'a', 'a'), ...answer('p m', 'a')], route)
  const ids = prompt.map(({ content }) =>
    Array.isArray(content) ? content.map((part) => 'toolCallId' in part && part.toolCallId) : [],
  )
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
