/*
 * Tries the whole life of a plugin's interface against a test Engine and a fake shell: the page
 * prepares a grant, opens a frame, binds it, and the frame then loads files and calls its service.
 * Most checks look at three records besides the answer: what the Engine was asked, which problems
 * were noted, and which grants the page was told are withdrawn. Time moves only where a test
 * advances the clock, so a limit is reached exactly and without waiting. Binding has to come after
 * the frame exists, and the shared helper world.show goes through these steps for tests that start
 * from a working interface.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { PluginRouteRequest } from '#core/plugins/records.ts'
import type { PluginSlot } from '#core/plugins/slots.ts'
import type { RequestOptions } from '#desktop/fake/fakeShell.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { plugin, type Reply } from './testing/engine.ts'
import { createWorld, type World } from './testing/world.ts'

let world: World
let window: WindowContext
// Each test gets its own Engine, window and records, so counts start from nothing and a changed
// key or person doesn't reach the next test.
beforeEach(async () => {
  world = await createWorld()
  window = await world.openWindow()
})
afterEach(() => world.engine.stop())

/**
 * A reply that never comes. Only a time limit or the end of the grant can finish such a request.
 */
const never = () => new Promise<Reply>(() => {})

describe('asked for an interface, the Engine says', () => {
  // The same error can mean different things for these two slots. An interface that isn't declared
  // is answered with the reason only for the set-up, and a bad question means 'upgrade' for the
  // panel but 'unavailable' for the set-up.
  const setUp = 'customize.plugins.detail'
  const panel = 'workpane.panel'
  // The blanks around the message are deliberate: the answers are expected to hold 'Why.' without
  // them.
  const error = (status: number, code?: string): Reply => {
    return { status, body: JSON.stringify({ error: { code, message: ' Why. ' } }) }
  }
  const no = (reason: string, detail?: string) => ({ kind: 'unavailable', reason, ...(detail && { detail }) })

  // A reply with a status or a body is sent as it stands; any other object replaces single fields
  // of a description that is otherwise right. A problem of null means that nothing may be noted,
  // as an interface that simply isn't there is no fault. The code 'toString' is a name that every
  // plain object inherits, so looking it up carelessly in a table of known codes would find a
  // function.
  test.each<[what: string, slot: PluginSlot, reply: Reply | object, answer: object, problem: string | null]>([
    ['no such route', panel, { status: 404, body: '?' }, no('no_route'), 'HTTP 404 (no_route)'],
    ['none', panel, error(404, 'plugin_ui_not_declared'), { kind: 'absent' }, null],
    ['none, and why', setUp, error(404, 'plugin_ui_not_declared'), { kind: 'absent', detail: 'Why.' }, null],
    ['not here', setUp, error(404, 'plugin_ui_seat_not_admitted'), { kind: 'absent' }, null],
    ['an unknown word', setUp, error(404, 'toString'), no('unavailable'), 'HTTP 404 (toString)'],
    ['changed', setUp, error(412), no('retired', 'Why.'), 'HTTP 412'],
    [
      'unfit',
      setUp,
      error(409, 'plugin_ui_unsupported'),
      no('not_converted', 'Why.'),
      'HTTP 409 (plugin_ui_unsupported)',
    ],
    ['a bad question', panel, error(400), no('upgrade'), 'HTTP 400'],
    ['a bad question, for a set-up', setUp, error(400), no('unavailable'), 'HTTP 400'],
    ['no JSON', panel, { body: '{' }, no('invalid'), 'invalid'],
    ['too much', panel, { body: ' '.repeat(65_537) }, no('unavailable'), 'unavailable'],
    ['to ask elsewhere', panel, { status: 302, headers: { location: '/' } }, no('unavailable'), 'unavailable'],
    ['another slot', panel, { slot: setUp }, no('invalid'), 'invalid'],
    ['a file above its own', panel, { entry: '../entry.js' }, no('invalid'), 'invalid'],
    ['no revision', panel, { revision: undefined }, no('upgrade'), 'upgrade'],
    ['a number for a revision', panel, { revision: 0 }, no('invalid'), 'invalid'],
  ])('%s (%s)', async (_, slot, reply, answer, problem) => {
    const isReply = 'status' in reply || 'body' in reply
    world.engine.files['/ui'] = isReply ? reply : world.engine.describe(slot, reply)
    expect(await world.prepare(window, slot)).toEqual(answer)
    expect(world.problems).toEqual(problem === null ? [] : [`prepare ${slot} (${plugin}): ${problem}`])
    // Whatever the reason, a grant that didn't lead to an interface is withdrawn at once and
    // doesn't keep one of the 64 places.
    expect(world.retired(window)).toHaveLength(1)
  })

  test('what a page needs, with the names that it asked for', async () => {
    const { engine } = world
    const bridge = { kind: 'bmh-client', bmh_version: '1' }
    // The Engine may say more than is known here: the field 'more' must be accepted, and must not
    // turn up in what the page gets.
    engine.files['/ui'] = engine.describe(panel, { bmh_slot: 'main', bridge, more: 1 })
    // The id is 32 random bytes written in hex, hence 64 digits.
    const expected = { id: expect.stringMatching(/^[0-9a-f]{64}$/), slot: panel, base: engine.base, entry: 'entry.js' }
    expect(await world.prepare(window, panel, 'main')).toEqual({
      kind: 'ready',
      mount: { ...expected, bmhSlot: 'main', bridge },
    })
    expect(engine.asked[0]!.url).toContain('/ui?slot=workpane.panel&bmh_slot=main')
    // The Engine still describes 'main' while the page now asks for 'shell.overlay'. A description
    // for another name than the one asked for is not accepted.
    expect(await world.prepare(window, panel, 'shell.overlay')).toEqual(no('invalid'))
  })

  test('files at another program, or another plugin', async () => {
    const { engine } = world
    const { port } = new URL(engine.base)
    // The first address differs from the Engine's only in its port, the second only in the
    // plugin's name. Either is enough to turn the description down.
    for (const base of [engine.base.replace(port, '1'), engine.base.replace('board', 'other')]) {
      engine.files['/ui'] = engine.describe(panel, { base })
      expect(await world.prepare(window)).toEqual(no('invalid'))
    }
  })

  test('an address that frames can not load from', async () => {
    // The description matches this endpoint in all else, so the kind of address is the one thing
    // left to object to. Nothing has to listen there, since the network is replaced as well.
    const endpoint = new URL('http://[::1]:7000')
    window.engine = { connection: () => ({ endpoint, token: 'x' }) } as WindowContext['engine']
    const base = `${endpoint.origin}/v1/apps/plugins/${encodeURIComponent(plugin)}/ui/`
    world.network.fetch = async () => new Response(world.engine.describe(panel, { base }).body)
    expect(await world.prepare(window)).toEqual(no('unsupported_endpoint'))
  })

  test('nothing in time, or when it is no longer asked', async () => {
    const { engine, clock } = world
    engine.files['/ui'] = never
    const late = world.prepare(window)
    const dropped = world.prepare(await world.openWindow())
    // ask starts its time limit before it calls fetch. Once both requests have arrived both limits
    // are running, and advancing the clock is sure to reach them.
    await vi.waitFor(() => expect(engine.asked).toHaveLength(2))
    await clock.advance(10_000)
    expect([await late, await dropped]).toEqual([no('timeout'), no('timeout')])

    const left = world.prepare(window)
    await vi.waitFor(() => expect(engine.asked).toHaveLength(3))
    // Withdrawing the grant aborts the request through its ended signal. The limit hasn't passed,
    // so the error isn't a TimeLimitError, and the page hears 'retired' instead of 'timeout'.
    world.plugins.retireWindowGrants(window.window.page)
    expect(await left).toEqual(no('retired'))
  })
})

