/*
 * Runs the modules of this folder against a fake host that is given its answers beforehand, then
 * checks both what the callers get and which requests went out. Each test scripts answers by the
 * beginning of a request line, calls the real functions, and reads the recorded requests from
 * `sent` or `asked`. The order of scripted answers matters, since a list is used up as requests
 * arrive. What the modules keep in local storage is emptied before each test, while caches tied to
 * a host start anew because each test makes its own.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { type Answers, createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import type { ToastNotice } from '#renderer/foundation/notices/toasts.ts'
import {
  cachedThoughtLevels,
  externalAgentModelName,
  loadExternalAgentOptions,
  thoughtLevelName,
} from './agentOptions.ts'
import { resetCapabilityCaches, supportsSearchConsent, supportsThreadScopedReads } from './capabilities.ts'
import { setConfigIfUnset, setConfigValue, writeEngineConfig } from './config.ts'
import { CONFIG_CHANGED_EVENT } from './configChanged.ts'
import { toastConfigResult } from './configToasts.ts'
import { isExternalAgentListed, listExternalAgents } from './externalAgents.ts'
import { createModelChoice } from './modelChoice.ts'
import { loadProviderModels, providerDisplayName, switchProvider } from './providerModels.ts'
import { deleteProviderKey, loadProviders, saveProviderKey } from './providers.ts'
import { createThread, setThreadModelRoute } from './threadModel.ts'
import { searchFiles } from './threadReads.ts'

// `createModelChoice` reads what is kept as soon as it is called, so an agent or effort left by
// one test would turn up in the next.
beforeEach(() => localStorage.clear())

/** Answers by the beginning of "METHOD path"; a list is given out one by one, its last answer for ever. */
function answering(answers: Record<string, RequestResult | RequestResult[]>) {
  // The first key that fits wins. Where one key is the beginning of another, the longer one must
  // be listed first, or it is never reached.
  const find: Answers = (_, line) => {
    const known = Object.entries(answers).find(([start]) => line.startsWith(start))?.[1]
    // A request that nobody scripted is refused with 404, so a forgotten answer looks like a route
    // that the Engine lacks.
    if (!Array.isArray(known)) return known ?? refusal(404)
    // `shift` uses up the caller's own array. The last answer stays in it and is repeated: with
    // two answers, the third request gets the second one again.
    return known.length > 1 ? known.shift()! : known[0]!
  }
  return createFakeHost(find)
}
const lines = ({ sent }: ReturnType<typeof answering>) => sent.map(({ method, path }) => `${method} ${path}`)

describe('what an Engine can', () => {
  const info = (capabilities?: object) => ok({ capabilities })

  // The 503 counts as no, but isn't remembered, so the next question goes out again. The two after
  // it share that second request, and the reset brings about the third, which gets the last answer
  // once more.
  test('is asked once, by everybody together, and again after a failure or a reset', async () => {
    const fake = answering({ 'GET /v1/runtime/info': [refusal(503), info({ thread_scoped_reads: true })] })
    expect(await supportsThreadScopedReads(fake.host)).toBe(false)
    // Both are begun before either is awaited. Awaited one after the other, they would show only
    // that an answer is kept, not that a question under way is shared.
    const both = [supportsThreadScopedReads(fake.host), supportsSearchConsent(fake.host)]
    expect([await Promise.all(both), fake.sent.length]).toEqual([[true, false], 2])
    resetCapabilityCaches(fake.host)
    await supportsSearchConsent(fake.host)
    expect(fake.sent).toHaveLength(3)
  })

  test('decides how files are searched for a conversation', async () => {
    // The key with `thread_id` has to come before the one without, which is its beginning and
    // would answer for both.
    const fake = answering({
      'GET /v1/runtime/info': info({ thread_scoped_reads: true }),
      'GET /v1/workspace/files/search?query=a%20b&limit=9&thread_id=t': refusal(400),
      'GET /v1/workspace/files/search?query=a%20b&limit=9': ok({ paths: ['a b'] }),
    })
    const find = (conversationFolder: string) =>
      searchFiles(fake.host, { query: 'a b', limit: 9, threadId: 't', folder: '/w', conversationFolder })
    const found = { kind: 'done', body: { paths: ['a b'] } }
    // A refused narrowed search stays refused when the conversation works in a folder of its own,
    // as the wider one would look in another place. Where both folders are the same, the search
    // without the conversation stands in for it.
    expect([await find('/copy'), await find('/w'), await find('/w')]).toMatchObject([{ kind: 'refused' }, found, found])
    const search = 'GET /v1/workspace/files/search?query=a%20b&limit=9'
    // The first request, left out here, asks for the capabilities. Of the four others, `/copy`
    // makes one, the first `/w` makes two, and the second `/w` goes straight to the wider search,
    // because the refusal was remembered.
    expect(lines(fake).slice(1)).toEqual([`${search}&thread_id=t`, `${search}&thread_id=t`, search, search])
  })
})

