/*
 * Runs `mend` on small made-up memories and transcripts and reads back what the model would be
 * told. Each case pairs remembered entries with transcript rows, linked by turn ids such as 'a';
 * the helpers build both sides, and `read` flattens the resulting entries to one line each for
 * matching. Only the entries are looked at, not `anew`.
 */
import { expect, it } from 'vitest'
import type { ItemRecord } from '#engine/records.ts'
import { type Entry, personSaid, resultOf, told } from './entries.ts'
import { mend } from './mend.ts'

type Row = [turn: string, kind: ItemRecord['kind'], detail: string, more?: Partial<ItemRecord>]

/**
 * Detail doubles as summary, because the transcript of another agent's work shows a tool row by
 * its summary. `more` is spread last, so it can replace the status.
 */
const rowsOf = (rows: Row[]): ItemRecord[] =>
  rows.map(([turn_id, kind, detail, more], at) => ({
    ...{ id: `item_${at}`, turn_id, kind, detail, status: 'completed', summary: detail },
    ...more,
  }))

const said = (text: string, more: Partial<Entry> = {}): Entry => ({
  ...more,
  message: { role: 'assistant', content: [{ type: 'text', text }] },
})
/**
 * All calls sit in one message, since `openCalls` looks only at the newest message of the model.
 */
const called = (...ids: string[]): Entry => ({
  message: {
    role: 'assistant',
    content: ids.map((toolCallId) => ({ type: 'tool-call', toolCallId, toolName: 'run', input: {} })),
  },
})
const result = (toolCallId: string) => resultOf({ toolCallId, toolName: 'run' }, { type: 'text', value: 'Done' })

/** "person: …", "model: …", "tool: …" */
const read = ({ message }: Entry) =>
  `${{ user: 'person', assistant: 'model', tool: 'tool' }[message.role]}: ${message.content
    .map((part) =>
      part.type === 'text'
        ? part.text
        : part.type === 'tool-result'
          ? (part.output as { value: string }).value
          : part.type,
    )
    .join('|')}`

/**
 * For a tool row this means that its detail isn't used: 'half' gives way to the words for a
 * stopped call. For the model's own text `mend` compares only the words, whatever the status.
 */
const cut = { status: 'interrupted' } as const
/**
 * The id in the metadata is how `mend` finds the row that belongs to an open call.
 */
const row = (call: string, more: object = {}) => ({ metadata: { model_call_id: call }, ...more })