test('a page has as many interfaces as it can show', async () => {
  const { engine, handlers } = world
  const prepared = async () => (await world.prepare(window)).kind
  // A new Response for each call, because a body can be read only once.
  world.network.fetch = async () => new Response(engine.describe('workpane.panel').body)
  // One more than the 64 grants that can be live at a time, all asked for before any is answered.
  const kinds = await Promise.all(Array.from({ length: 65 }, prepared))
  expect(kinds.filter((kind) => kind === 'ready')).toHaveLength(64)
  // Makes room again. These grants never had a frame, so they add nothing to the count of retired
  // frames below.
  world.plugins.retireWindowGrants(window.window.page)

  // Frames that outlive what they were granted count as well, until the page takes them away.
  const frames = []
  // Each grant is released before the next is made, so the limit of 64 is never met. Their frames
  // stay in the page, and 256 of them are just enough for the next request to be turned down.
  for (let count = 0; count < 256; count++) {
    const frame = await world.show(window)
    handlers['vl:plugin-ui-release'](window, frame.id)
    frames.push(frame)
  }
  expect(await prepared()).toBe('unavailable')
  expect(world.problems.at(-1)).toContain('retired frame limit reached')
  // createGrant counts only those retired frames that the page still has. With one gone there are
  // 255, and a grant is possible again.
  frames[0]!.remove()
  expect(await prepared()).toBe('ready')
})

