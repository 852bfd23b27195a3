/*
 * Runs the platform over HTTP as two signed-in people, Ada and Ben, and checks what an account can
 * add to its agents: saved plugins, connectors, carts and apps that need a sign-in. In the tests
 * with connectors, a `reach` function given to the platform stands in for the web, so the test
 * decides what answers and sees what was asked. Those tests also catch the computer that `launch`
 * starts and ask it directly what its agent may use. Steps within a test build on each other:
 * revisions, installations and threads made early are needed later.
 */
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createMcpHandler, McpServer } from '@modelcontextprotocol/server'
import { expect, onTestFinished, test } from 'vitest'
import { startService } from '#engine/connectors/testing/service.ts'
import type { McpServer as ListedServer } from '#core/engine/connectors.ts'
import { AccountPluginsAnswer } from '#core/records/accountConnectors.ts'
import { CartDraftsAnswer, CartOutput } from '#core/records/carts.ts'
import { RegistryPage } from '#core/records/mcpRegistry.ts'
import { SavedPluginsAnswer } from '#core/records/savedPlugins.ts'
import { ask } from '#platform/computers/ask.ts'
import type { Launch, Machine } from '#platform/computers/machine.ts'
import { startPlatform } from '#platform/platform.ts'
import { callerFor, signInAs } from '#platform/testing/person.ts'
import { testCloud } from '#tests/helpers/cloud.ts'

/**
 * Gives the test a copy in a temporary folder, so that it can edit the catalog while the platform
 * is running and leave the real one as it is. The folder goes when the test finishes, whether it
 * passes or not. The source path is relative, so tests have to run from the folder that holds
 * `marketplace`.
 */
