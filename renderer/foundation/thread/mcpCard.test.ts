import { expect, test } from 'vitest'
import { EngineItem } from '#core/engine/conversation.ts'
import { cardValueText, humanizeKey, MCP_CARD_LIMITS, mcpCardOf } from './mcpCard.ts'

const itemOf = (detail: string, more = {}) =>
  EngineItem.parse({
    ...{ id: 'i1', turn_id: 'turn_1', kind: 'tool_call', status: 'completed', detail },
    metadata: { tool_name: 'mcp_tracker_list_issues', ...more },
  })
const cardOf = (answer: unknown) => mcpCardOf(itemOf(JSON.stringify({ structuredContent: answer })))

test('One record shows its name, its state, a few facts and where it is', () => {
  const card = cardOf({
    html_url: 'https://tracker.example/7',
    title: 'Otters\u202e are\nloose',
    state: { name: 'Open' },
    homepage: 'https://elsewhere.example',
    author: { login: 'ann' },
    createdAt: ' ',
    labels: ['a', 'b'],
    urgent: true,
    votes: 1200,
    id: 12345678901234567000,
    constructor: 'x',
  })
  expect(card).toMatchObject({
    ...{ server: 'tracker', tool: 'list_issues', kind: 'record', title: 'Otters are loose', status: 'Open' },
    link: { url: 'https://tracker.example/7', host: 'tracker.example' },
  })
  const fields = card?.kind === 'record' ? card.fields : []
  expect(fields.map(({ label, value }) => `${label}: ${cardValueText(value)}`)).toEqual([
    'Author: ann',
    'Labels: 2 items',
    'Urgent: Yes',
    'Votes: 1,200',
  ])
})

test('Many records are a table of what most of them have, without prose', () => {
  const rows = Array.from({ length: 70 }, (_, n) => ({
    notes: 'x'.repeat(121),
    status: 'open',
    name: `Otter ${n}`,
    url: n ? 'javascript:alert(1)' : 'https://a.example/0',
    rare: n % 3 ? null : n,
  }))
  const card = cardOf({ open_issues: rows, total: 10, total_count: 500 })
  expect(card).toMatchObject({ kind: 'list', title: 'Open issues', total: 500 })
  if (card?.kind !== 'list') return
  expect(card.columns.map(({ key }) => key)).toEqual(['name', 'status'])
  expect(card.rows).toHaveLength(50)
  expect(card.rows.slice(0, 2).map(({ link }) => link?.host)).toEqual(['a.example', undefined])
  expect(cardOf({ issues: rows, total: 10 })).toMatchObject({ total: 70 })
})

const record = { structuredContent: { name: 'Otter' } }
test.each<[why: string, detail: string, more?: object]>([
  ['it is no JSON', 'Otter'],
  ['the tool reported an error', JSON.stringify({ ...record, isError: true })],
  ['it was cut', JSON.stringify(record), { truncated: true }],
  ['its text comes in pieces', JSON.stringify({ content: [1, 2].map(() => ({ type: 'text', text: '{"name":"x"}' })) })],
  ['nothing names it', JSON.stringify({ structuredContent: { size: 1, a: [{ b: 1 }], c: [{ d: 1 }] } })],
  ['it is too long', JSON.stringify({ ...record, more: 'x'.repeat(MCP_CARD_LIMITS.result) })],
  ['the tool is the protocol’s own', JSON.stringify(record), { tool_name: 'mcp_get_prompt' }],
])('No card when %s', (_, detail, more) => expect(mcpCardOf(itemOf(detail, more))).toBeNull())

test('An answer may come as text, after how it was allowed', () => {
  const text = JSON.stringify([{ id: 7 }])
  const item = itemOf(`[approval] by you\n\n${JSON.stringify({ content: [{ type: 'text', text }] })}`)
  expect(mcpCardOf(item)).toMatchObject({ kind: 'list', title: null, total: 1, columns: [{ key: 'id', label: 'Id' }] })
  expect(mcpCardOf(item)).toBe(mcpCardOf(item))
})

test('Names of fields read as words', () => {
  expect(['html_url', 'displayName', 'a.b--c'].map(humanizeKey)).toEqual(['Html url', 'Display name', 'A b c'])
})
