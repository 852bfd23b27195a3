/*
 * Checks how requests for questions are parsed, how a person's draft turns into answers, and how a
 * question goes from waiting to answered or not answered. The first tests hand plain objects
 * straight to the functions. The later ones build a story, feed it a turn, items and
 * `user_input.*` events, and then read `askOfItem`, `askOfInput` or `pendingQuestion` from its
 * state, so the order of the calls is part of what they check. The item `asking` carries the call
 * id `c1`, which ties it to events with the same `input_id`.
 */
import { expect, test } from 'vitest'
import {
  askOfInput,
  askOfItem,
  buildAnswers,
  EMPTY_DRAFT,
  isDraftAnswered,
  parseQuestions,
  pendingQuestion,
  questionGist,
  setOtherText,
  toggleChoice,
} from './questions.ts'
import { ann, createStory, timeOf } from './testing/story.ts'
import type { UserQuestion } from './types.ts'

/**
 * Undefined when the request is refused as a whole, which is why callers write `?.` or `!`.
 */
const one = (fields: object, request: object = {}) =>
  parseQuestions({ questions: [{ id: 'q', ...fields }], ...request })[0]
const options = (...labels: string[]) => ({ options: labels.map((label) => ({ label })) })

test('A set of questions is read whole or not at all', () => {
  // `multi_select` isn't a boolean here, which counts as absent and doesn't spoil the set. The
  // detail loses its blank first lines but keeps the indentation of the first line with text.
  const good = { id: 'a', question: ' Which? ', header: ' ', detail: '\n  \n  code\n text \n\n', multi_select: 'yes' }
  expect(parseQuestions(JSON.stringify({ questions: [good] }))).toEqual([
    {
      id: 'a',
      header: null,
      text: 'Which?',
      detail: '  code\n text',
      approve: null,
      options: [],
      multi: false,
      other: true,
    },
  ])
  // Each of these spoils the whole set. In the fourth the good question goes too, because its
  // neighbour has no id; in the last one empty label is enough.
  const broken = [
    'no json',
    '[]',
    null,
    { questions: [] },
    { questions: [good, { question: 'without an id' }] },
    { questions: [{ ...good, options: 'A, B' }] },
    { questions: [{ ...good, options: [{ label: 'A' }, { label: '' }] }] },
  ]
  for (const request of broken) expect(parseQuestions(request), JSON.stringify(request)).toEqual([])
})

test.each([
  ['Yes (Recommended) ', 'Yes', true],
  ['是（推荐）', '是', true],
  ['(recommended)', '(recommended)', true],
  ['Recommended (by me)', 'Recommended (by me)', false],
])('The option "%s" reads "%s"', (label, text, recommended) => {
  // `label` stays exactly as written, since answers are matched by it. A label that is nothing but
  // the mark keeps its text, as nothing would be left to show.
  expect(one(options(label))?.options).toEqual([{ label, text, description: null, recommended }])
})

test('Free text is allowed unless the set wants typed answers', () => {
  const typed = { require_typed_answers: true }
  expect([one({}), one({}, typed), one({ allow_free_text: true }, typed)].map((question) => question?.other)).toEqual([
    true,
    false,
    true,
  ])
  // The word for approving is taken over for the kind `plan-review` alone.
  const review = (kind: string) => one({ intent: { kind, approve: 'Go' } })?.approve
  expect([review('plan-review'), review('other')]).toEqual(['Go', null])
})

