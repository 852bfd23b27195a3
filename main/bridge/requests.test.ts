/*
 * Drives the request path of the host from a page's call to the fake services and back, and checks
 * both what the page gets and what was really sent. Each test builds its own world, whose answers
 * function plays the Engine and the platform, while sent and logged record what went out and what
 * failed. Tests change the world's person, token, folder or Engine before a request or in the
 * midst of its answer, to reach the checks that forwardRequest makes after each wait. Time is
 * moved by hand through the world's clock, so limits and rests are exact to the millisecond or
 * second.
 */
import { expect, test } from 'vitest'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { answerLimit, requestLimit } from './exchange.ts'
import { createWorld, json, openBody, type World } from './testing/world.ts'

type Asked = Partial<RequestEnvelope>

/**
 * The world has to be bound before a window opens and its page calls. What a test leaves out of a
 * request falls back to a plain GET of the Engine's config, and from makes the same shorthand for
 * further windows.
 */
async function start() {
  const world = createWorld()
  world.bind()
  const window = await world.openWindow()
  const from = (context: WindowContext) => (asked: Asked) => {
    const envelope = { target: 'engine', method: 'GET', path: '/v1/config', ...asked }
    return world.pageOf(context).invoke('vl:request', envelope) as Promise<RequestResult>
  }
  return { world, window, ask: from(window), from }
}

/**
 * Puts status and reason into one string, such as "409 workspace_changed". Without an error code
 * the body itself follows, so an empty 401 reads "401 null".
 */
const code = (result: RequestResult) =>
  `${result.status} ${(result.body as { error?: { code: string } } | null)?.error?.code ?? result.body}`

const person = { target: 'platform', path: '/api/me', accountId: 'person-1' } as const
/**
 * The key stays present but undefined, which forwardRequest takes as a request for whoever is
 * signed in, even for nobody.
 */
const nobody = { ...person, accountId: undefined } as const
const turn = { method: 'POST', path: '/v1/threads/t1/turns', body: { prompt: 'Hello' } } as const

test('a request carries the key that the page has never seen, and its answer comes back as it is', async () => {
  const { world, ask } = await start()
  world.answers = () => json({ turn: { id: 'u1' } }, 201)
  expect(await ask({ ...turn, operationKey: 'key-of-this-turn', ifMatch: 7 })).toEqual({
    status: 201,
    body: { turn: { id: 'u1' } },
  })
  expect(world.sent).toMatchObject([
    {
      url: 'http://127.0.0.1:7002/v1/threads/t1/turns',
      body: { prompt: 'Hello' },
      headers: {
        accept: 'application/json',
        authorization: 'Bearer engine-7002',
        'content-type': 'application/json',
        'idempotency-key': 'key-of-this-turn',
        'if-match': '"7"',
      },
    },
  ])
  // An answer that can't be parsed keeps its status and comes back as text, and an empty one as
  // null; neither turns into a failure of the host.
  world.answers = () => new Response('not JSON', { status: 500 })
  expect(await ask({})).toEqual({ status: 500, body: 'not JSON' })
  world.answers = () => new Response(null, { status: 204 })
  expect(await ask({ path: '/v1/usage' })).toEqual({ status: 204, body: null })
  // Only the second tag is passed on, freed of its weak mark and quotes. The length of the tag, 5
  // or 17, goes into the query so that the two paths differ and no shared answer to the first can
  // serve the second.
  for (const [tag, etag] of [['"any"'], ['W/"mcp-v1-absent"', 'mcp-v1-absent']] as const) {
    world.answers = () => new Response('{}', { headers: { etag: tag } })
    expect(await ask({ path: `/v1/usage?${tag.length}` })).toEqual({ status: 200, body: {}, ...(etag && { etag }) })
  }
})

// What is asked, under which circumstances, and what the host answers by itself ("sent": the service answered).
const file = { method: 'PUT', path: '/v1/workspace/files?path=a', body: {} } as const
/**
 * The last entry changes the world after the window has opened and before the request is made. For
 * the person, null means that nobody is signed in, while undefined means that it can't be told;
 * the first leads to 401, the second to 503, because pages would believe a 401 and sign out.
 */