function ownMarketplace() {
  const folder = mkdtempSync(join(tmpdir(), 'shelf-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  cpSync('marketplace', folder, { recursive: true })
  // Replaces the first occurrence alone, because `from` is a string. If it doesn't occur, the text
  // is written back unchanged, and that shows no earlier than in a later expectation.
  const change = (name: string, from: string, to: string) => {
    const text = readFileSync(join(folder, name), 'utf8')
    writeFileSync(join(folder, name), text.replace(from, to))
  }
  return { folder, change }
}

test('a plugin that was saved shows what has become of it in the catalog, and nothing else can be saved', async () => {
  const { folder: marketplace, change } = ownMarketplace()
  const platform = await startPlatform({ marketplace })
  onTestFinished(() => platform.stop())
  const [ada, ben] = [await callerFor('Ada', platform.url), await callerFor('Ben', platform.url)]
  const look = async (who = ada) => SavedPluginsAnswer.parse(await who('GET', '/api/plugins/saved'))
  const saved = async () => (await look()).plugins.map((plugin) => [plugin.marketplaceEntryId, plugin.status])
  const { index } = await look()
  const put = (id: string, body: object) => ada('PUT', `/api/plugins/saved/${id}`, body)
  // `expectedAbsent` says that the plugin isn't saved yet. That is why the very same request
  // succeeds once and then gets a 409.
  const first = { pinnedRevision: index.revision, expectedAbsent: true }
  expect(await put('tables', first)).toEqual({ status: 200 })
  expect(await put('notepad', first)).toEqual({ status: 200 })
  expect(await put('tables', first)).toMatchObject({ status: 409 })
  expect(await put('unheard-of', first)).toMatchObject({ status: 404 })

  // The revision is a hash of the texts that were read, so a new version number in one plugin is
  // enough to supersede the revision that was pinned.
  change('tables/plugin.json', '1.0.0', '1.1.0')
  // The source now leads to a folder without a `plugin.json`. The entry can't be read and drops
  // out of the catalog, though it stays saved in the account.
  change('marketplace.json', './notepad', './nowhere')
  expect(await saved()).toEqual([
    ['tables', 'revision_superseded'],
    ['notepad', 'unlisted'],
  ])
  // The pinned revision is older than the edits, so this is refused. A fresh look brings the
  // present one, and without `expectedAbsent` the request updates the plugin that is already
  // saved.
  expect(await put('tables', { pinnedRevision: index.revision })).toMatchObject({ status: 409 })
  await put('tables', { pinnedRevision: (await look()).index.revision })
  await ada('DELETE', '/api/plugins/saved/notepad')
  expect(await saved()).toEqual([['tables', 'current']])
  expect((await look(ben)).plugins).toEqual([])
})

/** In place of all services on the web. */
function services() {
  const handler = createMcpHandler(() => {
    const server = new McpServer({ name: 'service', version: '1' })
    // Just `peek` calls itself read-only. `query-docs` and `wipe` give the same hint, yet the
    // computer is later expected to list the first and not the second, so the hint alone doesn't
    // decide.
    for (const [name, readOnlyHint] of [
      ['query-docs', false],
      ['peek', true],
      ['wipe', false],
    ] as const)
      server.registerTool(name, { annotations: { readOnlyHint } }, () => ({ content: [] }))
    return server
  })
  // Shared by the test and the platform: the test flips `isAway` in the middle of its run, and the
  // next request fails as if there were no network. `asked` is a set, so it tells which addresses
  // were asked and not how often.
  const world = {
    isAway: false,
    asked: new Set<string>(),
    reach: async (address: string | URL | Request, init?: RequestInit) => {
      // Noted before the check below, so that an attempt which fails is seen too.
      world.asked.add(String(address))
      if (world.isAway) throw new Error('Nobody is there')
      return handler.fetch(new Request(address, init))
    },
  }
  return world
}

/** Answers how the organization of that person sets which connectors it allows; none, if nothing is said. */
async function founded(platform: string, owner: string) {
  const { accessToken } = await signInAs(owner, platform)
  const headers = { authorization: `Bearer ${accessToken}`, 'content-type': 'application/json' }
  const body = JSON.stringify({ name: 'Northlight', owner })
  const made = await fetch(`${platform}/api/dev/organizations`, { method: 'POST', headers, body })
  const { organization } = (await made.json()) as { organization: { id: string } }
  const path = `${platform}/api/organizations/${organization.id}/connector-policy`
  // An empty list, the default, allows no connector of the catalog. Null takes that limit away
  // again, which the connector test needs before it goes on.
  return async (allowedCatalogIds: string[] | null = []) => {
    // The tag is read anew on each call because every change is sent with `if-match`. With a tag
    // kept from an earlier call, a second change would no longer match.
    const tag = (await fetch(path, { headers })).headers.get('etag')!
    const rule = JSON.stringify({ allowedCatalogIds, allowArbitraryMcp: false })
    expect((await fetch(path, { method: 'PUT', headers: { ...headers, 'if-match': tag }, body: rule })).status).toBe(
      200,
    )
  }
}

/**
 * The request that the tests vary by spreading it and setting another `catalogId` or other scopes.
 * Since it expects the connector to be absent, sending it again for one that is installed gives a
 * 409.
 */
const connecting = {
  ...{ catalogId: 'context7', enabledScopes: ['docs:read'], expectedAbsent: true },
  permissions: { default: 'ask', tools: {} },
}
const installations = '/api/connectors/installations'

test('a connector is tested when it comes, changed by whoever knows how it stands, and used in the cloud alone by its person', async () => {
  const world = services()
  const cloud = await testCloud('engine/start/engine.ts')
  let computer: Machine
  // Passes the launch on and keeps the machine that comes of it. `computer` is unset until the
  // platform starts one, so nothing may ask it before the `/start` request below.
  const launch: Launch = async (disk, variables) => (computer = await cloud.launch(disk, variables))
  const platform = await cloud.start({ reach: world.reach, launch, log() {} })
  const [ada, ben] = [await callerFor('Ada', platform.url), await callerFor('Ben', platform.url)]
  const apps = async () => AccountPluginsAnswer.parse(await ada('GET', '/api/plugins')).plugins
  expect(await ada('POST', installations, { ...connecting, enabledScopes: ['write'] })).toMatchObject({ status: 422 })
  expect(await ada('POST', installations, { ...connecting, catalogId: 'linear' })).toMatchObject({ status: 404 })
  const { installation } = await ada('POST', installations, connecting)
  expect(installation).toMatchObject({ status: 'verified', connectorId: 'context7', discoveredTools: { length: 3 } })
  expect([...world.asked]).toEqual(['https://mcp.context7.com/mcp'])
  expect(await ada('POST', installations, connecting)).toMatchObject({ status: 409 })

  const own = `${installations}/${installation.id}`
  // Whoever changes an installation names the verification revision that they last saw. This one
  // stays good until the next test of the connection, far below, gives the installation another.
  const seen = { expectedVerificationRevision: installation.verificationRevision }
  // Someone else's installation looks as if it didn't exist: 404 and not 403.
  expect(await ben('POST', `${own}/verify`, seen)).toMatchObject({ status: 404 })
  const { id, computerId } = await ada('POST', '/v1/threads', {})
  // Ben joins the thread so that both can give turns to the same computer. Otherwise it couldn't
  // be shown that the connectors follow whoever is speaking.
  await ada('POST', `/v1/threads/${id}/people`, { email: 'ben@ridavuz.test', role: 'member' })
  const [invite] = (await ben('GET', '/v1/invites')).invites
  await ben('POST', `/v1/invites/${invite.id}/join`)
  await ada('POST', `/api/computers/${computerId}/start`, {})
  // The prompt serves as the operation key too, so the turns 'one', 'two' and 'three' have three
  // different keys.
  const say = (who: typeof ada, prompt: string) => {
    const operation = { kind: 'turn', request: { prompt, operation_key: prompt } }
    return who('POST', `/v1/threads/${id}/computer`, { operation, membershipRevision: 1 })
  }
  // Asks the computer and not the platform, so it shows what the agent really gets. Each row is
  // the name of a server followed by its enabled tools.
  const usable = async () => {
    const { servers } = (await ask(computer, 'GET', '/v1/apps/mcp/servers'))!.body as { servers: ListedServer[] }
    return servers.map(({ name, enabled_tools }) => [name, ...enabled_tools])
  }
  await say(ada, 'one')
  // What may change something there stays away.
  expect(await usable()).toEqual([['context7', 'query-docs', 'peek']])
  await say(ben, 'two')
  // Ada's connector must not serve a turn of Ben's. This is polled until the list is empty, as it
  // need not be so at once.
  await expect.poll(usable).toEqual([])

  const forbid = await founded(platform.url, 'Ada')
  // With nothing allowed, an app that is installed stays in the list as disabled, while one that
  // isn't installed vanishes from it. Installing and testing are both answered with 403.
  await forbid()
  const [context7] = (await apps()).filter(({ id }) => id === 'context7')
  expect(context7).toMatchObject({ installable: false, installation: { status: 'disabled' } })
  expect((await apps()).some(({ id }) => id === 'exa')).toBe(false)
  expect(await ada('POST', installations, { ...connecting, catalogId: 'exa' })).toMatchObject({ status: 403 })
  expect(await ada('POST', `${own}/verify`, seen)).toMatchObject({ status: 403 })
  await say(ada, 'three')
  expect(await usable()).toEqual([])
  // Lifts the rule again. Otherwise the next test of the connection would end at the 403 and not
  // get as far as the service.
  await forbid(null)

  // A service that can't be reached is no error of the request: the answer still carries the same
  // installation, now as failed and with a new verification revision. So `seen` is out of date for
  // the change that follows, and `now` takes its place.
  world.isAway = true
  const tested = await ada('POST', `${own}/verify`, seen)
  expect(tested.installation).toMatchObject({ id: installation.id, status: 'failed' })
  expect(await ada('PATCH', own, { status: 'revoked', ...seen })).toMatchObject({ status: 409 })
  const now = { expectedVerificationRevision: tested.installation.verificationRevision }
  expect(await ada('PATCH', own, { status: 'revoked', ...now })).toMatchObject({ disconnect: { custodyErased: true } })
  expect((await apps()).every((app) => !app.installation)).toBe(true)
})

test('the registry is searched by name', async () => {
  const platform = await startPlatform()
  onTestFinished(() => platform.stop())
  const ada = await callerFor('Ada', platform.url)
  const found = async (search: string) =>
    RegistryPage.parse(await ada('GET', `/api/plugins/mcp-registry?search=${search}`)).entries.map(({ title }) => title)
  // The search takes no notice of case, and one that finds nothing gives an empty list.
  expect([await found('CONTEXT7'), await found('nothing like it')]).toEqual([['Context7'], []])
})

test('an agent in the cloud proposes a cart, and the shop is asked once the person has allowed just that one', async () => {
  const asked: string[] = []
  const reach = async (address: string | URL | Request) => {
    asked.push(String(address))
    // The reply depends on the count: the first request gets the currency, each later one the
    // product. The shop therefore has to be asked for its currency first, and any stray request
    // before that would upset the test.
    return Response.json(asked.length === 1 ? { currency: 'EUR' } : { name: 'Green tea', price: 1250 })
  }
  const cloud = await testCloud('engine/start/engine.ts')
  let computer: Machine
  const launch: Launch = async (disk, variables) => (computer = await cloud.launch(disk, variables))
  const platform = await cloud.start({ reach, launch, shops: 'shops.test', log() {} })
  const [ada, ben] = [await callerFor('Ada', platform.url), await callerFor('Ben', platform.url)]
  const { installation } = await ada('POST', installations, {
    ...{ ...connecting, catalogId: 'shop-cart', enabledScopes: ['catalog:read'] },
  })
  // Connecting carts asks nobody, as their tools are served by the platform itself.
  expect(asked).toEqual([])
  const { id, computerId } = await ada('POST', '/v1/threads', {})
  await ada('POST', `/api/computers/${computerId}/start`, {})
  await ada('POST', `/v1/threads/${id}/computer`, {
    operation: { kind: 'turn', request: { prompt: 'hello', operation_key: 'one' } },
  })
  const listed = await ask(computer!, 'GET', '/v1/apps/mcp/tools?connect=true')
  expect(listed?.body.tools).toMatchObject([{ server: 'shop-cart', name: 'prepare_cart' }])
  const propose = (shop: string) =>
    ask(computer, 'POST', '/v1/apps/mcp/servers/shop-cart/tools/call', {
      tool: 'prepare_cart',
      arguments: { shop, lines: [{ variantId: 'gid://shopify/ProductVariant/7', quantity: 2 }] },
    })
  // This shop isn't below `shops.test`, so no draft comes of it. The list further down has to hold
  // the second proposal alone.
  await propose('tea.evil.test')
  await propose('tea.shops.test')

  const path = `/api/plugins/shop-cart/${installation.id}/drafts`
  const drafts = async () => CartDraftsAnswer.parse(await ada('GET', path)).drafts
  const [draft, ...others] = await drafts()
  expect([draft!.proposal?.shop, others, (await ben('GET', path)).status]).toEqual(['tea.shops.test', [], 404])
  // The decision names the digest of the draft, so that the person allows exactly what they have
  // seen. With another digest it gets a 409, and the shop still isn't asked.
  const decide = (digest: string) => ada('POST', `${path}/${draft!.id}/decision`, { decision: 'approved', digest })
  expect(await decide('0'.repeat(64))).toMatchObject({ status: 409 })
  expect(asked).toEqual([])
  expect(await decide(draft!.digest)).toEqual({ id: draft!.id, status: 'approved', digest: draft!.digest })
  // The approval is answered before the cart is made, hence the polling. Once decided, the draft
  // takes no second decision.
  await expect.poll(async () => (await drafts())[0]!.status).toBe('completed')
  expect(await decide(draft!.digest)).toMatchObject({ status: 409 })
  // Worked out from the replies above: 2 pieces at 1250 make 2500, and variant 7 with quantity 2
  // becomes `7:2` in the address.
  expect(CartOutput.parse(JSON.parse((await drafts())[0]!.output!))).toMatchObject({
    ...{ currency: 'EUR', merchandiseSubtotalMinor: 2500 },
    cartUrl: 'https://tea.shops.test/cart/7:2?storefront=true',
  })

  // One that waits when the organization forbids carts can only be refused.
  await propose('tea.shops.test')
  // Taking the first relies on the newest draft standing at the front, since the completed one is
  // still listed.
  const [waiting] = await drafts()
  await (await founded(platform.url, 'Ada'))()
  const say = (decision: string) =>
    ada('POST', `${path}/${waiting!.id}/decision`, { decision, digest: waiting!.digest })
  const before = asked.length
  // The items are evaluated from left to right, so the count is read after both decisions and
  // shows that neither of them reached the shop. The refused approval leaves the draft open, or it
  // couldn't be denied afterwards.
  expect([(await say('approved')).status, (await say('denied')).status, asked.length]).toEqual([403, 'denied', before])
})

test('who has signed in to an app uses it in the cloud, where nobody learns the key, until the service wants them again', async () => {
  const site = 'https://mcp.sentry.dev'
  const service = await startService({ known: site })
  onTestFinished(service.end)
  const keys = new Set<string>()
  let renewsNothing = false
  let isSilent = false
  const reach = async (address: string | URL | Request, init?: RequestInit) => {
    // The order of these checks matters. A failing renewal ends here. A key is noted before the
    // silent `/mcp` is turned away, so one that was sent in vain counts as well. The token address
    // keeps working while `isSilent` is set, so a sign-in can succeed although the connection
    // doesn't answer.
    if (renewsNothing && String(address).endsWith('/token')) return new Response('', { status: 503 })
    const key = /^Bearer (.+)$/.exec(new Headers(init?.headers).get('authorization') ?? '')?.[1]
    if (key) keys.add(key)
    if (isSilent && String(address) === `${site}/mcp`) return new Response('', { status: 503 })
    return fetch(String(address).replace(site, service.own), init)
  }
  const cloud = await testCloud('engine/start/engine.ts')
  let computer: Machine
  const launch: Launch = async (disk, variables) => (computer = await cloud.launch(disk, variables))
  const logged: string[] = []
  const platform = await cloud.start({ reach, launch, log: (line) => logged.push(line) })
  const [ada, ben] = [await callerFor('Ada', platform.url), await callerFor('Ben', platform.url)]
  const state = async (who = ada) => {
    const { plugins } = AccountPluginsAnswer.parse(await who('GET', '/api/plugins'))
    return plugins.find(({ id }) => id === 'sentry')!.installation
  }
  const wanted = { ...connecting, catalogId: 'sentry', enabledScopes: ['account:read'] }
  const { installation } = await ada('POST', installations, wanted)
  // An app that needs a sign-in is merely configured at first, and its service hears nothing until
  // the person begins.
  expect([installation.status, service.asked]).toEqual(['configured', []])

  /** As the service sends the browser back. */
  const signIn = async () => {
    const begin = (who: typeof ada) => who('POST', `${installations}/${installation.id}/oauth/start`, {})
    expect((await begin(ben)).status).toBe(404)
    const { authorizationUrl } = await begin(ada)
    // The redirect isn't followed, because the test needs the address that the browser would be
    // sent to.
    const { headers } = await fetch(authorizationUrl.replace(site, service.own), { redirect: 'manual' })
    const back = headers.get('location')!
    expect(back.startsWith(`${platform.url}/plugins?`)).toBe(true)
    // Without an answer it opens the page with the question; with one it sends the form to the
    // same address, as a browser would.
    return async (answer: string | null) => {
      const form = answer ? { method: 'POST', body: new URLSearchParams({ answer }) } : {}
      return (await fetch(back, form)).text()
    }
  }
  const refused = await signIn()
  expect(await refused(null)).toContain('ada@ridavuz.test')
  // The 'no' uses up the attempt, so the 'yes' after it finds nothing to go on with. That is why
  // the two have to run in this order.
  expect([await refused('no'), await refused('yes')]).toEqual([
    expect.stringContaining('Not connected'),
    expect.stringContaining('This sign-in is over'),
  ])
  expect((await state())!.status).toBe('configured')
  isSilent = true
  // Signing in and testing are separate steps. The sign-in succeeds and its key is kept, though
  // the test fails, so the later `/verify` needs no new sign-in.
  expect(await (await signIn())('yes')).toContain('Test the connection again')
  const silent = (await state())!
  expect(silent).toMatchObject({
    status: 'failed',
    credentialConfigured: true,
    oauthCredential: { state: 'configured' },
  })
  isSilent = false
  const known = { expectedVerificationRevision: silent.verificationRevision }
  const tested = await ada('POST', `${installations}/${installation.id}/verify`, known)
  expect(tested.installation).toMatchObject({ status: 'verified' })
  expect(await (await signIn())('yes')).toContain('You can close this tab')
  // Signs Ada in anew: the connection belongs to her account and not to the session in which she
  // made it.
  const elsewhere = await callerFor('Ada', platform.url)
  expect(await state(elsewhere)).toMatchObject({ status: 'verified', oauthCredential: { state: 'configured' } })

  const { id, computerId } = await ada('POST', '/v1/threads', {})
  await ada('POST', `/api/computers/${computerId}/start`, {})
  const operation = { kind: 'turn', request: { prompt: 'hello', operation_key: 'one' } }
  await ada('POST', `/v1/threads/${id}/computer`, { operation })
  const use = async (tool: string) => {
    const answer = await ask(computer, 'POST', '/v1/apps/mcp/servers/sentry/tools/call', { tool, arguments: {} })
    return JSON.stringify(answer?.body)
  }
  await ask(computer!, 'GET', '/v1/apps/mcp/tools?connect=true')
  expect(await use('who')).toContain('You are Ann')
  service.revoke()
  // The key is withdrawn while renewing it fails with a 503. The tool fails, but the connection
  // stays verified, as this may pass. Once renewal works, the same call succeeds without the
  // person.
  renewsNothing = true
  expect(await use('who')).not.toContain('Ann')
  expect((await state())!.status).toBe('verified')
  renewsNothing = false
  expect(await use('who')).toContain('You are Ann')
  const kept = readdirSync(cloud.folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  // Read as latin1, which turns every byte into one character, so that keys can be looked for in
  // binary files too.
  const texts = kept.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'latin1'))
  // One key from each of the two sign-ins that were answered with yes, and one from the renewal.
  // The exact number makes sure that the search below has something to look for.
  expect(keys.size).toBe(3)
  for (const key of keys) expect([...texts, ...logged].filter((text) => text.includes(key))).toEqual([])

  // Now renewal can't help either, so the connection expires and the person would have to sign in
  // again.
  service.revoke({ forGood: true })
  expect(await use('who')).not.toContain('Ann')
  expect((await state())!.status).toBe('expired')
  const seen = { status: 'revoked', expectedVerificationRevision: (await state())!.verificationRevision }
  const ended = await ada('PATCH', `${installations}/${installation.id}`, seen)
  // The key is erased on this side, while the service itself isn't told to withdraw it.
  expect(ended).toMatchObject({ disconnect: { custodyErased: true, providerRevocation: 'unsupported' } })
})
