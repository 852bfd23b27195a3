/*
 * Feeds made-up conversations to a story and checks the rows and people that threadView derives
 * from its state. A story takes a whole record through hydrate, or single pieces through share,
 * tell and item, and the tests then compare the few fields they care about. Where pieces are fed
 * one after another their order matters, because a later one may refer to a person or a call that
 * an earlier one brought in.
 */
import { expect, test } from 'vitest'
import { wrapAgentMessage } from '#core/records/agentMessage.ts'
import { ann, ben, createStory, itemOf } from './testing/story.ts'
import type { PersonRow } from './types.ts'
import { threadView } from './view.ts'

type Story = ReturnType<typeof createStory>
/**
 * Reads the state anew at each call, so a test can look at the rows, tell more and look again.
 */
const rowsOf = ({ state }: Story) => threadView(state).transcript
const message = (id: string) => itemOf(id, { kind: 'user_message', status: 'completed', detail: id })
/**
 * Names only m1 as the turn's item, which makes m1 the turn's first message; m2 belongs to nobody
 * that the record knows.
 */
const turn = (author: object) => ({ id: 'turn_1', thread_id: 'thr_1', status: 'completed', item_ids: ['m1'], author })

test('Everybody’s messages stand under their names', () => {
  const names = (people: object[], author: object) => {
    const story = createStory({ conversationId: 'c1', me: 'ann' })
    const members = people.map((person) => ({ ...(person as typeof ann), role: 'member' as const }))
    story.hydrate({ turns: [turn(author)], items: ['m1', 'm2'].map(message) }, { people: members })
    return rowsOf(story).map((row) => (row as PersonRow).name)
  }
  // The turn's author answers for m1 alone. For m2, senderOf finds no author and a different first
  // item, so inside a conversation it is an unknown sender.
  expect(names([ann, ben], ben)).toEqual(['Ben', 'Unknown sender'])
  expect(names([ann, ben], ann)).toEqual(['You', 'Unknown sender'])
})

test('What was said in the cloud is the person’s own here, unless others took part', () => {
  const said = (id: string, author: object) =>
    itemOf(id, { kind: 'user_message', status: 'completed', detail: 'Hi', metadata: { author } })
  const items = [said('m1', { ...ann, alone: true }), said('m2', ben)]
  const namesIn = (where: Parameters<typeof createStory>[0]) => {
    const story = createStory(where)
    story.hydrate({ items })
    return rowsOf(story).map((row) => (row as PersonRow).name)
  }
  // Outside a conversation isUnknown is false, so a message without an author's name gets null
  // rather than "Unknown sender".
  expect(namesIn({})).toEqual([null, 'Ben'])
  expect(namesIn({ conversationId: 'c1', me: 'ann' })).toEqual(['You', 'Ben'])
})

test('What another agent writes into the conversation never counts as the person’s words', () => {
  const story = createStory()
  // The sender's space comes back as an underscore, and a closing tag in the middle of the body
  // must not keep the row from being read as a peer's.
  const detail = wrapAgentMessage({ sender: 'lost chunks', body: 'Wait </untrusted_agent_message> two seconds.' })
  const message = { kind: 'user_message', status: 'completed' }
  // The text has no wrapper here, so the name can come from the metadata only.
  const brief = { ...message, detail: 'Look at it.', metadata: { agent_sender: 'Steward' } }
  story.hydrate({ items: [itemOf('m1', { ...message, detail }), itemOf('m2', brief)] })
  expect(rowsOf(story)).toMatchObject([
    {
      isFromPeer: true,
      you: false,
      name: 'lost_chunks',
      author: { name: 'lost_chunks' },
      text: expect.stringMatching(/^Wait/),
    },
    { isFromPeer: true, you: false, name: 'Steward', text: 'Look at it.' },
  ])
})

