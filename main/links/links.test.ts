/*
 * Checks the link parser and the follower of links in two ways. A table runs texts straight
 * through `parseDeepLink`; the other tests build the real `createDeepLinks` on a simulated shell,
 * where a person, dialogs and windows are played and time moves by `clock.advance`. A link given
 * before `flush` waits in the queue, and one given after it is followed at once. Following is
 * asynchronous, so a test has to advance the clock before it looks at windows, dialogs or pages.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { encodeVuzezTemplate } from '#core/templates/link.ts'
import { toBase64Url } from '#core/web.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import { createDeepLinks } from './links.ts'
import { parseDeepLink } from './parse.ts'

/**
 * Made by the real encoder, since `parseDeepLink` also hands the hash to `parseVuzezTemplateLink`,
 * which looks beyond its letters.
 */
const template = encodeVuzezTemplate({ name: 'Ada' })
const token = template.slice('#vuzez-template='.length)
const route = (hash: string) => ({ kind: 'route', hash })
/**
 * Puts a link over the limit of 2048 by itself, while the path stays under its own limit of 4096.
 * So it is the length of the whole link that refuses that row.
 */
const long = 'x'.repeat(2048)

// Rows that differ in one point show where a rule begins: `join/abcd` has the four characters an
// invitation needs and `invite/abc` has three. `c/a%2Fb` is split before it is decoded, so it
// yields the one part `a/b`, which is no id. The encoded `[1,2,3]` has permitted letters and falls
// only at the template's own parser.
test.each([
  ['ridavuz://', { kind: 'focus' }],
  ['ridavuz://c/abc', route('#/c/abc')],
  ['ridavuz://session/abc/review', route('#/c/abc/review')],
  ['ridavuz://c/abc/logs', null],
  ['ridavuz://c/abc/review/more', null],
  ['ridavuz://c/a%2Fb', null],
  ['ridavuz://c/%zz', null],
  ['ridavuz://c/abc?pane=review', null],
  ['ridavuz://join/abcd', route('#/invite/abcd')],
  ['ridavuz://invite/abc', null],
  ['ridavuz://settings', route('#/settings')],
  ['ridavuz://settings/account', route('#/settings/account')],
  ['ridavuz://settings/account/extra', null],
  ['ridavuz://signin/anything', route('#/settings/account')],
  ['ridavuz://open?path=/tmp/a%20b', { kind: 'open', path: '/tmp/a b' }],
  ['ridavuz://open?path=/tmp&path=/var', null],
  ['ridavuz://open?path=relative', null],
  ['ridavuz://open?path=/tmp%00', null],
  ['ridavuz://open?path=//host/share', null],
  ['ridavuz://open?path=%5C%5Chost%5Cshare', null],
  ['ridavuz://open/more?path=/tmp', null],
  ['ridavuz://someone@c/abc', null],
  ['ridavuz://c:80/abc', null],
  ['https://c/abc', null],
  [`ridavuz://open?path=/${long}`, null],
  [`ridavuz://vuzez/${template}`, { kind: 'vuzez_template', hash: '#/customize/ossels', token }],
  [`ridavuz://vuzez/${template}.${'s'.repeat(15)}`, null],
  [`ridavuz://vuzez/${template}&more`, null],
  [`ridavuz://vuzez/#vuzez-template=${toBase64Url('[1,2,3]')}`, null],
  [`ridavuz://c/${template}`, null],
])('%s', (text, link) => expect(parseDeepLink(text)).toEqual(link))

function createTestLinks() {
  const all = createTestWindows()
  const links = createDeepLinks({
    ...all,
    ownsScheme: false,
    // Thrown inside the `catch` of `handleDeepLink`, it becomes an unhandled rejection, which
    // Vitest counts as a failure. A link that breaks can't pass unnoticed.
    logError(_, error) {
      throw error
    },
  })
  // `flushDeepLinks` empties the queue in one go but doesn't wait for the links it follows; the
  // second on the clock lets them finish.
  const flush = async () => {
    links.flushDeepLinks()
    await all.clock.advance(1_000)
  }
  const folders = () => all.shell.windows.all().map((window) => all.contextOf(window).folder)
  return { ...all, links, flush, folders }
}

/**
 * Encoding matters for more than spaces: the URL parser drops a raw line break, and the path would
 * arrive changed.
 */
const openLink = (path: string) => `ridavuz://open?path=${encodeURIComponent(path)}`

