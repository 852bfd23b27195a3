/*
 * Checks how profiles are listed, copied, written as TOML and exchanged with the Engine. The list
 * and draft tests call pure functions, while the client tests put a fake host in place of the
 * Engine, which answers as each case says and records what was sent. Tables of cases pair an input
 * or answer with the state expected of it.
 */
import { parse } from 'smol-toml'
import { expect, test } from 'vitest'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createAgentProfile, readAgentProfileDocument, saveAgentProfileDocument } from './client.ts'
import { agentProfileCopyDraft, agentProfileToml } from './draft.ts'
import { type AgentProfile, agentProfileOf, copyProfileId, filterAgentProfiles } from './profiles.ts'

/**
 * The origin 'x' is in no group, so a row falls back to 'built_in' unless a case names another.
 */
const row = (id: string, more = {}) =>
  agentProfileOf({ id, display_name: null, description: null, origin: 'x', ...more })

// The third case holds a backslash and an n, not a line break, and still ends its line there. In
// the last, 300 letters become 277 and three dots, which makes the limit of 280.
test.each([
  [row('agent-planner'), { name: 'Agent planner', description: '', group: 'built_in' }],
  [row('_', { display_name: ' ', origin: 'claude' }), { name: '_', group: 'other_apps' }],
  [
    row('a', { description: '\n\nFirst  line\\nSecond', origin: 'config' }),
    { description: 'First line', group: 'personal' },
  ],
  [row('a', { description: 'a'.repeat(300) }), { description: `${'a'.repeat(277)}...` }],
])('%j is shown as %j', (profile, shown) => expect(profile).toMatchObject(shown))

test('what a folder brings is hidden until the folder is trusted, and a query finds ids', () => {
  const all = [row('own', { origin: 'project' }), row('planner', { display_name: 'Ann' })]
  const ids = (...more: [boolean, string?]) => filterAgentProfiles(all, ...more).map(({ id }) => id)
  // 'Ann' does not contain the query, so 'planner' is found by its id, after the query is trimmed
  // and put in small letters.
  expect([ids(true), ids(false), ids(true, ' PLAN ')]).toEqual([['own', 'planner'], ['planner'], ['planner']])
})

// The second id becomes '--fancy-name-' and loses its leading dashes, but the last one stays,
// hence the double dash. Nothing is left of '!?', so 'profile' stands in. The 52 letters kept of
// 70 leave room for a suffix within the 64 that an id may have.
test.each([
  ['Planner', ['planner-copy'], 'planner-copy-2'],
  ['--Fancy Name!', [], 'fancy-name--copy'],
  ['!?', [], 'profile-copy'],
  ['a'.repeat(70), [], `${'a'.repeat(52)}-copy`],
])('a copy of %j beside %j is %j', (id, taken, copy) => expect(copyProfileId(id, new Set(taken))).toBe(copy))

test('a copy has a free id when a hundred copies are there', () => {
  // These are 'a-copy' and 'a-copy-2' to 'a-copy-99', every numbered name that is tried, so the id
  // has to end in characters from the clock.
  const taken = new Set(Array.from({ length: 99 }, (_, n) => (n ? `a-copy-${n + 1}` : 'a-copy')))
  expect(copyProfileId('a', taken)).toMatch(/^a-[0-9a-z]{6}$/)
})

const ann: AgentProfile = { id: 'ann', name: 'Ann', description: 'Listed', group: 'project' }

test('a copy takes over what the document says, in each of its forms', () => {
  const copy = (text: string | null) => agentProfileCopyDraft(ann, text, new Set())
  const plain = { id: 'ann-copy', name: 'Ann (copy)', description: 'Listed', instructions: '' }
  expect(copy(null)).toEqual(plain)
  expect(copy('a = = b')).toEqual(plain)
  expect(copy('persona = "Old."\nmodel = "m"')).toEqual({ ...plain, instructions: 'Old.', model: 'm' })
  expect(copy('persona = "Old."\n[instructions]\ntext = "New."').instructions).toBe('New.')
  // The role's description loses to the listed one, as the document has none at its top level.
  const role = '[role]\nname = "planner"\ndescription = "No"\ninstructions = "Plan."'
  expect(copy(role)).toEqual({ ...plain, instructions: 'Plan.', baseRole: 'planner' })
})

test('its file says the same again', () => {
  const draft = { id: ' b ', name: '', description: 'It’s "good"\\', instructions: ' Two\nlines ', baseRole: 'test' }
  const text = agentProfileToml(draft)
  // The empty name leaves no line between the id and the description.
  expect(text).toMatch(/^id = "b"\ndescription/)
  const { description, instructions } = draft
  expect(parse(text)).toEqual({ id: 'b', description, base_role: 'test', instructions: { text: instructions.trim() } })
})

const document = {
  id: 'a',
  kind: 'profile',
  origin: 'project',
  path: '/a.toml',
  text: 'x',
  revision: 'r1',
  writable: true,
}
/**
 * Its message matters: a 404 with words is 'missing', and the bare one below is 'unavailable'.
 */
const worded = (status: number) => refusal(status, 'code', 'No.')

test.each([
  [ok(document), 'ready'],
  [ok({ ...document, id: 'b' }), 'refused'],
  [ok({ ...document, path: null }), 'refused'],
  [ok({ ...document, revision: 'a b' }), 'refused'],
  [worded(404), 'missing'],
  [{ status: 404, body: 'not found' }, 'unavailable'],
  [worded(403), 'refused'],
  [worded(501), 'unavailable'],
])('reading a document that is answered %j is %s', async (answer, state) => {
  const { host } = createFakeHost(() => answer)
  expect((await readAgentProfileDocument(host, 'a')).state).toBe(state)
})

// The text sent is 'y'. The second answer still has 'x', so it is no proof of a save.
test.each([
  [ok({ ...document, text: 'y', activation: { state: 'applied' } }), { state: 'saved' }],
  [ok({ ...document, activation: { state: 'applied' } }), { state: 'unconfirmed' }],
  [worded(412), { state: 'conflict' }],
  [
    { status: 500, body: { error: 'n'.repeat(2000) } },
    { state: 'failed', detail: 'n'.repeat(1000) },
  ],
])('saving one that is answered %j is %j', async (answer, told) => {
  const { host, sent } = createFakeHost(() => answer)
  expect(await saveAgentProfileDocument(host, document as never, 'y')).toMatchObject(told)
  // Exactly one request goes out, with the revision that was read before.
  expect(sent).toMatchObject([{ ifMatch: 'r1', body: { text: 'y' } }])
})

// The number answers the GET that looks for the file; the list names the requests that may follow
// from it. 'Planner' fails on its capital letter before anything is sent.
test.each([
  ['Planner', 404, 'invalid', []],
  [' planner ', 404, 'created', ['GET', 'PUT']],
  ['planner', 200, 'taken', ['GET']],
  ['planner', 500, 'failed', ['GET']],
])('a new profile %j whose file answers %i is %s', async (id, status, told, methods) => {
  const { host, sent } = createFakeHost((request) => {
    if (request.method === 'PUT') return ok({ path: 'p', revision: 'r' })
    return status === 200 ? ok({ content: 'broken =' }) : worded(status)
  })
  expect(await createAgentProfile(host, '/work', { id, name: '', description: '', instructions: '' })).toBe(told)
  expect(sent.map(({ method }) => method)).toEqual(methods)
  if (told === 'created') expect(sent[1]!.body).toMatchObject({ path: '.ridavuz/agents/planner.toml' })
})
