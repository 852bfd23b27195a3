/*
 * Checks the rules of this folder without drawing anything: writing and splitting command lines,
 * judging and merging rows, planning and sending an edit, and waiting for a restart. Requests go
 * to a fake host that answers from a function and records what was sent, so the tests can compare
 * revisions and bodies. The wait runs on a test clock that moves only when told to.
 */
import { describe, expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { McpServerDetail } from '#core/engine/connectors.ts'
import type { HostState } from '#core/records/hostState.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { canWriteTarget, connectorTargetText, destinationFromTarget, splitCommandLine } from './destination.ts'
import { beginEdit, type ConnectorEdit, isTargetFixed, planEdit } from './edit.ts'
import { mergePairRows, newPairRow, type PairRow, pairRowsIssue, savedPairRows } from './pairs.ts'
import { saveEdit } from './saveEdit.ts'
import { awaitConnectorRestart } from './token.ts'

const stored = (command: string, ...args: string[]) => ({ command, args, url: null, transport: null })

// The third line reads back as `run`, `{"a":"it` and `s"}'`, because the apostrophe closes the
// single quotes early: three words instead of two. The fourth reads back unchanged, but is refused
// for its line break.
test.each<[words: string[], line: string, canWrite: boolean]>([
  [['run', '/a b/c', ''], 'run "/a b/c" ""', true],
  [['run', '{"a":1}'], `run '{"a":1}'`, true],
  [['run', `{"a":"it's"}`], `run '{"a":"it's"}'`, false],
  [['run', 'a\nb'], 'run "a\nb"', false],
])('%j is written as %s', ([command = '', ...args], line, canWrite) => {
  expect(connectorTargetText(stored(command, ...args))).toBe(line)
  expect(canWriteTarget(stored(command, ...args))).toBe(canWrite)
  if (canWrite) expect(splitCommandLine(line)).toEqual([command, ...args])
})

test('an address keeps how it is spoken to, but for the old way', () => {
  const http = { command: null, args: [], url: 'https://a.b', transport: 'streamable-http' }
  expect(destinationFromTarget('http', ' https://c.d ', http).transport).toBe('streamable-http')
  // An `sse` transport must not stay behind when the kind is now `http`.
  expect(destinationFromTarget('http', 'https://c.d', { ...http, transport: 'sse' }).transport).toBeNull()
})

/**
 * Each row gets a key of its own from `newPairRow`; `more` can make it a saved one or one being
 * replaced.
 */
const row = (name: string, value: string, more: Partial<PairRow> = {}) => ({ ...newPairRow(name), value, ...more })

// Variable names are case-sensitive, so `a` may stand beside `A`, while `A ` is a duplicate once
// trimmed. Header names are compared in lower case, so `x-one` repeats `X-One`. A saved row needs
// no value, hence no issue for `B`.
test.each([
  ['env', [row('', 'x')], 'connectors.env.need_name'],
  ['env', [row('1A', 'x')], 'connectors.env.bad_name'],
  ['env', [row('A', 'x'), row('a', 'x'), row('A ', 'x')], 'connectors.env.duplicate'],
  ['env', [row('A', ' ')], 'connectors.env.empty'],
  ['env', [row('A', 'x'), ...savedPairRows(['B'])], undefined],
  ['header', [row('X-One', 'A'), row('x-one', 'B')], 'connectors.env.duplicate'],
  ['header', [row('X One', 'A')], 'connectors.headers.bad_name'],
  ['header', [row('X-One', 'two words')], 'connectors.headers.bad_variable'],
] as const)('%s %#: %s', (kind, rows, issue) => {
  expect(pairRowsIssue(rows, kind)?.key).toBe(issue)
})

test('what others save and remove leaves what is typed', () => {
  // The cast is needed because the helper returns a plain array, whose elements may be undefined
  // to the type checker.
  const [kept, gone] = savedPairRows(['KEPT', 'GONE']) as [PairRow, PairRow]
  const rows = [
    kept,
    gone,
    row('LOST', 'typed', { saved: true, replacing: true }),
    row('NEW ', 'mine'),
    row('OWN', 'x'),
  ]
  // `GONE` held nothing typed and is dropped. `LOST` is no longer saved but has a value, so it
  // becomes a new row. `NEW ` now exists elsewhere, so its trimmed name counts as saved and its
  // value as a replacement. `THEIRS` is added at the end.
  const merged = mergePairRows(rows, ['KEPT', 'NEW', 'THEIRS'])
  expect(merged.map(({ name, value, saved, replacing }) => [name, value, saved, replacing])).toEqual([
    ['KEPT', '', true, false],
    ['LOST', 'typed', false, false],
    ['NEW', 'mine', true, true],
    ['OWN', 'x', false, false],
    ['THEIRS', '', true, false],
  ])
})

describe('editing', () => {
  const detail = (more: object = {}) =>
    McpServerDetail.parse({ name: 'a', revision: 'r1', command: 'run', env_keys: ['KEY', 'OTHER'], ...more })
  // `changes` replaces whole fields: an `env` without `OTHER` means that the person has removed
  // that row.
  const edited = (changes: Partial<ConnectorEdit>, more?: object): ConnectorEdit => ({
    ...beginEdit(detail(more)),
    ...changes,
  })
  const replaced = (name: string, value: string) => row(name, value, { saved: true, replacing: true })

  // Values are sent as a set, so one new value beside an untouched saved one is an issue, while
  // removing the other row settles it. Moving the connector sends the set too, which is why a new
  // command alone already asks for the saved values.
  test.each<[name: string, edit: ConnectorEdit, issue: string | undefined]>([
    ['nothing', edited({}), undefined],
    ['no command', edited({ target: ' ', touched: true }), 'connectors.edit.need_command'],
    [
      'one value of two',
      edited({ env: [replaced('KEY', 'x'), ...savedPairRows(['OTHER'])] }),
      'connectors.env.replace_all',
    ],
    ['one value, the other removed', edited({ env: [replaced('KEY', 'x')] }), undefined],
    ['another command with saved values', edited({ target: 'other', touched: true }), 'connectors.edit.retarget'],
    [
      'another address with a token',
      edited(
        { target: 'https://b.c', touched: true },
        { command: null, url: 'https://a.b', env_keys: [], has_bearer_token_env_var: true },
      ),
      'connectors.edit.retarget_token',
    ],
  ])('%s', (_, edit, issue) => expect(planEdit(edit).issue?.key).toBe(issue))

  test('variables can change beside a command that can’t be written in a line', () => {
    // Removing both rows makes `sendsEnv` true, and no row is left whose value would be missing.
    // The target is fixed, so it isn't checked for validity.
    const edit = edited({ env: [] }, { args: [`{"a":"it's"}`] })
    expect(isTargetFixed(edit)).toBe(true)
    expect(planEdit(edit)).toMatchObject({ retarget: false, sendsEnv: true, issue: null })
  })

  // `OTHER` is left out and both remaining rows have values, so the plan has no issue and saving
  // takes two requests.
  const moved = () =>
    edited({ target: 'other --flag', touched: true, env: [replaced('KEY', 'secret'), row('NEW', 'x')] })

  test('a new place stands before it gets its values', async () => {
    const { host, sent } = createFakeHost(() => ok({ revision: 'r2' }))
    expect(await saveEdit(host, 'a', moved())).toEqual({ ok: true, values: ['secret', 'x'] })
    // The move goes out under `r1` with an empty `env`; the values follow under `r2`, the revision
    // that the first answer returned.
    expect(sent.map(({ ifMatch, body }) => [ifMatch, body])).toEqual([
      ['r1', { command: 'other', args: ['--flag'], url: null, transport: null, env: {} }],
      ['r2', { env: { KEY: 'secret', NEW: 'x' } }],
    ])
  })

  test('whoever has saved half of it is told so, and saves the rest', async () => {
    // Only the request under `r1` succeeds, so the move is saved and the values are refused;
    // reading then shows the new command without variables.
    const { host } = createFakeHost(({ method, ifMatch }) => {
      if (method === 'GET') return ok(detail({ command: 'other', args: ['--flag'], env_keys: [], revision: 'r3' }))
      return ifMatch === 'r1' ? ok({ revision: 'r2' }) : refusal(500)
    })
    const outcome = await saveEdit(host, 'a', moved())
    // Fails the test with a clear message, and narrows the type so that `problem` and `edit` can
    // be read below.
    if (outcome.ok) throw new Error('It was only half saved')
    expect(outcome.problem).toContain('the settings below weren’t')
    // The target now equals what is stored, so saving again sends just the two values.
    expect(planEdit(outcome.edit)).toMatchObject({ retarget: false, sendsEnv: true, issue: null })
    expect(outcome.edit.env.map(({ name, value }) => [name, value])).toEqual([
      ['KEY', 'secret'],
      ['NEW', 'x'],
    ])
  })

  test('a change elsewhere keeps the edits, and no problem repeats a secret', async () => {
    // `OTHER` is missing from these rows, and the fresh detail no longer has it either, so one row
    // remains after merging.
    const edit = edited({ env: [replaced('KEY', 'secret')] })
    const { host } = createFakeHost(({ method }) =>
      method === 'GET' ? ok(detail({ revision: 'r9', env_keys: ['KEY'] })) : refusal(412),
    )
    expect(await saveEdit(host, 'a', edit)).toMatchObject({
      edit: { detail: { revision: 'r9' }, env: [{ value: 'secret' }] },
      problem: expect.stringContaining('changed elsewhere'),
    })
    // The refusal repeats the typed `secret`, so the general text has to appear in its place.
    const echo = createFakeHost(() => refusal(400, 'x', 'KEY=secret is wrong'))
    expect(await saveEdit(echo.host, 'a', edit)).toMatchObject({ problem: 'Couldn’t save this. Try again.' })
  })
})

// The number is how many milliseconds pass before the wait may end; 0 stands for the case where
// the engine's own states end it.
test.each([
  ['once the Engine is back', ['starting', 'ready'], 0],
  ['soon, if it never left', ['ready'], 5000],
  ['in the end, if it stays away', ['starting'], 90_000],
])('waiting for a restart ends %s', async (_, states, ms) => {
  const { host, setEngine } = createFakeHost()
  const clock = createTestClock()
  const heard: string[] = []
  // Not awaited, because the clock is moved on only further down.
  void awaitConnectorRestart(
    { ...host, state: async () => ({ engine: { state: 'ready' } }) as HostState },
    'a',
    (name) => void heard.push(name),
    undefined,
    clock,
  )
  for (const state of states) setEngine(state as 'ready')
  if (ms > 0) {
    // Stops one millisecond short, so an end that comes too early is caught: at 4999 nothing has
    // been heard, at 5000 it has.
    await clock.advance(ms - 1)
    expect(heard).toEqual([])
  }
  await clock.advance(1)
  expect(heard).toEqual(['a'])
  // No timer may be left waiting on the clock once the wait has ended, whichever way it did.
  expect(clock.waiting).toBe(0)
})
