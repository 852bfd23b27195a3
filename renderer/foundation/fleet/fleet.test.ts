/*
 * Runs the fleet functions against a fake host whose callback answers each request, so no Engine
 * is needed. Small builders make a sound run, member, letter or page and take overrides, so that a
 * row names just what is wrong in it. Several tests look at the result and also count the requests
 * sent, because a refused start or letter must not reach the Engine at all. Time in the event test
 * moves only when the fake clock is advanced.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { FleetReceipt } from '#core/engine/fleet.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { startFleetRun } from './client.ts'
import { createMission, type MissionMemberSpec } from './createMission.ts'
import { buildEvidenceView } from './evidence.ts'
import { followFleetEvents } from './events.ts'
import { postMissionMail, readMissionMailPage } from './missionMail.ts'
import { workerPinsLabel } from './pins.ts'
import { contextNotePath, parseContextBoard, readContextNote } from './sharedContext.ts'
import { profileFleetRole } from './missionChoices.ts'
import { parseWritablePaths } from './writablePaths.ts'

// The tests of this file share one storage, so anything a test leaves there would be found by the
// next.
afterEach(() => localStorage.clear())

/**
 * The same provider, binding and model that `engineWith` offers when its model is 'm', so the
 * first row matches on all three.
 */
const pin = { task: 'vuzez-1', provider: 'p', binding: 'b', model: 'm' }
/**
 * A run whose task and pins label agree. The spread is shallow: `pinned({ labels: {} })` replaces
 * the whole label object and so takes the pins away, while the task still names its model.
 */
const pinned = (more = {}) => ({
  id: 'run',
  workflow: { id: 'mission-pinned-v1-x' },
  task_specs: [{ id: 'vuzez-1', worker: { provider: 'p', model: 'm' } }],
  labels: { [workerPinsLabel]: JSON.stringify([pin]) },
  ...more,
})

/** One provider, whose only model is `model`. */
const engineWith = (run: object, model: string) =>
  createFakeHost((_, line) => {
    if (line.includes('/v1/runtime/info')) return ok({ capabilities: { fleet_worker_provider_pins: true } })
    // Matched exactly or with a query only, so that the path of one provider's models falls
    // through to the '/models' answer below.
    if (line.startsWith('GET /v1/providers?') || line === 'GET /v1/providers') {
      return ok({ providers: [{ id: 'p', credentialState: 'configured' }] })
    }
    // Route and binding are those of the pin, whatever `model` is. So 'other' differs from what
    // was chosen in the model alone.
    const route = { selection: { route_id: 'p', binding_id: 'b' }, model, evidence: 'advertised', readiness: 'ready' }
    const row = { id: model, type: 'chat', capabilities: { tools: { supported: true } }, route }
    const list = { inventory_revision: '1', inventory_status: { state: 'fresh' }, discovery_supported: true }
    if (line.includes('/models')) return ok({ provider: 'p', models: [row], binding_id: 'b', ...list })
    // Everything not answered above is either the start, which gives a run id, or a question about
    // the run, which gives the run itself.
    return ok(line.endsWith('/start') ? { run_id: 'run' } : run)
  })

test.each([
  ['its model is there', pinned(), 'm', true],
  ['its model is gone', pinned(), 'other', false],
  ['its pins are gone', pinned({ labels: {} }), 'm', false],
  ['its tasks say another provider', pinned({ task_specs: [{ id: 'vuzez-1', worker: { model: 'm' } }] }), 'm', false],
  ['nobody has chosen a provider', { id: 'run' }, 'm', true],
])('a mission starts only with the models that were chosen: %s', async (_, run, model, starts) => {
  const { host, asked } = engineWith(run, model)
  const told = await startFleetRun(host, '/work', 'run')
  expect([told.ok, asked('/start').length]).toEqual([starts, starts ? 1 : 0])
  // A second host, because the first one's record may already hold a start. Here the last argument
  // says the caller is no longer interested, and then even a run with sound pins must not be
  // started.
  const other = engineWith(run, model)
  await startFleetRun(other.host, '/work', 'run', () => false)
  expect(other.asked('/start')).toEqual([])
})

