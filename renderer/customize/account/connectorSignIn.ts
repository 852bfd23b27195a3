/**
 * Signing in to an app at its own service, in the browser. The platform says where that is, so no address is followed that asks
 * for more than the person was shown, or that leads back elsewhere.
 */
import { AccountConnectorId, AccountConnectorOAuth } from '#core/records/accountConnectors.ts'
import { parseJson } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import { askPlatform } from '#renderer/foundation/cloud/call.ts'
import { isPrefSaved, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import {
  type Asker,
  changeInstallation,
  createdWith,
  findRow,
  installationPath,
  isSame,
  loadAccountConnectors,
} from './connectorDeeds.ts'
import { type AccountConnectorRow, accountSignInScopes, canSignInAccountRow } from './connectorRows.ts'

const state = z.string().regex(/^[\w-]{43}$/)
const challenge = state

const Started = late(() =>
  z.object({ authorizationUrl: z.string(), expiresAt: z.iso.datetime(), state, provider: AccountConnectorOAuth }),
)

/** What the person has begun, and may still be at. */
export const AccountConnectorOAuthRecord = late(() =>
  z.object({
    accountId: z.string().min(1).max(256),
    installationId: AccountConnectorId,
    state,
    expiresAt: z.iso.datetime(),
  }),
)

const longestMs = 660_000

export interface SignInOffer {
  /** What the platform has said. */
  answer: unknown
  /** How the person signs in to this app, as the page knows it. */
  oauth: AccountConnectorOAuth
  accountId: string
  installationId: string
  /** Of the site that the service sends the browser back to. */
  origin: string
}

/** The address to go to, once the attempt is written down. Null for one that isn't as it should be. */
export function acceptAuthorizationUrl({
  answer,
  oauth,
  accountId,
  installationId,
  origin,
}: SignInOffer): string | null {
  const started = Started.safeParse(answer).data
  if (!started || !isSame(started.provider, oauth)) return null
  const left = Date.parse(started.expiresAt) - Date.now()
  const url = URL.parse(started.authorizationUrl)
  if (left <= 0 || left > longestMs || url?.protocol !== 'https:') return null
  if (url.username || url.password || url.hash || !asksForThat(url.searchParams, started.state, oauth, origin))
    return null

  const record = { accountId, installationId, state: started.state, expiresAt: started.expiresAt }
  if (!AccountConnectorOAuthRecord.safeParse(record).success) return null
  const text = JSON.stringify(record)
  writePref('account.connector-oauth', text)
  const isKept = isPrefSaved('account.connector-oauth') && readPref('account.connector-oauth') === text
  return isKept ? url.href : null
}

function asksForThat(query: URLSearchParams, state: string, { pkce, scopes }: AccountConnectorOAuth, origin: string) {
  /** Of two, nobody knows which one the service takes. */
  const only = (name: string) => {
    const all = query.getAll(name)
    return all.length === 1 ? all[0]! : null
  }
  const isProven =
    !pkce || (only('code_challenge_method') === 'S256' && challenge.safeParse(only('code_challenge')).success)
  const asked = (query.get('scope') ?? '').split(/[\s,]+/).filter(Boolean)
  return (
    only('response_type') === 'code' &&
    Boolean(only('client_id')) &&
    only('state') === state &&
    only('redirect_uri') === `${origin}/plugins` &&
    isProven &&
    query.getAll('scope').length <= 1 &&
    isSame(asked.sort(), [...scopes].sort())
  )
}

/** The person has been sent to the service, and isn't signed in yet. */
export function isSignInAwaited(accountId: string, row: AccountConnectorRow): boolean {
  const begun = AccountConnectorOAuthRecord.safeParse(parseJson(readPref('account.connector-oauth'))).data
  const isOwn = begun?.accountId === accountId && begun.installationId === row.connection?.id
  return isOwn && Date.parse(begun.expiresAt) > Date.now() && canSignInAccountRow(row)
}

/** Answers where to go. Null when anything is another way than the person has seen it. */
export async function startAccountConnectorSignIn(
  asker: Asker,
  row: AccountConnectorRow,
  origin: string,
): Promise<string | null> {
  const { api, accountId, isHere } = asker
  const list = await loadAccountConnectors(api, accountId)
  const first = findRow(list, row)
  if (!list || !first || !isHere() || !canSignInAccountRow(first) || !isSame(first, row)) return null
  const scopes = accountSignInScopes(first)
  let connection = first.connection
  if (!connection) {
    if (!list.canCreate) return null
    connection = await changeInstallation(asker, installationPath(), createdWith(row.app.id, scopes))
    if (connection?.connectorId !== row.app.id || !isHere()) return null
  }

  const now = findRow(await loadAccountConnectors(api, accountId), { app: row.app, connection })
  if (!now?.connection || !isHere() || !canSignInAccountRow(now)) return null
  const { oauth } = now.app
  const isMoved = first.connection && first.connection.verificationRevision !== now.connection.verificationRevision
  if (!oauth || isMoved || !isSame(oauth, first.app.oauth) || !isSame(now.connection.enabledScopes, scopes)) return null
  const { id: installationId } = now.connection
  const answer = await askPlatform(api, 'POST', installationPath(installationId, 'oauth/start'), {
    accountId,
    body: {},
  })
  if (answer?.status !== 200 || !isHere()) return null
  return acceptAuthorizationUrl({ answer: answer.body, oauth, accountId, installationId, origin })
}