describe('a change of the settings', () => {
  const written = (more: object) => ok({ persisted: true, requires_reload: false, ...more })

  // Each row has the Engine's answer, the kind of result and how often the change is announced.
  // Only an applied change is announced; an answer that doesn't say whether the value was stored
  // counts as unconfirmed, just like a failure.
  test.each([
    [written({}), 'applied', 1],
    [written({ persisted: false, message: 'No such model\nat line 3' }), 'unchanged', 0],
    [ok({}), 'unconfirmed', 0],
    [refusal(500), 'unconfirmed', 0],
  ])('that is answered %j is %s', async (answer, kind, told) => {
    const heard = vi.fn()
    addEventListener(CONFIG_CHANGED_EVENT, heard)
    // All rows share one window, so the listener has to go even when an expectation fails.
    onTestFinished(() => removeEventListener(CONFIG_CHANGED_EVENT, heard))
    const result = await setConfigValue(answering({ 'POST /v1/config': answer }).host, 'model', 'm')
    expect([result.kind, heard.mock.calls.length]).toEqual([kind, told])
    if (result.kind === 'unchanged') expect(result.message).toBe('No such model')
  })

  test('that the Engine can’t take up can be tried again, as often as that fails', async () => {
    // The key for the reload must stand first, since `POST /v1/config` is the beginning of it. Its
    // first 500 is met by `setConfigValue` itself, the second by the first click, and the last
    // answer by the second click.
    const { host } = answering({
      'POST /v1/config/reload': [refusal(500), refusal(500), ok()],
      'POST /v1/config': written({ requires_reload: true }),
    })
    const shown: ToastNotice[] = []
    // `push` answers the new length, so the notices get the ids "1" and "2".
    const toasts = { add: (notice: ToastNotice) => `${shown.push(notice)}`, close: vi.fn() }
    const applied = vi.fn()
    toastConfigResult(toasts, await setConfigValue(host, 'model', 'm'), applied)
    // Each round begins with one more notice and nothing applied yet. The first click fails and
    // brings the second notice; the second click succeeds, so no third one appears.
    for (const count of [1, 2]) {
      expect([shown.length, applied.mock.calls.length]).toEqual([count, 0])
      shown.at(-1)!.actionProps!.onClick()
      await vi.waitFor(() => expect(toasts.close).toHaveBeenCalledTimes(count))
      // The notice is closed before the new try has its answer. Waiting for `close` alone would be
      // too early, so one turn of the timer lets the rest settle.
      await new Promise((done) => setTimeout(done))
    }
    expect([shown.length, applied.mock.calls.length]).toEqual([2, 1])
  })

  // The first write finds nothing and stores its own value. The second is refused with 409, so the
  // value that holds is looked up in the schema, where the unreadable row 7 doesn't get in the way
  // of the others.
  test('only where there is none keeps that of others', async () => {
    const { host } = answering({
      'POST /v1/config': [written({ value: 'mine' }), refusal(409)],
      'GET /v1/settings/schema': ok({ settings: [7, { key: 'mode', value: 'theirs' }] }),
    })
    expect([await setConfigIfUnset(host, 'mode', 'mine'), await setConfigIfUnset(host, 'mode', 'mine')]).toEqual([
      ...['mine', 'theirs'],
    ])
    // The last answer of the list, 409, is given again here. For a reset it means that another
    // value is set by now, which is no failure and needs no reason.
    expect(await writeEngineConfig(host, { key: 'mode', reset_if_value: 'x' })).toEqual({
      kind: 'unchanged',
      message: null,
    })
  })
})

