/*
 * Checks the rules behind the conversation list on small literal inputs: sections, folding, order,
 * filters, and the names of folders, models and conversations. Rows are single letters wherever
 * their content doesn't matter, so an expected order reads as one word. Nearly all of it calls
 * plain functions with the clock, facts or labels handed in, so no test depends on another or on
 * the day it runs.
 */
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import { describe, expect, test } from 'vitest'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import { initialThreadState } from '#renderer/foundation/thread/state.ts'
import type { PersonEntry } from '#renderer/foundation/thread/types.ts'
import { EntryList } from '#renderer/foundation/thread/entryList.ts'
import { folderLabel, isTemporaryFolder, recentFolderEntries } from './folders.ts'
import { foldRows, groupRowsByStatus, normalizeSessionGrouping, STATUS_GROUPS, statusGroupKey } from './groups.ts'
import { prettyModelName, workerModelLabel } from './modelNames.ts'
import { moveInCustomOrder, parseCustomOrder, sortSessionRows } from './order.ts'
import { DEFAULT_SESSIONS_VIEW, filterSessionRows, parseSessionsView, passesSessionsFilter } from './view.ts'

/**
 * One row for each character; `idsOf` is the way back, so 'bdac' stands for four rows in that
 * order.
 */
const rows = (ids: string) => [...ids].map((id) => ({ id }))
const idsOf = (list: readonly { id: string }[]) => list.map(({ id }) => id).join('')

test('sections come by urgency; a lone conversation at rest has no heading', () => {
  // The first seven characters are "status:"; cutting them off leaves labels such as "idle".
  const labels = Object.fromEntries(STATUS_GROUPS.map((key) => [key, key.slice(7)])) as never
  const group = (states: string) =>
    groupRowsByStatus(states.split(' '), (state) => statusGroupKey(state as never), labels).map(
      ({ label, rows }) => `${label}:${rows.length}`,
    )
  // Running and stopping share a section, and states without one of their own, here resting and
  // offline, fall to idle. Blocked counts as busy too, but `statusGroupKey` picks it out before it
  // asks for that.
  expect(group('resting running ready stopping blocked needs_you offline')).toEqual([
    ...['needs_you:1', 'in_progress:2', 'blocked:1', 'ready:1', 'idle:2'],
  ])
  // The heading goes only if there is one section, it is idle, and it has one row; a second row or
  // another status keeps it.
  expect([group('resting'), group('resting resting'), group('ready')]).toEqual([[':1'], ['idle:2'], ['ready:1']])
  // Every plain object inherits "toString", so a bare lookup among the older words would return a
  // function; `Object.hasOwn` lets it fall through to 'status'.
  expect([null, 'folder', 'day', 'repo', 'toString'].map(normalizeSessionGrouping)).toEqual([
    ...['status', 'repo', 'status', 'repo', 'status'],
  ])
})

// The cap is 6. An open 'h' lies beyond it and is added as a seventh row, which leaves 1 hidden;
// an open 'a' is already among the six, so 2 are hidden. Shut wins over unfolded. `canToggle`
// depends on the count alone, so it holds even where nothing is hidden.
test.each([
  [{ shut: false, unfolded: false, activeId: 'h' }, 'abcdefh', 1],
  [{ shut: false, unfolded: false, activeId: 'a' }, 'abcdef', 2],
  [{ shut: false, unfolded: true, activeId: null }, 'abcdefgh', 0],
  [{ shut: true, unfolded: true, activeId: 'h' }, 'h', 7],
  [{ shut: true, unfolded: false, activeId: null }, '', 8],
])('of eight rows %j shows %s', (fold, shown, hiddenCount) => {
  const result = foldRows(rows('abcdefgh'), { ...fold, cap: 6 })
  expect([idsOf(result.shown), result.hiddenCount, result.canToggle]).toEqual([shown, hiddenCount, true])
})

test('rows come newest first, by the last words of the person, or as they were put', () => {
  const facts: Record<string, object> = {
    a: { updatedAt: '2026-01-01' },
    b: { updatedAt: '2026-01-03', lastPromptAt: '2025-12-01' },
    c: { updatedAt: 'soon' },
    d: { updatedAt: '2026-01-02', lastPromptAt: 'never' },
  }
  const sort = (by: 'updated' | 'prompt' | 'custom', order?: string[]) =>
    idsOf(sortSessionRows(rows('abcd'), by, ({ id }) => facts[id], order))
  // A date that can't be read puts 'c' last. By prompt, 'd' and 'a' fall back to their update,
  // while the old prompt of 'b' moves it behind both. In the custom order, 'd' and 'a' have no
  // place yet and come first, newest first, followed by 'c' and 'b' as they were put.
  expect([sort('updated'), sort('prompt'), sort('custom', ['c', 'b'])]).toEqual(['bdac', 'dabc', 'dacb'])
})

