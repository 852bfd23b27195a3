/*
 * Runs the schemas on hand-made values and checks what they take, refuse or change. Most tests
 * need only a yes or no and go through one shared helper, which drops the reason; the table of
 * requests compares the text of the issues, so a row also tells why. A few tests parse instead, to
 * see the value that comes out. No test changes the shared values, so their order doesn't matter.
 */
import { expect, test } from 'vitest'
import type { z } from '#core/schema.ts'
import { AccountDeletion, UserDataExport } from './account.ts'
import { BrowserPrefsPatch } from './browser.ts'
import { FloatingCommand, FloatingSnapshot } from './floating.ts'
import { HostState } from './hostState.ts'
import { ATTACHMENT_LIMITS } from './images.ts'
import { ShortcutBindings } from './preferences.ts'
import { RequestEnvelope, RequestResult } from './requests.ts'
import { StreamSubscription } from './streams.ts'

const uuid = '0b7c1d2e-3f40-4a5b-8c6d-7e8f90a1b2c3'
const hash = '0f'.repeat(32)
const accepts = (schema: z.ZodType, value: unknown) => schema.safeParse(value).success

const binding = { workspaceId: 'w', capabilityVersion: '1', executionAuthority: 'a@b' }
/**
 * Twelve times two digits make the 24 that a kept artifact's id needs. The path pattern ends at
 * /download, so the row that adds ?x is no kept download and is refused for the binding it brings.
 */
const artifact = `/api/runs/run:1/artifacts/artifact_${'0a'.repeat(12)}/download`
const revision = 'ifMatch: This revision is not valid for this resource'
/**
 * One message serves both directions: a kept download without its binding, and a binding on any
 * other request.
 */
const kept = 'artifactBinding: A kept artifact download requires its execution binding and account'

// A request, what goes with it, and what is wrong with it.
test.each<[request: string, more: object, wrong: string]>([
  ['engine GET /v1/threads?limit=1', { expectedWorkspace: null }, ''],
  ['engine GET v1/threads', {}, 'path'],
  ['engine POST /v1/threads', { body: { deep: [null] }, operationKey: 'vl-12345' }, ''],
  ['engine POST /v1/threads', { operationKey: 'short' }, 'operationKey'],
  ['engine POST /v1/threads', { header: 'x' }, 'Unrecognized'],
  [
    'platform GET /api/me',
    { expectedWorkspace: '/a' },
    'expectedWorkspace: A workspace expectation belongs to an Engine request',
  ],
  ['platform GET /api/me', { accountId: 'p', accountIncarnation: uuid }, ''],
  [
    'platform GET /api/me',
    { accountIncarnation: uuid },
    'accountIncarnation: An account incarnation requires a Platform account',
  ],
  ['engine GET /v1/goals', { accountId: 'p', accountIncarnation: uuid }, 'accountIncarnation: An account'],
  [`platform GET ${artifact}`, { artifactBinding: binding, accountId: 'p', accountIncarnation: uuid }, ''],
  [`platform GET ${artifact}`, { accountId: 'p', accountIncarnation: uuid }, kept],
  [`platform GET ${artifact}?x`, { artifactBinding: binding, accountId: 'p', accountIncarnation: uuid }, kept],
  ['platform GET /api/me', { artifactBinding: binding }, kept],
  ['engine PATCH /v1/threads/a', { ifMatch: 42 }, ''],
  ['engine PATCH /v1/threads/a', { ifMatch: 1_000_000_000 }, 'ifMatch'],
  ['engine PATCH /v1/threads/a', { ifMatch: 'new' }, revision],
  ['engine PATCH /v1/threads/a', { ifMatch: `mcp-v1-${hash}` }, ''],
  ['platform PUT /api/organizations/o/usage-cap', { ifMatch: 'mcp-v1-absent' }, ''],
  ['platform PUT /api/organizations/o/usage-cap', { ifMatch: 'new' }, revision],
  ['engine PATCH /v1/ossels/abc', { ifMatch: 'new' }, ''],
  ['engine PUT /v1/vuzez/soul', { ifMatch: hash }, ''],
  ['engine PUT /v1/vuzez/soul', { ifMatch: hash.toUpperCase() }, revision],
  ['engine PUT /v1/vuzez/soul?agent=a', { ifMatch: hash }, revision],
  ['engine PUT /v1/ossels/a%2fb', { ifMatch: 'new' }, revision],
  ['engine PUT /v1/fleet/profiles/a/document', { ifMatch: 'anything' }, ''],
  ['engine PUT /v1/fleet/profiles/a/document', { ifMatch: 'with "quotes"' }, 'ifMatch'],
])('%s %j', (request, more, wrong) => {
  const [target, method, path] = request.split(' ')
  const { error } = RequestEnvelope.safeParse({ target, method, path, ...more })
  // An unknown key is reported on the record itself, with an empty path, so its text begins with
  // the message; a refused field puts its name before it. A request that passes has no error and
  // gives an empty text.
  const found = (error?.issues ?? []).map((issue) => [...issue.path, issue.message].join(': ')).join('; ')
  // Every text contains the empty one, so toContain would let a refused request through here; rows
  // that must pass need the exact comparison.
  if (wrong === '') expect(found).toBe('')
  else expect(found).toContain(wrong)
})

