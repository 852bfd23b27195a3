/*
 * Checks the parts that bring an app's page to its frame: cleaning the HTML, deriving a call's
 * result, the session's messages, finding a tool's app, and holding pages. Sessions and lookups
 * run against a test clock and a fake host, which two helpers build anew for each test. Held pages
 * are shared by the whole module, so their test uses a scope key of its own.
 */
import { describe, expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import type { EngineView } from '#core/records/hostState.ts'
import { createFakeHost, ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { mcpAppScopeKey } from '#renderer/shell/stores/workPane.ts'
import { call } from '#renderer/transcript/tools/testing/cards.tsx'
import type { McpToolCallResult } from '#renderer/apps/connectors/calls.ts'
import { sanitizeMcpAppHtml, wrapMcpAppDocument } from './document.ts'
import { forgetMcpAppResources, readMcpAppResource } from './resources.ts'
import { createMcpAppScope } from './scopes.ts'
import { createMcpAppSession } from './session.ts'
import { mcpAppToolResult } from './toolItem.ts'

describe('what is left of a page', () => {
  // Each removed tag leaves one space. That is why "<if<base>rame>" ends as "<if rame>" and
  // doesn't close up into an iframe. Comments and the text within script or title stay as they
  // are, while "<iframes>" stays because the whole name has to match.
  test.each([
    ['<div>a<iframe src="x">b</iframe>c</div>', '<div>a b c</div>'],
    ['<script>"<iframe>"</script><IFRAME>', '<script>"<iframe>"</script> '],
    ['<META HTTP-EQUIV=refresh content="0"><meta charset="utf-8">', ' <meta charset="utf-8">'],
    ['<p title="a > <b"><link href=\'>\'>x', '<p title="a > <b"> x'],
    ['<!--><base><!-- <base>', '<!--> <!-- <base>'],
    ['<!-- <base> --!><base/>x', '<!-- <base> --!> x'],
    ['<title><object></title ><object>', '<title><object></title > '],
    ['<iframes></links><frame', '<iframes></links> '],
    // One that only comes together when another is gone
    ['<if<base>rame>x', '<if rame>x'],
    ['a < b <', 'a < b <'],
  ])('%s', (html, left) => expect(sanitizeMcpAppHtml(html)).toBe(left))

  test('it has one doctype, and a policy', () => {
    // The doctype here stands behind a byte order mark and a line break, and both have to go with
    // it. The dot in the pattern below matches no line break, so one left over would fail the
    // test.
    const page = wrapMcpAppDocument('\ufeff\n<!DOCTYPE html SYSTEM "x"><p>')
    expect(page.match(/<!doctype/gi)).toHaveLength(1)
    expect(page).toMatch(/^<!doctype html><meta charset="utf-8"><meta http-equiv="Content-Security-Policy".*><p>$/)
  })
})

describe('the result of a call', () => {
  // Such a line can stand before the JSON in a call's detail, and must not keep it from being
  // read.
  const asked = '[approval] allowed\n\n'
  // What is expected when the detail isn't a tool result in itself: the whole of it as one piece
  // of text.
  const text = (text: string, more: object) => ({ content: [{ type: 'text', text }], ...more })
  // Status, detail, metadata, and what should come out. A call that is still running or was
  // cancelled has no result. A failed status, or is_error in the metadata, makes isError true even
  // where the detail says false. A record without known fields, like {"a":1}, is given both as
  // text and as structuredContent, but a list only as text.
  test.each<[string, string | null, Record<string, unknown>, object | null]>([
    ['in_progress', '{}', {}, null],
    ['canceled', '{}', {}, null],
    ['completed', null, {}, { content: [], isError: false }],
    ['completed', `${asked}{"content":[1],"_meta":2}`, {}, { content: [1], _meta: 2, isError: false }],
    ['failed', '{"content":[],"isError":false}', {}, { content: [], isError: true }],
    ['completed', '{"structuredContent":{"a":1}}', {}, { content: [], structuredContent: { a: 1 }, isError: false }],
    ['completed', '{"a":1}', {}, text('{"a":1}', { structuredContent: { a: 1 }, isError: false })],
    ['completed', '[1]', { is_error: true }, text('[1]', { isError: true })],
  ])('%s with %s', (status, detail, metadata, result) => {
    expect(mcpAppToolResult(call('mcp_a_b', {}, { status, detail, metadata }))).toEqual(result)
  })
})

/** An app that a test speaks for. */
function run(placement: 'inline' | 'panel' = 'inline') {
  const clock = createTestClock()
  const heard: Record<string, unknown>[] = []
  // Replaced at each tool call by the function that settles that call's promise, so a test decides
  // when the server answers.
  let answer = (_: McpToolCallResult) => {}
  const calls: unknown[] = []
  const callTool = (...asked: unknown[]) => {
    calls.push(asked)
    return new Promise<McpToolCallResult>((done) => (answer = done))
  }
  const session = createMcpAppSession({ document: '<p>', placement, callTool, clock })
  const end = session.begin((message) => heard.push(message as Record<string, unknown>))
  // Without an id the message is a notification, which gets no answer.
  const say = (method: string, params?: object, id?: number) =>
    session.hear({ jsonrpc: '2.0', method, ...(params && { params }), ...(id && { id }) })
  return {
    ...{ session, clock, calls, end, say },
    // Looks the function up when called. Handing over `answer` itself would keep the empty one
    // from the start, since callTool replaces it later.
    answer: (result: McpToolCallResult) => answer(result),
    /** Since it was last asked. */
    told: () =>
      heard.splice(0).map(({ method, result, error, type, params }) => method ?? type ?? error ?? result ?? params),
  }
}

describe('an app', () => {
  test('gets its page once, and hears of its call once it has started', () => {
    const { session, say, told } = run()
    const ready = { type: 'ridavuz:mcp-app-host-ready' }
    // Sent twice on purpose: the second must not mount the page again, so one mount message is
    // expected.
    session.hear(ready)
    session.hear(ready)
    expect(told()).toEqual(['ridavuz:mcp-app-mount'])
    const call = { toolInput: { a: 1 }, toolResult: null }
    // The app hasn't said that it is initialized, so nothing may be sent yet. The input has to be
    // kept and follow once it has.
    session.follow(call)
    session.tellLook()
    expect(told()).toEqual([])
    say('ui/notifications/initialized')
    session.follow({ ...call, toolResult: { content: [] } })
    // Equal in content but made of new objects, as a new render may give them. It must not be sent
    // a second time.
    session.follow({ toolInput: { a: 1 }, toolResult: { content: [] } })
    session.tellLook()
    expect(told()).toEqual(
      ['tool-input', 'tool-result', 'host-context-changed'].map((name) => `ui/notifications/${name}`),
    )
    session.follow({ cancelled: true })
    session.follow({ cancelled: true })
    expect(told()).toEqual(['ui/notifications/tool-cancelled'])
  })

  // The height is rounded up and kept between 180 and 680: 12.2 gives 180, 400.2 gives 401, and
  // 1e9 gives 680. Zero, NaN or a string is ignored, and the first height of 360 stays.
  test.each([
    [12.2, 180],
    [400.2, 401],
    [1e9, 680],
    [0, 360],
    [Number.NaN, 360],
    ['500', 360],
  ])('that wants to be %s high is %d', (height, shown) => {
    const { session, say } = run()
    say('ui/notifications/size-changed', { height })
    expect(session.store.getState().height).toBe(shown)
  })

  test('that asks is always answered, and reaches no more than it may', async () => {
    const { session, say, told, calls, answer } = run('panel')
    const refusal = (code: number) => [expect.objectContaining({ code })]
    // In a panel the size isn't taken, so with an id this counts as an unknown method.
    say('ui/notifications/size-changed', { height: 400 }, 1)
    expect(told()).toEqual(refusal(-32601))
    for (const url of [
      'http://a.org',
      'javascript:alert(1)',
      'https://me:pw@a.org',
      `https://a.org/${'x'.repeat(3000)}`,
      1,
    ]) {
      say('ui/open-link', { url }, 1)
      // The link must still be null too: a refused address may not reach the person as a question.
      expect([told(), session.store.getState().link]).toEqual([refusal(-32602), null])
    }
    for (const params of [{ name: ' ' }, { name: 'a', arguments: [1, 2] }, { name: 'a', arguments: null }]) {
      say('tools/call', params, 1)
      // The refusal is posted from a promise's callback and not within say, so pending callbacks
      // have to run before told() is read.
      await Promise.resolve()
      await Promise.resolve()
      expect(told()).toEqual(refusal(-32602))
    }
    say('tools/call', { name: ' a ' }, 1)
    // The name is trimmed and missing arguments become an empty record. The refused calls above
    // never got this far, or there would be more than one entry.
    expect(calls).toEqual([['a', {}]])
    answer({ ok: false, code: -32601, message: 'off' })
    await expect.poll(told).toEqual(refusal(-32601))
  })

  test('that is gone hears of nothing that it had asked for', async () => {
    const { say, told, answer, end } = run()
    say('ui/notifications/initialized')
    say('tools/call', { name: 'a' }, 1)
    // Ends while the tool call is still open; the teardown message is the last that the app may
    // hear.
    end()
    expect(told()).toEqual(['ui/resource-teardown'])
    answer({ ok: true, result: {} })
    // A timer runs after all pending promise callbacks. Without this wait the empty list below
    // would prove nothing, as a late answer might still be on its way.
    await new Promise((done) => setTimeout(done))
    expect(told()).toEqual([])
  })

  // When the app answers, and when closing is expected, in milliseconds of the test clock. An app
  // that stays silent holds it up for 250 and no longer.
  test.each([
    ['has put its things away', 100, 100],
    ['says nothing', null, 250],
  ])('is closed when it %s', async (_, answersAfter, closedAfter) => {
    const { session, say, clock } = run('panel')
    const closed: number[] = []
    const start = clock.now()
    const close = () => session.close(() => closed.push(clock.now() - start))
    say('ui/notifications/initialized')
    // Closed twice, as by two clicks; only one callback may come of it.
    close()
    close()
    if (answersAfter)
      clock.after(answersAfter, () => session.hear({ jsonrpc: '2.0', id: 'teardown-close', result: {} }))
    // Goes well beyond 250, so a second callback from the time limit would also show up in the
    // list.
    await clock.advance(1000)
    expect(closed).toEqual([closedAfter])
  })
})

describe('looking for the app of a tool', () => {
  const tool = (server: string, name: string, uri?: string) => ({
    ...{ server, name, prefixed_name: `mcp_${server}_${name}` },
    ui: uri ? { resource_uri: uri, entrypoints: [{ type: 'inline', title: 'Map' }] } : null,
  })

  /** Of "maps" and "mail" the tools are known; "fresh.one" has never been connected. */
  function open() {
    // Changed by the fake host: a request with connect=true adds the tool of "fresh.one", and
    // later answers then include it.
    const known = [tool('maps', 'show', 'ui://map'), tool('maps', 'web', 'https://x'), tool('mail', 'send')]
    const connections = ['maps', 'mail', 'fresh.one'].map((server) => ({ server }))
    // Each request gets the same answer with tools and connections, whatever it asked for.
    const fake = createFakeHost((_, line) => {
      if (line.includes('connect=true')) known.push({ ...tool('fresh-one', 'draw', 'ui://draw'), server: 'fresh.one' })
      return ok({ tools: known, connections })
    })
    const scope = createMcpAppScope(fake.host, null, fake.clock)
    const find = (name: string) => scope.store.getState().bindings.get(name)
    return { ...fake, scope, find }
  }

  // Name, expected address, number of requests, and the servers that get connected. A listed tool
  // costs one request, and one that isn't in the list costs three. The prefixed name says
  // "fresh-one" where the server is called "fresh.one", so the two can't be compared letter by
  // letter.
  test.each([
    ['one that is listed', 'mcp_maps_show', 'ui://map', 1, []],
    ['one without an app', 'mcp_mail_send', undefined, 1, []],
    ['one with a page elsewhere', 'mcp_maps_web', undefined, 1, []],
    ['one of a server that has to be asked', 'mcp_fresh-one_draw', 'ui://draw', 3, ['fresh.one']],
    ['one that its server no longer has', 'mcp_mail_old', undefined, 3, []],
    ['one of a server that is gone', 'mcp_gone_x', undefined, 3, []],
  ])('%s', async (_, name, uri, requests, connected) => {
    const { scope, find, wait, sent, asked } = open()
    // As many rows of an old conversation do.
    for (let row = 0; row < 200; row++) scope.look(name)
    // A minute passes before counting, so requests repeated later would be counted too. The 200
    // looks above must share theirs.
    await wait(60_000)
    expect(find(name)?.resourceUri).toBe(uri)
    expect(sent).toHaveLength(requests)
    expect(asked('connect=true').map(({ path }) => new URL(path, 'http://x').searchParams.get('server'))).toEqual(
      connected,
    )
  })

  test('keeps what it has found the same, until that is another', async () => {
    const { scope, find, wait } = open()
    scope.look('mcp_maps_show')
    await wait()
    const found = find('mcp_maps_show')
    scope.refresh()
    await wait()
    // Compared by identity: a refresh that finds the same tool must hand back the same object, or
    // whoever depends on it would begin anew.
    expect(find('mcp_maps_show')).toBe(found)
  })
})

test('a page is read once for all who show it, and again after a failure or a change', async () => {
  // Read at each request, so changing it later changes what the fake host answers from then on.
  let status = 500
  const { host, sent } = createFakeHost(() => ok({ uri: 'ui://a', mime_type: 'text/html', text: '<p>' }, status))
  const read = (force = false) =>
    readMcpAppResource(host, { scopeKey: 'test', server: 'a', uri: 'ui://a', workspace: null }, force)
  // Both start before an answer is there. The forced one joins the reading under way, so this
  // makes one request, which fails for both.
  expect((await Promise.all([read(), read(true)])).map(({ ok }) => ok)).toEqual([false, false])
  status = 200
  // The failure wasn't held, so the first read asks again, and the second is served from what is
  // held. The length is taken after both, hence two requests in all.
  expect([(await read()).ok, (await read()).ok, sent.length]).toEqual([true, true, 2])
  forgetMcpAppResources()
  await read()
  // Forgetting brought the third request; force brings the fourth, although a fresh page is held.
  await read(true)
  expect(sent).toHaveLength(4)
})

test('apps stay while their Engine starts anew, and go with another one', () => {
  // One sequence in time, so the order of the rows matters: without source and commit, the key
  // from before has to stay.
  const keys = [
    ['launched', 'a'],
    [null, null],
    ['launched', 'a'],
    ['launched', 'b'],
  ].map(([source, commit]) => mcpAppScopeKey({ workspace: '/work', engine: { source, commit } as EngineView }))
  // Each key is replaced by the position of its first equal: 0, 0, 0, 3 means that the first three
  // are the same and the last is new.
  expect(keys.map((key) => keys.indexOf(key))).toEqual([0, 0, 0, 3])
})