const cases: [what: string, asked: Asked, answer: string, given?: (world: World, window: WindowContext) => unknown][] =
  [
    ['a file written without naming the folder', file, '409 workspace_changed'],
    ['a file written in the folder', { ...file, expectedWorkspace: '/project' }, 'sent'],
    ['another folder than the window has', { expectedWorkspace: '/other' }, '409 workspace_changed'],
    ['no folder, though the window has one', { expectedWorkspace: null }, '409 workspace_changed'],
    ['no folder in a window without one', { expectedWorkspace: null }, 'sent', (_, window) => (window.folder = null)],
    ['an account for the Engine', { accountId: 'person-1' }, '401 null'],
    ['another account', { ...person, accountId: 'person-2' }, '401 null'],
    ['an account when nobody is signed in', person, '401 null', (world) => (world.person = null)],
    ['an account that nobody can read now', person, '503 not_connected', (world) => (world.person = undefined)],
    ['an account without a key for now', person, '503 not_connected', (world) => (world.token = null)],
    ['an earlier sign-in', { ...person, accountIncarnation: crypto.randomUUID() }, '401 null'],
    ['an account that was read long ago', person, 'sent', (world) => (world.fresh = false)],
    ['nobody in particular', nobody, 'sent', (world) => Object.assign(world, { person: null, token: null })],
    ['whoever is signed in, read long ago', nobody, 'sent', (world) => (world.fresh = false)],
    ['whoever it is that nobody can read now', nobody, '503 not_connected', (world) => (world.person = undefined)],
    ['whoever is signed in, without a key for now', nobody, '503 not_connected', (world) => (world.token = null)],
    [
      'an invitation, though nobody can read the account now',
      { target: 'platform', path: '/v1/invites/i1' },
      'sent',
      (world) => (world.person = undefined),
    ],
    ['a turn while an update waits', turn, '423 update_waiting', (world) => (world.update = 'waiting')],
    [
      'a routine while an update waits',
      { ...turn, path: '/v1/automations/r1/missed/run' },
      '423 update_waiting',
      (world) => (world.update = 'waiting'),
    ],
    [
      'a stop while an update waits',
      { ...turn, path: `${turn.path}/u1/interrupt` },
      'sent',
      (w) => (w.update = 'waiting'),
    ],
    [
      'a turn of a shared conversation while an update is installed',
      { ...person, method: 'POST', path: '/v1/threads/t1/computer', body: { operation: { kind: 'turn' } } },
      '423 update_waiting',
      (world) => (world.update = 'installing'),
    ],
    [
      'an Engine that is not ready',
      {},
      '503 not_connected',
      (_, { engine }) => Object.assign(engine!, { connected: null }),
    ],
    ['a window without an Engine', {}, '503 not_connected', (_, window) => (window.engine = null)],
  ]

test.each(cases)('%s', async (_, asked, answer, given) => {
  const { world, window, ask } = await start()
  given?.(world, window)
  const result = await ask(asked)
  // For "sent" only the status 200 counts, as the body is whatever the world answers by default.
  // Every other case compares status and reason, and must have sent nothing at all.
  expect(answer === 'sent' ? result.status : code(result)).toBe(answer === 'sent' ? 200 : answer)
  expect(world.sent).toHaveLength(answer === 'sent' ? 1 : 0)
})

// The path is judged as it is written, before any URL parser could tidy it up: encoded dots, an
// empty segment, a tab or a fragment are each enough to refuse it. The refusal is a rejected call
// and no status, since a page of the app has no reason to ask this.
test.each([
  ['/v1/threads/%2e%2e/config', false],
  ['/v1/threads//t1', false],
  ['/v1/config?next=//example.org', false],
  ['/v1/config\t', false],
  ['/v1/config?a#b', false],
  ['/v1/threads/a~b', true],
])('%s passes: %s', async (path, passes) => {
  const { world, ask } = await start()
  if (passes) expect(await ask({ path })).toMatchObject({ status: 200 })
  else await expect(ask({ path })).rejects.toThrow('Route not allowed')
  expect(world.sent).toHaveLength(passes ? 1 : 0)
})