// A case holds the end of its title, memory, transcript and one pattern for each expected entry. A
// cut reply is joined with the next one before comparing: 'I beg' and 'begin.' give 'I begin.',
// which the transcript has, so nothing is told. If the transcript has 'I begin wi' and memory only
// 'I beg', just 'in wi' is added. Words of the person in between end the joining, but `told('Go
// on')` carries no `words` and doesn't.
it.each<[string, [turn: string, Entry][], Row[], RegExp[]]>([
  [
    'nothing, when all is known',
    [
      ['a', personSaid([{ text: 'Hi' }])],
      ['a', said('Hello')],
    ],
    [
      ['a', 'user_message', 'Hi'],
      ['a', 'agent_message', 'Hello'],
    ],
    [],
  ],
  [
    'nothing of a reply that had reached its length when the person spoke',
    [
      ['a', said('The quick bro', { cut: true })],
      ['a', personSaid([{ text: 'Shorter' }])],
      ['a', said('A fox.')],
    ],
    [
      ['a', 'agent_message', 'The quick bro'],
      ['a', 'user_message', 'Shorter'],
      ['a', 'agent_message', 'A fox.'],
    ],
    [],
  ],
  [
    'what came of each open call, and what nobody knows',
    [
      ['a', personSaid([{ text: 'Go' }])],
      ['a', called('1', '2', '3')],
      ['a', result('1')],
    ],
    [
      ['a', 'user_message', 'Go'],
      ['a', 'command_execution', 'all green', row('2')],
      ['a', 'command_execution', 'half', row('3', cut)],
    ],
    [/^tool: all green$/, /^tool: Stopped before it ended/],
  ],
  [
    'half an answer, and words that were heard but not passed on',
    [['a', personSaid([{ text: 'Go' }])]],
    [
      ['a', 'user_message', 'Go'],
      ['a', 'agent_message', 'I beg', cut],
      ['a', 'user_message', 'Wait'],
    ],
    [/^model: I beg$/, /^person: Wait$/],
  ],
  [
    'whose words they are, and that they were for the others',
    [['a', personSaid([{ text: 'Go' }])]],
    [
      ['a', 'user_message', 'Go'],
      ['a', 'user_message', '@Ben, now?', { metadata: { author: { id: 'ada', name: 'Ada' }, for_people: true } }],
      ['b', 'user_message', 'Yes', { metadata: { author: { id: 'ben', name: 'Ben' } } }],
    ],
    [/^person: Ada \(to the others here, not to you\):\n@Ben, now\?$/, /^person: Ben:\nYes$/],
  ],
  [
    'the rest of an answer that had broken off before',
    [
      ['a', personSaid([{ text: 'Go' }])],
      ['a', said('I beg', { cut: true })],
      ['a', told('Go on')],
    ],
    [
      ['a', 'user_message', 'Go'],
      ['a', 'agent_message', 'I begin wi', cut],
    ],
    [/^model: in wi$/],
  ],
  [
    'nothing of an answer that had broken off and went on',
    [
      ['a', personSaid([{ text: 'Go' }])],
      ['a', said('I beg', { cut: true })],
      ['a', told('Go on')],
      ['a', said('begin.')],
    ],
    [
      ['a', 'user_message', 'Go'],
      ['a', 'agent_message', 'I begin.'],
    ],
    [],
  ],
  [
    'words that nobody has answered, and what another agent did',
    [
      ['a', personSaid([{ text: 'Hi' }])],
      ['a', said('Hello')],
    ],
    [
      ['a', 'user_message', 'Hi'],
      ['a', 'agent_message', 'Hello'],
      ['b', 'user_message', 'Lost'],
      ['b', 'error', 'No key'],
      ['c', 'user_message', 'list'],
      ['c', 'tool_call', 'List the folder'],
      ['c', 'agent_message', 'It is empty'],
    ],
    [/^person: Lost$/, /another agent.*\n\nPerson: list\n\[List the folder\]\nAgent: It is empty$/s],
  ],
  [
    'only the digest and what came after, if it was made without the model',
    [
      ['a', personSaid([{ text: 'Hi' }])],
      ['a', said('Hello')],
    ],
    [
      ['a', 'context_compaction', 'They greeted'],
      ['b', 'user_message', 'list'],
      ['b', 'agent_message', 'Empty'],
    ],
    [/summary.*They greeted$/s, /Person: list/],
  ],
  [
    'nothing, after a digest of its own',
    [
      ['a', told('Summary', { digest: 'They greeted' })],
      ['a', said('On')],
    ],
    [
      ['a', 'context_compaction', 'They greeted'],
      ['a', 'agent_message', 'On'],
    ],
    [],
  ],
])('tells the model %s', (_, kept, rows, expected) => {
  const { entries } = mend(
    kept.map(([turn, message]) => ({ turn, message })),
    rowsOf(rows),
  )
  // Length and order count too, so an empty list of patterns demands that nothing is told.
  expect(entries.map(read)).toEqual(expected.map((pattern) => expect.stringMatching(pattern)))
})

// With nothing remembered, the turn counts as one the model had no part in, and without an answer
// in it the words are passed on as the person's own.
it('hands on the pictures of words that nobody has answered', () => {
  const metadata = { runtime_image_content: [{ image_url: { url: 'data:image/png;base64,AAAA' } }] }
  const { entries } = mend([], rowsOf([['a', 'user_message', 'Look', { metadata }]]))
  // The text comes first, so the picture is at index 1, its data URL split into media type and
  // data.
  expect(entries[0]!.message.content[1]).toEqual({ type: 'file', mediaType: 'image/png', data: 'AAAA' })
})
