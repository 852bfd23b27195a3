/** The apps and connections of an account as rows, and what a person can do with each. */
import {
  type AccountConnectorApp,
  type AccountConnectorInstallation,
  type AccountConnectorTool,
  AccountPluginsAnswer,
} from '#core/records/accountConnectors.ts'
import { read } from '#core/records/open.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/**
 * An app with several connections has a row for each of them; `connection` is null just for an app
 * that has none.
 */
export interface AccountConnectorRow {
  app: AccountConnectorApp
  connection: AccountConnectorInstallation | null
}

export interface AccountConnectorList {
  rows: AccountConnectorRow[]
  /** The platform heeds whether there was a connection when the person pressed. */
  canCreate: boolean
  /** And which one. */
  canVerify: boolean
}

/** Null for what contradicts itself: a person would change something else than they see. */
export function parseAccountConnectors(body: unknown): AccountConnectorList | null {
  const answer = read(AccountPluginsAnswer, body)
  if (!answer) return null
  const apps = new Set<string>()
  const connections = new Set<string>()
  const rows: AccountConnectorRow[] = []
  for (const app of answer.plugins) {
    const { id, manifest, installation = null, installable, oauth } = app
    // `connections` wins when it has entries; otherwise the single `installation` counts as the
    // whole list.
    const all = app.connections?.length ? app.connections : installation ? [installation] : []
    if (apps.has(id) || (manifest && manifest.connectorId !== id)) return null
    // The first connection has to be the `installation` itself. With neither, null equals null and
    // the check passes; connections without an installation are turned down.
    if (JSON.stringify(all[0] ?? null) !== JSON.stringify(installation)) return null
    apps.add(id)
    for (const connection of all) {
      // The ids have to be unique across all apps, not just within one, because requests and row
      // keys name a connection by its id alone.
      if (connection.connectorId !== id || connections.has(connection.id)) return null
      connections.add(connection.id)
      rows.push({ app, connection })
    }
    // An app that can be neither installed nor signed in to gets no row unless it is already
    // connected.
    if (all.length === 0 && (installable || oauth?.supported)) rows.push({ app, connection: null })
  }
  const { expectedAbsent, expectedRevision } = answer.configurationCapabilities ?? {}
  // A missing capability counts as false: the rows are still shown, but nothing that relies on it
  // is offered.
  return { rows, canCreate: expectedAbsent === true, canVerify: expectedRevision === true }
}

// What it is -------------------------------------------------------------------------------------------------------------

/** An app keeps its row when it is connected, and when it is left again. */
export const accountRowKey = ({ app, connection }: AccountConnectorRow): string =>
  connection && connection.id !== app.installation?.id ? `connection/${connection.id}` : `app/${app.id}`

/** Only what the catalog knows may bear the app's name, words and logo. */
export const isOfCatalog = ({ connection }: AccountConnectorRow): boolean => connection?.matchesCatalog !== false

/**
 * A connection labelled Work of the app Docs becomes "Docs · Work". An empty label falls back to
 * the key, and without either the name stands alone. `connection!` holds because `isOfCatalog` is
 * false only when there is a connection.
 */
export function accountRowName(row: AccountConnectorRow): string {
  const { app, connection } = row
  const which = connection?.connectionLabel || connection?.connectionKey
  return [isOfCatalog(row) ? app.label : connection!.label, which].filter(Boolean).join(' · ')
}

export const accountRowSummary = (row: AccountConnectorRow): string =>
  (isOfCatalog(row) ? row.app.summary : row.connection!.summary) ?? ''

/** Null for one that isn't reached safely: nothing is done with that. */
export function accountRowOrigin({ app, connection }: AccountConnectorRow): string | null {
  const url = URL.parse((connection ? connection.server : app.manifest?.server)?.url ?? '')
  return url?.protocol === 'https:' && !url.username && !url.password ? url.origin : null
}

const failed = ['error', 'degraded', 'failed', 'needs_attention']
const isTime = (text: string | null | undefined) => !Number.isNaN(Date.parse(text ?? ''))

/**
 * The order decides when several apply: being switched off hides a run-out sign-in, which in turn
 * hides a failure. So a verified connection whose credential has expired asks for a new sign-in
 * and doesn't show as verified.
 */
export function accountRowStateKey({ connection }: AccountConnectorRow, now = Date.now()): TextKey {
  if (!connection) return 'account_connectors.not_connected'
  const { status, oauthCredential: credential, verifiedAt, credentialConfigured } = connection
  if (status === 'disabled' || status === 'revoked') return 'connectors.off'
  // Written as "not later than now" so that an unreadable date, which parses to NaN, counts as
  // over. A credential without an expiry doesn't run out.
  const isOver = credential?.expiresAt != null && !(Date.parse(credential.expiresAt) > now)
  if (status === 'expired' || (credential && (credential.state !== 'configured' || isOver)))
    return 'account.sign_in_again'
  if (failed.includes(status)) return 'state.blocked'
  if (status === 'verified' && isTime(verifiedAt)) return 'account_connectors.verified'
  return credentialConfigured && credential ? 'account_connectors.signed_in' : 'editor.saved'
}

