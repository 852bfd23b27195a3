/*
 * Runs the plugin flows, the shared list and some requests against a fake host. For the flows,
 * engine feeds prepared details to successive readings and done lists the steps that were sent, so
 * a test sees both the outcome and what was never asked. For the list, watched holds each request
 * open until the test answers it, which lets answers come in any order.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { onPluginsChanged } from './changes.ts'
import { removePlugin, trustAndEnablePlugin, turnOnPlugin, updatePlugin } from './flows.ts'
import { createPluginsStore } from './installed.ts'
import { addMarketplace, allowNetworkHost } from './requests.ts'

const trusted = { trust_status: 'trusted', enabled: true, staged: true, content_hash: 'one' }
const changed = { ...trusted, trust_status: 'content-changed', enabled: false, content_hash: 'two' }

/** Each reading of the plugin answers the next of the details, the last one again and again. */
function engine(details: object[], answers: Record<string, RequestResult> = {}) {
  // A copy, since shift would otherwise take the details out of the caller's own array.
  const left = [...details]
  const fake = createFakeHost((_, line) => {
    if (line !== 'GET /v1/apps/plugins/a') return answers[line.replace('/v1/apps/plugins/a', '')] ?? ok()
    // The detail is spread last, so a case can replace the review or any other default.
    return ok({ id: 'user/a', name: 'a', review: { token: 'seen' }, ...(left.length > 1 ? left.shift() : left[0]) })
  })
  // Readings are left out. A step goes by the last part of its path, except a deletion, whose path
  // ends in the plugin's name.
  const done = () =>
    fake.sent
      .filter(({ method }) => method !== 'GET')
      .map(({ method, path }) => (method === 'DELETE' ? 'delete' : path.split('/').at(-1)))
  return { fake, api: fake.host, done }
}

// The columns are the detail, the tokens handed over and the steps expected; no steps also means a
// result that isn't ok. In the third case the review token fits, but the detail names no host
// services, so 'service' matches nothing.
test.each([
  ['reviewed just now', {}, ['seen'], ['trust', 'enable']],
  ['another by now', {}, ['old'], []],
  ['with another service than was seen', { review: { token: 'seen' } }, ['seen', 'service'], []],
  ['never reviewed', {}, [], []],
  ['trusted already', trusted, [], ['enable']],
  ['of no use here', { ...trusted, compatibility: 'unsupported' }, [], []],
] as const)('a plugin that is %s', async (_, detail, tokens, steps) => {
  const { api, done } = engine([detail])
  expect((await trustAndEnablePlugin(api, 'a', ...tokens)).ok).toBe(steps.length > 0)
  expect(done()).toEqual(steps)
})

test('what is not what was installed has to be looked at', async () => {
  const { api, done } = engine([trusted])
  expect(await turnOnPlugin(api, 'a', 'two')).toMatchObject({ kind: 'review', detail: { name: 'a' } })
  // Trusted and staged already, so the review token that turnOnPlugin passes on leads to no second
  // trust: only 'enable' is sent.
  expect(await turnOnPlugin(api, 'a', 'one')).toMatchObject({ kind: 'on' })
  expect(done()).toEqual(['enable'])
})

const updated = (content_hash?: string) => ok({ outcome: 'updated', content_hash })

// The details stand in the order of reading: before the update, after it, and after the trust. In
// the first case the hash 'two' is both fetched and found, and the plugin was on, so trust
// follows. Where no steps are given, only the update may have been sent.
test.each([
  ['the same abilities', [trusted, changed, trusted], updated('two'), 'on', ['update', 'trust']],
  ['more abilities', [trusted, { ...changed, trust_status: 'capabilities-changed' }], updated('two'), 'review'],
  ['other files than were fetched', [trusted, changed], updated('three'), 'review'],
  ['no word about what was fetched', [trusted, changed], updated(), 'review'],
  ['nothing new', [trusted], ok({ outcome: 'unchanged', content_hash: 'one' }), 'no_change'],
  ['a plugin that was off', [{ ...trusted, enabled: false }, changed], updated('two'), 'review'],
  ['a refusal', [trusted], refusal(409, 'catalog_gone', 'It is gone'), 'error'],
] as const)('an update with %s', async (_, details, answer, kind, steps: readonly string[] = ['update']) => {
  const { api, done } = engine([...details], { 'POST /update': answer })
  expect((await updatePlugin(api, 'a')).kind).toBe(kind)
  expect(done()).toEqual(steps)
})