test('Choosing and typing exclude each other where only one answer is possible', () => {
  const single = one(options('A', 'B'))!
  const multi = { ...single, multi: true }
  // Picks B, then A, then types. With a single answer A replaces B and the typing empties the
  // choices; with several, both stay in the order of the clicks.
  const draft = (question: UserQuestion) =>
    setOtherText(question, toggleChoice(question, toggleChoice(question, EMPTY_DRAFT, 'B'), 'A'), 'own')
  expect(draft(single)).toEqual({ choices: [], other: 'own', skipped: false })
  expect(draft(multi)).toEqual({ choices: ['B', 'A'], other: 'own', skipped: false })
  expect(toggleChoice(single, draft(single), 'A').other).toBeNull()
  expect(toggleChoice(multi, draft(multi), 'B').choices).toEqual(['A'])
  expect(setOtherText(single, toggleChoice(single, EMPTY_DRAFT, 'A'), null).choices).toEqual(['A'])

  // Choices are told in the order of the options, so A comes before B although B was picked first,
  // and typed text comes last.
  const answers = (question: UserQuestion, draft = EMPTY_DRAFT) =>
    buildAnswers([question], new Map([['q', draft]])).map(({ kind, value }) => `${kind} ${value}`.trim())
  expect(answers(multi, draft(multi))).toEqual(['choice A', 'choice B', 'custom own'])
  expect(answers(single, { choices: ['B', 'A'], other: ' ', skipped: false })).toEqual(['choice A'])
  expect(answers(single, { choices: ['A'], other: ' own ', skipped: false })).toEqual(['custom own'])
  // The chosen label is no longer among the options and free text isn't allowed, so nothing is
  // left to send and the question counts as skipped.
  expect(answers({ ...single, other: false }, { choices: ['gone'], other: 'own', skipped: false })).toEqual(['skipped'])
  expect(buildAnswers([single], new Map())).toEqual([{ id: 'q', kind: 'skipped', label: '', value: '' }])
  expect(
    [EMPTY_DRAFT, { ...EMPTY_DRAFT, other: ' ' }, { ...EMPTY_DRAFT, skipped: true }].map((draft) =>
      isDraftAnswered(single, draft),
    ),
  ).toEqual([false, false, true])
})

const request = { questions: [{ id: 'q', question: 'Which?' }] }
const asking = { metadata: { tool_name: 'request_user_input', tool_use_id: 'c1', tool_input: JSON.stringify(request) } }

test('A question waits until it is answered, the person stops the turn, or the turn ends', () => {
  const story = createStory()
  // Looks the entry up on each call, so it tells the state after the latest event.
  const ask = () => {
    const entry = story.state.entries.get('i1')
    if (entry?.kind !== 'tool') throw new Error('The item is gone.')
    const { inputId, state, round } = askOfItem(story.state, entry.item)
    return `${state} ${inputId} ${round}`
  }
  story.start()
  story.item('i1', { ...asking, started_at: timeOf(9) })
  // The item alone is enough to wait: the id comes from its call and the round is 0 until the
  // event brings a set.
  expect(ask()).toBe('waiting c1 0')
  story.tell('user_input.required', { input_id: 'c1', request, delivery_error: ' lost ' })
  // The round is the `seq` of the set: 3 here, and 5 once the same id is asked again below.
  expect(ask()).toBe('waiting c1 3')
  expect(story.state.userInputs.get('c1')).toMatchObject({ problem: 'lost' })
  expect(pendingQuestion(story.state)).toMatchObject({ questionId: 'c1', since: timeOf(9), gist: { text: 'Which?' } })
  expect(story.ids).toBe('i1')

  story.tell('user_input.answered', { input_id: 'c1' })
  expect(ask()).toBe('answered null 0')
  story.tell('user_input.required', { input_id: 'c1', request })
  expect(ask()).toBe('waiting c1 5')
  story.tell('turn.interrupt_requested')
  // The request to stop is enough to close the question; the turn hasn't ended yet.
  expect(ask()).toBe('not_answered null 0')
  expect(pendingQuestion(story.state)).toBeNull()
  story.end('interrupted')
  expect(story.state.userInputs.size).toBe(0)
})

