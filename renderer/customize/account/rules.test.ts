/*
 * Checks the rules by which an account's connectors, carts and sign-ins are read and judged. Small
 * factories build one valid record, and each table row lays over it the fields that should tip the
 * verdict. Where a parser refuses its input it answers null, and the tables expect that null. The
 * connector cases go from a whole list to the state, action and tools of a single row, while the
 * sign-in cases also look at what is kept in the preferences afterwards.
 */
import { expect, test } from 'vitest'
import type { AccountConnectorApp, AccountConnectorInstallation } from '#core/records/accountConnectors.ts'
import type { CartDraft } from '#core/records/carts.ts'
import { readPref } from '#renderer/foundation/kept/prefs.ts'
import { parseCartDrafts, parseCartOutput } from './carts.ts'
import { accountRowAction, accountRowStateKey, accountRowTools, parseAccountConnectors } from './connectorRows.ts'
import { acceptAuthorizationUrl } from './connectorSignIn.ts'

/**
 * `connection` reports this tool as `find`, which differs from the id in case alone.
 */
const tool = { id: 'Find', label: 'Find', mutating: false, requiredScopes: ['docs:read'] }
/**
 * `more` comes last and replaces whole fields, nothing deeper: a case that passes `tools` must
 * give the full list. Left alone, this is a verified connection with its one scope granted.
 */
const connection = (id: string, more: object = {}): AccountConnectorInstallation => ({
  ...{
    id,
    connectorId: 'docs',
    kind: 'mcp',
    label: 'Docs',
    server: { url: 'https://docs.test/mcp' },
    status: 'verified',
  },
  ...{ verifiedAt: '2026-01-01T10:00:00Z', verificationRevision: 'c'.repeat(64), enabledScopes: ['docs:read'] },
  ...{ discoveredTools: [{ name: 'find' }], tools: [tool] },
  ...more,
})
/**
 * Agrees with `connection` in connector, server and scope, so that a case can break a single one
 * of them.
 */
const manifest = {
  ...{
    connectorId: 'docs',
    kind: 'mcp',
    server: { url: 'https://docs.test/mcp' },
    scopes: ['docs:read'],
    tools: [tool],
  },
}
/**
 * Without `installation` or `connections` in `more`, this is an app that nobody has connected yet.
 */
const app = (more: object = {}): AccountConnectorApp => ({
  ...{ id: 'docs', label: 'Docs', summary: '', category: '', status: '', installable: true, manifest },
  ...{ authentication: 'none', connectionMethod: 'mcp' },
  ...more,
})
const configurationCapabilities = { expectedAbsent: true, expectedRevision: true }
/**
 * Each argument becomes one plugin in the order given, so duplicates reach the parser as they are.
 */
const parse = (...plugins: object[]) => parseAccountConnectors({ plugins, configurationCapabilities })

// `rows` is the number of rows expected, or null where the list is refused as a whole. Two
// connections of one app make two rows, and `installation` has to be the first of `connections`:
// with x and y listed, x passes and y doesn't. An app that can't be installed is no error, it just
// gives 0 rows, which `?? null` leaves apart from a refusal.
test.each<[what: string, apps: object[], rows: number | null]>([
  ['two connections', [app({ installation: connection('x'), connections: [connection('x'), connection('y')] })], 2],
  [
    'one that isn’t the first',
    [app({ installation: connection('y'), connections: [connection('x'), connection('y')] })],
    null,
  ],
  ['connections without the first', [app({ connections: [connection('x')] })], null],
  ['an app twice', [app(), app()], null],
  [
    'a connection in two apps',
    [
      app({ installation: connection('x') }),
      app({ id: 'b', manifest: null, installation: connection('x', { connectorId: 'b' }) }),
    ],
    null,
  ],
  ['another’s connection', [app({ installation: connection('x', { connectorId: 'b' }) })], null],
  ['an id that leads elsewhere', [app({ installation: connection('a..b') })], null],
  ['what nobody can connect', [app({ installable: false })], 0],
])('a list with %s', (_, apps, rows) => expect(parse(...apps)?.rows.length ?? null).toBe(rows))

const past = '2020-01-01T00:00:00Z'

// A null `more` passes through `&&` as no connection at all. A sign-in without an end doesn't
// count as over. `soon` can't be read as a time, so a status of `verified` isn't enough there and
// the row counts as merely saved.
test.each<[what: string, more: object | null, state: string]>([
  ['none', null, 'account_connectors.not_connected'],
  ['one that is off', { status: 'disabled' }, 'connectors.off'],
  ['a sign-in that is over', { oauthCredential: { state: 'configured', expiresAt: past } }, 'account.sign_in_again'],
  ['a sign-in without an end', { oauthCredential: { state: 'configured' } }, 'account_connectors.verified'],
  ['trouble', { status: 'degraded' }, 'state.blocked'],
  ['a test at no time', { verifiedAt: 'soon' }, 'editor.saved'],
  [
    'a new sign-in',
    { status: 'configured', credentialConfigured: true, oauthCredential: { state: 'configured' } },
    'account_connectors.signed_in',
  ],
])('the state of %s', (_, more, state) =>
  expect(accountRowStateKey({ app: app(), connection: more && connection('x', more) })).toBe(state),
)

