/*
 * Plays short scripts of words into a story of thread events and checks which cells the transcript
 * draws. The story's state goes through threadView, then markAllowedNotRun, then
 * buildTranscriptModel, and `short` writes each cell as a brief word, so that one line of a table
 * can hold a whole conversation. Other tests build again after a change and compare cells by
 * identity, because a cell that did not change has to stay the same object. For that, each build
 * is handed the model of the one before. The last two tables check how single lines of text are
 * read.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createStory } from '#renderer/foundation/thread/testing/story.ts'
import { threadView } from '#renderer/foundation/thread/view.ts'
import { markAllowedNotRun } from './allowedNotRun.ts'
import { finishedTurnDurations } from './fold.ts'
import type { TranscriptCell } from './kinds.ts'
import { buildTranscriptModel, type TranscriptInputs, type TranscriptModel } from './model.ts'
import { parseRetryLine, providerTroubleOf } from './statusLines.ts'
import { createScript } from './testing/script.ts'

/**
 * Each script gets "start" in front, so its words fall into a turn. `given` is spread last and
 * replaces the defaults.
 */
function conversation(words: string, given: Partial<TranscriptInputs> = {}) {
  const story = createStory()
  const script = createScript(story.tell)
  script.play(`start ${words}`)
  // Worked out once, after the script has been played. A turn that ends through a later `play` is
  // not among the finished ones.
  const fixed = {
    ...{ stoppedAfter: new Map(), hidden: new Set<string>(), at: () => null, bandApprovalId: null },
    ...{
      opened: new Map(),
      verbose: false,
      finished: finishedTurnDurations(story.state.turns, story.state.activeTurnId),
    },
    ...given,
  }
  // Kept from one build to the next, as unchanged cells are taken over from it.
  let model: TranscriptModel | null = null
  function build() {
    // Read at each build and not once outside, so that what `add` and `play` did since is seen.
    const { state } = story
    const rows = markAllowedNotRun(threadView(state).transcript, state)
    model = buildTranscriptModel(model, { ...fixed, rows, entries: state.entries, approvals: state.approvals })
    return model
  }
  return { ...script, build }
}

function short(cell: TranscriptCell): string {
  switch (cell.kind) {
    case 'tools':
      // A tick marks a call that carries the decision of its approval.
      return `[${cell.rows.map(({ id }) => id + (cell.decisions?.has(id) ? '✓' : '')).join(' ')}]`
    case 'work':
      return `work(${cell.steps} steps, ${cell.blocked} blocked, ${cell.failed} failed)`
    case 'reply':
      return cell.thought ? `${cell.thought.id}+${cell.id}` : cell.id
    // Tells whether the retries were given up, how many lines were joined in the cell, and the
    // cause in the latest.
    case 'retry':
      return `${cell.gaveUp ? 'gaveUp' : 'trying'}(${cell.lines.length}, ${cell.latest.cause})`
    // The number is that of the lines in the detail, which shows how many messages were joined in
    // the cell.
    case 'provider':
      return `${cell.trouble}(${cell.detail.split('\n').length})`
    case 'notice':
      return cell.row.tone
    case 'agents_left':
      return `left(${cell.count})`
    case 'question':
      return `?${cell.anchor}`
    case 'approval':
      return cell.row.approval.state
    default:
      // A dispatch is written by its kind. The remaining kinds are written by their id, which for
      // a stop looks like "stopped:read1".
      return cell.kind === 'dispatch' ? cell.kind : cell.id
  }
}

const cellsOf = (words: string, given?: Partial<TranscriptInputs>) =>
  conversation(words, given).build().cells.map(short).join(' ')

