/*
 * Checks the rules of the home page as plain functions, without rendering anything. The page cases
 * start from one set of facts that counts as ready and override only what a case is about, so a
 * changed base shifts many of them at once. The remaining cases pass small hand-made lists and
 * compare the exact order and spelling that come back.
 */
import { expect, it } from 'vitest'
import type { EngineProvider } from '#core/engine/providers.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { distinctFolders, splitFolder } from './folders.ts'
import { type HomeFacts, homeDraftKey, homeHeading, homePageState } from './pageState.ts'
import { quickSetupChoices } from './quickSetup.ts'
import { recentRows } from './RecentSessions.tsx'

const usual: HomeFacts = {
  host: hostState(),
  start: { place: 'this-mac', environment: null, branch: null, places: false },
  config: { model: 'tern', effort: null, permission: null },
  workspace: { folder: '/work', trusted: true, branch: null, repo: false, missing: false },
  trustSkipped: false,
  hasChoice: false,
  isLate: false,
}
const untrusted = { ...usual.workspace!, trusted: false }
const noModel = { ...usual.config!, model: null }
/**
 * A cloud place without its environment counts as gone; the next constant adds the environment and
 * so makes the same place usable.
 */
const gone = { ...usual.start, place: 'cloud:e1' }
const cloud = { ...gone, environment: { id: 'e1', name: 'Harbour' }, branch: 'next' }

// The cases pin the order of the checks. An environment is ready even with no folder and no
// Engine, and distrust is reported before a missing model, which shows only once trust was
// skipped.
it.each<[string, Partial<HomeFacts>]>([
  ['no_folder', { start: gone }],
  ['ready', { start: cloud, host: hostState({ workspace: null }, null, 'unavailable') }],
  ['blocked', { host: hostState({}, null, 'unavailable') }],
  ['trust', { workspace: untrusted, config: noModel }],
  ['no_model', { workspace: untrusted, config: noModel, trustSkipped: true }],
  ['ready', { workspace: untrusted, host: hostState({ homeFolder: true }) }],
  ['ready', { config: noModel, hasChoice: true }],
])('is %s (case %#)', (state, facts) => expect(homePageState({ ...usual, ...facts })).toBe(state))

// The name is trimmed and split at whitespace. One @ anywhere drops the whole name, even though
// the first word of the second example would do.
it('greets by the first name, and never by an address', () => {
  const greeting = (name: string) => homeHeading('ready', { ...usual, host: hostState({}, name) })
  expect(greeting(' Mara  Lindqvist')).toBe(translate('empty.welcome_named', { name: 'Mara' }))
  expect(greeting('Mara mara@example.org')).toBe(translate('empty.welcome'))
})

// With the scratch folder there is no chosen folder, so the key ends empty. A project goes in
// front of the place and doesn't replace it.
it('keeps a draft for each place', () => {
  expect(homeDraftKey(hostState({ scratchFolder: '/work' }), usual.start)).toBe('new:folder:')
  expect(homeDraftKey(usual.host, cloud, { id: 'p', name: '' })).toBe('new:project:p:environment:e1')
})

// Covers a long parent cut in its middle, a trailing backslash, and a root that is its own name.
it.each([
  ['/Users/me/projects/clients/acme/very-long-folder-name/sub/app', 'app', '~/projects/cli…long-folder-name/sub'],
  ['C:\\Users\\me\\code\\app\\', 'app', '~\\code'],
  ['/app', 'app', ''],
  ['/', '/', ''],
])('tells %s as %s in %s', (path, name, parent) => expect(splitFolder(path)).toEqual({ name, parent }))

// '/private/tmp/x' and '/tmp/x/' are one folder, but '/privateer' only looks alike. Blank paths
// and the scratch folder drop out, and '/a' keeps its first spelling.
it('lists a folder once, spelled as the window has it', () => {
  const paths = ['/private/tmp/x', '/privateer/tmp/x', ' ', '/tmp/x/', '/scratch/', '/a', '/a/']
  expect(distinctFolders(paths, '/tmp/x/', '/scratch')).toEqual(['/tmp/x/', '/privateer/tmp/x', '/a'])
})

// Each mark is a row, with its position as id. Rows that need the person come first, and five of
// them are all listed; resting rows only fill up to four.
it.each([
  ['.!....', '1 0 2 3'],
  ['.!!!!!.', '1 2 3 4 5'],
])('lists of %s the rows %s', (marks, ids) => {
  const rows = [...marks].map((mark, at) => ({ id: `${at}`, row: { state: mark === '!' ? 'needs_you' : 'resting' } }))
  const listed = recentRows(rows as RosterRow[])
  expect(listed.map(({ id }) => id).join(' ')).toBe(ids)
})

it('offers working providers first, and the account’s model before any other', () => {
  const provider = (id: string, credentialState: string, more: object = {}) =>
    ({ id, display_name: id, default_model: `${id}-1`, credentialState, ...more }) as EngineProvider
  const providers = [
    provider('brellum', 'missing'),
    provider('old', 'missing', { display_name: 'old (legacy alias)' }),
    provider('one', 'configured'),
    provider('one', 'configured', { model_provider_id: 'one-eu', display_name: 'one (EU)' }),
    provider('two', 'no_auth'),
    provider('three', 'no_auth'),
  ]
  // 'three' is missing from quick but counted in total. The two entries of 'one' count once and
  // the legacy alias not at all, which leaves four.
  const { quick, total, readyDefault } = quickSetupChoices(providers, 'two', null)
  expect([quick.map(({ id }) => id), total, readyDefault?.model]).toEqual([['two', 'one', 'brellum'], 4, 'two-1'])
  // The route picks the second 'one' although 'two' is current, and the model's name is trimmed.
  const account = { model: ' big ', model_provider: 'one', model_provider_id: 'one-eu' }
  expect(quickSetupChoices(providers, 'two', account).readyDefault).toEqual({ provider: providers[3], model: 'big' })
})