/**
 * The default paths hold a Windows line end, a doubled folder written two ways and a backslash.
 * They should come out as 'src' and 'lib/core', which the next test checks.
 */
const member = (more: Partial<MissionMemberSpec> = {}): MissionMemberSpec => ({
  ...{ name: 'Ann', brief: 'Look', role: 'Scout', writablePaths: 'src/\r\n./src\nlib\\core', worker: { kind: 'any' } },
  ...more,
})
const request = (...members: MissionMemberSpec[]) => ({
  ...{ name: 'M', goal: 'Ship', members, coordinatorThreadId: null, sharedPool: false },
})

test('a mission is made as the form has it', async () => {
  const made = { execution: 'awaiting_start', run: { id: 'run' } }
  const { host, sent } = createFakeHost(() => ok(made, 201))
  const saved = member({ role: 'vuzez-2', worker: { kind: 'saved', selector: 'vuzez:a' } })
  // The first and third member have the same role, so three members need only two entries in
  // `roles`. Array lengths count in `toMatchObject`, so a third role entry would fail. The saved
  // member keeps its own role and is named by its selector, and the last task's id follows its
  // place in the list.
  expect(await createMission(host, '/work', request(member(), saved, member()))).toMatchObject({ ok: true })
  expect(sent[0]?.body).toMatchObject({
    roles: [{ name: 'explore' }, { name: 'vuzez-2' }],
    workflow: {
      tasks: [
        {
          instructions: 'Ship\n\nLook',
          workspace: { writable_paths: ['src', 'lib/core'] },
          worker: { role: 'explore' },
        },
        { worker: { agent_profile: 'vuzez:a' } },
        { id: 'vuzez-3' },
      ],
    },
  })
})

/**
 * Chosen by exact model, so the run that comes back can be held against the choice. The last row
 * below answers with empty labels, where that choice should have been found.
 */
const chosen = member({ worker: { kind: 'model', ...pin } })
// `uncertain` tells whether a mission may exist although the call failed. A 503 leaves that open,
// a 501 or 400 settles it, and a 201 whose run lacks the chosen pins did make one, only not the
// one asked for.
test.each([
  ['it may have been made', refusal(503), true],
  ['this Engine makes none', refusal(501), false],
  ['it was refused', refusal(400, 'rule', 'No such model.'), false],
  ['it was made with other models', ok({ execution: 'awaiting_start', run: { id: 'run', labels: {} } }, 201), true],
])('whoever makes a mission hears when it is unclear: %s', async (_, answer, uncertain) => {
  const { host } = createFakeHost(() => answer)
  expect(await createMission(host, '/work', request(chosen))).toMatchObject({ ok: false, uncertain })
})

// Three ways through `profileFleetRole`: `base_role` wins over `name`, a path ending in '.md'
// gives the id without its text being parsed, and TOML that can't be parsed gives null instead of
// an exception.
test.each([
  ['what its file says', 'base_role = "test"\nname = "Ann"', 'ann.toml', 'test'],
  ['its id, where another program has made it', '---\nname: ann\n---\nLook: at all.', 'ann.md', 'ann'],
  ['none, where that can’t be read', 'a = = b', 'ann.toml', null],
])('a profile’s role is %s', async (_, text, path, role) => {
  expect(await profileFleetRole({ id: 'ann', kind: 'profile', path, text })).toBe(role)
})

// One bad line spoils the whole list: in the last case 'a' is fine, but '..' after it isn't, and
// the spaces behind it don't hide it.
test.each([['/x'], ['a/../b'], ['C:\\x'], ['a\n..  ']])('%j leads out of the folder', (text) =>
  expect(parseWritablePaths(text)).toBeNull(),
)