// A row's id is its word and a number, so "read read" makes read1 and read2. In "run ask allow ask
// allow" one approval goes onto the call as its tick and the other keeps a cell of its own. In
// "fail ask deny reply" markAllowedNotRun drops the failed call, so just the denial and the reply
// are left. In "read fail blocked end" the finished turn is folded into three steps, and the
// failed and the blocked call are still drawn after it.
test.each([
  ['', ''],
  ['you read read run edit read', 'you1 [read1 read2 run1] [edit1] [read3]'],
  ['read running read fail read', '[read1] [running1] [read2] [fail1] [read3]'],
  ['read start read', '[read1] [read2]'],
  ['read read ask read', '[read1] [read2] waiting [read3]'],
  ['read read ask allow read', '[read1 read2✓ read3]'],
  ['run ask allow ask allow', '[run1✓] allowed'],
  ['fail ask deny reply', 'denied reply1'],
  ['think think read reply think', '[read1] think2+reply1 think3'],
  ['think read start you reply', '[read1] think1 you1 reply1'],
  ['think attempt', 'think1 trying(1, limited)'],
  ['think attempt you reply', 'you1 think1+reply1'],
  ['exhaustion think', 'gaveUp(1, null) think1'],
  ['think limited error start you', 'think1 limited(1) [error1] you1'],
  ['spawn', '[spawn1]'],
  ['spawn agent', 'dispatch'],
  ['question', '?call_question1'],
  ['status checking full left', 'info error left(2)'],
  ['attempt attempt', 'trying(2, limited)'],
  ['attempt reply', 'reply1'],
  ['attempt you', 'you1 trying(1, limited)'],
  ['attempt start you', 'you1'],
  ['attempt elsewhere', ''],
  ['attempt exhaustion you', 'gaveUp(2, limited) you1'],
  ['attempt exhaustion read recovery reply', '[read1] reply1'],
  ['attempt exhaustion you recovery', 'gaveUp(2, limited) you1'],
  ['attempt exhaustion limited', 'limited(3)'],
  ['exhaustion you badKey error', 'gaveUp(1, null) you1 key(1) [error1]'],
  ['you read edit ask allow status reply end', 'you1 work(2 steps, 0 blocked, 0 failed) info reply1'],
  ['read fail blocked end', 'work(3 steps, 1 blocked, 1 failed) [fail1] [blocked1]'],
  ['run ask allow ask allow fail ask deny end', 'work(1 steps, 0 blocked, 0 failed) denied'],
  ['error reply end', '[error1] reply1'],
  ['read reply end room', 'work(1 steps, 0 blocked, 0 failed) reply1 [room1]'],
  ['you reply read reply read reply end', 'you1 work(2 steps, 0 blocked, 0 failed) reply3'],
  ['unanswered you run reply end', 'work(2 steps, 0 blocked, 0 failed) you1 reply1'],
  ['read reply tasks reply end', 'work(2 steps, 0 blocked, 0 failed) reply1 reply2'],
  ['you read you reply read reply end', 'you1 work(2 steps, 0 blocked, 0 failed) you2 reply1 reply2'],
  ['read left_on reply end', 'work(2 steps, 0 blocked, 0 failed) [left_on1] reply1'],
  ['read end start read', 'work(1 steps, 0 blocked, 0 failed) [read2]'],
])('"%s" is drawn as "%s"', (words, cells) => expect(cellsOf(words)).toBe(cells))

const work = 'work(1 steps, 0 blocked, 0 failed)'
/**
 * The same stop is used in each case below; its place comes from the key in `stoppedAfter`.
 */
const stop = { time: '10:00', mine: true }

// `verbose` opens finished turns, and an entry in `opened` overrules it in either direction. A
// stop is drawn even when its row is not there under its own name: fail1 is dropped because it was
// denied, and spawn1 became a dispatch. With ask1 as `bandApprovalId` the running call is left
// out, and the waiting approval stays.
test.each<[string, Partial<TranscriptInputs>, string]>([
  ['read end', { verbose: true }, `${work} [read1]`],
  ['read end', { verbose: true, opened: new Map([['turn1', false]]) }, work],
  ['read end', { opened: new Map([['turn1', true]]) }, `${work} [read1]`],
  ['you reply read reply end', { verbose: true }, `you1 ${work} reply1 [read1] reply2`],
  ['read end', { stoppedAfter: new Map([['read1', stop]]) }, `${work} stopped:read1`],
  [
    'you think',
    { stoppedAfter: new Map([['think1', stop]]), hidden: new Set(['think1']) },
    'you1 think1 stopped:think1',
  ],
  ['you status', { hidden: new Set(['status1']) }, 'you1'],
  ['read running ask', { bandApprovalId: 'ask1' }, '[read1] waiting'],
  ['run ask allow', { stoppedAfter: new Map([['run1', stop]]) }, '[run1✓] stopped:run1'],
  ['think fail ask deny start you', { stoppedAfter: new Map([['fail1', stop]]) }, 'denied think1 stopped:fail1 you1'],
  ['spawn agent room', { stoppedAfter: new Map([['spawn1', stop]]) }, 'dispatch stopped:spawn1 [room1]'],
])('"%s" with %o is drawn as "%s"', (words, given, cells) => expect(cellsOf(words, given)).toBe(cells))

test('each day is named once, before its first message that has a time', () => {
  // Months count from 0, so this is noon on 15 June. "Today" and "Yesterday" depend on the clock
  // and would otherwise change with the day of the run.
  vi.setSystemTime(new Date(2026, 5, 15, 12))
  // Registered before the checks, so the real clock comes back even if one of them fails.
  onTestFinished(() => void vi.useRealTimers())
  const midnight = new Date().setHours(0, 0, 0, 0)
  // Minutes from midnight: you1 at -2 is 23:58 of the day before. you2 is missing here, so it has
  // no time. read1 at 0 already lies in the new day, but a call is no message, so "Today" waits
  // for reply2. you3 comes a minute later and gets no second heading.
  const minutes: Record<string, number> = { you1: -2, read1: 0, reply1: -1, reply2: 0, you3: 1 }
  const at = (id: string) => (id in minutes ? new Date(midnight + minutes[id]! * 60_000).toISOString() : null)
  const { cells } = conversation('you read reply you reply you', { at }).build()
  expect(cells.map((cell) => (cell.kind === 'day' ? cell.text : cell.id))).toEqual([
    ...['Yesterday · 23:58', 'you1', 'read1', 'reply1', 'you2'],
    ...['Today · 00:00', 'reply2', 'you3'],
  ])
})