test('an answer says that it is empty', () => {
  expect(accepts(RequestResult, { status: 204, body: null })).toBe(true)
  expect(accepts(RequestResult, { status: 204 })).toBe(false)
})

test('streams of three kinds', () => {
  // The lists below try this stream at its edges: 91 characters after fev1_ pass and 92 don't, a
  // limit of 100 passes and 101 doesn't. A number as cursor passes with the mail channel and a
  // workspace, and is refused in the values that lack the workspace.
  const fleet = { stream: 'engine-fleet', id: 'r', limit: 100 }
  const good = [
    { stream: 'engine-thread', id: 'th_1', cursor: null },
    { stream: 'conversation', id: 'c', cursor: '12' },
    { ...fleet, cursor: `fev1_${'a'.repeat(91)}` },
    { ...fleet, channel: 'mail', cursor: 0, expectedWorkspace: '/a' },
  ]
  const bad = [
    { stream: 'engine-thread', id: '..', cursor: null },
    { stream: 'engine-thread', id: 'a/b', cursor: null },
    { stream: 'engine-thread', id: 'th_1' },
    { stream: 'conversation', id: 'c', cursor: -1 },
    { ...fleet, cursor: 'fev1_' },
    { ...fleet, cursor: `fev1_${'a'.repeat(92)}` },
    { ...fleet, cursor: 5 },
    { ...fleet, channel: 'mail', cursor: 0 },
    { ...fleet, channel: 'mail', cursor: 0, expectedWorkspace: '/a', limit: 101 },
  ]
  // Filtering leaves the values that went wrong, so a failure prints them instead of a bare false.
  expect(good.filter((value) => !accepts(StreamSubscription, value))).toEqual([])
  expect(bad.filter((value) => accepts(StreamSubscription, value))).toEqual([])
})

test('the host state is closed, down to the person', () => {
  const state = {
    replay: false,
    engine: { state: 'ready', source: 'launched', commit: null, version: '0.10.5', message: null },
    account: { signedIn: true, person: { id: 'p', name: 'Ada', initials: 'AL' }, incarnation: uuid },
    workspace: '/a',
    updatedEngine: false,
  }
  // Replaces the whole account, so the incarnation goes too. It is optional, and the org case
  // shows that such a state still passes; the refusals therefore come from the one changed field
  // of the person.
  const withPerson = (more: object) => ({
    ...state,
    account: { signedIn: true, person: { ...state.account.person, ...more } },
  })
  expect(accepts(HostState, state)).toBe(true)
  expect(accepts(HostState, withPerson({ org: 'x' }))).toBe(true)
  expect(accepts(HostState, withPerson({ initials: 'ADAL' }))).toBe(false)
  expect(accepts(HostState, withPerson({ token: 'x' }))).toBe(false)
  expect(accepts(HostState, { ...state, unreadableSessions: 0 })).toBe(false)
})