describe('a grant is bound', () => {
  // The default is read at each call, so it's the window of the running test.
  const bind = (id: string, by = window) => world.handlers['vl:plugin-ui-bind'](by, id)
  // Prepares an interface but opens no frame, which leaves each test to decide what the page shows
  // before it binds.
  const ready = async () => {
    world.engine.files['/ui'] = world.engine.describe('workpane.panel')
    const prepared = await world.prepare(window)
    return prepared.kind === 'ready' ? prepared.mount : expect.fail()
  }

  test('to the one frame that the page made for it', async () => {
    const mount = await ready()
    // Three frames that come close: one with the right address and another name, one with the
    // right name but without the query in its address, and one with both right that lies inside
    // another frame instead of directly in the page. None may be taken, and none may count as a
    // second match later.
    await world.openFrame(window, mount, { name: 'other' })
    await world.openFrame(window, mount, { url: 'app://ridavuz/plugin-host.html' })
    const outer = await world.openFrame(window, mount, { name: 'outer' })
    await outer.openFrame({ name: `vl-plugin-${mount.id}`, url: outer.frame.url })
    // Another window can't bind the grant, and its attempt doesn't use the grant up: the right
    // window still succeeds below.
    expect(bind(mount.id, await world.openWindow())).toBe(false)
    await world.openFrame(window, mount)
    expect([bind(mount.id), bind(mount.id)]).toEqual([true, false])
    // The timer from createGrant still fires after 20 s, but finds a frame and leaves the grant
    // alone.
    await world.clock.advance(20_000)
    expect(world.retired(window)).toEqual([])
  })

  test('to none of two, and then never', async () => {
    const mount = await ready()
    const frames = [await world.openFrame(window, mount), await world.openFrame(window, mount)]
    // With two matches there is no telling which frame is the right one, so the grant is
    // withdrawn. Taking one frame away doesn't bring it back, and the second problem says
    // 'unknown' because the grant, and with it the name of its slot, can no longer be found.
    expect(bind(mount.id)).toBe(false)
    frames[0]!.remove()
    expect(bind(mount.id)).toBe(false)
    expect(world.problems).toEqual(['bind workpane.panel: matched 2 frames', 'bind unknown: grant missing or inactive'])
  })

  test('within 20 s', async () => {
    const mount = await ready()
    // The frame is there but nobody binds it. The time limit looks at whether the grant has a
    // frame, not at whether the page has one.
    await world.openFrame(window, mount)
    await world.clock.advance(20_000)
    expect(world.retired(window)).toEqual([mount.id])
    expect(bind(mount.id)).toBe(false)
  })
})