/**
 * Sound as it stands: the sender's identity is the source thread, the destination is another
 * thread, and the id has the form of a mail id. Each override breaks one of these.
 */
const mail = (more = {}) => ({
  ...{ message_id: 'mail_1', summary: 'Hello', sender: { identity: 'a', display_label: 'A' } },
  ...{ source: { thread_id: 'a' }, destination: { thread_id: 'b' }, delivery_mode: 'queue_only' },
  ...more,
})
/**
 * Every event is a number and, if need be, overrides for its envelope. `next_after` follows the
 * last number, or is 0 for an empty page, which fits a reader that starts after 0.
 */
const mailPage = (events: [number, object?][], more = {}) => ({
  ...{ run_id: 'run', next_after: events.at(-1)?.[0] ?? 0, has_more: false },
  events: events.map(([sequence, envelope]) => ({ sequence, envelope: mail(envelope) })),
  ...more,
})

// The doubled message fails because 1 isn't above 1. The empty page with `has_more` fails because
// asking again from the same number would give the same page for ever.
test.each([
  ['two messages', mailPage([[1], [2]]), true],
  ['none', mailPage([]), true],
  ['one twice', mailPage([[1], [1]]), false],
  ['one in another’s name', mailPage([[1, { sender: { identity: 'c', display_label: 'C' } }]]), false],
  ['one to itself', mailPage([[1, { destination: { thread_id: 'a' } }]]), false],
  ['more, and no way there', mailPage([], { has_more: true }), false],
  ['those of another mission', mailPage([[1]], { run_id: 'other' }), false],
])('a page of mission mail is taken whole or not at all: %s', async (_, body, taken) => {
  const { host } = createFakeHost(() => ok(body))
  expect((await readMissionMailPage(host, '/work', 'run')).ok).toBe(taken)
})

test('mail goes only to who is still there', async () => {
  const worker = { saved_session_id: null, task_id: 't', name: 'B', worker_id: null }
  const members = (thread: string | null) => ({
    run_id: 'run',
    coordinator: { thread_id: 'a', saved_session_id: null, availability: 'thread', assigned_thread_id: 'a' },
    workers: [{ ...worker, thread_id: thread, availability: thread ? 'thread' : 'unavailable' }],
  })
  const letter = {
    messageId: 'mail_1',
    sourceThreadId: 'a',
    destinationThreadId: 'b',
    senderDisplayLabel: 'A',
  } as const
  // Gives back whether it went well and how many letters were sent. The receipt says 'Hello' from
  // 'a' to 'b' whatever was posted, so it only fits a letter with that summary.
  async function post(thread: string | null, summary = 'Hello') {
    const { host, asked } = createFakeHost(({ method }) =>
      ok(method === 'GET' ? members(thread) : { envelope: mail(), idempotent_replay: false }),
    )
    const how = { ...letter, deliveryMode: 'queue_only', summary } as const
    const told = await postMissionMail(host, '/work', 'run', how, () => true)
    return [told.ok, asked('POST').length]
  }
  expect(await post('b')).toEqual([true, 1])
  expect(await post(null)).toEqual([false, 0])
  // 'é' takes two bytes in UTF-8, so 1025 of them make 2050, above the limit of 2048, although
  // they are far fewer characters than that.
  expect(await post('b', 'é'.repeat(1025))).toEqual([false, 0])
})