test('records of the platform keep what they do not name', () => {
  const given = {
    threads: [],
    export: {
      manifest: { format: 'ridavuz.user-data-export', version: 1 },
      profile: { id: 'p', name: 'Ada' },
      exportedAt: '2026-01-02T03:04:05+01:00',
      runs: [1],
    },
  }
  // Equality with the input shows that nothing was stripped on the way, at the top or inside the
  // export.
  expect(UserDataExport.parse(given)).toEqual(given)
  expect(accepts(UserDataExport, { export: { ...given.export, exportedAt: '2026-01-02' } })).toBe(false)

  const deletion = { userId: 'p', status: 'executing' }
  expect(AccountDeletion.parse({ ...deletion, blockerCode: ' legal ', by: 'x' })).toMatchObject({
    blockerCode: 'legal',
    by: 'x',
  })
  // A bad code must not cost the record: parse would throw if it did, so the loop shows that the
  // record survives and the code counts as missing.
  for (const blockerCode of [' ', 7, null]) {
    expect(AccountDeletion.parse({ ...deletion, blockerCode }).blockerCode).toBeUndefined()
  }
})

test('the floating window: rows that can be allowed, questions with pictures', () => {
  const row = { id: 'a', title: '', state: 'needs_you', mark: 'lantern', word: '' }
  const snapshot = (rows: object[]) => ({
    ...{ name: 'V', caption: '', label: '', mark: null, act: 'rest', state: 'resting', agents: 0, kind: null },
    ...{ turn: null, spans: [], failed: null, unread: 0, color: '#00ff7f', rows },
  })
  expect(accepts(FloatingSnapshot, snapshot([{ ...row, approvalId: 'x', subject: 'ls' }]))).toBe(true)
  expect(accepts(FloatingSnapshot, snapshot([{ ...row, subject: 'x'.repeat(401) }]))).toBe(false)
  expect(accepts(FloatingSnapshot, snapshot(Array(9).fill(row)))).toBe(false)

  // Only the length matters, since the schema doesn't decode. 4,194,304 bytes give 1,398,102
  // groups of four, so 5,592,408 characters, exactly the limit. One or two bytes more still fit
  // the last group; three more begin another and go past it.
  const picture = (bytes: number) => ({ mime: 'image/png', dataBase64: 'A'.repeat(Math.ceil(bytes / 3) * 4) })
  const ask = (...images: object[]) => ({ kind: 'ask', text: ' why? ', images })
  expect(FloatingCommand.parse({ kind: 'ask', text: ' why? ' })).toEqual({ kind: 'ask', text: 'why?' })
  expect(accepts(FloatingCommand, { kind: 'ask', text: '  ' })).toBe(false)
  expect(accepts(FloatingCommand, ask(picture(ATTACHMENT_LIMITS.bytes)))).toBe(true)
  expect(accepts(FloatingCommand, ask(picture(ATTACHMENT_LIMITS.bytes + 3)))).toBe(false)
  // Each picture has 4,000,000 characters and would pass alone; together they exceed the 6,990,548
  // that one message may hold.
  expect(accepts(FloatingCommand, ask(picture(3_000_000), picture(3_000_000)))).toBe(false)
  expect(accepts(FloatingCommand, { kind: 'approve', id: 'a', approvalId: 'b', decision: 'always' })).toBe(false)
})

test('a page can change only what is its own', () => {
  expect(accepts(BrowserPrefsPatch, { openLinksIn: 'builtin' })).toBe(true)
  expect(accepts(BrowserPrefsPatch, { downloadDir: '/etc' })).toBe(false)
  expect(accepts(ShortcutBindings, { 'app.settings': ['Mod+,'], 'app.new': [] })).toBe(true)
  // The pattern is on the keys, so one capital letter fails the record even with an empty list.
  expect(accepts(ShortcutBindings, { 'App.settings': [] })).toBe(false)
})