describe('a frame gets', () => {
  const script = { kind: 'script' }
  const image = { kind: 'image' }
  // The kind of a request matters as much as its address: the same entry.js is given as a script
  // or a font, but not to a fetch. The address must also be written exactly as the host would
  // write it, so 'ui/a/../entry.js' is refused although it leads to the same file.
  test.each<[what: string, path: string, options: RequestOptions, given: boolean]>([
    ['its script', 'ui/entry.js', script, true],
    ['its font', 'ui/entry.js', { kind: 'font' }, true],
    ['no data', 'ui/entry.js', { kind: 'fetch' }, false],
    ['no answer to a form', 'ui/entry.js', { ...script, method: 'POST' }, false],
    ['no second way to a file', 'ui/a/../entry.js', script, false],
    ['no file with a query', 'ui/entry.js?a', script, false],
    ['nothing beside its files', 'service', script, false],
    ['a picture from its routes', 'route/entry.js', image, true],
    ['no script from its routes', 'route/entry.js', script, false],
    ['no picture with a question', 'route/entry.js?a', image, false],
    ['nothing of another plugin', '../other/ui/entry.js', script, false],
  ])('%s', async (_, path, options, given) => {
    const { engine } = world
    // The Engine would answer at all three places, so a refusal can't come from a missing file.
    for (const place of ['/ui/entry.js', '/route/entry.js', '/service']) engine.files[place] = { body: 'file' }
    const frame = await world.show(window, { bridge: { kind: 'bmh-client', bmh_version: '1' } })
    const asked = engine.asked.length
    // The base ends in 'ui/', which the path replaces: 'route/entry.js' gives an address beside
    // the folder of the interface, under its routes.
    const arrived = await frame.request(engine.base.replace(/ui\/$/, path), options)
    expect(arrived).toEqual(given ? expect.objectContaining({ status: 200, text: 'file' }) : 'refused')
    expect(engine.asked.length - asked).toBe(given ? 1 : 0)
  })

  test('nothing for another frame, the page, or a worker', async () => {
    const { engine, shell } = world
    engine.files['/ui/entry.js'] = { body: 'file' }
    const { mount, openFrame, frame } = await world.show(window)
    const url = `${engine.base}entry.js`
    // The first two have the name and address of the bound frame, one beside it and one inside it.
    // That isn't enough, since isGrantFrame compares the id of the frame and its document.
    const others = [
      await world.openFrame(window, mount),
      await openFrame({ name: frame.name, url: frame.url }),
      shell.pageOf(window.window),
      shell.pageOf((await world.openWindow()).window),
    ]
    for (const other of others) expect(await other.request(url, script)).toBe('refused')
  })

  test('nothing once it shows another document, or is gone', async () => {
    const { engine } = world
    engine.files['/ui/entry.js'] = { body: 'file' }
    const [left, gone] = [await world.show(window), await world.show(window)]
    // The address stays the same, but loading it anew makes another document, and the grant was
    // for the first.
    await left.goTo(left.frame.url)
    gone.remove()
    for (const frame of [left, gone]) expect(await frame.request(`${engine.base}entry.js`, script)).toBe('refused')
  })

  test('no pictures of the service, unless its plugin was written for the harness', async () => {
    const { request } = await world.show(window)
    expect(await request(world.engine.base.replace(/ui\/$/, 'route/a'), image)).toBe('refused')
    // The one request is the description. The picture was refused before the Engine heard of it.
    expect(world.engine.asked).toHaveLength(1)
  })

  test('only so many files at a time', async () => {
    const { request } = await world.show(window)
    let asked = 0
    // Answers that never come keep each request in the count of files under way, so 1,024 of them
    // fill it. The next is refused without a call to fetch.
    world.network.fetch = () => {
      asked++
      return new Promise(() => {})
    }
    const file = () => request(`${world.engine.base}entry.js`, script)
    for (let count = 0; count < 1_024; count++) void file()
    expect(await file()).toBe('refused')
    expect(asked).toBe(1_024)
  })

  // The endless script is one byte over the limit of 33,554,432. Without its script an interface
  // can't work, so the grant ends; a missing picture leaves it as it is. Status 412 ends it even
  // for a picture, because it means that the revision sent in if-match is no longer the current
  // one.
  test.each<[what: string, reply: Reply, options: RequestOptions, stays: boolean]>([
    ['a missing script', { status: 404 }, script, false],
    ['a script that lies elsewhere', { status: 302, headers: { location: '/' } }, script, false],
    ['a script without end', { body: new Uint8Array(33_554_433) }, script, false],
    ['a missing picture', { status: 404 }, image, true],
    ['a picture that lies elsewhere', { status: 302, headers: { location: '/' } }, image, true],
    ['a picture of another revision', { status: 412 }, image, false],
  ])('no file for %s', async (_, reply, options, stays) => {
    const { engine } = world
    engine.files['/ui/entry.js'] = reply
    const frame = await world.show(window)
    expect(await frame.request(`${engine.base}entry.js`, options)).toBe('refused')
    expect(world.retired(window)).toEqual(stays ? [] : [frame.id])
  })
})

