/*
 * Renders the Customize place in a browser page and plays the platform's side from one shared
 * `platform` record, so a test can change what the server holds between two clicks. `open` wires
 * that record into a fake world, shows the place for a person and hands back the spies; the tests
 * then go to the account, act, and check texts, focus and sent bodies. `beforeEach` refills the
 * record because tests overwrite it. Awaited expectations retry until the page has caught up while
 * plain ones look once, so their order counts. The cart test builds its own world.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AccountConnectorApp, AccountConnectorInstallation } from '#core/records/accountConnectors.ts'
import type { OutsideAddresses } from '#core/records/application.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { notifyConnectorsChanged } from '#renderer/apps/connectors/changes.ts'
import { createConnectorEngine } from '#renderer/customize/connectors/testing/engine.ts'
import { Customize } from '#renderer/customize/place/Customize.tsx'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { fill, hasCustomizePage } from '#renderer/foundation/slots.ts'
import { requestSetupsImport } from '#renderer/foundation/state/shared/customize.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { CustomizeSlot } from '#renderer/shell/slots.ts'
import { closeCustomize, openCustomize } from '#renderer/shell/stores/customize.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import '#renderer/shell/register.ts'

/**
 * Two revisions of 40 equal letters: `now` is the one the index is at, `before` stands for a
 * plugin pinned to another one.
 */
const [now, before] = ['a', 'b'].map((letter) => letter.repeat(40)) as [string, string]
const entry = (id: string, displayName: string) => ({ id, displayName, version: '1.4.0', description: `${id} of it` })
const saved = (marketplaceEntryId: string, pinnedRevision: string, status: string) => ({
  ...{ marketplaceEntryId, pinnedRevision, status },
})

/**
 * A verified connection whose `verificationRevision` comes back in the body of a disconnect.
 * `more` is spread last, so it wins over the defaults, but it replaces whole fields and doesn't
 * merge into them.
 */
const connection = (more: Partial<AccountConnectorInstallation> = {}): AccountConnectorInstallation => ({
  ...{ id: 'one', connectorId: 'docs', kind: 'mcp', label: 'Docs', server: { url: 'https://docs.test/mcp' } },
  ...{ status: 'verified', verifiedAt: '2026-01-01T10:00:00Z', verificationRevision: 'c'.repeat(64) },
  ...{ enabledScopes: ['docs:read'], discoveredTools: [{ name: 'find' }] },
  ...more,
})
/**
 * The defaults pass `isOpenServer`: no sign-in, an MCP server, reading scopes, and one tool that
 * changes nothing. That is what makes the page offer Connect; a test that breaks one of these
 * loses the button.
 */
const app = (more: Partial<AccountConnectorApp> = {}): AccountConnectorApp => ({
  ...{ id: 'docs', label: 'Docs', summary: 'Reads documentation', category: 'docs', status: 'available' },
  ...{ installable: true, authentication: 'none', connectionMethod: 'mcp' },
  manifest: {
    ...{ connectorId: 'docs', kind: 'mcp', server: { url: 'https://docs.test/mcp' }, scopes: ['docs:read'] },
    tools: [{ id: 'find', label: 'Find', mutating: false, requiredScopes: ['docs:read'] }],
  },
  ...more,
})

/** What the platform holds. */
const platform = {
  saved: {} as object,
  apps: [] as AccountConnectorApp[],
  // Answers whatever isn't one of the two list requests, so a write fails with 500 until a test
  // puts its own function here.
  change: (_line: string, _request: RequestEnvelope) => refusal(500),
}

// The account starts full, with three plugins saved of three. Each has another status: `notes` is
// current, `maps` is superseded and `gone` is missing from the index. `jam` is in the index but
// not saved, which leaves one that could be added.
beforeEach(() => {
  fill(hasCustomizePage, () => true)
  fill(CustomizeSlot, Customize)
  closeCustomize()
  Object.assign(platform, { apps: [app()], change: () => refusal(500) })
  platform.saved = {
    limit: 3,
    index: {
      marketplace: 'ridavuz',
      revision: now,
      entries: [entry('notes', 'Notes'), entry('maps', 'Maps'), entry('jam', 'Jam')],
    },
    plugins: [
      saved('notes', now, 'current'),
      saved('maps', before, 'revision_superseded'),
      saved('gone', before, 'unlisted'),
    ],
  }
})