test('an order of the person’s own keeps what isn’t on the screen, and its length', () => {
  const move = (moved: string, target: string, position: 'before' | 'after', order = 'xab') =>
    moveInCustomOrder([...order], [...'abc'], moved, target, position).join('')
  // 'x' is in the stored order but not on the screen, and 'c' is the reverse. The moves work as if
  // on "abcx", with what isn't shown at the end: 'a' after 'c' gives "bcax", 'c' before 'a' gives
  // "cabx".
  expect([move('a', 'c', 'after'), move('c', 'a', 'before'), move('a', 'x', 'before')]).toEqual([
    ...['bcax', 'cabx', 'bcax'],
  ])
  // A move onto itself or to an unknown target returns the stored order as it was, without even
  // adding the visible 'c'.
  expect([move('a', 'a', 'after'), move('a', 'z', 'after')]).toEqual(['xab', 'xab'])
  const many = Array.from({ length: 501 }, (_, at) => `${at}`)
  // The stored order is cut at 500 entries, so 501 rows lose one.
  expect(moveInCustomOrder([], many, '1', '0', 'before')).toHaveLength(500)
  // Empty, repeated and non-text entries are dropped one by one; text that is no JSON list at all
  // gives an empty order.
  expect(parseCustomOrder(JSON.stringify(['a', '', 'a', 5, 'b']))).toEqual(['a', 'b'])
  expect([null, '{', '{}'].map(parseCustomOrder)).toEqual([[], [], []])
})

describe('the view of the list', () => {
  const { filter, display } = DEFAULT_SESSIONS_VIEW
  // The older setting counts only where no view is stored: 'local' is taken with null, but not
  // beside a stored filter. A value of the wrong type, such as 0 for `time`, falls back to its
  // default without costing its neighbour `branch`.
  test.each([
    ['[]', null, DEFAULT_SESSIONS_VIEW],
    [null, 'local', { ...DEFAULT_SESSIONS_VIEW, filter: { ...filter, environments: ['local'] } }],
    ['{"filter":{"recent":true}}', 'local', { ...DEFAULT_SESSIONS_VIEW, filter: { ...filter, recent: true } }],
    ['{"display":{"time":0,"branch":true}}', null, { ...DEFAULT_SESSIONS_VIEW, display: { ...display, branch: true } }],
  ])('is read from %s', (text, legacy, view) => expect(parseSessionsView(text, legacy)).toEqual(view))

  test('hides what is older than a week, from automations, from elsewhere', () => {
    const now = Date.parse('2026-01-08T00:00:00.000Z')
    const passes = (facts: object, more: object = {}) =>
      passesSessionsFilter(
        { updatedAt: '2026-01-01T00:00:00.000Z', environment: 'local', ...facts },
        { ...filter, ...more },
        now,
      )
    const recent = { recent: true }
    expect([
      passes({}, recent),
      passes({ updatedAt: '2025-12-31T23:59:59.999Z' }, recent),
      passes({ updatedAt: null }, recent),
      passes({ origin: 'automation' }, { automations: false }),
      passes({ origin: 'plugin' }, { plugins: false }),
      passes({}, { environments: ['cloud'] }),
    ]).toEqual([true, false, false, false, false, false])
  })

  test('finds rows by all words of a query', () => {
    // The words may come in any order and case and from different facts. A row without facts is
    // found by a blank query alone.
    const words: Record<string, object | null> = { a: { title: 'Fix the build', branch: 'main' }, b: null }
    const find = (query: string) => idsOf(filterSessionRows(rows('ab'), query, ({ id }) => words[id]))
    expect([find(' '), find('MAIN fix'), find('main fox')]).toEqual(['ab', 'a', ''])
  })
})