test.each(['writing', 'thinking'])('while %s, each word makes one cell anew and nothing else', (word) => {
  // The script puts folded work, a blocked call that was allowed, and given-up retries above the
  // growing row. The blocked call makes the marked rows differ from the view's own, so the
  // exchange of a single row in markAllowedNotRun is tested along with the model.
  const { build, add, play } = conversation(
    `you status blocked ask allow read end start you attempt exhaustion ${word}`,
  )
  let before = build()
  // Without a change, the whole model is the same object.
  expect(build()).toBe(before)
  for (let words = 0; words < 50; words++) {
    add('more ')
    const now = build()
    // Compares by identity: each cell but the last has to be the very object from the build
    // before.
    expect(now.cells.filter((cell, at) => cell !== before.cells[at])).toEqual([now.cells.at(-1)])
    // The list of message cells must also stay the same object, not just an equal one.
    expect(now.messageCells).toBe(before.messageCells)
    before = now
  }
  // Reusing old cells must not lose text, so all fifty words have to be in the last one.
  expect(before.cells.at(-1)).toMatchObject({ row: { text: 'more '.repeat(50) } })

  // A new call adds one cell. The row above it has stopped growing and keeps its cell.
  play('read')
  expect(
    build()
      .cells.filter((cell) => !before.cells.includes(cell))
      .map(short),
  ).toEqual(['[read2]'])
})

// Here the growing row is not the last, so taking over everything but the last cell would not be
// enough.
test('a reply that goes on above a later message is as cheap as one at the end', () => {
  const story = createStory()
  const { play } = createScript(story.tell)
  play('start you blocked ask allow writing you')
  const fixed = { stoppedAfter: new Map(), hidden: new Set<string>(), at: () => null, bandApprovalId: null }
  // No turn is given as finished, so nothing is folded.
  const folds = { opened: new Map(), verbose: false, finished: new Map() }
  function build(previous: TranscriptModel | null) {
    const { state } = story
    const rows = markAllowedNotRun(threadView(state).transcript, state)
    // Spreading the state supplies `entries` and `approvals`; `rows` comes last so that the marked
    // rows are the ones used.
    return buildTranscriptModel(previous, { ...fixed, ...folds, ...state, rows })
  }
  const before = build(null)
  // The ids send the words to the reply between the two messages of the person.
  story.tell('item.delta', { delta: 'More' }, { turn_id: 'turn1', item_id: 'writing1' })
  const now = build(before)
  // One cell is new although another stands below it.
  expect(now.cells.filter((cell, at) => cell !== before.cells[at])).toMatchObject([{ row: { text: 'More' } }])
  expect(now.messageCells).toBe(before.messageCells)
})

test('a call that was allowed and then stopped says so, and so does its approval', () => {
  const [cell] = conversation('blocked ask allow').build().cells
  // Narrows the type for the lines below, and gives a clear message if the first cell is something
  // else.
  if (cell?.kind !== 'tools') throw new Error('No call is shown.')
  // The raw text of the block must not show through in the detail, and the label ends by saying
  // that the call didn't run.
  expect(cell.rows[0]!.receipt).toMatchObject({
    label: expect.stringMatching(/npm test · Didn’t run$/),
    outcome: 'Didn’t run',
    detail: expect.not.stringContaining('BLOCKED'),
  })
  // The decision on the call has the same wording as the approval would. The pattern takes any
  // clock time, so the zone of the computer doesn't matter.
  expect(cell.decisions?.get('blocked1')?.status).toMatch(/^Allowed · didn’t run · \d\d:\d\d$/)
})

// Just the listed fields are compared. A wait of 1.25 seconds is 1250 milliseconds, and a line
// without a wait gives null. The last case names a tool: it is no transport trouble and has no
// cause, though it holds the same "503" that means "busy" in the line above.
test.each([
  ['Retry attempt: HTTP Rate Limited, waiting 1.25s', { transport: true, cause: 'limited', waitMs: 1250 }],
  ['Retry stopped:stream-open upstream 503', { phase: 'stopped', transport: true, cause: 'busy', waitMs: null }],
  ['Retry attempt: tool Upstream 503', { transport: false, cause: null }],
])('reads "%s"', (text, line) => expect(parseRetryLine(text)).toMatchObject(line))

// The first case mentions a rate limit too, yet its opening words make it "access". A missing key
// and an expired one are told apart although both lines begin alike. In the last case the phrase
// comes after another word, and no trouble is found.
test.each([
  ['authorization failed: rate limit', 'access'],
  ['Authentication failed: there is no key for Otter.', 'no_key'],
  ['Authentication failed: the key has expired', 'key'],
  ['Server error (502)', 'busy'],
  ['The stream ended before its end', 'dropped'],
  ['Then authentication failed', null],
])('"%s" is the trouble %s', (text, trouble) => expect(providerTroubleOf(text)).toBe(trouble))