/**
 * The answers and the place to open are set before anything is rendered, because the page may ask
 * as soon as it is mounted. A `person` of null is somebody signed out.
 */
function open(where: 'plugins' | 'connectors', person: string | null = 'ada', addresses: OutsideAddresses = {}) {
  const engine = createConnectorEngine([{ name: 'notes', enabled: true, command: 'notes' }])
  const world = createWorld()
  world.answer = (line, request) => {
    if (request.target === 'engine') return engine.answer(line, request)
    // Undefined means that this handler has no answer. The lists below are matched by their whole
    // line, so a GET for a longer path also ends up in `platform.change`.
    if (!/ \/api\/(plugins|connectors)/.test(line)) return undefined
    if (line === 'GET /api/plugins/saved') return ok(platform.saved)
    if (line === 'GET /api/plugins') {
      // Both flags have to be true: they become `canCreate` and `canVerify`, without which the
      // rows would show but offer neither Connect nor Disconnect.
      const configurationCapabilities = { expectedAbsent: true, expectedRevision: true }
      return ok({ plugins: platform.apps, configurationCapabilities })
    }
    return platform.change(line, request)
  }
  const openExternal = vi.fn(async (_: string) => {})
  const appInfo = async () => ({ version: '1', packaged: false, platform: 'linux' as const, addresses })
  openCustomize(where)
  const shown = showInWindow(<Customize />, { world, state: hostState({}, person), host: { openExternal, appInfo } })
  // Reads the requests anew at each call, so it can be polled. A request without a body still
  // counts and shows up as undefined.
  const changes = () =>
    world.fake.sent.filter(({ target, method }) => target === 'platform' && method !== 'GET').map(({ body }) => body)
  return { ...shown, world, engine, changes, openExternal }
}

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const toAccount = () => button('Account').click()
const dialog = page.getByRole('dialog')

test('nobody who is signed out sees or asks anything of an account, and who leaves is back at this computer', async () => {
  const { tell, world } = open('plugins', null)
  await expect.element(page.getByRole('heading', { name: 'Plugins', level: 1 })).toBeVisible()
  expect(button('Account').elements()).toEqual([])
  tell(hostState({}, 'ada'))
  await toAccount()
  await expect.element(page.getByText('Notes', { exact: true })).toBeVisible()
  // Another person signs in while the account of the first is open: the page has to go back to
  // this computer and drop the rows it had.
  tell(hostState({}, 'bo'))
  await expect.element(button('This computer')).toHaveAttribute('aria-pressed', 'true')
  await expect.element(page.getByText('Version 1.4.0')).not.toBeInTheDocument()
  // A request made while signed out, or for `bo` after the switch, would carry another account
  // than `ada` and fail here.
  expect(world.fake.asked('/api/plugins').every(({ accountId }) => accountId === 'ada')).toBe(true)
})

test('what is asked for of this computer isn’t looked for in the account', async () => {
  open('connectors')
  await toAccount()
  await expect.element(button('Docs')).toBeVisible()
  // Sent while the account is on screen, though the import belongs to this computer; the dialog
  // has to open all the same.
  requestSetupsImport()
  await expect.element(dialog).toHaveAccessibleName('Import from another app')
})

test('the connectors of an account follow what its organization allows', async () => {
  open('connectors')
  await toAccount()
  await expect.element(button('Docs')).toBeVisible()
  // The id stays `docs` and the label alone changes, so this is the same row under another name.
  // The notification makes the page read the list again; further down a focus event of the window
  // does the same.
  platform.apps = [app({ label: 'Maps' })]
  notifyConnectorsChanged()
  await expect.element(button('Maps')).toBeVisible()
  expect(button('Docs').elements()).toEqual([])
  platform.apps = []
  dispatchEvent(new Event('focus'))
  await expect.element(button('Maps')).not.toBeInTheDocument()
})