describe('links that come while the application starts', () => {
  test('are followed once there are windows, the first eight in their order', async () => {
    const all = createTestLinks()
    // A start gives one link at most: `0` is taken, and `none` after it is passed over.
    all.links.initDeepLinks(['--flag', 'ridavuz://c/0', 'ridavuz://c/none'])
    // With `0` already waiting, these eight make nine. The queue holds eight, so `8` is dropped
    // and `0` to `7` remain.
    for (let link = 1; link < 9; link++) await all.shell.person.opensLink(`ridavuz://c/${link}`)
    const { window } = await all.open(null)
    const seen: string[] = []
    window.page.onNavigationStart(({ url }) => seen.push(url.split('#/c/')[1]!))
    // A window alone releases nothing; the links wait for the flush.
    expect(window.page.url).not.toContain('#')
    await all.flush()
    expect(seen).toEqual(['0', '1', '2', '3', '4', '5', '6', '7'])
  })

  test('open a window when there is none', async () => {
    const all = createTestLinks()
    await all.flush()
    // The answer comes at once, before the window exists, hence the advance after it.
    expect(all.links.takeDeepLinkArg(['ridavuz://settings'])).toBe(true)
    await all.clock.advance(1_000)
    expect(all.shell.windows.all().map(({ page }) => page.url)).toEqual(['app://ridavuz/index.html#/settings'])
    expect(all.links.takeDeepLinkArg(['/a/folder'])).toBe(false)
  })
})

describe('a link to a folder', () => {
  test('asks first, shows the path as it is, and does nothing without consent', async () => {
    const all = createTestLinks()
    await all.open(null)
    await all.flush()
    // A sign that turns the direction of text, and a line break that would put the sentence after
    // it on a line of its own.
    const odd = all.folder('a\u202Eb\nYou can trust this folder')
    all.links.handleDeepLink(openLink(odd))
    await all.clock.advance(0)
    const [dialog] = all.shell.seen.dialogs
    // Both are the index of Cancel, so neither the default button nor dismissing the question
    // opens the folder.
    expect(dialog!.options).toMatchObject({ message: 'Open this folder in Ridavuz?', default: 1, cancel: 1 })
    expect(dialog!.options.detail?.split('\n')[0]).toBe(`${all.root}/a\\u{202e}b\\u{a}You can trust this folder`)
    await dialog!.answer('Cancel')
    await all.clock.advance(1_000)
    expect([all.folders(), all.history.recentFolders()]).toEqual([[null], []])
  })

  test('opens it with consent, and needs none to show a window that is there', async () => {
    const all = createTestLinks()
    await all.open(null)
    await all.flush()
    const folder = all.folder('project')
    // `resolve` doesn't follow symbolic links, so this path matches no window and is asked about.
    // The window and the history then get the real folder.
    const link = join(all.root, 'link')
    symlinkSync(folder, link)
    all.shell.person.willAnswer('Open folder')
    all.links.handleDeepLink(openLink(link))
    await all.clock.advance(1_000)
    expect([all.folders(), all.history.recentFolders()]).toEqual([[null, folder], [folder]])

    const [first, second] = all.shell.windows.all()
    await all.shell.person.focuses(first!)
    await all.shell.person.minimizes(second!)
    // `resolve` takes the slash off, which makes the path equal to the open window's folder. That
    // window is restored and focused, and the count of dialogs stays at one.
    all.links.handleDeepLink(openLink(`${folder}/`))
    await all.clock.advance(1_000)
    expect([second!.focused, second!.minimized, all.shell.seen.dialogs.length]).toEqual([true, false, 1])
    all.shell.person.willAnswer('Open folder')
    // Consent isn't enough: without a canonical folder `openFolder` stops, and there are still two
    // windows.
    all.links.handleDeepLink(openLink('/nowhere'))
    await all.clock.advance(1_000)
    expect(all.folders()).toHaveLength(2)
  })
})

test('a template reaches the page, whether it listens already or comes there now', async () => {
  const all = createTestLinks()
  const { window } = await all.open(null)
  await all.flush()
  const events: unknown[] = []
  const { globals } = all.shell.pageOf(window)
  // The script sent to the page uses these two globals, so replacing them shows what it
  // dispatches. `toEqual` doesn't compare classes, so a plain object with the same `said` matches.
  globals['dispatchEvent'] = (event: unknown) => events.push(event)
  globals['CustomEvent'] = class {
    readonly said: unknown[]
    constructor(name: string, { detail }: { detail: string }) {
      this.said = [name, detail]
    }
  }
  all.links.handleDeepLink(`ridavuz://vuzez/${template}`)
  await all.clock.advance(0)
  expect(events).toEqual([{ said: ['ridavuz:vuzez-template', token] }])
  expect(window.page.url).toContain('#/customize/ossels')
})