describe('a grant ends', () => {
  // An Engine without a connection, as the window would have after its own has gone.
  const other = { connection: () => null } as unknown as WindowContext['engine']
  // A person of null means that nobody is signed in, which is a change. A person of undefined
  // means that it can't be told at the moment, and accountFence lets the grant hold until another
  // person is known.
  test.each<[what: string, change: () => unknown, ends: boolean]>([
    ['when the Engine has another key', () => (world.engine.token = 'token-2'), true],
    ['with the Engine', () => (window.engine = other), true],
    ['with the person', () => (world.account.person = 'person-2'), true],
    ['when the person signs out', () => (world.account.person = null), true],
    ['not while nobody can tell who is signed in', () => (world.account.person = undefined), false],
    ['with the document that asked', () => window.window.page.reload(), true],
    ['with the window', () => window.window.destroy(), true],
  ])('%s', async (_, change, ends) => {
    const { engine, handlers, plugins, shell } = world
    const files = { '/service': { body: '{}' }, '/ui/entry.js': { body: 'file' }, '/route/a': { body: 'x' } }
    Object.assign(engine.files, files)
    const { id, request } = await world.show(window)
    const asked = engine.asked.length
    const done = change()
    await shell.clock.advance(100)
    await done
    const script = await request(`${engine.base}entry.js`, { kind: 'script' })
    const route = await handlers['vl:plugin-ui-route'](window, id, { path: 'a', method: 'GET' })
    const service = await handlers['vl:plugin-ui-service'](window, id)
    expect([script === 'refused', route.status, service]).toEqual(ends ? [true, 412, null] : [false, 200, null])
    // The old key isn't used again, not even once.
    expect(engine.asked.length - asked).toBe(ends ? 0 : 3)
    // Withdraws the grant only where it no longer holds. Binding fails in both cases, so the
    // problem tells them apart: a grant that lasts is still found, with its slot, and is turned
    // down because it already has a frame.
    plugins.retireInactiveGrants(window.window.page)
    expect(await handlers['vl:plugin-ui-bind'](window, id)).toBe(false)
    expect(world.problems.at(-1)).toBe(`bind ${ends ? 'unknown' : 'workpane.panel'}: grant missing or inactive`)
  })

  test('before an answer that was under way', async () => {
    const { engine, handlers } = world
    const { id, request } = await world.show(window)
    // The key changes while the Engine is answering. The request began under a valid grant, so
    // only the check that ask makes after reading can hold the late answer back.
    const change = async () => {
      engine.token = 'token-2'
      return { body: 'late' }
    }
    Object.assign(engine.files, { '/ui/entry.js': change, '/route/a': change })
    expect(await request(`${engine.base}entry.js`, { kind: 'script' })).toBe('refused')
    // With the old key back the grant holds again. The failed script didn't withdraw it, since
    // answerGrantRequest does so only for a grant that is still active at that moment.
    engine.token = 'token-1'
    expect(await handlers['vl:plugin-ui-route'](window, id, { path: 'a', method: 'GET' })).toMatchObject({
      status: 502,
    })
  })

  test('who is signed in may become known only after the page has asked', async () => {
    world.account.person = undefined
    const { id } = await world.show(window)
    const end = () => world.plugins.retireInactiveGrants(window.window.page)
    world.account.person = 'person-1'
    // The fence takes the first person it can read as the one the grant is for, and it reads only
    // when holds() is called. Without this call it would meet person-2 first and accept them.
    end()
    expect(world.retired(window)).toEqual([])
    world.account.person = 'person-2'
    end()
    expect(world.retired(window)).toEqual([id])
  })
})