test('saved plugins say how they stand, and a full account takes no more but lets go', async () => {
  const { changes } = open('plugins')
  await toAccount()
  // `querySelector` doesn't wait as a locator does, so the rows have to be on the page before this
  // is called. The wait for the limit text comes first for that reason.
  const row = (id: string) => page.elementLocator(document.querySelector(`[data-saved-plugin="${id}"]`)!)
  await expect.element(page.getByText('You have saved the maximum of 3 plugins.')).toBeVisible()
  await expect.element(row('notes')).toHaveTextContent('Version 1.4.0')
  await expect.element(row('maps')).toHaveTextContent('New revision available')
  await expect.element(row('gone')).toHaveTextContent('No longer listed')
  await expect.element(button('Save to account: Jam')).toBeDisabled()

  // `platform.change` still refuses with 500 here, so the page can't tell whether the update went
  // through and says so. The body was sent nevertheless and is the first one in `changes` below.
  await button('Update: Maps').click()
  await expect
    .element(page.getByText('Couldn’t confirm the result. Refresh before trying again.').first())
    .toBeVisible()
  // Writes succeed from here on, but `platform.saved` stays as it was.
  platform.change = () => ok()
  await button('Remove…: gone').click({ force: true })
  // The question opens with the focus on Cancel, so a stray Enter removes nothing.
  await expect.element(dialog.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  await dialog.getByRole('button', { name: 'Remove' }).click()
  // First the body of the update that failed, then the removal, which has none.
  await expect.poll(changes).toEqual([{ pinnedRevision: now }, undefined])

  // Three saved plugins contradict a limit of two, so the page turns the whole answer down and
  // doesn't show a list that can't be right.
  Object.assign(platform.saved, { limit: 2 })
  await button('Refresh').click()
  await expect.element(page.getByText('Couldn’t load your plugins. They are still installed.').first()).toBeVisible()
})

test('the focus goes along with a plugin that is saved or removed, also when nothing is left around it', async () => {
  open('plugins')
  const { index } = platform.saved as { index: object }
  // Replaces the saved plugins and keeps the index; without arguments the account is empty.
  const hold = (...plugins: object[]) => Object.assign(platform.saved, { index, plugins })
  hold()
  // The list changes before the write is answered, so a reload after it finds the new state: a PUT
  // leaves Jam saved, any other write leaves nothing.
  platform.change = (line) => {
    hold(...(line.startsWith('PUT') ? [saved('jam', now, 'current')] : []))
    return ok()
  }
  await toAccount()
  // Narrows the page to Jam, so saving or removing it empties the group it was in and no neighbour
  // is left to take the focus.
  await userEvent.fill(page.getByRole('searchbox'), 'jam')
  await button('Save to account: Jam').click()
  await expect.element(button('Remove…: Jam')).toHaveFocus()
  // Pressed on whatever has the focus, so the dialog opens only if the focus really is on the
  // Remove button.
  await userEvent.keyboard('{Enter}')
  await dialog.getByRole('button', { name: 'Remove' }).click()
  await expect.element(button('Save to account: Jam')).toHaveFocus()
})

test('an app is connected and left again, and nothing is sent about one that has changed meanwhile', async () => {
  const { changes } = open('connectors')
  await toAccount()
  await button('Docs').click()
  // The app gains a tool that changes things while its dialog is open. On Connect,
  // `saveOrVerifyAccountConnector` reads the list again, finds another manifest than the person
  // saw and stops before it writes. The button goes too, as `isOpenServer` refuses a mutating
  // tool.
  const tools = [{ id: 'wipe', label: 'Wipe', mutating: true, requiredScopes: ['docs:write'] }]
  platform.apps = [app({ manifest: { ...app().manifest!, tools } })]
  await button('Connect').click()
  await expect.element(dialog.getByText('Couldn’t confirm the result.').first()).toBeVisible()
  expect([changes(), button('Connect').elements()]).toEqual([[], []])

  await userEvent.keyboard('{Escape}')
  platform.apps = [app()]
  await button('Refresh').click()
  await button('Docs').click()
  // The list and the answer have to tell the same: `isConfirmed` compares `verifiedAt` and
  // `verificationRevision` of both, and a difference would leave the deed unconfirmed.
  platform.change = () => {
    platform.apps = [app({ installation: connection() })]
    return ok({ installation: connection() })
  }
  await button('Connect').click()
  await expect.element(dialog.getByText('Tested', { exact: true })).toBeVisible()
  expect(dialog.getByText('Couldn’t confirm').elements()).toEqual([])

  // The connection is gone from the list, yet the service didn't confirm the end of access. The
  // page has to report the second although the first succeeded.
  platform.change = () => {
    platform.apps = [app()]
    return ok({
      installation: { id: 'one', connectorId: 'docs', status: 'revoked' },
      disconnect: { custodyErased: true, providerRevocation: 'failed' },
    })
  }
  await button('Disconnect').click()
  await expect.element(button('Cancel')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  // Escape gives the focus back to the button that opened the question, so the Enter that follows
  // opens it again.
  await expect.poll(() => document.activeElement?.textContent).toBe('Disconnect')
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Cancel')).toHaveFocus()
  // The dialog before may still be leaving.
  const question = page.getByRole('dialog', { name: 'Disconnect Docs from your account?' })
  await question.getByRole('button', { name: 'Disconnect' }).click()
  await expect.element(page.getByText('The service didn’t confirm that access has ended.').first()).toBeVisible()
  await expect.element(button('Docs')).toHaveFocus()
  // Two bodies, although Connect was pressed twice and Disconnect confirmed once: the first
  // Connect stopped before it sent anything.
  expect(changes()).toEqual([
    {
      ...{ catalogId: 'docs', enabledScopes: ['docs:read'], expectedAbsent: true },
      permissions: { default: 'ask', tools: {} },
    },
    { status: 'revoked', expectedVerificationRevision: 'c'.repeat(64) },
  ])
})

test('somebody signs in to an app in their browser, and finds it connected when they come back', async () => {
  const oauth = {
    ...{ configured: true, supported: true, pkce: false, providerId: 'docs' },
    ...{ grantType: 'authorization_code', scopes: [] },
  }
  // With `oauth` as its authentication the app fails `isOpenServer`, so signing in is the one way
  // to connect it.
  const signingIn = app({ authentication: 'oauth', oauth })
  // How the connection stands between the two requests: created but without a credential.
  // `matchesCatalog` must be true, since `canSignInAccountRow` doesn't accept a connection where
  // it is missing.
  const begun = connection({ status: 'configured', verifiedAt: null, matchesCatalog: true })
  platform.apps = [signingIn]
  // Has the 43 characters that the schema of `state` demands; the same value must be in the
  // address and in the answer.
  const state = 's'.repeat(43)
  // Just what `asksForThat` looks for. `redirect_uri` is the account's address with `/plugins`
  // behind it, and there is neither a scope nor a challenge because `oauth` has no scopes and
  // `pkce` is false.
  const query = new URLSearchParams({
    ...{ response_type: 'code', client_id: 'me', state, redirect_uri: 'https://account.test/plugins' },
  })
  const authorizationUrl = `https://docs.test/authorize?${query}`
  platform.change = (line) => {
    if (line.endsWith('/oauth/start')) {
      // Ten minutes, 600,000 ms, stay below the 660,000 ms that `acceptAuthorizationUrl` allows at
      // most.
      const expiresAt = new Date(Date.now() + 600_000).toISOString()
      return ok({ authorizationUrl, expiresAt, state, provider: oauth })
    }
    platform.apps = [{ ...signingIn, installation: begun }]
    return ok({ installation: begun })
  }
  const { openExternal } = open('connectors', 'ada', { account: 'https://account.test' })
  await toAccount()
  await button('Docs').click()
  await button('Sign in').click()
  await expect.element(dialog.getByText('Finish signing in in your browser.').first()).toBeVisible()
  expect(openExternal.mock.calls).toEqual([[authorizationUrl]])
  const oauthCredential = { state: 'configured' }
  // Stands for the service having finished. With a configured credential and a verified state
  // `canSignInAccountRow` is false, so the sign-in is no longer awaited and its text goes.
  platform.apps = [{ ...signingIn, installation: connection({ credentialConfigured: true, oauthCredential }) }]
  dispatchEvent(new Event('focus'))
  await expect.element(dialog.getByText('Tested', { exact: true })).toBeVisible()
  await expect.poll(() => dialog.getByText('Finish signing in').elements()).toEqual([])
})

/**
 * Already connected, so it doesn't have to pass `isCartService`, which its empty `tools` would
 * fail. `matchesCatalog` is left out, hence the row is named Carts after the app and not Docs
 * after the connection.
 */
const cartApp = app({
  ...{ id: 'shop-cart', label: 'Carts', connectionMethod: 'service' },
  manifest: { connectorId: 'shop-cart', kind: 'service', scopes: ['catalog:read'], tools: [] },
  installation: connection({ connectorId: 'shop-cart', kind: 'service', status: 'configured' }),
})
const line = { variantId: 'gid://shopify/ProductVariant/7', quantity: 2 }
const draft = {
  ...{ id: 'd1', status: 'approval_required', digest: 'd'.repeat(64), updatedAt: '2026-01-01T10:00:00Z' },
  ...{ proposal: { shop: 'tea.shops.test', lines: [line] }, output: null },
}
/**
 * Has to add up, or `parseCartOutput` gives null: 2 × 125 = 250 is the subtotal, and the address
 * names variant 7 with quantity 2 as `7:2`, as the lines do.
 */
const cart = {
  ...{ merchant: 'tea.shops.test', lines: [{ ...line, title: 'Green tea', unitPriceMinor: 125 }], currency: 'USD' },
  ...{ merchandiseSubtotalMinor: 250, cartUrl: 'https://tea.shops.test/cart/7:2?storefront=true' },
}

test('a cart is allowed as the person saw it, or not at all, and opened in its shop', async () => {
  platform.apps = [cartApp]
  let drafts: object[] = [draft]
  const decisions: unknown[] = []
  // Reads `drafts` at the time of the request, so assigning it anew changes what the next GET
  // finds.
  platform.change = (sent, { body }) => {
    if (sent.startsWith('GET')) return ok({ drafts })
    decisions.push(body)
    return ok({ id: 'd1', status: 'approved', digest: draft.digest })
  }
  const world = createWorld()
  const appInfo = async () => ({
    version: '1',
    packaged: false,
    platform: 'linux' as const,
    addresses: { shops: 'shops.test' },
  })
  const openExternal = vi.fn(async () => {})
  world.answer = (sent, request) => {
    if (sent === 'GET /api/plugins') return ok({ plugins: platform.apps })
    return sent.includes('/shop-cart/') ? platform.change(sent, request) : undefined
  }
  openCustomize('connectors')
  showInWindow(<Customize />, { world, state: hostState({}, 'ada'), host: { appInfo, openExternal } })
  await toAccount()
  await button('Carts').click()
  await expect.element(dialog.getByText('tea.shops.test')).toBeVisible()
  // Meanwhile the agent puts something else into it.
  drafts = [{ ...draft, digest: 'e'.repeat(64) }]
  await button('Allow once').click()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('Couldn’t confirm the result.')
  // The decision bears the digest that was on screen, not that of the changed draft, and it was
  // sent once.
  expect(decisions).toEqual([{ decision: 'approved', digest: draft.digest }])

  // Nothing is pressed in between: the dialog has to read the drafts again by itself to show the
  // button.
  drafts = [{ ...draft, status: 'completed', output: JSON.stringify(cart) }]
  await expect.element(button('Open cart in the shop')).toBeVisible()
  await expect.poll(() => document.activeElement?.closest('[role="dialog"]')).not.toBeNull()
  await button('Open cart in the shop').click()
  expect(openExternal.mock.calls).toEqual([[cart.cartUrl]])
  // The address no longer matches the merchant and the lines, so the finished cart counts as
  // failed and isn't offered.
  drafts = [{ ...draft, status: 'completed', output: JSON.stringify({ ...cart, cartUrl: 'https://evil.test/' }) }]
  await expect.element(dialog.getByText('Failed')).toBeVisible()
})
