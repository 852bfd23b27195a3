/*
 * Feeds small sample values to the readers of Engine records, events, pictures, costs and errors,
 * and checks what comes back. The main question is how far one wrong field reaches: some spoil the
 * whole record, which then reads as null, while others are lost alone. The samples `item`, `turn`
 * and `snapshot` are valid and are only spread into new objects, so no test depends on another.
 */
import { expect, test } from 'vitest'
import { ATTACHMENT_LIMITS } from '#core/records/images.ts'
import { ThreadGoal } from '#core/engine/goals.ts'
import { runtimeImages } from './images.ts'
import { agentErrorMessage } from '#renderer/foundation/failure/agentErrors.ts'
import { EngineItem, EngineTurn, costUsd, ThreadSnapshot } from '#core/engine/conversation.ts'
import { EngineEvent, readPayload } from './events.ts'
import { read } from '#core/records/open.ts'

const item = { id: 'i1', turn_id: 't1', kind: 'agent_message', status: 'completed' }
const turn = { id: 't1', thread_id: 'thr_1', status: 'completed' }
const snapshot = { thread: { id: 'thr_1' }, latest_seq: 3 }

test('Records keep what they don’t name, and give defaults to what is missing', () => {
  expect(read(EngineItem, { ...item, later: 1 })).toEqual({ ...item, summary: '', later: 1 })
  expect(read(ThreadSnapshot, snapshot)).toEqual({ ...snapshot, turns: [], items: [], pending_approvals: [] })
})

// Each row spoils one thing in an otherwise valid value. A broken entry in `items` fails the whole
// snapshot, unlike one in `pending_user_inputs` further down.
test.each([
  [EngineItem, { ...item, summary: null }],
  [EngineItem, { ...item, detail: 5 }],
  [EngineTurn, { ...turn, input_summary: null }],
  [ThreadSnapshot, { ...snapshot, latest_seq: 1.5 }],
  [ThreadSnapshot, { ...snapshot, items: [item, { ...item, id: null }] }],
  [ThreadSnapshot, { ...snapshot, approval_grants: [{ grant_id: '' }] }],
  [
    ThreadGoal,
    { thread_id: 't', goal_id: 'g', objective: '', status: 'complete', tokens_used: -1, time_used_seconds: 0 },
  ],
  [EngineEvent, { seq: -1, event: 'x', thread_id: 't' }],
])('One wrong field fails the record: %#', (schema, value) => {
  expect(read(schema, value)).toBeNull()
})

test('Fields that may be wrong cost only themselves', () => {
  const odd = {
    usage: { cost: -1, input_tokens: 1.5, output_tokens: 2 },
    cost_usd: 'free',
    item_ids: [1],
    author: { id: '' },
  }
  expect(read(EngineTurn, { ...turn, ...odd })).toMatchObject({
    usage: { cost: null, input_tokens: null, output_tokens: 2 },
    cost_usd: null,
    item_ids: undefined,
    author: null,
  })
  // The wrong entry keeps its place, so the second stays second. `{}` matches any object here, so
  // nothing is said of what is left in the first.
  expect(read(ThreadSnapshot, { ...snapshot, pending_user_inputs: [{ id: 5 }, { id: 'q' }] })).toMatchObject({
    pending_user_inputs: [{}, { id: 'q' }],
  })
})

test('A cost may be a number, or a record that can deny its price', () => {
  // `usd_priced: false` outweighs the amount beside it, and a record without `usd` gives null, not
  // 0, so an unknown price never looks like a free one.
  expect([0.5, { usd: 0.5 }, { usd: 0.5, usd_priced: false }, {}, null].map(costUsd)).toEqual([
    0.5,
    0.5,
    null,
    null,
    null,
  ])
})

test.each([
  ['item.delta', { delta: 'x' }, { delta: 'x', kind: 'agent_message' }],
  ['approval.required', { approval_id: '', id: null }, null],
  ['approval.required', { id: 'a1' }, { id: 'a1', tool_name: '' }],
  ['turn.usage', { usage: { input_tokens: 5 } }, null],
  ['operation.activity_started', { span_id: 'x'.repeat(257), activity_kind: 'read' }, null],
  ['tool.execution_started', { item: { broken: true }, execution_id: 'c1' }, { execution_id: 'c1' }],
] as const)('The payload of %s: %o', (event, payload, expected) => {
  const sent = readPayload(event, { seq: 1, event, thread_id: 't', payload })
  // `toMatchObject` can't take null as its pattern, hence the two ways. It also lets fields pass
  // that the row doesn't name.
  if (expected) expect(sent).toMatchObject(expected)
  else expect(sent).toBeNull()
})

/**
 * The size is exact only for multiples of three: 300 bytes give 400 characters, but 4 give 8,
 * which decode to 6.
 */
const image = (bytes: number, mime = 'image/png') => `data:${mime};base64,${'A'.repeat(Math.ceil(bytes / 3) * 4)}`

test('An item shows as many pictures as a message may have, and skips what doesn’t fit', () => {
  const sizes = (...urls: unknown[]) => {
    const runtime_image_content = urls.map((url) => ({ image_url: { url } }))
    return runtimeImages(EngineItem.parse({ ...item, metadata: { runtime_image_content } })).map(({ bytes }) => bytes)
  }
  // A third of the total, rounded down to a multiple of three. Three such pictures leave at most 8
  // bytes free, so not even one of 300 fits after them.
  const large = 3 * Math.floor(ATTACHMENT_LIMITS.total / 9)
  expect(sizes(...[large, large, large, 300, large].map((size) => image(size)))).toEqual([large, large, large])
  // The fourth picture is too large for the 300 bytes left, yet the small one behind it is taken:
  // a picture that doesn't fit is skipped and doesn't end the list.
  expect(sizes(...[large, large, large - 300, large, 300].map((size) => image(size)))).toEqual([
    large,
    large,
    large - 300,
    300,
  ])
  expect(sizes(...Array.from({ length: 12 }, () => image(3)))).toHaveLength(10)
  const refused = [
    image(3, 'image/svg+xml'),
    'data:image/png;base64,AAAAA',
    'data:image/png;base64,AAAAA=',
    'data:image/png;base64,',
    5,
  ]
  // Only `AAA=` survives, with its padding taken off: 2 bytes.
  expect(sizes(...refused, 'data:image/png;base64,AAA=', image(ATTACHMENT_LIMITS.bytes + 3))).toEqual([2])
})

test('Only errors of agents speak to the person in their own words', () => {
  const say = (code: string, message: unknown) => agentErrorMessage({ error: { code, message } })
  expect(say('no_acp', ' Not\nhere ')).toBe('Not here')
  // 800 UTF-16 units come back, and no emoji is cut in half.
  expect(say('no_acp', '😀'.repeat(500))).toBe('😀'.repeat(400))
  expect([say('rate_limited', 'x'), say('no_acp', '\n'), say('no_acp', 5), agentErrorMessage('x')]).toEqual([
    null,
    null,
    null,
    null,
  ])
})
