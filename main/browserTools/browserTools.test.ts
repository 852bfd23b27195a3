/*
 * Drives the browser tools from the call to the answer, against test windows and a clock that
 * moves only when a test advances it. Most cases send a tools/call through handleBrowserToolsRpc
 * and compare the text the agent would get; two go over the real HTTP port on 127.0.0.1. Each test
 * makes its own world, in which view() stands for the page: it hears input, answers scripts and
 * records what was typed. A call that waits needs the clock to be advanced while it is pending,
 * which is what within and later do.
 */
import { request } from 'node:http'
import { expect, test } from 'vitest'
import type { HeldKeys } from '#core/bridge/viewApi.ts'
import type { BrowserCommand } from '#core/records/browser.ts'
import { createBrowser } from '#main/browser/browser.ts'
import { createBrowserPrefs } from '#main/browserPrefs/browserPrefs.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import { createBrowserTools } from './browserTools.ts'
import { handleBrowserToolsRpc, siteKey } from './rpc.ts'

async function createWorld() {
  const world = createTestWindows()
  const { shell, clock } = world
  const folder = world.folder('project')
  const window = await world.open(folder)
  const prefs = createBrowserPrefs(world)
  const logError = (context: string, error: unknown) => void world.heard.errors.push([context, error])
  const browser = createBrowser({ ...world, prefs, logError, uuid: () => 'id' })
  const secrets: string[] = []
  const tools = createBrowserTools({
    ...world,
    prefs,
    browser,
    logError,
    // No Engine answers here: a tool that needed one would fail with "nobody".
    send: () => ({ answer: Promise.reject(new Error('nobody')), giveUp() {} }),
    replay: () => false,
    secrets: { registerSecret: (secret) => void secrets.push(secret) },
  })
  // Shared by within and later, so a test follows one call at a time.
  let answer: Awaited<ReturnType<typeof call>> | null = null
  async function call(name: string, given: object = {}, site?: string) {
    // Without a site the _meta key is left out altogether, as in a call that names no site.
    const params = { name, arguments: given, ...(site !== undefined && { _meta: { [siteKey]: site } }) }
    const result = await handleBrowserToolsRpc(folder, { method: 'tools/call', params }, tools.runBrowserTool)
    return result as { isError?: true; content: { text: string }[]; _meta?: Record<string, unknown> }
  }
  return {
    ...{ ...world, window, project: folder, browser, prefs, tools, secrets, call },
    /** The call, in so much time; null while it still waits. */
    async within(ms: number, name: string, given: object = {}, site?: string) {
      // Forgets the answer of the call before, which could otherwise pass for this one.
      answer = null
      // Not awaited: the call may be waiting for the very clock that the next line moves.
      void call(name, given, site).then((said) => (answer = said))
      await clock.advance(ms)
      return answer as Awaited<ReturnType<typeof call>> | null
    },
    // Goes on with the call begun last and keeps its answer; unlike within it starts nothing.
    async later(ms: number) {
      await clock.advance(ms)
      return answer
    },
    // The newest view by default, so after a page has opened beside another this means the new
    // one.
    view: (at = -1) => shell.seen.views.at(at)!,
  }
}

const held: HeldKeys = { ctrlKey: false, shiftKey: false, altKey: false, metaKey: false }