// The refused switch-off is returned as it is, before any deletion is sent.
test('what can’t be switched off isn’t removed', async () => {
  const { api, done } = engine([trusted], { 'POST /disable': refusal(500, 'busy', 'It is busy') })
  expect(await removePlugin(api, 'a')).toMatchObject({ ok: false, problem: 'It is busy' })
  expect(done()).toEqual(['disable'])
})

test('an Engine that can’t be asked for a host says so', async () => {
  const fake = createFakeHost(() => refusal(404))
  expect(await allowNetworkHost(fake.host, 'a.b')).toEqual({ ok: false, unsupported: true, problem: null })
  fake.answers = () => refusal(500)
  expect(await allowNetworkHost(fake.host, 'a.b')).toMatchObject({ unsupported: false, problem: /a\.b/ })
})

// The trim comes first, then the space and the slash each become "-", and the two dots shrink to
// one.
test('a catalog gets a name that a path can hold', async () => {
  const fake = createFakeHost()
  await addMarketplace(fake.host, ' My tools..two/three ', '/c.json')
  expect(fake.sent[0]!.body).toEqual({ name: 'My-tools.two-three', path: '/c.json' })
})

function watched() {
  // Answers are given by position: 0 is the reading that watch starts by itself, and each refresh
  // adds the next.
  const waiting: ((answer: RequestResult) => void)[] = []
  const { host } = createFakeHost(() => new Promise((answer) => waiting.push(answer)))
  const store = createPluginsStore(host, createTestClock())
  let told = 0
  onTestFinished(store.watch(() => told++))
  return {
    store,
    told: () => told,
    names: () => store.getState().plugins?.map(({ name }) => name),
    async answer(at: number, ...names: string[]) {
      waiting[at]!(names.length ? ok({ plugins: names.map((name) => ({ id: name, name })) }) : refusal(500))
      // A turn of the timer lets the promises behind the answer settle before the test looks at
      // the store.
      await new Promise((done) => setTimeout(done))
    },
  }
}

test('an earlier reading that answers late changes nothing', async () => {
  const { store, names, answer } = watched()
  void store.refresh()
  await answer(1, 'new')
  // Reading 2 was taken already, so reading 1 is not above taken and is dropped.
  await answer(0, 'old')
  expect(names()).toEqual(['new'])
})

test('the last good list stays, and the same one again draws nothing', async () => {
  const { store, names, told, answer } = watched()
  await answer(0, 'a')
  const { plugins } = store.getState()
  void store.refresh()
  await answer(1, 'a')
  // The one call came from the first answer; the second has the same text and sets nothing.
  expect(told()).toBe(1)
  void store.refresh()
  await answer(2)
  expect([names(), store.getState().blocked]).toEqual([['a'], true])
  void store.refresh()
  await answer(3, 'a')
  expect(store.getState()).toEqual({ plugins, blocked: false })
  // toEqual would pass for an equal copy too; this asks for the very same array, after a failure
  // in between.
  expect(store.getState().plugins).toBe(plugins)
})

test('whoever shows plugins hears of every change', async () => {
  let heard = 0
  onTestFinished(onPluginsChanged(() => heard++))
  // Switching off and deleting are two requests, yet the flow tells of the change once, at its
  // end.
  await removePlugin(engine([trusted]).api, 'a')
  expect(heard).toBe(1)
})