test('sizes count in bytes, to the last one', async () => {
  const { world, window } = await start()
  // Both ends of the JSON text are quotes, every letter between them has two bytes.
  const asked = { target: 'engine', ...turn, body: 'é'.repeat((requestLimit - 2) / 2) } as const
  // Called directly, without the page's channel, so that nothing but the limits of the exchange
  // itself is measured.
  const { forwardRequest } = world.bridge
  // With a limit of 10, four letters would give 2 + 4 × 2 = 10 bytes and pass; the added "a" makes
  // 11. Counting characters instead of bytes would let nearly twice as much through.
  expect(code(await forwardRequest(window, { ...asked, body: `${asked.body}a` }))).toBe('413 payload_too_large')
  expect(world.sent).toEqual([])
  expect((await forwardRequest(window, asked)).status).toBe(200)

  world.answers = () => new Response(`"${'é'.repeat((answerLimit - 2) / 2)}"`)
  expect((await forwardRequest(window, asked)).status).toBe(200)
  world.answers = () => new Response(`"${'é'.repeat((answerLimit - 2) / 2)}a"`)
  // Unlike the request that was too large, this one has been sent, so the page learns only that no
  // usable answer came.
  expect(await forwardRequest(window, asked)).toEqual({ status: 502, body: null })
})

// The limits depend on method and path: 600 seconds for starting or deleting a computer, 60 for a
// turn.
test.each([
  [{ ...person, method: 'POST', path: '/api/computers/c1/start' }, 600_000],
  [{ ...person, method: 'DELETE', path: '/api/computers/c1' }, 600_000],
  [{ method: 'POST', path: '/v1/sessions/s1/resume-thread' }, 300_000],
  [{ method: 'POST', path: '/v1/apps/marketplaces/ridavuz/install' }, 300_000],
  [{ method: 'GET', path: '/v1/apps/mcp/tools' }, 130_000],
  [turn, 60_000],
] as const)('%o has its own time, the body of the answer included', async (asked, ms) => {
  const { world, ask } = await start()
  const { clock } = world.shell
  const body = openBody()
  let result: RequestResult | undefined
  world.answers = ({ signal }) => {
    // Does what a real fetch would: the abort breaks off a body that is still being read. Without
    // it the request would hang for good.
    signal.addEventListener('abort', body.fail)
    return body.answer
  }
  void ask(asked).then((answer) => {
    result = answer
  })
  // The answer has begun after one second, which must not stop the countdown. For a turn, 1,000 +
  // 58,999 gives 59,999 ms, still without a result; the next millisecond ends it.
  await clock.advance(1_000)
  body.write('{')
  await clock.advance(ms - 1_001)
  expect(result).toBeUndefined()
  await clock.advance(1)
  // Whether it was done nobody knows, so nothing says that it wasn't.
  await expect.poll(() => result).toEqual({ status: 503, body: null })
  expect(world.logged).toEqual([`${'target' in asked ? 'platform' : 'engine'} ${asked.method} ${asked.path}`])
})

// The folder fits when the request leaves and changes while the service answers, so only the
// second check, after the exchange, can hold the answer back.
test('an answer never reaches a window that shows another folder by then', async () => {
  const { world, window, ask } = await start()
  world.answers = () => {
    window.folder = '/other'
    return json({ secret: 'of the first folder' })
  }
  expect(code(await ask({ path: '/v1/workspace/status', expectedWorkspace: '/project' }))).toBe('409 workspace_changed')
})

test('an Engine that ends under a request, or comes back under another key, is no other folder', async () => {
  const { world, window, ask } = await start()
  const engine = window.engine as ReturnType<World['createEngine']>
  const write = { ...file, expectedWorkspace: '/project' }
  world.answers = () => {
    // The fence compares folder and Engine, and a new key changes neither. Were the key part of
    // it, a file that has been written would be reported as a changed workspace.
    engine.connected!.token = 'another'
    return json({ written: true })
  }
  expect(await ask(write)).toEqual({ status: 200, body: { written: true } })
  world.answers = () => {
    engine.connected = null
    throw new Error('connection lost')
  }
  // The two 503 answers differ on purpose: an empty body follows a request that went out and may
  // have been carried out, not_connected one that never left.
  expect(await ask(write)).toEqual({ status: 503, body: null })
  expect(code(await ask(write))).toBe('503 not_connected')
})

test('an answer never reaches another person', async () => {
  const { world, ask } = await start()
  const body = openBody()
  world.answers = () => body.answer
  const asked = ask({ ...person, accountIncarnation: world.incarnation })
  // The request has to be under way before the person changes. Otherwise the check ahead of
  // sending would answer 401, and the one after the answer would go untested.
  await world.shell.clock.advance(0)
  body.write('{"secret":')
  world.person = 'person-2'
  body.write('"of the first"}')
  body.close()
  expect(await asked).toEqual({ status: 401, body: null })

  // The Engine restarts while the answer comes: nobody can say who it is for, but it isn't anybody else's either.
  world.person = 'person-1'
  world.answers = () => {
    world.person = undefined
    return json({})
  }
  // With the person unknown after the answer, a 401 would sign out somebody who may still be
  // there, so the answer is dropped as if none had come.
  expect(await ask(person)).toEqual({ status: 503, body: null })
})