describe('a provider', () => {
  const provider = (more: object) => ({ id: 'p', display_name: '', ...more }) as EngineProvider

  // The provider with an empty id is dropped as a whole. The other one stays and loses just the
  // two routes that don't have the right form.
  test('that can’t be read is left out; the others keep what is right', async () => {
    const { host } = answering({
      'GET /v1/providers': ok({ current: 'p', providers: [{ id: '' }, { id: 'p', billingRoutes: [{ id: 'r' }, 5] }] }),
    })
    expect(await loadProviders(host)).toMatchObject({ current: 'p', providers: [{ id: 'p', billingRoutes: [] }] })
  })

  // A remark in brackets at the end goes, whatever its case and the spaces around it. If nothing
  // is left of the name, the id has to do.
  test.each([
    [provider({ id: 'google', display_name: 'Gemini (legacy alias)' }), 'Gemini API'],
    [provider({ display_name: 'Mine (Unavailable) ' }), 'Mine'],
    [provider({ display_name: ' (unavailable)' }), 'p'],
  ])('%j is called %s', (one, name) => expect(providerDisplayName(one)).toBe(name))

  // It has the same status as a key that conflicts, 409. What it says besides makes the difference
  // between the second row and the fourth.
  const session = refusal(409, 'x', 'Only for this Session')
  // Each row has the answer to the check, the answers to storing, the outcome, and the scopes that
  // were tried. A wrong or conflicting key is never stored, but a check that merely fails with 500
  // doesn't prevent the attempt. A key that can't be kept for good is tried with `durable` first
  // and then with `session`.
  test.each<[string, RequestResult, RequestResult[], string, string[]]>([
    ['kept', ok(), [ok()], 'saved', ['durable']],
    ['kept for the session', session, [session, ok()], 'saved_for_now', ['durable', 'session']],
    ['wrong', refusal(422), [ok()], 'rejected', []],
    ['somebody else’s', refusal(409), [ok()], 'conflict', []],
    ['kept unchecked', refusal(500), [refusal(503)], 'unreachable', ['durable']],
  ])('whose key is %s', async (_, check, stored, outcome, scopes) => {
    const fake = answering({ 'POST /v1/providers/p/key/check': check, 'PUT /v1/providers/p/key': stored })
    expect(await saveProviderKey(fake.host, { id: 'p' }, 'secret')).toBe(outcome)
    expect(
      fake.sent.filter(({ method }) => method === 'PUT').map(({ body }) => (body as { scope: string }).scope),
    ).toEqual(scopes)
  })

  // The entry is named in the query only when its `model_provider_id` differs from the id of the
  // provider. The last call has "p" for both, so nothing is added; the space in "p 2" has to be
  // encoded.
  test('has a key of its own beside another entry of its kind', async () => {
    const fake = createFakeHost()
    const second = { id: 'p', model_provider_id: 'p 2' }
    await saveProviderKey(fake.host, second, 'secret')
    await deleteProviderKey(fake.host, second)
    await deleteProviderKey(fake.host, { id: 'p', model_provider_id: 'p' })
    expect(lines(fake)).toEqual([
      'POST /v1/providers/p/key/check?model_provider_id=p%202',
      'PUT /v1/providers/p/key?model_provider_id=p%202',
      'DELETE /v1/providers/p/key?model_provider_id=p%202',
      'DELETE /v1/providers/p/key',
    ])
  })

  // The last argument is asked whether the key is still wanted. It says no after the check, so the
  // single request is that check and nothing is stored.
  test('gets no key from a dialog that was closed while it was checked', async () => {
    const fake = answering({ 'POST /v1/providers/p/key/check': ok() })
    expect(await saveProviderKey(fake.host, { id: 'p' }, 'secret', () => false)).toBe('unreachable')
    expect(fake.sent).toHaveLength(1)
  })

  const model = (id: string, more: object = {}) => ({ id, ...more })
  const route = (binding: string) => ({
    ...{ model: 'm', evidence: 'advertised', readiness: 'ready' },
    selection: { route_id: 'r', binding_id: binding },
  })

  // A model for embeddings and one that puts out only images are left out. The refresh reports an
  // error, yet the list is still given, marked as not reachable.
  test('lists the models that one can talk to', async () => {
    const { host } = answering({
      'GET /v1/providers/p/models': ok({
        models: [
          model('a'),
          model('b', { type: 'embedding' }),
          model('c', { facts: { modalities: { output: ['image'] } } }),
        ],
      }),
      'POST /v1/providers/p/models/refresh': ok({ model_count: 3, error: 'offline' }),
    })
    const list = await loadProviderModels(host, 'p', true)
    expect([list!.models.map(({ id }) => id), list!.reachable]).toEqual([['a'], false])
  })

  // The models are read again before each switch. The first list still has the binding "old" and
  // the switch goes out; the second has "new", so the same choice ends as unchanged without a
  // second request to switch.
  test('isn’t switched to when the way to the model has changed', async () => {
    const list = (binding: string) =>
      ok({
        ...{ provider: 'p', inventory_revision: '1', inventory_status: { state: 'fresh' }, discovery_supported: true },
        models: [model('m', { route: route(binding) })],
      })
    const fake = answering({
      'GET /v1/providers/p/models': [list('old'), list('new')],
      'POST /v1/providers/p/switch': ok(),
    })
    const change = () => switchProvider(fake.host, provider({}), 'm', { route_id: 'r', binding_id: 'old' })
    expect([(await change()).kind, (await change()).kind]).toEqual(['applied', 'unchanged'])
    expect(fake.asked('switch')).toHaveLength(1)
  })
})