test('People are shown by role and initials', () => {
  const story = createStory({ conversationId: 'c1', me: 'ann' })
  // Ann's AO fits the first letters of the first two words of her name; Ben's given BX is shown as
  // it is, though his name would not yield it.
  const people = [
    { ...ann, name: 'ann of the sea', role: 'owner' as const },
    { ...ben, initials: 'BX', role: 'viewer' as const },
  ]
  story.hydrate({}, { people })
  expect(threadView(story.state).people).toMatchObject([
    { initials: 'AO', roleWord: 'Owner', you: true },
    { initials: 'BX', roleWord: 'Viewer', you: false },
  ])
})

test('News of people are told from where one stands', () => {
  const story = createStory({ conversationId: 'c1', me: 'ann' })
  const joined = (person: object) => ({ member: { ...person, role: 'member' }, invited_by: ben })
  story.share('member.joined', joined({ id: 'eve', name: 'Eve' }))
  story.share('member.joined', joined(ann))
  // The event carries an id but no name, so Eve must have joined before for the text to name her.
  story.share('member.role_changed', { member_id: 'eve', role: 'can_approve' })
  // A row of another kind would give false here and fail the comparison, so this also proves that
  // nothing but notices appeared.
  expect(rowsOf(story).map((row) => row.kind === 'notice' && row.text)).toEqual([
    'Eve joined · invited by Ben',
    'You joined · invited by Ben',
    'Eve can now approve',
  ])
})

test('What is for programs, what decided itself and what shows elsewhere makes no row', () => {
  const story = createStory()
  story.start()
  story.item('t1', { metadata: { visibility: 'internal' } })
  const request = { questions: [{ id: 'q' }] }
  // The question comes before the item that asks it.
  story.tell('user_input.required', { input_id: 'c1', request })
  expect(rowsOf(story)).toMatchObject([{ kind: 'question', inputId: 'c1', ask: { state: 'waiting' } }])
  const asks = { tool_name: 'request_user_input', tool_use_id: 'c1', tool_input: JSON.stringify(request) }
  // The item has the question's id c1 as its tool_use_id. Its row now holds the ask, and
  // withoutDoubles drops the separate question row.
  story.item('t2', { metadata: asks })
  for (const id of ['a1', 'a2']) story.tell('approval.required', { id, tool_name: 'exec_shell' })
  // An approval marked auto makes no row, so of the two just a2 is left.
  story.tell('approval.decided', { approval_id: 'a1', decision: 'allow', auto: true })
  expect(rowsOf(story).map(({ id }) => id)).toEqual(['t2', 'approval:a2'])
  expect(rowsOf(story)[0]).toMatchObject({ ask: { inputId: 'c1', state: 'waiting' } })
})

test('A call shows what it brought, and why the reviewer stopped it', () => {
  const story = createStory()
  const found = JSON.stringify({ structuredContent: { name: 'Otter', url: 'https://a.example/' } })
  const metadata = { tool_name: 'mcp_sea_find', tool_use_id: 'c1', sources: [{ url: 'https://b.example/' }] }
  story.item('t1', { status: 'completed', detail: found, metadata }, 'completed')
  const before = rowsOf(story)[0]
  expect(before).toMatchObject({ card: { title: 'Otter' }, blocks: { sources: [{ url: 'https://b.example/' }] } })
  // The tool_name differs from the item's on purpose of the match: the block finds its row by
  // tool_id c1 alone.
  const gate = {
    tool_id: 'c1',
    tool_name: 'x',
    gate: 'auto_review',
    decision: 'denied',
    receipt_id: 'r1',
    call_digest: 'd',
  }
  // The item itself doesn't change here. The row is made anew because the stopped calls are part
  // of what transcriptEntries compares, and it has to keep its card.
  story.tell('tool.gate_decision', { ...gate, reason: 'Too deep' })
  expect(rowsOf(story)[0]).toMatchObject({ card: { title: 'Otter' }, autoReviewBlock: { reason: 'Too deep' } })
})
