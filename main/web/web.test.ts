/*
 * Tests the rules for addresses as plain functions, and the assembled web part against a fake
 * shell. `start` builds a fresh shell for each use and installs the network filter and the page
 * scheme before a window is opened. The tests then act as a page would, by requesting, navigating
 * or opening links, and compare what the shell saw with what came back. One test puts a real HTTP
 * server on this computer in the place of the development server.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { createFakeShell } from '#desktop/fake/fakeShell.ts'
import { isAppUrl, safeExternalUrl } from './addresses.ts'
import { createWeb, type WebNeeds } from './web.ts'

/**
 * `more` is spread last and so replaces the defaults. With the folder `/nowhere`, a page request
 * that isn't passed to a development server ends in 404.
 */
function start(more: Partial<WebNeeds> = {}) {
  const shell = createFakeShell()
  const moved: string[] = []
  const plugins: WebNeeds['plugins'] = {
    answerGrantRequest: async ({ url }) => (url.endsWith('/granted') ? { status: 200 } : 'refuse'),
    // Keeps the names of the frames whose moves reach the grants.
    checkGrantFrameNavigation: (_, { name }) => void moved.push(name),
  }
  const web = createWeb({
    shell,
    fetch,
    environment: {},
    build: { packaged: false },
    pageFolder: '/nowhere',
    plugins,
    ...more,
  })
  web.hardenDefaultPartition()
  web.serveAppProtocol()
  return { shell, web, moved }
}

// Scheme and host must both match exactly; a longer host that merely starts with `ridavuz` fails,
// and so does text that is no URL.
test.each([
  ['app://ridavuz/index.html#/c/1', true],
  ['app://ridavuz.example.org/', false],
  ['app://other/', false],
  ['https://ridavuz/', false],
  ['https://ridavuz.invalid/', false],
  ['ridavuz', false],
])('%s is a page of ours: %s', (url, ours) => {
  expect(isAppUrl(url)).toBe(ours)
})

// What leaves is the parsed form, so spaces are encoded and the host is in lower case. A `mailto:`
// needs a recipient, not just a subject. A password without a name is refused too. `invalid`
// counts as the last label of the host, with or without a closing dot, so `invalid.example.org`
// passes.
test.each([
  ['https://example.org/a b?c#d', 'https://example.org/a%20b?c#d'],
  ['HTTPS://EXAMPLE.org', 'https://example.org/'],
  ['mailto:a@example.org?subject=x', 'mailto:a@example.org?subject=x'],
  ['mailto:', null],
  ['mailto:?subject=x', null],
  ['https://', null],
  ['https://name@example.org/', null],
  ['https://:word@example.org/', null],
  ['http://example.org/', null],
  ['http://127.0.0.1:7000/', null],
  ['file:///etc/passwd', null],
  ['javascript:alert(1)', null],
  ['app://ridavuz/', null],
  ['ridavuz://open', null],
  ['https://ridavuz.invalid/', null],
  ['https://shell.ridavuz.INVALID./', null],
  ['https://invalid.example.org/', 'https://invalid.example.org/'],
])('%s leaves as %s', (url, sent) => {
  expect(safeExternalUrl(url)).toBe(sent)
})

// `local` adds addresses on this computer, not plain `http:` in general: `example.org` stays
// refused.
test('what opens outside has passed, and a failure is told', async () => {
  const { shell, web } = start()
  expect(await web.openExternalSafely('file:///etc/passwd')).toBe(false)
  expect(await web.openExternalSafely('https://example.org')).toBe(true)
  expect(await web.openExternalSafely('http://127.0.0.1:7000/a', { local: true })).toBe(true)
  expect(await web.openExternalSafely('http://example.org/a', { local: true })).toBe(false)
  expect(shell.seen.opened).toEqual([{ url: 'https://example.org/' }, { url: 'http://127.0.0.1:7000/a' }])
  await shell.computer.failsToOpen('no browser')
  expect(await web.openExternalSafely('https://example.org')).toBe(false)
})

test('pages get of the network what was granted, and grants hear of frames that move', async () => {
  const { shell, moved } = start()
  const page = shell.pageOf(await shell.openWindow())
  expect(await page.request('https://example.org/')).toBe('refused')
  expect(await page.request('https://example.org/granted')).toMatchObject({ status: 200 })
  const frame = await page.openFrame({ url: 'app://ridavuz/plugin-host.html', name: 'inner' })
  await frame.goTo('app://ridavuz/widget-host.html')
  await page.goTo('app://ridavuz/index.html?')
  // Both entries come from the inner frame. The move of the page itself adds none, because the
  // guard passes over main frames.
  expect(moved).toEqual(['inner', 'inner'])
})

test('in a checkout a development server can make the pages, which stay what they are', async () => {
  const asked: string[] = []
  const server = createServer(({ url, headers }, response) => {
    // Records path, query and accepted types, to show that all three reach the server unchanged.
    asked.push(`${url} ${headers.accept}`)
    response.writeHead(url === '/none' ? 404 : 200, { 'content-type': 'text/javascript' }).end('made')
  })
  await new Promise<void>((done) => void server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  const environment = { RIDAVUZ_RENDERER_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}/` }
  const get = async (path: string, more: Partial<WebNeeds> = {}) => {
    const { shell } = start({ environment, ...more })
    const arrived = await shell
      .pageOf(await shell.openWindow())
      .request(`app://ridavuz${path}`, { headers: { accept: 'a/b' } })
    return arrived === 'refused' ? arrived : [arrived.status, arrived.text, arrived.headers['content-type']]
  }
  // The type given by the server wins over the one that the ending `.css` would suggest.
  expect(await get('/app/a.css?t=1')).toEqual([200, 'made', 'text/javascript'])
  expect(asked).toEqual(['/app/a.css?t=1 a/b'])
  expect((await get('/none'))[0]).toBe(404)
  // A packaged build ignores the variable, and an address that isn't local is turned down. Both
  // fall back to the folder, so the server has still heard just the two earlier requests.
  const others = [{ build: { packaged: true } }, { environment: { RIDAVUZ_RENDERER_URL: 'http://example.org/' } }]
  for (const other of others) expect((await get('/app/a.css', other))[0]).toBe(404)
  expect(asked).toHaveLength(2)
})