test('only who holds the key of a folder comes in, and says what the protocol says', async () => {
  const { tools, project, secrets } = await createWorld()
  const port = await tools.browserToolsPort()
  const identity = tools.loadBrowserIdentity('one', null)
  // Another name with the same saved key gives the same public key, because that is derived from
  // the private one.
  expect(tools.loadBrowserIdentity('two', identity.saved).publicKey).toBe(identity.publicKey)
  const base = `http://127.0.0.1:${port}`
  const { url, bearer } = tools.makeBrowserRegistration(project, base, identity)
  // The same identity, folder and address give the same door again, not a second one.
  expect(tools.makeBrowserRegistration(project, base, identity).url).toBe(url)
  expect(secrets).toContain(bearer)

  // Sends the Host header, the path and the method just as given, so that each case below can
  // change one of them alone.
  const ask = (body: string, more: Record<string, string> = {}, method = 'POST', path = url.slice(base.length)) =>
    new Promise<[status: number, text: string]>((done, failed) => {
      const headers = { authorization: `Bearer ${bearer}`, ...more }
      const sent = request({ host: '127.0.0.1', port, path, method, headers }, async (response) => {
        let text = ''
        for await (const part of response) text += part
        done([response.statusCode!, text])
      })
      sent.on('error', failed)
      sent.end(body)
    })
  const ping = '{"jsonrpc":"2.0","id":1,"method":"ping"}'
  expect(await ask(ping)).toEqual([200, '{"jsonrpc":"2.0","id":1,"result":{}}'])
  // Each of the first five differs from the good ping in one thing; the others are other bodies
  // sent with the right key.
  const statuses = await Promise.all([
    ask(ping, { host: `localhost:${port}` }),
    ask(ping, { origin: base }),
    ask(ping, { authorization: `Bearer ${bearer}x` }),
    ask(ping, {}, 'POST', `${url.slice(base.length)}?a`),
    ask(ping, {}, 'GET'),
    ask('{"method":"notifications/initialized"}'),
    ask('no JSON'),
    ask(`"${'x'.repeat(1_048_576)}"`),
    ask('{"id":1,"method":"other"}'),
  ])
  // In the order of the requests: another host, an origin, a wrong bearer and a query give 401,
  // GET gives 405, and a message without an id gives 202. What isn't JSON gives 400, as does a
  // body of 1 MiB plus its two quotes. An unknown method is still 200, because the protocol
  // carries that error in the body.
  expect(statuses.map(([status]) => status)).toEqual([401, 401, 401, 401, 405, 202, 400, 400, 200])
  expect(statuses.at(-1)![1]).toContain('-32601')
})

test('while the person works in a page, the agent waits, and at last gives up', async () => {
  const { within, later, view, clock } = await createWorld()
  await within(1_000, 'browser_open', { url: 'example.com' })
  view().answers(() => true)
  const touch = () =>
    view().hears({ kind: 'pointer', type: 'up', x: 0, y: 0, button: 0, buttons: 0, clicks: 1, ...held })
  touch()
  // 2.9 seconds after the touch the click still waits; one second later, at 3.9, it is done. The
  // quiet time it needs lies between the two.
  expect(await within(2_900, 'browser_click', { text: 'Send' })).toBeNull()
  expect((await later(1_000))?.isError).toBeUndefined()

  touch()
  // Starts the call without moving the clock; the loop below does that and touches the page before
  // each second, so the page is never quiet for long enough.
  void within(0, 'browser_type', { text: 'x' })
  for (let second = 0; second < 21; second++) {
    touch()
    await clock.advance(1_000)
  }
  expect((await later(0))?.content[0]?.text).toContain('The person is using this page')
  // Giving up must leave the page untouched, so nothing may have been typed late.
  expect(view().typed).toEqual([])
})

test('what was stopped while it waited is not done any more', async () => {
  const { tools, project, within, view, clock } = await createWorld()
  await within(1_000, 'browser_open', { url: 'example.com' })
  view().answers(() => true)
  const base = `http://127.0.0.1:${await tools.browserToolsPort()}`
  const { url, bearer } = tools.makeBrowserRegistration(project, base, tools.loadBrowserIdentity('one', null))
  const ask = (message: object) =>
    fetch(url, { method: 'POST', headers: { authorization: `Bearer ${bearer}` }, body: JSON.stringify(message) })
  // The person has just typed, so the call below has to wait and can be stopped meanwhile.
  view().hears({ kind: 'text', text: 'Dear' })
  // The number of sleepers before the call. Once it has grown, the call has reached its wait; a
  // cancellation sent earlier could come before there is anything to stop.
  const idle = clock.waiting
  const asked = ask({ id: 7, method: 'tools/call', params: { name: 'browser_type', arguments: { text: 'x' } } })
  await expect.poll(() => clock.waiting).toBeGreaterThan(idle)
  // The requestId has to be the id of the call above, 7, for this to reach it.
  await ask({ method: 'notifications/cancelled', params: { requestId: 7 } })
  // Longer than the quiet time, so a call that went on in spite of the cancellation would have
  // typed by now.
  await clock.advance(5_000)
  expect(await (await asked).text()).toContain('It was stopped.')
  expect(view().typed).toEqual([])
})