describe('an interface asks its service', () => {
  // Shows a new interface each time, so one question costs the Engine two requests: the
  // description, then the route.
  const ask = async (request: Partial<PluginRouteRequest>) => {
    const { id } = await world.show(window)
    return world.handlers['vl:plugin-ui-route'](window, id, { path: 'items', method: 'GET', ...request })
  }

  test('and neither side learns of keys', async () => {
    const { engine } = world
    engine.files['/route/items'] = {
      status: 201,
      headers: {
        'set-cookie': 'a=b',
        location: '/',
        'access-control-allow-origin': '*',
        'content-type': 'text/plain',
        'x-own': '1',
      },
      body: 'ž',
    }
    // Headers that a plugin might set to pass for somebody else, mixed with two harmless ones. The
    // Engine must get the key and revision of the grant in place of 'mine', no cookie and no other
    // key, while accept and x-request-id go through.
    const headers = {
      'X-Auth-Id': '1',
      'x-api-token': '1',
      Authorization: 'mine',
      Cookie: 'a=b',
      'If-Match': '"mine"',
      Accept: 'text/plain',
      'X-Request-Id': '7',
    }
    // The slash at the front makes no difference, the query is kept, and the part after # isn't
    // sent.
    const answer = await ask({ path: '/items?page=2#top', method: 'POST', headers, body: 'text' })
    expect(answer).toMatchObject({ ok: true, status: 201, statusText: 'Created', body: 'ž' })
    expect(Object.keys(answer.headers)).toEqual(expect.arrayContaining(['content-type', 'x-own']))
    const withheld = ['set-cookie', 'location', 'access-control-allow-origin']
    for (const name of withheld) expect(answer.headers).not.toHaveProperty(name)

    const sent = engine.asked.at(-1)!
    expect(sent).toMatchObject({ method: 'POST', body: 'text' })
    expect(sent.url).toMatch(/\/route\/items\?page=2$/)
    const own = { authorization: 'Bearer token-1', 'if-match': '"r1"', accept: 'text/plain', 'x-request-id': '7' }
    expect(sent.headers).toMatchObject(own)
    for (const name of ['x-auth-id', 'x-api-token', 'cookie']) expect(sent.headers).not.toHaveProperty(name)
  })

  // Sizes count in bytes, not characters: 'ž' takes two in UTF-8, so 2,097,152 of them make
  // 4,194,304 bytes, which just fit, and one 'x' more gives 413. The body of 'x' goes with a GET,
  // which fetch would reject, so the status of 200 shows that it was left out. None of these
  // failures costs the interface its grant.
  test.each<[what: string, request: Partial<PluginRouteRequest>, reply: Reply, status: number]>([
    ['by a path that leads out', { path: '../ui/entry.js' }, {}, 400],
    ['with all that fits', { method: 'PUT', body: 'ž'.repeat(2_097_152) }, {}, 200],
    ['with a byte too much', { method: 'PUT', body: `${'ž'.repeat(2_097_152)}x` }, {}, 413],
    ['and gets too much', {}, { body: new Uint8Array(8_388_609) }, 502],
    ['and is sent elsewhere', {}, { status: 302, headers: { location: '/' } }, 502],
    ['with a body that can not be sent', { body: 'x' }, {}, 200],
    ['with a header that is none', { headers: { 'x-ž': '1' } }, {}, 502],
  ])('%s', async (_, request, reply, status) => {
    world.engine.files['/route/items'] = reply
    expect(await ask(request)).toMatchObject({ status, ok: status === 200 })
    expect(world.retired(window)).toEqual([])
  })

  test('which has changed, or says nothing', async () => {
    const { engine, clock } = world
    engine.files['/route/items'] = { status: 412 }
    expect(await ask({})).toMatchObject({ status: 412, error: 'plugin UI grant expired' })
    expect(world.retired(window)).toHaveLength(1)

    engine.files['/route/items'] = never
    const asked = engine.asked.length
    const silent = ask({})
    // The description of the new interface and then the silent route. Only when the second has
    // arrived does the limit of the route run, so the clock has to wait for it.
    await vi.waitFor(() => expect(engine.asked).toHaveLength(asked + 2))
    await clock.advance(20_000)
    expect(await silent).toMatchObject({ status: 504, error: 'plugin route timed out' })
  })

  // The quotes belong to the revision itself, as in the if-match header. A fault reported for
  // '"r0"' concerns an earlier revision than the one shown, so the page isn't told of it.
  test.each<[what: string, reply: Reply, answer: string | null, ends?: boolean]>([
    ['is broken', { body: '{"revision":"\\"r1\\"","state":"faulted"}' }, 'faulted'],
    ['was broken before', { body: '{"revision":"\\"r0\\"","state":"faulted"}' }, null],
    ['is well', { body: '{"revision":"\\"r1\\"","state":"ready"}' }, null],
    ['has changed', { status: 412 }, null, true],
  ])('which %s', async (_, reply, answer, ends = false) => {
    world.engine.files['/service'] = reply
    const { id } = await world.show(window)
    expect(await world.handlers['vl:plugin-ui-service'](window, id)).toBe(answer)
    expect(world.retired(window)).toEqual(ends ? [id] : [])
  })
})