const cartTool = { id: 'prepare_cart', label: '', mutating: false, requiredScopes: ['catalog:read'] }
const service = { connectorId: 'shop-cart', kind: 'service', scopes: ['catalog:read'], tools: [cartTool] }
/**
 * The id repeats the connectorId of the manifest, as it does in `app`.
 */
const shop = { id: 'shop-cart', connectionMethod: 'service', manifest: service }
/**
 * Changes the address alone, so a refusal can't come from the scopes or the tools.
 */
const isAt = (url: string) => ({ manifest: { ...manifest, server: { url } } })

// Null means that nothing is offered. Reading alone gives `connect`, and one more scope,
// `docs:write`, takes that away. `accountRowAction` gets no third argument here, unlike in
// `useAccountConnectors`, and an app with `oauth` then has no action.
test.each<[what: string, app: object, action: string | null]>([
  ['a server that only reads', {}, 'connect'],
  ['one that isn’t reached safely', isAt('http://docs.test'), null],
  ['one with a key in its address', isAt('https://key@docs.test'), null],
  ['one that may write', { manifest: { ...manifest, scopes: ['docs:read', 'docs:write'] } }, null],
  ['one that wants a sign-in', { authentication: 'oauth' }, null],
  ['the carts', shop, 'save'],
  ['carts that want more', { ...shop, manifest: { ...service, scopes: ['catalog:read', 'orders:read'] } }, null],
  ['a connection', { installation: connection('x') }, 'verify'],
  ['one that is off', { installation: connection('x', { status: 'disabled' }) }, null],
])('what can be done with %s', (_, more, action) => {
  // Goes through the parser first, so a refused list throws at `list.rows` and can't pass for a
  // row without an action.
  const list = parse(app(more))!
  expect(accountRowAction(list, list.rows[0]!)).toBe(action)
})

test('an agent has only tools that are granted, on and really there', () => {
  // Four copies of one tool. All but `find` fail for one reason each: `gone` isn't discovered,
  // `write` lacks its scope and `off` is switched off.
  const tools = ['find', 'gone', 'write', 'off'].map((id) => ({ ...tool, id }))
  // Sets the field on the copy that `map` made; the shared `tool` keeps its own scopes.
  tools[2]!.requiredScopes = ['docs:write']
  // `FIND` is in capitals on purpose: the tool `find` must still be recognized.
  const discoveredTools = ['FIND', 'write', 'off'].map((name) => ({ name }))
  // `ask` as the default doesn't take a tool away, `off` does.
  const permissions = { default: 'ask', tools: { off: 'off' } }
  const row = { app: app(), connection: connection('x', { tools, discoveredTools, permissions }) }
  expect(accountRowTools(row).map(({ id }) => id)).toEqual(['find'])
})

// Carts ------------------------------------------------------------------------------------------------------------------

const items = [
  { variantId: 'gid://shopify/ProductVariant/7', quantity: 2, title: 'Tea', unitPriceMinor: 125 },
  { variantId: 'gid://shopify/ProductVariant/9', quantity: 1, title: 'Cup', unitPriceMinor: 30 },
]
/**
 * The sum fits the lines: 2 × 125 + 1 × 30 = 280. The address names the variants in the order of
 * the lines, 7:2 and then 9:1.
 */
const cart = {
  ...{ merchant: 'tea.shops.test', lines: items, currency: 'USD', merchandiseSubtotalMinor: 280 },
  cartUrl: 'https://tea.shops.test/cart/7:2,9:1?storefront=true',
}
/**
 * `more` changes the cart inside the output, which travels as JSON text, and not the draft around
 * it.
 */
const draft = (more: object = {}): CartDraft => ({
  ...{ id: 'a', status: 'completed', digest: 'd'.repeat(64), updatedAt: '2026-01-01T10:00:00Z', proposal: null },
  output: JSON.stringify({ ...cart, ...more }),
})