test('What was answered is told again on reading the conversation anew', () => {
  const drafts = new Map([
    ['colour', { choices: ['Red', 'Blue'], other: 'Green', skipped: false }],
    ['size', { ...EMPTY_DRAFT, skipped: true }],
  ])
  const { options: colours } = one(options('Red', 'Blue'))!
  const questions = parseQuestions({ questions: [{ id: 'colour', multi_select: true }, { id: 'size' }] })
  // The parsed questions came without options, and `buildAnswers` drops choices that aren't on
  // offer, so the colours are put in first.
  const answers = buildAnswers([{ ...questions[0]!, options: colours }, questions[1]!], drafts)
  const about = { id: 'i1', turn_id: 't1', kind: 'tool_call', status: 'completed', summary: '' }
  const item = { ...asking, ...about, detail: JSON.stringify({ answers }) }
  // The state of a new story knows nothing of the question. All of it comes from the item's
  // detail, which has to give back the very drafts that were sent.
  expect(askOfItem(createStory().state, item)).toMatchObject({ state: 'answered', answers: drafts, answeredBy: null })
  // Whoever else looks learns who it was.
  const byAnn = { ...item, metadata: { ...asking.metadata, answered_by: ann } }
  // With a conversation id the author is compared with `me`, so ann isn't told her own name while
  // ben is.
  const seenBy = (me: string) => askOfItem(createStory({ conversationId: 'c1', me }).state, byAnn).answeredBy
  expect([seenBy('ann'), seenBy('ben')]).toEqual([null, 'Ann'])
})

test('Words that come meanwhile leave a question waiting', () => {
  const story = createStory()
  story.start({ item_ids: ['m1'] })
  story.item('m1', { kind: 'user_message', status: 'completed' }, 'completed')
  story.item('i1', asking)
  story.tell('user_input.required', { input_id: 'c1', request })
  // This message comes after the question. The walk back through the entries has to pass it and
  // still find `i1`.
  story.item('m2', { kind: 'user_message', status: 'completed' }, 'completed')
  expect(pendingQuestion(story.state)).toMatchObject({ questionId: 'c1' })
})

test('A question that no item stands for has an entry of its own, and closes with its turn', () => {
  const story = createStory()
  story.start()
  story.tell('user_input.required', { id: 'c9', request: { questions: [{ id: 'other' }] } })
  // Neither the call id `c1` nor the question id `q` fits the set `c9`, so this item can't stand
  // for it, though both belong to one turn.
  story.item('i1', { ...asking, status: 'completed' })
  expect(story.ids).toBe('question:c9 i1')
  const input = () => story.state.userInputs.get('c9')!
  expect(askOfInput(story.state, input())).toMatchObject({ state: 'waiting', inputId: 'c9' })
  story.end('completed')
  expect(askOfInput(story.state, input())).toMatchObject({ state: 'not_answered', inputId: null })
})

test('An older question that is done gives way to the next one', () => {
  const story = createStory()
  story.start()
  story.item('i1', { ...asking, status: 'completed' })
  // The set `c1` is still open, but its item is completed, so it is passed over. `c2` has no item
  // and is found by its own entry; its gist falls back to the header.
  story.tell('user_input.required', { input_id: 'c1', request })
  story.tell('user_input.required', { input_id: 'c2', request: { questions: [{ id: 'r', header: 'Next' }] } })
  expect(pendingQuestion(story.state)).toMatchObject({ questionId: 'c2', gist: { text: 'Next' } })
})

test('A gist is short and never cuts a character in two', () => {
  // 178 letters and two emoji of two UTF-16 units each make 182, over the limit of 180. With the
  // first emoji kept whole there would be no room for the mark, so it goes entirely.
  const question = one({
    question: `${'x'.repeat(178)}😀😀`,
    ...options(...Array.from({ length: 12 }, (_, n) => `${n}`)),
  })!
  const gist = questionGist('c1', [question])!
  expect(gist.text).toBe(`${'x'.repeat(178)}…`)
  expect(gist.options).toHaveLength(10)
  expect(questionGist('c1', [])).toBeNull()
})