describe('agents from outside', () => {
  // Versions are compared as numbers, place by place: 0.9.9 is below 0.10.5 because 9 is less than
  // 10, though as text it would come later. "1.0" lacks a third number and counts as no version.
  // Agents without such a demand are listed even when the version is unknown.
  test.each([
    ['gemini', '1.0.0', false],
    ['devin', '0.10.4', false],
    ['devin', '0.9.9', false],
    ['devin', 'v0.10.5', true],
    ['devin', '0.11.0', true],
    ['devin', '1.0', false],
    ['codex', null, true],
  ])('%s under version %s is listed: %s', (id, version, listed) =>
    expect(isExternalAgentListed(id, version)).toBe(listed),
  )

  // The id `gemini` is otherwise never listed, but an agent that the person added under it is. The
  // one without a name is dropped, and the login loses its spaces and the control character.
  test('are read one by one', async () => {
    const agents = [
      { id: 'gemini', name: 'Own', custom: true, state: 'installed', auth_status: 'needs_sign_in', login: ' x\u0007 ' },
      { id: 'codex', name: '' },
    ]
    const { host } = answering({ 'GET /v1/agents/external': ok({ agents }) })
    expect(await listExternalAgents(host)).toMatchObject([
      { id: 'gemini', found: true, auth: 'signed_out', login: 'x' },
    ])
  })

  test('are asked once for what they offer, which is remembered', async () => {
    const choices = (name: string) => [{ value: name, name: name.toUpperCase() }]
    const fake = answering({
      'GET /v1/agents/external/codex/options': ok({
        controls: [
          { id: 'model', kind: 'model', current: 'm1', choices: choices('m1') },
          { id: 'config:thought_level', kind: 'config', choices: choices('deep') },
        ],
      }),
    })
    const ask = (model?: string) => loadExternalAgentOptions(fake.host, 'codex', '/w', model)
    // An empty model is the same question as none, so both calls get the very same object from one
    // request. The lines below read what this has remembered, and must come after it.
    const [first, second] = await Promise.all([ask(''), ask()])
    // No model was asked for; the levels are found under `m1` because the answer names it as the
    // current one.
    expect(cachedThoughtLevels('codex', 'm1')?.choices).toEqual(choices('deep'))
    expect([first === second, fake.sent.length, first.kind]).toEqual([true, 1, 'offered'])
    expect([externalAgentModelName('codex', 'm1'), externalAgentModelName('codex', 'm2')]).toEqual(['M1', 'm2'])
    // A level's name is still found for a model that was never asked about, but its list of levels
    // isn't: those of another model may not fit.
    expect([thoughtLevelName('codex', 'deep', 'm9'), cachedThoughtLevels('codex', 'm9')]).toEqual(['DEEP', null])
  })
})