test('a page that stands still until the person does something says so at once, and isn’t taken from them', async () => {
  const { within, view, window, browser, shell } = await createWorld()
  const told = async (name: string, given = {}) => (await within(1_000, name, given))?.content[0]?.text
  const person = (command: BrowserCommand) => browser.handlers['vl:browser'](window, command, null)
  // Gives the browser a place and shows it, so that the person has the page before them.
  person({ op: 'bounds', x: 0, y: 0, width: 400, height: 300 })
  person({ op: 'visible', visible: true })
  await told('browser_open', { url: 'example.com' })
  view().answers(() => true)
  view().holds(true)
  expect(await told('browser_click', { text: 'Send' })).toMatch(/^The page stands still at a breakpoint/)
  view().holds(false)
  // Once the page runs again the same click goes through, so the refusal before left nothing
  // behind.
  expect(await told('browser_click', { text: 'Send' })).toContain('example.com')

  // Not awaited, since the question stays open for the rest of the test.
  void view().asks('confirm', 'Really?')
  expect(await told('browser_read')).toMatch(/^The page has asked the person something/)
  // The page with the open question keeps its view, and the new address gets a second one.
  await told('browser_open', { url: 'example.org' })
  expect(shell.seen.views.map(({ view }) => view.url)).toEqual(['https://example.com/', 'https://example.org/'])
})

test('a page that stays blank tells its errors, and not those of the one before', async () => {
  const { within, view } = await createWorld()
  const fails = (text: string, source = '', line = 0) => view().says({ level: 'error', text, source, line })
  const read = async (text: string) => {
    // An answer in the shape of ReadResult, with no controls, so that the text alone decides
    // whether errors are told.
    view().answers(() => ({ text, controls: [], truncated: { text: false, controls: false } }))
    const said = (await within(1_000, 'browser_read'))!.content[0]!.text
    // The last line of the answer is the JSON; what stands above it is for the agent to read.
    return (JSON.parse(said.split('\n').at(-1)!) as { errors?: string[] }).errors
  }
  await within(1_000, 'browser_open', { url: 'example.com' })
  fails('Old')
  await within(1_000, 'browser_open', { url: 'example.org' })
  // "Old" was said on example.com, so it is gone once example.org is open.
  expect(await read('')).toBeUndefined()
  fails('Failed to load resource: 404', 'https://example.org/app.js')
  for (const _ of [1, 2]) fails('App is not defined', 'https://example.org/', 7)
  view().says({ level: 'warning', text: 'Slow', source: '', line: 0 })
  // The error said twice is listed once and the warning not at all. A line of 0 is left out of the
  // place, while 7 is put after the address.
  expect(await read('')).toEqual([
    'Failed to load resource: 404 (https://example.org/app.js)',
    'App is not defined (https://example.org/:7)',
  ])
  // 250 characters of text: the page isn't blank, so its errors are not told.
  expect(await read('word '.repeat(50))).toBeUndefined()
})

test('what the person has written stays, and the next page comes beside it', async () => {
  const { within, view, shell } = await createWorld()
  await within(1_000, 'browser_open', { url: 'example.com' })
  await within(1_000, 'browser_open', { url: 'example.org' })
  // Nobody has written in the first page, so the second address takes over its view.
  expect(shell.seen.views).toHaveLength(1)
  view().hears({ kind: 'text', text: 'Dear' })
  // Only the fragment changes, so it is the same page and still holds what was written.
  await view().goTo('https://example.org/#draft')
  await within(1_000, 'browser_open', { url: 'example.net' })
  expect(shell.seen.views.map(({ view }) => view.url)).toEqual(['https://example.org/#draft', 'https://example.net/'])
})