test('what happens is told once, by the stream and after it by asking', async () => {
  const event = (n: number) => ({ cursor: `fev1_${n}`, event: 'step', run_id: 'run' })
  // Turned on, it makes the host answer 409 to whoever asks for events.
  let isGone = false
  const { host, lines, clock, sent } = createFakeHost(() =>
    isGone ? refusal(409) : ok({ run_id: 'run', events: [event(1), event(2)], next_cursor: 'fev1_2' }),
  )
  const told: unknown[] = []
  const stop = followFleetEvents({
    ...{ api: host, workspace: '/work', runId: 'run', clock },
    onEvents: (events, { truncated }) => told.push(truncated ? 'cut' : events.map(({ cursor }) => cursor)),
    onStatus: () => {},
    onError: (text) => told.push(text),
  })
  // The stream tells the first event and ends. The asking that follows brings both, and only the
  // second may be told, since the first is known already.
  lines[0]?.event(event(1), 'step')
  lines[0]?.end()
  await vi.waitFor(() => expect(told).toEqual([['fev1_1'], ['fev1_2']]))
  // A 409 is told as a cut in the events, not as an error: 'cut' comes from `onEvents`.
  isGone = true
  await clock.advance(2500)
  expect(told.at(-1)).toBe('cut')
  isGone = false
  await clock.advance(500)
  // After the cut the old cursor is of no use, so the request has no 'after' in it and both events
  // are told anew.
  expect([told.at(-1), sent.at(-1)?.path]).toEqual([['fev1_1', 'fev1_2'], expect.not.stringContaining('after')])
  stop()
  // Stopping must close the stream and leave no timer waiting, or the follower would go on asking.
  expect([lines[0]?.closed, clock.waiting]).toEqual([true, 0])
})

// Secret-sounding names are matched as whole words: 'tokenizer' and 'authors' pass, 'api-token'
// and 'auth' don't. Below the context folder only direct children count, and the ending has to be
// in small letters.
test.each([
  ['tokenizer.md', true],
  ['.ridavuz/context/authors.md', true],
  ['api-token.md', false],
  ['auth.md', false],
  ['Notes.MD', false],
  ['.ridavuz/context/a/b.md', false],
  ['.ridavuz/context/../x.md', false],
  ['../x.md', false],
  ['/x.md', false],
])('%s is a note that may be read: %s', (path, isNote) => expect(contextNotePath(path) !== null).toBe(isNote))

test('a note with a secret in it stays shut, and a board keeps its sound tasks', async () => {
  // The text has the shape of an access token. The whole content is withheld, not just the token,
  // and `redacted` tells why it is empty.
  const { host } = createFakeHost(() => ok({ content: `key: ghp_${'a'.repeat(36)}` }))
  expect(await readContextNote(host, 'plan.md')).toMatchObject({ content: '', redacted: true })
  // Of these only the first is kept: its title is trimmed, the status 'blocked' becomes 'open' and
  // the owner it lacks becomes null. The second has a blank title and the third has no id.
  const tasks = [{ id: 'a', title: ' A ', status: 'blocked' }, { id: 'b', title: ' ' }, { title: 'c' }]
  expect(parseContextBoard(JSON.stringify({ tasks }))?.tasks).toEqual([
    { id: 'a', title: 'A', status: 'open', owner: null },
  ])
  expect(parseContextBoard('[]')).toBeNull()
})

test('of a receipt each file shows once, and only pictures that can do nothing', () => {
  const artifacts = [{ kind: 'file', path: 'out/A.PNG', checksum: null, mime_type: null, size_bytes: 3 }]
  const receipt = { run_id: 'run', task_id: 't', artifacts } as unknown as FleetReceipt
  const safe = 'data:image/png;base64,AAAA'
  // Four entries, counting the artifact, give three items: the first picture has the artifact's
  // path and is joined with it, taking its size of 3. An SVG can carry script and a web address
  // would be fetched, so both are listed without a `dataUrl`.
  const images = [{ path: 'out/A.PNG', data_url: safe }, 'data:image/svg+xml;base64,AAAA', 'https://x.test/a.png']
  const evidence = { run_id: 'run', task_id: 't', path: '', size_bytes: 0, truncated: false, content: { images } }
  const { items } = buildEvidenceView(receipt, { ...evidence, checksum: null })
  expect(items.map(({ dataUrl, sizeBytes }) => [dataUrl, sizeBytes])).toEqual([
    [safe, 3],
    [null, null],
    [null, null],
  ])
})