describe('the choice of a model', () => {
  // Only what `setPending` reads is filled in, hence the cast.
  const picked = {
    id: 'm',
    provider: { kind: 'p', routeId: null },
    route: { selection: { route_id: 'r', binding_id: 'b' } },
  } as never
  const agent = { id: 'codex', name: 'Codex' }

  test('and that of an agent exclude each other, and survive the page', () => {
    const choice = createModelChoice()
    choice.setAgent(agent)
    choice.setAgentModel('c-1')
    // Each new choice reads local storage as a page does when it loads.
    expect([createModelChoice().agent()?.id, createModelChoice().agentModel()]).toEqual(['codex', 'c-1'])
    // Switched off, the agent is hidden but not forgotten.
    localStorage.setItem('ridavuz.connect.agents', '0')
    expect(choice.agent()).toBeNull()
    // Without this, `agent()` would be null below in any case, and prove nothing about
    // `setPending`.
    localStorage.removeItem('ridavuz.connect.agents')
    choice.setPending(picked, 'high')
    expect([choice.agent(), createModelChoice().agent(), choice.pending()?.model]).toEqual([null, null, 'm'])
    choice.setAgent(agent)
    // The agent comes back without "c-1": the model that was chosen in between had removed the
    // whole choice, not just hidden it.
    expect([choice.pending(), choice.agentModel()]).toEqual([null, null])
  })

  test('keeps the effort of each conversation, beside those that other windows keep', () => {
    // Neither is usable: "turbo" is no known level and is read as null, and "{" can't be parsed,
    // so that entry is removed.
    localStorage.setItem('ridavuz.default-effort', 'turbo')
    localStorage.setItem('ridavuz.efforts', '{')
    // Both exist before either writes, like two open windows. The second never hears of "a", and
    // keeps it only because `setEffort` adds to what is stored instead of writing its own copy
    // over it.
    const [mine, theirs] = [createModelChoice(), createModelChoice()]
    expect([mine.defaultEffort(), localStorage.getItem('ridavuz.efforts')]).toEqual([null, null])
    mine.setEffort(null, 'a', 'high')
    theirs.setEffort(null, 'b', 'low')
    theirs.setDefaultEffort('max')
    const next = createModelChoice()
    // "c" has no effort of its own and falls back to the default.
    expect(['a', 'b', 'c'].map((thread) => next.effort(null, thread))).toEqual(['high', 'low', 'max'])
  })

  test('must still hold when the conversation begins', async () => {
    const choice = createModelChoice()
    choice.setPending(picked, null)
    const pending = choice.pending()!
    const fake = answering({
      'GET /v1/runtime/info': [ok({}), ok({ capabilities: { exact_route_thread_create: true } })],
      'POST /v1/threads': ok({ id: 't' }),
    })
    const create = () => createThread(fake.host, 'vl-1', {}, pending, { choice })
    expect(await create()).toMatchObject({ refusal: 'model.create_selection_requires_engine' })
    // An answer that lacks the capability is remembered too. Only after the reset is the second
    // one fetched.
    resetCapabilityCaches(fake.host)
    expect(await create()).toMatchObject({ response: { status: 200 }, refusal: null })
    // This puts a new object in place of the pending choice. It is compared by identity, so the
    // one held here no longer counts, though its model is the same.
    choice.setDefaultEffort('low')
    expect(await create()).toMatchObject({ response: null, refusal: 'model.selection_changed' })
    // Just one request was sent: both refusals were decided before anything went out.
    expect(fake.asked('POST')).toMatchObject([
      { operationKey: 'vl-1', body: { model: 'm', operation_key: 'vl-1', route_selection: { binding_id: 'b' } } },
    ])
  })

  test('is offered twice to an Engine that was just reading its list', async () => {
    const clock = createTestClock()
    const busy = refusal(409, 'x', 'Inventory changed while reading it')
    const fake = answering({ 'PATCH /v1/threads/t': [busy, ok()] })
    const selection = { route_id: 'r', binding_id: 'b' }
    // Not awaited yet: the second attempt waits for the test clock, which moves only below. At 49
    // there is still one request, at 50 the second follows.
    const done = setThreadModelRoute(fake.host, 't', { model: 'm', kind: 'p', routeId: null, selection }, clock)
    await clock.advance(49)
    expect(fake.sent).toHaveLength(1)
    await clock.advance(1)
    expect([(await done)?.status, fake.sent.length]).toEqual([200, 2])
  })
})