// Sums are in the smallest unit: 280 is 2.80 in USD, but 280 in JPY, which has no smaller coins.
// The last case changes merchant and address together, so they still agree and only the domain is
// wrong. Formatting can put a no-break space after the currency, hence the `replace` before
// comparing.
test.each<[what: string, more: object, amount: string | null]>([
  ['as it should be', {}, 'USD 2.80'],
  ['without small coins', { currency: 'JPY' }, 'JPY 280'],
  ['with another sum', { merchandiseSubtotalMinor: 281 }, null],
  ['in another order', { cartUrl: 'https://tea.shops.test/cart/9:1,7:2?storefront=true' }, null],
  ['with more in its address', { cartUrl: `${cart.cartUrl}&discount=1` }, null],
  ['of another shop', { merchant: 'tea.evil.test', cartUrl: cart.cartUrl.replace('shops', 'evil') }, null],
])('a cart %s', (_, more, amount) =>
  expect(parseCartOutput(draft(more), 'shops.test')?.subtotal.replace(/\s/, ' ') ?? null).toBe(amount),
)

// A variant's number may not start with a zero or have 21 digits. A shop is a single label right
// below the domain, so neither `a.tea` nor a leading hyphen will do.
test.each([
  ['gid://shopify/ProductVariant/7', 'tea.shops.test', true],
  ['gid://shopify/ProductVariant/07', 'tea.shops.test', false],
  [`gid://shopify/ProductVariant/${'1'.repeat(21)}`, 'tea.shops.test', false],
  ['gid://shopify/ProductVariant/7', 'tea.shops.test.evil', false],
  ['gid://shopify/ProductVariant/7', '-tea.shops.test', false],
  ['gid://shopify/ProductVariant/7', 'a.tea.shops.test', false],
])('%s of %s can be proposed: %s', (variantId, shop, isTaken) => {
  // Without an output, the proposal is what decides whether the list is taken.
  const drafts = [{ ...draft(), output: null, proposal: { shop, lines: [{ variantId, quantity: 1 }] } }]
  expect(parseCartDrafts({ drafts }, 'shops.test') !== null).toBe(isTaken)
})

// Signing in -------------------------------------------------------------------------------------------------------------

const [state, challenge] = ['s', 'p'].map((letter) => letter.repeat(43)) as [string, string]
/**
 * Stands on both sides, in the offer and in the answer's provider. A case changes only the
 * provider, so that the two disagree.
 */
const oauth = {
  configured: true,
  supported: true,
  pkce: true,
  grantType: 'authorization_code',
  providerId: 'docs',
  scopes: ['a', 'b'],
}
/**
 * The scopes come as `b, a` although the offer says a and b: neither order nor comma may matter.
 * The challenge stands last, so cutting one character off the address leaves it with 42 instead of
 * 43.
 */
const good =
  `https://login.test/go?response_type=code&client_id=me&state=${state}&scope=b,%20a` +
  `&redirect_uri=https://app.test/plugins&code_challenge_method=S256&code_challenge=${challenge}`

// The default of 600 seconds is taken, 661 is too long and -1 is already over. A parameter that
// occurs twice is refused even where both values are the same, as with `state`.
test.each<[what: string, change: { url?: string; seconds?: number; oauth?: object }, isFollowed: boolean]>([
  ['as it should be', {}, true],
  ['that lasts too long', { seconds: 661 }, false],
  ['that is over', { seconds: -1 }, false],
  ['for another app', { oauth: { providerId: 'other' } }, false],
  ['with two states', { url: `${good}&state=${state}` }, false],
  ['that leads back elsewhere', { url: good.replace('app.test', 'evil.test') }, false],
  ['that leads back to another page', { url: good.replace('/plugins', '/plugins/') }, false],
  ['with a plain challenge', { url: good.replace('S256', 'plain') }, false],
  ['with a short challenge', { url: good.slice(0, -1) }, false],
  ['that asks for more', { url: good.replace('scope=b', 'scope=b,c') }, false],
  ['with two lists of scopes', { url: `${good}&scope=a` }, false],
  ['that isn’t safe', { url: good.replace('https://login', 'http://login') }, false],
  ['with a name in it', { url: good.replace('login.test', 'me@login.test') }, false],
])('a sign-in %s is followed: %3$s', (_, { url = good, seconds = 600, oauth: more }, isFollowed) => {
  // Counted from the moment the case runs, so the table doesn't age.
  const expiresAt = new Date(Date.now() + seconds * 1000).toISOString()
  const answer = { authorizationUrl: url, expiresAt, state, provider: { ...oauth, ...more } }
  const offer = { answer, oauth, accountId: 'ada', installationId: 'x', origin: 'https://app.test' }
  expect(acceptAuthorizationUrl(offer) !== null).toBe(isFollowed)
  if (isFollowed) {
    // Accepting also writes this preference. `toEqual` fails on additional fields too, so the
    // address itself may not be kept.
    const kept = JSON.parse(readPref('account.connector-oauth')!)
    expect(kept).toEqual({ accountId: 'ada', installationId: 'x', state, expiresAt })
  }
})