/** Those that the agent could use. */
export function accountRowTools({ app, connection }: AccountConnectorRow): AccountConnectorTool[] {
  // Before connecting, the manifest's tools are shown as they are. Afterwards a tool has to have
  // all its scopes enabled and not be set to 'off', where its own permission goes before the
  // default. On an MCP server it must also have been reported, whatever the case of its name:
  // `find` matches `Find`.
  if (!connection) return app.manifest?.tools ?? []
  const { tools = [], enabledScopes, permissions, kind, discoveredTools } = connection
  const reported = new Set(discoveredTools.map(({ name }) => name.toLowerCase()))
  return tools.filter(
    ({ id, requiredScopes }) =>
      requiredScopes.every((scope) => enabledScopes.includes(scope)) &&
      (permissions?.tools[id] ?? permissions?.default) !== 'off' &&
      (kind !== 'mcp' || reported.has(id.toLowerCase())),
  )
}

export const accountRowScopes = ({ app, connection }: AccountConnectorRow): string[] =>
  connection?.enabledScopes ?? app.manifest?.scopes ?? []

// What can be done with it -----------------------------------------------------------------------------------------------

const isReading = (scope: string) => scope.endsWith(':read')

/** What is asked for when somebody signs in. */
export const accountSignInScopes = ({ app, connection }: AccountConnectorRow): string[] =>
  connection?.enabledScopes ?? app.manifest?.scopes.filter(isReading) ?? []

export function canSignInAccountRow(row: AccountConnectorRow): boolean {
  const { app, connection } = row
  const { id, oauth, installable } = app
  const isArranged =
    oauth?.supported && oauth.configured && oauth.providerId === id && oauth.grantType === 'authorization_code'
  if (id === 'github' || !installable || !isArranged) return false
  // Without a connection just the reading scopes are asked for: `docs:read` and `docs:write` leave
  // `docs:read`. An app that has none of them can't be signed in to.
  if (!connection) return accountSignInScopes(row).length > 0
  const isOff = connection.status === 'disabled' || connection.status === 'revoked'
  const isOut = !connection.oauthCredential || accountRowStateKey(row) === 'account.sign_in_again'
  // Stricter than `isOfCatalog`: there a missing `matchesCatalog` passes, here it has to be true.
  return connection.matchesCatalog === true && !isOff && isOut
}

/**
 * The revision is required because the request to disconnect names it. A disabled connection can
 * still be disconnected, a revoked one can't.
 */
export const canDisconnectAccountRow = (
  { canVerify }: AccountConnectorList,
  { app, connection }: AccountConnectorRow,
) => canVerify && app.id !== 'github' && !!connection?.verificationRevision && connection.status !== 'revoked'

/**
 * 'save' adds the cart service, 'connect' a new server without sign-in, and 'verify' tests a
 * connection that exists.
 */
export type AccountRowAction = 'save' | 'connect' | 'verify' | 'sign-in'

/**
 * Left out are the states that a test can't help: not connected, off, and waiting for a new
 * sign-in.
 */
const testable: readonly TextKey[] = [
  ...(['editor.saved', 'state.blocked'] as const),
  ...(['account_connectors.signed_in', 'account_connectors.verified'] as const),
]

/** `signsIn`: whoever signs in to a service comes back here. */
export function accountRowAction(
  list: AccountConnectorList,
  row: AccountConnectorRow,
  signsIn = false,
): AccountRowAction | null {
  const { app, connection } = row
  if (canSignInAccountRow(row) && signsIn && (connection || list.canCreate)) return 'sign-in'
  // Has to come before the check of the origin: a cart service has no server, so its origin is
  // null and it would never be offered.
  if (list.canCreate && !connection && isCartService(app)) return 'save'
  if (!accountRowOrigin(row)) return null
  if (connection) {
    const isServer = connection.kind === 'mcp' && connection.verificationRevision
    return list.canVerify && isServer && testable.includes(accountRowStateKey(row)) ? 'verify' : null
  }
  return list.canCreate && isOpenServer(app) ? 'connect' : null
}

/** It can do nothing but put a cart together. */
function isCartService({ id, installable, authentication, connectionMethod, manifest }: AccountConnectorApp): boolean {
  // Anything beyond the one known tool and the single scope `catalog:read` disqualifies the app,
  // so a manifest that grows loses the offer to save it.
  if (id !== 'shop-cart' || !installable || authentication !== 'none' || connectionMethod !== 'service') return false
  if (manifest?.kind !== 'service' || manifest.server) return false
  const [tool, ...others] = manifest.tools
  return (
    others.length === 0 &&
    tool?.id === 'prepare_cart' &&
    !tool.mutating &&
    [manifest.scopes, tool.requiredScopes].every((scopes) => scopes.join('\n') === 'catalog:read')
  )
}

/** Nobody has to sign in, and nothing is changed there. */
function isOpenServer({ installable, authentication, connectionMethod, manifest }: AccountConnectorApp): boolean {
  if (!installable || authentication !== 'none' || connectionMethod !== 'mcp' || manifest?.kind !== 'mcp') return false
  const { scopes, tools } = manifest
  // The lengths are checked because `every` is true for an empty list. A tool may need no scope
  // that the manifest doesn't name, since the person would otherwise not see it before connecting.
  return (
    scopes.length > 0 &&
    scopes.every(isReading) &&
    tools.length > 0 &&
    tools.every((tool) => !tool.mutating && tool.requiredScopes.every((scope) => scopes.includes(scope)))
  )
}
