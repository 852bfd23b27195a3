import { generateKeyPairSync, sign } from 'node:crypto'
import { expect, test } from 'vitest'
import type { ToolItem, Turn } from '#engine/agent/provider.ts'
import { createBrowserTools } from './browserTools.ts'
import { createDesktopBrowser } from './desktopBrowser.ts'
import type { Served, ToolServer } from './toolServer.ts'

test('only the application that started the Engine can offer it a browser', async () => {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  const stranger = generateKeyPairSync('ed25519').privateKey
  const { routes, server } = createDesktopBrowser({
    folder: '/work',
    publicKey: publicKey.export({ format: 'jwk' }).x!,
  })
  const offer = async (key: typeof privateKey, folder = '/work') => {
    const [url, bearer] = ['http://127.0.0.1:1/mcp/a', 'secret']
    const text = ['pqozyyr-htpqdmz-e0', folder, url, bearer].join('\0')
    const signature = sign(null, Buffer.from(text), key).toString('base64url')
    const request = { params: {}, query: new URLSearchParams(), headers: {}, signal: new AbortController().signal }
    return (await routes[0]!.handle({ ...request, body: { url, bearer, signature } })).status
  }
  expect([await offer(stranger), await offer(privateKey, '/other'), server()]).toEqual([400, 400, null])
  expect([await offer(privateKey), server()?.name]).toEqual([200, 'ridavuz-browser'])
})

/** A browser whose page is at `site`, and a person who says yes to everything but `refused`. */
function createWorld(site: string, refused = '') {
  const page = { site }
  const asked: string[] = []
  const done: string[] = []
  const told: string[] = []
  const server: ToolServer = {
    name: 'ridavuz-browser',
    forget() {},
    async call(name, _, { about }): Promise<Served> {
      const wanted = about?.['ridavuz/site']
      const failed = wanted !== undefined && wanted !== page.site
      if (!failed) done.push(`${name} at ${page.site}`)
      return { text: failed ? 'elsewhere' : 'fine', images: [], failed, about: { 'ridavuz/site': page.site } }
    },
  }
  const row: Pick<ToolItem, 'id' | 'allowed' | 'end'> = {
    id: 'one',
    async allowed({ kind, summary, grantKey }) {
      told.push(summary)
      asked.push(`${kind} ${grantKey}`)
      return refused && grantKey.includes(refused) ? 'denied' : 'yes'
    },
    async end() {},
  }
  const turn = { signal: new AbortController().signal, tool: async () => row } as unknown as Turn
  const tools = createBrowserTools({ server: () => server })
  const call = async (name: string, input: object = {}) =>
    (await tools.toolsFor()).find((tool) => tool.name === name)!.run({ id: 'call', input, turn })
  return { page, asked, done, told, call }
}

test('what is done in a page is asked for its site, and done nowhere else', async () => {
  const { page, asked, done, call } = createWorld('shop.com', 'bank.com')
  await call('browser_click', { text: 'Buy' })
  expect(asked).toEqual(['command act@browser shop.com'])
  // The person goes elsewhere; what they allowed stays where it was.
  page.site = 'bank.com'
  expect(await call('browser_click', { text: 'Pay' })).toMatchObject({ failed: true })
  expect(asked.slice(1)).toEqual(['command act@browser shop.com', 'command act@browser bank.com'])
  expect(done).toEqual(['browser_click at shop.com'])
  await call('browser_read')
  await call('browser_open', { url: 'https://news.org/today' })
  expect(asked.slice(3)).toEqual(['read visit@browser bank.com', 'network visit@browser news.org'])
})

test.each([
  ['news.org/today', 'news.org'],
  ['localhost:3000/a', 'localhost:3000'],
  ['//bank.com', 'bank.com'],
  ['HTTP://Shop.com/', 'shop.com'],
])('opening %s is asked for %s', async (url, site) => {
  const { asked, call } = createWorld(site)
  await call('browser_open', { url })
  expect(asked).toEqual([`network visit@browser ${site}`])
})

test.each([
  ['browser_click', { selector: '#pay', text: 'Cancel' }, 'Click “#pay” on shop.com'],
  ['browser_type', { label: 'To', text: 'Ann', submit: true }, 'Type “Ann” into “To” and press Enter on shop.com'],
])('%s %j is asked for by what it does', async (name, input, summary) => {
  const { told, call } = createWorld('shop.com')
  await call('browser_open', { url: 'shop.com' })
  await call(name, input)
  expect(told.at(-1)).toBe(summary)
})

test('without a browser there are no tools for it, and none to use it where the person has switched that off', async () => {
  expect(await createBrowserTools({ server: () => null }).toolsFor()).toEqual([])
  const server = { name: 'ridavuz-browser' } as ToolServer
  const left = await createBrowserTools({ server: () => server }, () => false).toolsFor()
  expect(left.map(({ name }) => name)).toEqual(['ask_for_api_key', 'connect_connector'])
})
