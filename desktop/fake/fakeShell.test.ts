/*
 * Pins down how the fake shell behaves where host code depends on it: the order in which windows
 * open and close, what crosses the bridge, where pages may go, and how dialogs, quitting, sleep
 * and kept secrets turn out. Each test makes its own shell, so nothing carries over. Where order
 * counts, what was heard is noted in a list and compared as a whole. Loading and timers wait for
 * the shell's clock; advancing it by 0 lets arrive what is under way.
 */
import { expect, test } from 'vitest'
import { pause } from '#core/clock.ts'
import { createFakeShell } from './fakeShell.ts'

test('a window opens in the order on which the host relies', async () => {
  const told: string[] = []
  const known = new Set<unknown>()
  const shell = createFakeShell({
    script: (page) => void page.invoke('who').then((answer) => told.push(`page: ${answer}`)),
  })
  // Answers by whether prepare has seen this page already: 'known' proves that prepare was through
  // before the page's first question got its answer.
  shell.bridge.handle('who', (caller) => (known.has(caller.page) ? 'known' : 'a stranger'))
  shell.windows.onOpened(() => told.push('opened'))
  const window = await shell.windows.open({
    url: 'app://ridavuz/index.html#/',
    title: 'Ridavuz',
    bounds: { x: 0, y: 0, width: 800, height: 600 },
    background: '#000',
    prepare(window) {
      told.push(`prepare, one of ${shell.windows.all().length}`)
      known.add(window.page)
      // Sent before any document is there to hear it, so it is lost; the last line of the test
      // expects that.
      window.page.push('early', 1)
      window.page.onLoaded(() => told.push('loaded'))
      window.onPainted(() => told.push('painted'))
      told.push(`focused: ${window.focused}`)
    },
  })
  told.push('answered')
  expect(window.page.loading).toBe(true)
  await shell.clock.advance(100)
  expect(told.filter((line) => !line.startsWith('page'))).toEqual([
    'prepare, one of 1',
    'focused: true',
    'opened',
    'answered',
    'loaded',
    'painted',
  ])
  expect(told).toContain('page: known')
  expect(shell.pageOf(window).pushed('early')).toEqual([])
})

test('windows asked for together open one after the other', async () => {
  const shell = createFakeShell()
  const order: string[] = []
  await Promise.all(
    ['one', 'two'].map(async (title) => {
      const window = await shell.openWindow({ title, prepare: () => order.push(`${title} begins`) })
      order.push(`${shell.seen.look(window).title} is open`)
    }),
  )
  // Both prepares run before either caller goes on, so code after open can't count on being ahead
  // of the next window's prepare.
  expect(order).toEqual(['one begins', 'two begins', 'one is open', 'two is open'])
  expect(shell.windows.focused).toBe(shell.windows.all()[1])
})

test('closing asks the shell, then the window, and both see a refusal', async () => {
  const shell = createFakeShell()
  const window = await shell.openWindow()
  const told: string[] = []
  let refuse = true
  shell.windows.onClose((which, request) => {
    told.push(`all, of ${which.id}`)
    if (refuse) request.refuse()
  })
  // Runs even though the shell's listener has refused already, and can read that from the same
  // request.
  window.onClose((request) => told.push(`own, refused: ${request.refused}`))
  window.onClosed(() => told.push(`closed, ${shell.windows.all().length} left`))
  shell.app.onAllWindowsClosed(() => told.push('none left'))

  window.close()
  expect(window.closed).toBe(false)
  refuse = false
  await shell.person.closes(window)
  // Closing a closed window asks nobody: the list below holds no third pair of questions.
  await shell.person.closes(window)
  // The last window is out of the list before its own onClosed listener runs, and 'none left' is
  // told ahead of it.
  expect(told).toEqual([
    'all, of 1',
    'own, refused: true',
    'all, of 1',
    'own, refused: false',
    'none left',
    'closed, 0 left',
  ])
  expect(window).toMatchObject({ closed: true, visible: false, focused: false })
  expect(window.page.closed).toBe(true)
})

test('a page that is not there hears nothing, and a hung one hears it all later', async () => {
  const shell = createFakeShell()
  const window = await shell.openWindow()
  const page = shell.pageOf(window)
  const heard: unknown[] = []
  page.listen('news', (value) => heard.push(value))

  const shared = { count: 1 }
  window.page.push('news', shared)
  shared.count = 2
  await page.hangs()
  window.page.push('news', 'while it hangs')
  expect(heard).toEqual([{ count: 1 }])
  await expect(page.invoke('any')).rejects.toThrow('The page hangs')
  await shell.person.closes(window)
  expect(window.closed).toBe(false)
  // Added while that closing still waits for the hung page, and in time to refuse it: the window
  // is there for the rest of the test.
  window.onClose((request) => request.refuse())
  await page.answers()
  expect(heard).toEqual([{ count: 1 }, 'while it hangs'])

  await page.crashes()
  window.page.push('news', 'to nobody')
  expect(window.page).toMatchObject({ crashed: true, loading: false })
  const before = window.page.mainFrame.document
  // Not awaited yet, so that the state in between can be seen: at 0 ms no longer crashed but
  // loading, 50 ms later settled with a new document.
  const reloaded = window.page.reload()
  await shell.clock.advance(0)
  expect(window.page).toMatchObject({ crashed: false, loading: true })
  await shell.clock.advance(50)
  await reloaded
  expect(window.page.mainFrame.document).not.toBe(before)
  // What was pushed to the crashed page isn't made up for, and the record starts afresh with the
  // new document.
  expect(page.pushed('news')).toEqual([])
  await page.crashes()
  // The listener above would still refuse, but a crashed page's window closes all the same.
  await shell.person.closes(window)
  expect(window.closed).toBe(true)
})

