import { readdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import type { ViewInput } from '#core/bridge/viewApi.ts'
import type { BrowserCommand, BrowserState } from '#core/records/browser.ts'
import { createBrowserPrefs } from '#main/browserPrefs/browserPrefs.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import { normalizeAddress, partitionName } from './addresses.ts'
import { createBrowser } from './browser.ts'
import { sanitizeDownloadName } from './downloads.ts'

test.each([
  ['localhost:3000', 'http://localhost:3000/'],
  ['127.0.0.1:8080/a b'.replace(' ', '%20'), 'http://127.0.0.1:8080/a%20b'],
  ['//example.com/x', 'https://example.com/x'],
  ['example.com', 'https://example.com/'],
  ['HTTP://example.com', 'http://example.com/'],
  ['server:81', 'https://server:81/'],
  ['word', 'invalid'],
  ['two words.com', 'invalid'],
  ['https://me:word@example.com', 'invalid'],
  ['javascript:alert(1)', 'blocked'],
  ['FILE:///etc/passwd', 'blocked'],
  ['mailto:a@b.c', 'blocked'],
  ['https://ridavuz.invalid/', 'invalid'],
  ['shell.ridavuz.invalid', 'invalid'],
])('the address %s', (text, wanted) => {
  const found = normalizeAddress(text)
  expect('url' in found ? found.url : found.problem).toBe(wanted)
})

test('names of downloads are names of files', () => {
  const names = ['con.txt', '..', '../../.bashrc', 'a\u202egpj.exe', 'a:b?.txt', '', `${'x'.repeat(300)}.tar`]
  expect(names.map(sanitizeDownloadName)).toEqual([
    ...['_con.txt', 'download', 'bashrc', 'agpj.exe', 'a_b_.txt', 'download'],
    `${'x'.repeat(196)}.tar`,
  ])
})

test('another folder at the same place has other sign-ins', () => {
  const { folder } = createTestWindows()
  const [path, next] = [folder('project'), folder('next')]
  const before = partitionName(path)
  expect(partitionName(path)).toBe(before)
  renameSync(next, path)
  expect(partitionName(path)).not.toBe(before)
})

async function createWorld() {
  const world = createTestWindows()
  const folder = world.folder('project')
  const window = await world.open(folder)
  const prefs = createBrowserPrefs(world)
  let ids = 0
  const browser = createBrowser({
    ...world,
    prefs: { ...prefs, downloadFolder: async () => world.folder('downloads') },
    uuid: () => `id-${++ids}`,
    logError: (context, error) => void world.heard.errors.push([context, error]),
  })
  const { shell, clock } = world
  const command = async (given: BrowserCommand, generation: number | null = null): Promise<BrowserState> => {
    browser.handlers['vl:browser'](window, given, generation)
    await clock.advance(5)
    return browser.handlers['vl:browser'](window, { op: 'state' }, null)
  }
  await command({ op: 'bounds', x: 0, y: 0, width: 400, height: 300 })
  await command({ op: 'visible', visible: true })
  const view = (at = -1) => shell.seen.views.at(at)!
  return { ...world, window, project: folder, prefs, browser, command, view }
}

describe('pages', () => {
  test('are shown while they can be, of the size of their pane', async () => {
    const { command, view, window } = await createWorld()
    const state = await command({ op: 'navigate', input: 'example.com' })
    expect(state).toMatchObject({ url: 'https://example.com/', tabId: 'tab-1', problem: null, loading: false })
    expect([view().window, view().size]).toEqual([window.window, { width: 400, height: 300 }])
    await view().fails('https://example.com/', -102, 'ERR_CONNECTION_REFUSED')
    expect(await command({ op: 'state' })).toMatchObject({ problem: 'unreachable', errorCode: -102 })
    expect(view().window).toBeNull()
    expect((await command({ op: 'reload' })).problem).toBeNull()
    await command({ op: 'visible', visible: false })
    expect(view().window).toBeNull()
  })

  test('of the folder before answer to nobody, while the pane’s place always holds', async () => {
    const { command, browser, window, shell, project } = await createWorld()
    await command({ op: 'navigate', input: 'example.com' })
    window.folder = `${project}/other`
    browser.resetBrowserScope(window, window.folder)
    expect(shell.seen.views).toHaveLength(0)
    expect(await command({ op: 'navigate', input: 'example.org' }, 0)).toMatchObject({ url: null, generation: 1 })
    expect(await command({ op: 'navigate', input: 'example.org' }, 1)).toMatchObject({ url: 'https://example.org/' })
  })

  test('there are five at most: the one that was used longest ago goes, but not what somebody has begun to write', async () => {
    const { command, shell, view } = await createWorld()
    for (let at = 1; at <= 5; at++) {
      await command({ op: 'navigate', input: `site${at}.com`, tabId: `tab-${at}` })
      if (at === 1) view().hears({ kind: 'text', text: 'Dear' })
    }
    await command({ op: 'navigate', input: 'site6.com', tabId: 'tab-6' })
    const urls = shell.seen.views.map(({ view }) => view.url)
    expect(urls.sort()).toEqual([1, 3, 4, 5, 6].map((at) => `https://site${at}.com/`))
    expect((await command({ op: 'selectTab', tabId: 'tab-2', url: 'https://site2.com/' })).url).toBe(
      'https://site2.com/',
    )
  })

  test('that a page opens stand in the list until they close', async () => {
    const { command, view } = await createWorld()
    await command({ op: 'navigate', input: 'example.com' })
    const popup = await view().opens('https://login.example.com/')
    const state = await command({ op: 'state' })
    expect(state.opened).toEqual([{ id: state.tabId, url: 'https://login.example.com/', title: '' }])
    popup!.view.close()
    expect(await command({ op: 'state' })).toMatchObject({ tabId: 'tab-1', opened: [] })
    expect(await view().opens('file:///etc/passwd')).toBeNull()
  })

  test('that had to make room stay in the list, and come back', async () => {
    const { command, view } = await createWorld()
    await command({ op: 'navigate', input: 'example.com' })
    await view().opens('https://example.com/long')
    const { tabId } = await command({ op: 'state' })
    for (let at = 2; at <= 6; at++) await command({ op: 'navigate', input: `site${at}.com`, tabId: `tab-${at}` })
    const own = { id: tabId, url: 'https://example.com/long', title: '' }
    expect((await command({ op: 'state' })).opened).toEqual([own])
    expect(await command({ op: 'selectTab', tabId: tabId!, url: own.url })).toMatchObject({ tabId, url: own.url })
    expect((await command({ op: 'closeTab', tabId: tabId! })).opened).toEqual([])
  })

  test('have their names in the list once they have come, whichever is in front', async () => {
    const { command, view } = await createWorld()
    await command({ op: 'navigate', input: 'example.com' })
    const first = view()
    await command({ op: 'navigate', input: 'example.org', tabId: 'tab-2' })
    await first.goTo('https://example.com/home', 'Home')
    const { behind } = await command({ op: 'state' })
    expect(behind).toEqual([{ id: 'tab-1', url: 'https://example.com/home', title: 'Home' }])
  })
})

describe('the agent’s rules', () => {
  test('hold for where it goes, and never for the person', async () => {
    const { command, view, browser, prefs, window, project } = await createWorld()
    await prefs.handlers['vl:browser-prefs-set'](window, { agentRules: { allow: [], deny: ['secret.com'] } })
    await command({ op: 'navigate', input: 'example.com' })
    const side = browser.sideBrowserFor(window, project)
    await side.runAsAgent(async () => {
      expect(await view().goTo('https://secret.com/')).toBe(false)
      expect(side.takeAgentRefusal()).toMatchObject({ url: 'https://secret.com/', rule: 'secret.com' })
      expect(side.takeAgentRefusal()).toBeNull()
      expect(view().gives('a.txt').cancelled).toBe(true)
      // They click a link meanwhile.
      view().hears(press)
      expect(await view().goTo('https://secret.com/')).toBe(true)
    })
  })

  test('outlive a change of folder, whatever of the one before ends then', async () => {
    const { browser, window, project, command, view, prefs } = await createWorld()
    await prefs.handlers['vl:browser-prefs-set'](window, { agentRules: { allow: [], deny: ['secret.com'] } })
    const side = browser.sideBrowserFor(window, project)
    let end = () => {}
    const old = side.runAsAgent(() => new Promise<void>((done) => (end = done)))
    side.reset(project)
    await side.runAsAgent(async () => {
      end()
      await old
      await command({ op: 'navigate', input: 'example.com' })
      side.tab()!.personal = false
      expect(await view().goTo('https://secret.com/')).toBe(false)
    })
  })
})

test('a download lands beside its namesake, and its progress is told', async () => {
  const { command, view, folder, browser, open, clock } = await createWorld()
  await command({ op: 'navigate', input: 'example.com' })
  writeFileSync(join(folder('downloads'), 'a.txt'), '')
  const download = view().gives('a.txt')
  await expect.poll(() => download.path).toBe(join(folder('downloads'), 'a (1).txt'))
  browser.handlers['vl:browser'](await open(folder('other')), { op: 'navigate', input: 'example.com' }, null)
  await clock.advance(5)
  const next = view().gives('a.txt')
  await expect.poll(() => next.path).toBe(join(folder('downloads'), 'a (2).txt'))
  download.progress(50, 200)
  expect((await command({ op: 'state' })).download).toMatchObject({ name: 'a (1).txt', state: 'progress', percent: 25 })
  download.ends('done')
  expect((await command({ op: 'state' })).download).toMatchObject({ state: 'done', percent: 100 })
  expect(readdirSync(folder('downloads'))).toEqual(['a.txt'])
})

const press: ViewInput = {
  ...{ kind: 'pointer', type: 'up', x: 0, y: 0, button: 0, buttons: 0, clicks: 1 },
  ...{ ctrlKey: false, shiftKey: false, altKey: false, metaKey: false },
}

describe('what a page asks', () => {
  async function askedWorld() {
    const world = await createWorld()
    const { command, view } = world
    await command({ op: 'navigate', input: 'example.com' })
    return {
      ...world,
      /** What the page hears in the end, and what the person sees of its question. */
      async asks(kind: 'alert' | 'confirm' | 'prompt', message: string) {
        const answer = view().asks(kind, message)
        return { answer, shown: (await command({ op: 'state' })).question }
      },
      answer: (question: string, accept: boolean, more = {}) => command({ op: 'answer', question, accept, ...more }),
    }
  }

  test('waits for the person in its tab; the agent’s pages get no answer', async () => {
    const { asks, answer, view, browser, window, project } = await askedWorld()
    const name = await asks('prompt', 'Your\nname?')
    expect(name.shown).toMatchObject({ kind: 'prompt', from: 'example.com', message: 'Your\nname?', again: false })
    expect((await answer(name.shown!.id, true, { text: 'Ada' })).question).toBeNull()
    expect(await name.answer).toBe('Ada')
    await browser.sideBrowserFor(window, project).runAsAgent(async () => {
      expect(await view().asks('confirm', 'Really?')).toBe(false)
    })
    const { entries } = browser.handlers['vl:browser-console-get'](window, null)
    expect(entries.map(({ message }) => message)).toEqual(['The page said: Really?'])
  })

  test('can be ended from the second in a row on, until the person goes elsewhere', async () => {
    const { asks, answer, view, command } = await askedWorld()
    await answer((await asks('alert', 'One')).shown!.id, true)
    const second = await asks('confirm', 'Two')
    expect(second.shown).toMatchObject({ again: true })
    await answer(second.shown!.id, false, { silence: true })
    expect(await second.answer).toBe(false)
    // Also when it begins itself anew.
    await view().goTo('https://example.com/')
    expect(await view().asks('confirm', 'Three')).toBe(false)

    await command({ op: 'reload' })
    expect((await asks('alert', 'Four')).shown).toMatchObject({ again: false })
  })

  test('holds up neither whoever leaves the page, nor its end', async () => {
    const { asks, command, view } = await askedWorld()
    const first = await asks('confirm', 'Stay?')
    await command({ op: 'navigate', input: 'example.org' })
    expect([await first.answer, (await command({ op: 'state' })).question]).toEqual([false, null])
    const second = await asks('confirm', 'Stay here?')
    const { tabId } = await command({ op: 'state' })
    const own = view()
    await command({ op: 'closeTab', tabId: tabId! })
    expect([await second.answer, own.view.closed]).toEqual([false, true])
  })
})

test('a page has one window for choosing a file with each press, and no more of them', async () => {
  const { command, view, shell } = await createWorld()
  await command({ op: 'navigate', input: 'example.com' })
  for (const windows of [1, 2]) {
    view().hears(press)
    for (let time = 0; time < 3; time++) {
      view().asksForFile()
      await command({ op: 'state' })
      for (const dialog of shell.seen.dialogs.filter(({ open }) => open)) await dialog.answer(null)
    }
    expect(shell.seen.dialogs).toHaveLength(windows)
  }
})

test('a page that never rests doesn’t keep the window busy, and is shown as it is in the end', async () => {
  const { command, view, shell, window, clock } = await createWorld()
  await command({ op: 'navigate', input: 'example.com' })
  const shown = () => shell.pageOf(window.window).pushed('vl:browser-state').flat() as BrowserState[]
  const before = shown().length
  for (let time = 0; time <= 500; time++) view().wants(time % 2 ? 'camera' : 'location')
  expect(shown().length - before).toBeLessThanOrEqual(20)
  await clock.advance(1000)
  expect(shown().at(-1)).toMatchObject({ permissionDenied: { permission: 'location' } })
})

test('a form’s result comes anew only if the person wants to send the form again', async () => {
  const { command, view } = await createWorld()
  await command({ op: 'navigate', input: 'example.com' })
  await view().submits('https://example.com/ordered')
  let came = 0
  view().view.onNavigated(() => void came++)
  for (const accept of [false, true]) {
    const { question } = await command({ op: 'reload' })
    expect(question).toMatchObject({ kind: 'resend' })
    expect(came).toBe(0)
    await command({ op: 'answer', question: question!.id, accept })
  }
  expect(came).toBe(1)
})

test('a page gives one file by itself; whether more may come, the person says', async () => {
  const { command, view, folder } = await createWorld()
  await command({ op: 'navigate', input: 'example.com' })
  const gives = () => ['a', 'b', 'c'].map((name) => view().gives(`${name}.txt`))
  const paths = (all: ReturnType<typeof gives>) => all.map(({ path, cancelled }) => cancelled || path)
  const at = (name: string) => join(folder('downloads'), name)
  const answer = async (accept: boolean) => {
    const { question } = await command({ op: 'state' })
    expect(question).toMatchObject({ kind: 'downloads', from: 'example.com' })
    await command({ op: 'answer', question: question!.id, accept })
  }

  const first = gives()
  await expect.poll(() => paths(first)).toEqual([at('a.txt'), null, null])
  await answer(false)
  expect(paths(first)).toEqual([at('a.txt'), true, true])
  expect(paths(gives())).toEqual([true, true, true])

  // A press is a wish again, for one file.
  view().hears(press)
  const next = gives()
  await expect.poll(() => paths(next)).toEqual([at('a (1).txt'), null, null])
  await answer(true)
  await expect.poll(() => paths(next)).toEqual([at('a (1).txt'), at('b.txt'), at('c.txt')])
})

test('what a page wanted of the computer is known until another one comes', async () => {
  const { command, view } = await createWorld()
  await command({ op: 'navigate', input: 'example.com' })
  view().wants('camera')
  const permissionDenied = { permission: 'camera', url: 'https://example.com/' }
  expect(await command({ op: 'state' })).toMatchObject({ permissionDenied })
  await view().goTo('https://example.com/next')
  expect(await command({ op: 'state' })).toMatchObject({ permissionDenied: null })
})

test('the console keeps the newest 200 lines, and tells of many at once', async () => {
  const { command, view, browser, window } = await createWorld()
  await command({ op: 'navigate', input: 'example.com' })
  for (let at = 1; at <= 250; at++) view().says({ level: 'info', text: `line ${at}`, source: 's', line: 1 })
  view().says({ level: 'info', text: '\u0007\u202e', source: '', line: 0 })
  const { entries } = browser.handlers['vl:browser-console-get'](window, null)
  expect([entries.length, entries[0]!.message, entries.at(-1)!.message]).toEqual([200, 'line 51', 'line 250'])
})

test('the console is that of the page that is there', async () => {
  const { command, view, browser, window } = await createWorld()
  const says = (text: string) => view().says({ level: 'error', text, source: '', line: 0 })
  const heard = () => browser.handlers['vl:browser-console-get'](window, null).entries.map(({ message }) => message)
  await command({ op: 'navigate', input: 'example.com' })
  says('old')
  await view().goTo('https://example.com/next')
  expect(heard()).toEqual([])
  says('new')
  expect(heard()).toEqual(['new'])
})

test('developer tools open for a tab with a page, and close at the next press', async () => {
  const { browser, command, window, clock } = await createWorld()
  const toggle = async () => {
    const open = browser.handlers['vl:browser-devtools'](window, null)
    await clock.advance(5)
    return [await open, (await command({ op: 'state' })).devtoolsOpen]
  }
  expect(await toggle()).toEqual([false, false])
  await command({ op: 'navigate', input: 'example.com' })
  expect(await toggle()).toEqual([true, true])
  expect(await toggle()).toEqual([false, false])
})

test('picking takes one click, which the page never hears; Escape gives up', async () => {
  const { command, view, browser, window, clock } = await createWorld()
  await command({ op: 'navigate', input: 'example.com' })
  view().answers((_, [x, y]) => `div { at: ${x}, ${y}; }`)
  const held = { ctrlKey: false, shiftKey: false, altKey: false, metaKey: false }
  const press = (type: 'down' | 'up') =>
    view().hears({ kind: 'pointer', type, x: 0.5, y: 0.5, button: 0, buttons: 1, clicks: 1, ...held })
  const pick = browser.handlers['vl:browser-pick-element']
  const picked = pick(window, 'tab-1', true)
  expect([press('down'), press('up')]).toEqual([false, false])
  expect(await picked).toBe('div { at: 200, 150; }')
  await clock.advance(1)
  expect(press('down')).toBe(true)

  const given = pick(window, 'tab-1', true)
  const key = {
    kind: 'key',
    type: 'down',
    key: 'Escape',
    code: 'Escape',
    keyCode: 27,
    location: 0,
    repeat: false,
  } as const
  expect(view().hears({ ...key, ...held })).toBe(false)
  expect(await given).toBeNull()
  await command({ op: 'visible', visible: false })
  await expect(pick(window, 'tab-1', true)).rejects.toThrow('Element selection unavailable')
})
