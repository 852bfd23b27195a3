/**
 * What is done with connectors of an account. Each deed looks again first, and does nothing when a row is another one than
 * the person sees; what came of it counts only when the platform's answer says so.
 */
import {
  AccountConnectorInstallation,
  type AccountConnectorInstallation as Installation,
  DisconnectAnswer,
} from '#core/records/accountConnectors.ts'
import { read } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { askPlatform, type PlatformHost } from '#renderer/foundation/cloud/call.ts'
import {
  type AccountConnectorList,
  type AccountConnectorRow,
  type AccountRowAction,
  accountRowAction,
  accountRowStateKey,
  canDisconnectAccountRow,
  parseAccountConnectors,
} from './connectorRows.ts'

/** Who asks. `isHere`: they still look at it. */
export interface Asker {
  api: PlatformHost
  accountId: string
  /**
   * Asked after a wait, before the next step is taken, because the person may have left meanwhile.
   * Signing in takes this function out of the object and calls it alone, so it must not depend on
   * `this`.
   */
  isHere(): boolean
}

/**
 * Empty parts are dropped: without arguments it is the collection, and `('one', 'verify')` gives
 * `/api/connectors/installations/one/verify`. The id is encoded but `rest` isn't, which lets
 * `oauth/start` keep its slash.
 */
export const installationPath = (id = '', rest = '') =>
  ['/api/connectors/installations', id && encodePathSegment(id), rest].filter(Boolean).join('/')

/**
 * Compares the JSON texts, so the order of keys and of list items counts, while a field that is
 * undefined equals one that is missing.
 */
export const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other)

/**
 * Null covers a request that failed as well as a list that contradicts itself; the deeds stop at
 * either.
 */
export async function loadAccountConnectors(
  api: PlatformHost,
  accountId: string,
): Promise<AccountConnectorList | null> {
  const answer = await askPlatform(api, 'GET', '/api/plugins', { accountId })
  return answer?.status === 200 ? parseAccountConnectors(answer.body) : null
}

/**
 * Both ids have to match. A row without a connection is found only while the app still has none:
 * if it was connected meanwhile, the result is undefined and the deed stops.
 */
export const findRow = (list: AccountConnectorList | null, { app, connection }: AccountConnectorRow) =>
  list?.rows.find((row) => row.app.id === app.id && row.connection?.id === connection?.id)

const Changed = z.object({ installation: AccountConnectorInstallation })

/**
 * `expectedAbsent` says that the person saw no connection. The permissions ask for every tool and
 * make no exceptions; `isAsWanted` later looks for these same values on a service.
 */
export const createdWith = (catalogId: string, enabledScopes: readonly string[]) => ({
  ...{ catalogId, enabledScopes, expectedAbsent: true },
  permissions: { default: 'ask', tools: {} },
})

/**
 * Null means that the result isn't known, not that nothing has changed: the platform may have
 * acted although its answer got lost or couldn't be read.
 */
export async function changeInstallation(asker: Asker, path: string, body: object): Promise<Installation | null> {
  const answer = await askPlatform(asker.api, 'POST', path, { accountId: asker.accountId, body })
  return answer && isDone(answer) ? (read(Changed, answer.body)?.installation ?? null) : null
}

/** Answers the connection as it is then; null when that isn't sure. */
export async function saveOrVerifyAccountConnector(
  asker: Asker,
  row: AccountConnectorRow,
  action: AccountRowAction,
): Promise<Installation | null> {
  const { app, connection } = row
  const list = await loadAccountConnectors(asker.api, asker.accountId)
  const now = findRow(list, row)
  if (!list || !now || !asker.isHere()) return null
  // An existing connection is compared as a whole. Without one it is the manifest that counts, as
  // it holds the scopes and tools the person agrees to.
  const isAsSeen = connection ? isSame(now.connection, connection) : isSame(now.app.manifest, app.manifest)
  // Worked out again from the new list. `signsIn` is left at false, so 'sign-in' never matches
  // here. For a new connection, 'save' and 'connect' both require a manifest, which is why
  // `app.manifest!` holds below.
  if (!isAsSeen || accountRowAction(list, now) !== action) return null
  const made = connection
    ? await changeInstallation(asker, installationPath(connection.id, 'verify'), {
        expectedVerificationRevision: connection.verificationRevision,
      })
    : await changeInstallation(asker, installationPath(), createdWith(app.id, app.manifest!.scopes))
  // An answer about another app, or about another connection than the one tested, proves nothing
  // about this deed.
  if (!made || made.connectorId !== app.id || (connection && made.id !== connection.id)) return null
  return isAsWanted(made, action === 'save') ? made : null
}

/**
 * A server counts once it is verified at a readable time. A service is never tested, so it has to
 * be configured, hold no credential and ask before each use.
 */
function isAsWanted(made: Installation, isService: boolean): boolean {
  if (!isService) return made.status === 'verified' && !Number.isNaN(Date.parse(made.verifiedAt ?? ''))
  const { kind, status, credentialConfigured, permissions } = made
  const asks = isSame(permissions, { default: 'ask', tools: {} })
  return kind === 'service' && status === 'configured' && !credentialConfigured && asks
}

/** Whether the list, read anew, has what came of a deed. */
export function isConfirmed(row: AccountConnectorRow | undefined, made: Installation | null): boolean {
  const { connection } = row ?? {}
  if (!row || !connection || !made) return false
  // Both must be equal, so that an earlier or later test of the same connection isn't taken for
  // this one.
  if (connection.verifiedAt !== made.verifiedAt || connection.verificationRevision !== made.verificationRevision)
    return false
  const state = accountRowStateKey(row)
  return made.kind === 'service'
    ? connection.matchesCatalog !== false && state === 'editor.saved'
    : state === 'account_connectors.verified'
}

/** Answers whether the service itself has ended the access; null when nobody knows what came of it. */
export async function disconnectAccountConnector(
  asker: Asker,
  row: AccountConnectorRow,
): Promise<DisconnectAnswer['disconnect'] | null> {
  const { app, connection } = row
  // Without a revision the list isn't even loaded: `list` stays null and the deed ends below. With
  // one, the row must still have the same revision when it is read again.
  const revision = connection?.verificationRevision
  const list = revision ? await loadAccountConnectors(asker.api, asker.accountId) : null
  const now = findRow(list, row)
  if (!list || !now?.connection || now.connection.verificationRevision !== revision) return null
  if (!canDisconnectAccountRow(list, now)) return null
  const { id } = now.connection
  const answer = await askPlatform(asker.api, 'PATCH', installationPath(id), {
    accountId: asker.accountId,
    body: { status: 'revoked', expectedVerificationRevision: revision },
  })
  const told = answer?.status === 200 ? read(DisconnectAnswer, answer.body) : null
  return told?.installation.id === id && told.installation.connectorId === app.id ? told.disconnect : null
}