test('the bridge carries JSON and messages, from main frames alone', async () => {
  const shell = createFakeShell()
  const page = shell.pageOf(await shell.openWindow({ url: 'app://ridavuz/index.html#/a' }))
  shell.bridge.handle('echo', ({ url, frame }, ...values) => ({
    url,
    main: frame.parent === null,
    values,
    none: undefined,
  }))
  shell.bridge.handle('fail', async () => {
    throw new TypeError('Refused')
  })
  const sent: unknown[] = []
  shell.bridge.listen('told', (_, value) => sent.push(value))
  await page.send('told', new Date(0))

  // Strict, so that a leftover "none: undefined" would show. In a list undefined becomes null, in
  // an object it vanishes, and a date turns into its ISO text.
  expect(await page.invoke('echo', { at: new Date(0) }, undefined)).toStrictEqual({
    url: 'app://ridavuz/index.html#/a',
    main: true,
    values: [{ at: '1970-01-01T00:00:00.000Z' }, null],
  })
  await expect(page.invoke('fail')).rejects.toStrictEqual(new Error('Refused'))
  expect(sent).toEqual(['1970-01-01T00:00:00.000Z'])
  expect(await page.openFrame({ url: 'app://ridavuz/inner.html' })).not.toHaveProperty('invoke')

  shell.bridge.handle('slow', () => pause(shell.clock, 10))
  const late = page.invoke('slow')
  // Replaces the document while its question is under way. The answer is ready after 10 ms, but
  // the one who asked is no longer there to take it.
  void page.page.reload()
  await shell.clock.advance(10)
  await expect(late).rejects.toThrow('The document that asked is gone')
})

test('requests go to the scheme or the rule, and a page never leaves', async () => {
  const shell = createFakeShell()
  const window = await shell.openWindow()
  const page = shell.pageOf(window)
  const refused: string[] = []
  shell.network.onRefused(({ what, url }) => refused.push(`${what} ${url}`))
  shell.scheme.serve(({ url, headers, page }) => ({ status: 200, body: `${url} ${headers.accept} ${page?.id}` }))
  expect(await page.request('app://ridavuz/a.js', { headers: { Accept: '*/*' } })).toMatchObject({
    status: 200,
    text: `app://ridavuz/a.js */* ${window.page.id}`,
  })
  expect(await page.request('https://example.org/')).toBe('refused')

  const plugin = await page.openFrame({ url: 'app://ridavuz/plugin.html', name: 'plugin' })
  const inner = await plugin.openFrame({ url: 'app://ridavuz/inner.html' })
  // The rule goes by the frame that asks: the page itself is still refused, its frame called
  // plugin is served.
  shell.network.filter(({ url, frame }) => (frame?.name === 'plugin' ? { status: 200, body: url } : 'refuse'))
  expect(await page.request('https://example.org/')).toBe('refused')
  expect(await plugin.request('http://127.0.0.1:7000/ui')).toMatchObject({ text: 'http://127.0.0.1:7000/ui' })
  const first = plugin.frame.document
  // What the rule allows to a request it doesn't allow to a navigation: the frame keeps its
  // document.
  await plugin.goTo('http://127.0.0.1:7000/ui')
  expect(plugin.frame.document).toBe(first)
  // Another query means a new document, and the frames inside the old one go with it.
  await plugin.goTo('app://ridavuz/plugin.html?again')
  expect(plugin.frame.document).not.toBe(first)
  expect(inner.frame.detached).toBe(true)
  expect(window.page.frames()).toEqual([window.page.mainFrame, plugin.frame])

  await page.goTo('https://example.org/')
  await page.opensWindow('app://ridavuz/')
  // Refused requests aren't told here, only navigations and windows, and a window is refused even
  // for the app's own scheme.
  expect(refused).toEqual([
    'navigation http://127.0.0.1:7000/ui',
    'navigation https://example.org/',
    'window app://ridavuz/',
  ])
  const starts: boolean[] = []
  window.page.onNavigationStart(({ sameDocument }) => starts.push(sameDocument))
  await page.goTo('app://ridavuz/index.html#/settings')
  expect(plugin.frame.detached).toBe(false)
  void window.page.load('app://ridavuz/other.html')
  await shell.clock.advance(0)
  expect(starts).toEqual([true, false])
  expect(plugin.frame.detached).toBe(true)
})