test('a window that goes to another Engine of the same person keeps what it has asked for', async () => {
  const { world, ask } = await start()
  const asked = { ...person, method: 'POST', path: '/v1/threads', accountIncarnation: world.incarnation } as const
  // Another Engine takes over and the account counts as read long ago, so the host has to read it
  // anew before it can compare. The person and the sign-in are the same, so the finished change
  // must still be reported.
  const moves = () => {
    world.accountEngine = world.createEngine('/other')
    world.fresh = false
  }
  world.answers = () => {
    moves()
    return json({}, 201)
  }
  expect((await ask(asked)).status).toBe(201)

  // The key has ended too: the Engine that is there now has the next one.
  world.renewed = 'token-2'
  // The first try brings a 401 and moves the window, the renewed key then brings 201. The
  // comparison between the two tries has to survive the move as well.
  world.answers = ({ headers }) => {
    moves()
    return headers.authorization === 'Bearer token-2' ? json({}, 201) : json({}, 401)
  }
  expect((await ask(asked)).status).toBe(201)

  // Nobody can tell whether the key was refused to somebody who has left. Surely nothing was done.
  world.answers = () => {
    world.person = undefined
    return json({}, 401)
  }
  // Here not_connected is right and an empty 503 would say too little: the service refused the
  // key, so the change can be asked for again.
  expect(code(await ask(asked))).toBe('503 not_connected')
})

test('a refused key is renewed once, and the change keeps its name', async () => {
  const { world, ask } = await start()
  const asked = { ...person, method: 'POST', path: '/v1/threads', operationKey: 'made-only-once' } as const
  world.answers = ({ headers }) =>
    headers.authorization === 'Bearer token-2' ? json({}, 201) : json({ error: { code: 'expired' } }, 401)
  world.renewed = 'token-2'
  expect((await ask(asked)).status).toBe(201)
  // The operation key stays the same over both tries, so the service can recognize the second as
  // the same change and doesn't make it twice.
  expect(world.sent.map(({ headers }) => [headers.authorization, headers['idempotency-key']])).toEqual([
    ['Bearer token-1', 'made-only-once'],
    ['Bearer token-2', 'made-only-once'],
  ])

  // Never more than twice, not without another key, and not where the refusal is about something else.
  const tries = async (path: string, renewed: string | null) => {
    world.sent.length = 0
    world.renewed = renewed
    world.answers = () => json({ error: { code: 'no' } }, 401)
    expect(code(await ask({ ...asked, path }))).toBe('401 no')
    return world.sent.length
  }
  expect(await tries('/v1/threads', 'token-2')).toBe(2)
  expect(await tries('/v1/threads', 'token-1')).toBe(1)
  expect(await tries('/v1/threads', null)).toBe(1)
  expect(await tries('/api/connectors/installations/i1/oauth/callback', 'token-2')).toBe(1)
  expect(await tries('/api/plugins/shop-cart/c1/drafts/d1/decision', 'token-2')).toBe(1)
})

// The run's id is taken from the path and only the other three values from the binding, so the
// headers can't name another run than the one asked for.
test('a kept artifact is asked for under what its run was made under', async () => {
  const { world, ask } = await start()
  await ask({
    ...person,
    path: `/api/runs/run:1/artifacts/artifact_${'0'.repeat(24)}/download`,
    accountIncarnation: world.incarnation,
    artifactBinding: { workspaceId: 'w', capabilityVersion: 'v', executionAuthority: 'a' },
  })
  expect(world.sent[0]!.headers).toMatchObject({
    'x-vlc-run-id': 'run:1',
    'x-vlc-workspace-id': 'w',
    'x-vlc-capability-version': 'v',
    'x-vlc-execution-authority': 'a',
  })
})