test('the agent goes on in its own tab, whichever the person looks at', async () => {
  const { within, view, window, browser } = await createWorld()
  const person = (command: BrowserCommand) => browser.handlers['vl:browser'](window, command, null)
  await within(1_000, 'browser_open', { url: 'example.com' })
  const own = view()
  own.answers(() => true)
  // The agent's tab is the current one here; its id is kept to close it later.
  const { tabId } = person({ op: 'state' })
  person({ op: 'navigate', tabId: 'theirs', input: 'example.org' })
  // A look while another tab is in front doesn't move the agent there: the typing below still
  // lands in its own.
  await within(1_000, 'browser_screenshot')
  const theirs = view()

  // Their hands are in another page: here nobody has to wait, and there nothing moves.
  theirs.hears({ kind: 'text', text: 'Dear' })
  expect((await within(1_000, 'browser_type', { text: 'x' }))?.content[0]?.text).toContain('example.com')
  expect([own.typed, theirs.typed]).toEqual([['x'], []])
  await within(1_000, 'browser_open', { url: 'example.net' })
  expect([own.view.url, theirs.view.url]).toEqual(['https://example.net/', 'https://example.org/'])
  // Opening an address in its own tab doesn't bring that tab to the front for the person.
  expect(person({ op: 'state' }).tabId).toBe('theirs')

  // Closed, it takes none of theirs for it. It may look at one, and then do something there.
  person({ op: 'closeTab', tabId: tabId! })
  theirs.answers(() => ({ text: 'Dear' }))
  // Their tab is still open, yet the agent is told that nothing is, until it has looked at one.
  expect((await within(1_000, 'browser_click', { text: 'Send' }))?.content[0]?.text).toMatch(/^Nothing is open/)
  await within(1_000, 'browser_screenshot')
  expect((await within(5_000, 'browser_click', { text: 'Send' }))?.content[0]?.text).toContain('example.org')
})

test('in two windows on one folder, the agent stays in the one where it has begun', async () => {
  const { within, view, open, project, shell } = await createWorld()
  await within(1_000, 'browser_open', { url: 'example.com' })
  await open(project)
  view().answers(() => true)
  // The second window on the folder changes nothing: windowForFolder keeps the one it chose first
  // for as long as it is live.
  expect((await within(1_000, 'browser_click', { text: 'Send' }))?.isError).toBeUndefined()
  await within(1_000, 'browser_open', { url: 'example.org' })
  // One view in all, so the second address went to the first window too.
  expect(shell.seen.views.map(({ view }) => view.url)).toEqual(['https://example.org/'])
})

test('what was allowed on one site isn’t done on another', async () => {
  const { within, view } = await createWorld()
  await within(1_000, 'browser_open', { url: 'example.com' })
  view().answers(() => true)
  const elsewhere = await within(1_000, 'browser_click', { text: 'Pay' }, 'shop.com')
  // The refusal carries the site that is really open, and a call that names that site is then let
  // through.
  expect(elsewhere).toMatchObject({ isError: true, _meta: { [siteKey]: 'example.com' } })
  expect(await within(1_000, 'browser_click', { text: 'Pay' }, 'example.com')).not.toHaveProperty('isError')
})

test('each refusal says why', async () => {
  const { within, view, window, prefs, windows, folder } = await createWorld()
  const said = async (name: string, given: object = {}) => (await within(1_000, name, given))?.content[0]?.text ?? ''
  expect(await said('browser_read')).toMatch(/^Nothing is open in the side browser yet/)
  expect(await said('browser_open', { url: 'ftp://a.com' })).toMatch(/refused that address \(blocked\).*Playwright\.$/)
  expect(await said('browser_open', {})).toMatch(/^Those arguments are not valid/)
  // The rule is set through the handler that the settings use, after the tools were made, so rules
  // must be read at each call.
  await prefs.handlers['vl:browser-prefs-set'](window, { agentRules: { allow: [], deny: ['secret.com'] } })
  expect(await said('browser_open', { url: 'secret.com' })).toContain('rule "secret.com"')
  await said('browser_open', { url: 'example.com' })
  // What readPage returns when the selector finds nothing; the false further down is what
  // focusField returns without a field.
  view().answers(() => ({ missing: true }))
  expect(await said('browser_read', { selector: 'b' })).toMatch(/^Nothing on the page matches/)
  view().answers(() => false)
  expect(await said('browser_type', { text: 'x' })).toMatch(/^No field on the page matches/)
  await view().submits('https://example.com/ordered')
  expect(await said('browser_history', { action: 'reload' })).toMatch(/^This page is the result of a form/)
  // The only window leaves the folder, so windowForFolder finds none and the call fails before any
  // page is asked.
  windows.switchWindowFolder(window, folder('other'))
  expect(await said('browser_read')).toMatch(/^No Ridavuz window is open/)
})