test("scripts of the host find the page's address and what its code has set", async () => {
  const shell = createFakeShell()
  const { page, globals } = shell.pageOf(await shell.openWindow())
  globals.busy = true
  await page.call('(to) => { location.hash = to }', ['#/c/1'])
  await shell.clock.advance(0)
  expect(page.url).toBe('app://ridavuz/index.html#/c/1')
  await page.call("() => { document.documentElement.lang = 'cs' }", [], 'apart')
  // The two worlds share the document but not the globals. The last argument would break the
  // script if it were pasted into its text, and has to come through as a value.
  expect(await page.call('async (more) => [document.documentElement.lang, busy, more]', ['"; x('])).toEqual([
    'cs',
    true,
    '"; x(',
  ])
  await expect(page.call('() => busy', [], 'apart')).rejects.toThrow('busy')
})

test('a dialog gets the planned answer, or waits for one', async () => {
  const shell = createFakeShell()
  const window = await shell.openWindow()
  const box = { kind: 'warning' as const, message: 'Quit?', buttons: ['Quit', 'Cancel', 'Later'], cancel: 1 }
  shell.person.willAnswer('Quit', null, '/home/me')
  // Planned answers are taken in order: Quit is button 0, null means the cancel button, 1, and the
  // path goes to the folder dialog.
  expect(await shell.dialogs.message(window, box)).toBe(0)
  expect(await shell.dialogs.message(null, box)).toBe(1)
  expect(await shell.dialogs.chooseFolder(window)).toBe('/home/me')
  shell.person.willAnswer('Leave')
  await expect(shell.dialogs.message(window, box)).rejects.toThrow('"Quit?" has no button "Leave"')

  const ended = new AbortController()
  // Three ways to end a dialog: the person picks Later, button 2; the signal closes the second,
  // giving cancel, 1; the window's end closes the third, giving null.
  const answers = Promise.all([
    shell.dialogs.message(window, box),
    shell.dialogs.message(null, { ...box, signal: ended.signal }),
    shell.dialogs.save(window, { name: 'a.txt' }),
  ])
  await shell.clock.advance(0)
  const [first, ...others] = shell.seen.dialogs.filter((dialog) => dialog.open)
  expect(others).toHaveLength(2)
  await first?.answer('Later')
  ended.abort()
  await window.destroy()
  expect(await answers).toEqual([2, 1, null])
})

test('quitting can be refused; then it ends everything once, without asking windows', async () => {
  const shell = createFakeShell()
  const window = await shell.openWindow()
  const told: string[] = []
  let sure = false
  window.onClose(() => told.push('asked'))
  window.onClosed(() => told.push('closed'))
  shell.app.onAllWindowsClosed(() => told.push('none left'))
  shell.app.onWillQuit(() => told.push('will quit'))
  shell.app.onQuitRequest((request) => {
    if (!sure) request.refuse()
  })
  shell.menus.setApplication([{ label: 'File', items: [{ role: 'quit', id: 'quit' }] }])
  await shell.person.choosesInMenu('quit')
  expect(shell.seen.ending).toBeNull()
  sure = true
  shell.app.relaunch({ arguments: ['--again'] })
  await shell.person.quits()
  shell.app.quit()
  // 'asked' is missing, as windows aren't consulted once the shell is quitting, and the second
  // quit adds nothing.
  expect(told).toEqual(['will quit', 'none left', 'closed'])
  expect(shell.seen.ending).toEqual({ code: 0, relaunch: { arguments: ['--again'] } })
})

test('the computer sleeps without any timer running, and lacks what it lacks', async () => {
  const shell = createFakeShell({ lacks: ['tray', 'hide'] })
  const window = await shell.openWindow()
  const { clock } = shell
  let rang = false
  clock.after(1_000, () => {
    rang = true
  })
  const from = clock.now()
  let asleep = 0
  shell.app.onWake(({ asleepMs }) => {
    asleep = asleepMs
  })
  await shell.computer.sleeps(60_000)
  // The wall clock moved by the minute slept, while the timer set for one second still has its
  // full second to go.
  expect([clock.now() - from, asleep, rang]).toEqual([60_000, 60_000, false])
  await clock.advance(1_000)
  expect(rang).toBe(true)

  expect(shell.tray.show({ picture: '', tooltip: '', menu: [] })).toBe('unsupported')
  expect(await window.hide()).toBe('unsupported')
  await shell.computer.losesBrowser()
  expect([window.closed, shell.app.ready]).toEqual([true, false])
  await expect(shell.openWindow()).rejects.toThrow('before the shell is ready')
})

test('a kept secret is not readable in its file, nor with another key', async () => {
  const shell = createFakeShell()
  const kept = (await shell.secrets.encrypt('a secret')) as Uint8Array
  expect(Buffer.from(kept).toString()).not.toContain('secret')
  expect(await shell.secrets.decrypt(kept)).toBe('a secret')
  // Two failures to tell apart: while the keyring is away the answer is 'unavailable'; once it is
  // emptied, the same bytes are 'unreadable'.
  shell.computer.keyring('away')
  expect([await shell.secrets.available(), await shell.secrets.decrypt(kept)]).toEqual([false, 'unavailable'])
  shell.computer.keyring('emptied')
  expect(await shell.secrets.decrypt(kept)).toBe('unreadable')
})