test('equal questions of several windows share an answer until something has changed', async () => {
  const { world, window, ask, from } = await start()
  // This window shares the Engine of the first, while the next one gets its own. Answers are
  // shared by address and key, which is why three equal questions below make two requests.
  const other = await world.openWindow('/project', window.engine as ReturnType<typeof world.createEngine>)
  const elsewhere = await world.openWindow('/elsewhere')
  const { clock } = world.shell
  const count = async (...asked: Promise<unknown>[]) => {
    world.sent.length = 0
    await Promise.all(asked)
    return world.sent.length
  }
  const list = { path: '/v1/threads/summary' }
  const whole = { path: '/v1/threads/t1' }
  const output = { path: '/v1/threads/t1/terminals/x/output' }
  expect(await count(ask(list), from(other)(list), from(elsewhere)(list))).toBe(2)
  expect(await count(ask(whole), from(other)(whole))).toBe(1)
  expect(await count(ask(output), from(other)(output))).toBe(2)
  // Who is named doesn't matter for sharing, only the key that is sent; both requests carry the
  // same one.
  expect(await count(ask(nobody), from(other)(person))).toBe(1)

  // A list serves for a second, a whole conversation only those who ask at the same time.
  expect(await count(ask(list), ask(whole))).toBe(1)
  await clock.advance(1_000)
  expect(await count(ask(list))).toBe(1)
  // Either change ends the sharing, though the second is no request but another call of a page.
  // Before each the list is still served without sending, after it one request goes out again.
  for (const change of [() => ask(turn), () => world.pageOf(other).invoke('vl:sign-in-cancel')]) {
    expect(await count(ask(list))).toBe(0)
    await change()
    expect(await count(ask(list))).toBe(1)
  }

  // In the folder anything can have happened since: whoever asks again wants to know.
  const git = { path: '/v1/git' }
  expect(await count(ask(git), ask(git))).toBe(1)
  // The second window may still have the answer that the first one got, but whoever has had it
  // gets a new one, which then serves the other window once more. The order of the three calls is
  // what is tested, so they run one after another.
  expect([await count(from(other)(git)), await count(ask(git)), await count(from(other)(git))]).toEqual([0, 1, 0])

  // Asked before a write and answered after it: whoever asks after the write needs another answer.
  const body = openBody()
  await clock.advance(1_000)
  // Reads hang on the open body while the write is answered at once, so the write overtakes the
  // list that was asked for first.
  world.answers = ({ method }) => (method === 'GET' ? body.answer : json({}))
  const early = ask(list)
  await from(other)(turn)
  world.answers = () => json(['new'])
  expect((await from(other)(list)).body).toEqual(['new'])
  body.write('["old"]')
  body.close()
  expect((await early).body).toEqual(['old'])
  // The late answer goes only to the one who was waiting for it. If it were kept, it would replace
  // the newer list and show the state before the write.
  expect((await from(other)(list)).body).toEqual(['new'])
})

test('a platform that is out of reach is left in peace for longer and longer', async () => {
  const { world, ask } = await start()
  const { clock } = world.shell
  // A failed name lookup as Node's fetch reports it, with the reason under cause. It proves that
  // nothing arrived, and only such failures count towards a rest.
  const unreachable = Object.assign(new Error('no'), { cause: Object.assign(new Error(), { syscall: 'getaddrinfo' }) })
  const down = () => Promise.reject(unreachable)
  world.answers = down
  /** For how many seconds nothing is sent after a failure. */
  async function rest() {
    const before = world.sent.length
    // Somebody puts it right, which is no reason to wait longer.
    clock.set(clock.now() - 600_000)
    // Asks once a second until a request really goes out. The page sees the same 503 in both
    // cases, so only the length of sent tells a rest from a failed try.
    for (let seconds = 0; ; seconds++) {
      expect(code(await ask(person))).toBe('503 not_connected')
      if (world.sent.length > before) return seconds
      await clock.advance(1_000)
    }
  }
  expect([await rest(), await rest(), await rest()]).toEqual([0, 0, 0])
  // The third failure in a row starts a rest of 5 seconds. From then on each single failure
  // doubles the next one, and 80 is cut to 60.
  expect([await rest(), await rest(), await rest(), await rest(), await rest()]).toEqual([5, 10, 20, 40, 60])
  // Three tries without a rest and five after one; requests turned away during a rest leave no
  // line in the log.
  expect(world.logged).toHaveLength(8)

  // Waking up ends the rest of 60 seconds that has just begun, so the next request goes out at
  // once. Patience starts over too: three failures again, and then 5 seconds.
  await world.shell.computer.sleeps(1_000)
  world.answers = () => json({})
  expect((await ask(person)).status).toBe(200)
  world.answers = down
  expect([await rest(), await rest(), await rest(), await rest()]).toEqual([0, 0, 0, 5])
  // An Engine is another matter.
  world.answers = () => json({})
  expect((await ask({})).status).toBe(200)
})