// "temp1" has its digit but fewer than four characters after "temp"; "templates" has neither digit
// nor separator; "temp-build" has a separator and five letters. The pattern is anchored at the
// start of the name, which spares "attempt". '/tmp/x' counts for where it lies, not for its name.
test.each([
  ['/tmp/x', true],
  ['/home/ann/tmpAb12', true],
  ['/home/ann/temp1', false],
  ['/home/ann/templates', false],
  ['/home/ann/temp-build', true],
  ['/var/folders/zz/T/x', true],
  ['C:\\Users\\ann\\AppData\\Local\\Temp\\x', true],
  ['/home/ann/attempt', false],
])('%s is a temporary folder: %s', (path, expected) => expect(isTemporaryFolder(path)).toBe(expected))

test('folders are named as people know them', () => {
  // A path outside such a copy comes back as itself; `worktreeBranchLabel` relies on that to tell
  // that there is no branch to show.
  expect(['/a/.ridavuz/worktrees/x/', 'C:\\a\\.ridavuz\\worktrees\\x', '/', ''].map(worktreeRepoRoot)).toEqual([
    ...['/a', 'C:\\a', '/', null],
  ])
  // U+202E turns the direction of the text after it, which could disguise a name, so it is taken
  // out.
  expect(['/a/b/', '/s', null, '/a/\u202eevil'].map((folder) => folderLabel(folder, '/s'))).toEqual([
    ...['b', 'No folder', '', 'evil'],
  ])
  // Eight paths give five entries: the second equals the first once its end is trimmed, and the
  // scratch folder and the empty path count as seen from the start. '/home' is nobody's own
  // folder, so it isn't shortened to '~' as the parent of 'x' is.
  const paths = ['/Users/ann/code/app/', '/Users/ann/code/app', '/s/', '', '/', '/home/bo', 'C:\\Users\\bo\\x', 'plain']
  const entries = recentFolderEntries(paths, { scratch: '/s' })
  expect(entries.map(({ name, parent }) => `${parent} ${name}`)).toEqual([
    ...['~/code app', 'null /', '/home bo', '~ x', 'null plain'],
  ])
})

// Neighbouring numbers join to a version, 3-5 to 3.5, and letters part from a number, except after
// a lone "v".
test.each([
  ['claude-3-5-sonnet', 'Claude 3.5 Sonnet'],
  ['gpt5', 'GPT 5'],
  ['v2-large', 'V2 Large'],
  ['My Model+2', 'My Model 2'],
  ['qwen3_coder', 'Qwen 3 Coder'],
  [' ', null],
])('the model %s is called %s', (id, name) => expect(prettyModelName(id)).toBe(name))

test('a worker’s model is the one of whoever works', () => {
  const agent = { kind: 'acp', id: 'codex', model: 'm-1' }
  // For an outside agent the looked-up model wins over both the worker's and the agent's own
  // field; a native agent uses the worker's. The maker before the slash is left out.
  expect(workerModelLabel({ model: 'other', agent }, () => 'z-ai/glm-4.6')).toBe('GLM 4.6')
  expect(workerModelLabel({ model: 'maker/gpt-5', agent: { kind: 'native' } })).toBe('GPT 5')
})

describe('a conversation is called', () => {
  const state = (title: string | null, ...texts: string[]) => ({
    ...initialThreadState({ threadId: 't' }),
    title,
    entries: new EntryList(texts.map((text, at) => ({ kind: 'person', id: `${at}`, text }) as PersonEntry)),
  })
  // Longer than 60 characters, so that the case of the cut name below really cuts it; the title
  // then comes from the first whole sentence of the message.
  const message = 'Fix the old build. Please look at the parser and tell me why it fails on empty input'
  test.each([
    ['by its own name', state('Parser  trouble', message), null, 'Parser trouble'],
    ['by its listed name', state(null), { title: 'Listed' }, 'Listed'],
    [
      'by the sentence that its cut name begins with',
      state(`${message.slice(0, 60)}…`, message),
      null,
      'Fix the old build',
    ],
    ['without whom it speaks to', state('New thread', '@Vuzez fix the build. Then run tests'), null, 'fix the build'],
    [
      'by what a person wrote',
      state('{"type":"current_time"}', '{"type":"current_time"}', ' '),
      { preview: 'Hi' },
      'Hi',
    ],
    [
      'by the question that it begins with',
      state(null, 'Why is it so slow? I measured it.'),
      null,
      'Why is it so slow?',
    ],
    ['by the line after a mention', state(null, '@Vuzez \nFix the build'), null, 'Fix the build'],
    ['nothing in particular', state(null, '{"type":"current_folder"}'), null, 'New session'],
  ])('%s', (_, thread, listed, title) => expect(conversationTitle(thread, listed)).toBe(title))
})
