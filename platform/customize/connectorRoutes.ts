/** The apps that there are for an account, and how it is connected to them. */
import type { AccountPluginsAnswer, DisconnectAnswer } from '#core/records/accountConnectors.ts'
import type { Answer, Asked, Route } from '#platform/http/route.ts'
import { notFound, ok, problem } from '#platform/http/route.ts'
import type { App } from './apps.ts'
import type { Connection, Connections, ConnectionsNeeds } from './connections.ts'

export interface ConnectorRoutesNeeds extends Pick<ConnectionsNeeds, 'apps' | 'mayConnect'> {
  connections: Connections
}

const stale = problem(409, 'connection_changed')
export const forbidden = problem(403, 'connector_forbidden')
export const installationsPath = '/api/connectors/installations'

/**
 * An empty list is refused, so a connection has at least one scope. Duplicates pass.
 */
const isListOf = (value: unknown, known: readonly string[]): value is string[] =>
  Array.isArray(value) && value.length > 0 && value.every((one) => known.includes(one))

/**
 * The text is compared, so the order of the fields counts and any further field is refused.
 * Connections start out with exactly these permissions.
 */
const isAsking = (permissions: unknown) => JSON.stringify(permissions) === '{"default":"ask","tools":{}}'

export function connectorRoutes({ apps, connections, mayConnect }: ConnectorRoutesNeeds): Route[] {
  /** As the caller has last seen it. */
  const known =
    (act: (asked: Asked, connection: Connection, app: App) => Answer | Promise<Answer>) => (asked: Asked) => {
      const connection = connections.load(asked.person, asked.params.id ?? '')
      // A connection whose app is no longer among `apps` is answered as if it weren't there.
      const app = apps.find(({ id }) => id === connection?.connectorId)
      if (!connection || !app) return notFound
      // Each test gives the connection a new revision, even when it fails. A caller who still
      // names the one from before the test gets a 409 and has to load the connection again.
      const isCurrent = asked.body.expectedVerificationRevision === connection.verificationRevision
      return isCurrent ? act(asked, connection, app) : stale
    }

  return [
    {
      method: 'GET',
      path: '/api/plugins',
      handle({ person }) {
        const plugins = apps.flatMap((app) => {
          const connection = connections.ofApp(person, app.id)
          // For an app that is allowed, the installation is added only if there is one. A
          // forbidden app is left out unless the person is connected to it; then it is shown as
          // disabled, though the stored status stays as it was.
          if (mayConnect(person, app.id)) return [connection ? { ...app, installation: connection } : app]
          // What was there before it was forbidden can still be ended.
          return connection ? [{ ...app, installable: false, installation: { ...connection, status: 'disabled' } }] : []
        })
        const configurationCapabilities = { expectedAbsent: true, expectedRevision: true }
        return ok({ plugins, configurationCapabilities } satisfies AccountPluginsAnswer)
      },
    },
    {
      method: 'POST',
      path: installationsPath,
      handle({ person, body: { catalogId, enabledScopes, expectedAbsent, permissions } }) {
        const app = apps.find(({ id }) => id === catalogId)
        if (!app?.installable) return notFound
        if (!mayConnect(person, app.id)) return forbidden
        if (!isListOf(enabledScopes, app.manifest.scopes) || expectedAbsent !== true || !isAsking(permissions))
          return problem(422, 'invalid_connection')
        // This spares the app's server a test when the answer is already known. `add` looks again
        // as it saves, since another request may have connected the app during the test, and its
        // null becomes the same 409.
        if (connections.ofApp(person, app.id)) return stale
        return connections
          .add(person, app, enabledScopes)
          .then((installation) => (installation ? ok({ installation }) : stale))
      },
    },
    {
      method: 'POST',
      path: `${installationsPath}/{id}/verify`,
      handle: known(({ person }, connection, app) => {
        if (!mayConnect(person, app.id)) return forbidden
        // An app of another kind may have no server, as with the carts, and the test needs the
        // address of one.
        if (app.manifest.kind !== 'mcp') return problem(422, 'nothing_to_test')
        // A test that fails is still an ok answer, with an installation whose status is `failed`.
        // Null means that the connection was changed or removed during the test, and its result is
        // dropped.
        return connections
          .test(person, connection, app)
          .then((installation) => (installation ? ok({ installation }) : stale))
      }),
    },
    {
      method: 'PATCH',
      path: `${installationsPath}/{id}`,
      handle: known(({ body }, connection) => {
        // `mayConnect` isn't asked here, so a person can disconnect from an app that has since
        // been forbidden.
        if (body.status !== 'revoked') return problem(422, 'invalid_change')
        connections.remove(connection)
        // The record is gone from the store by now; these values come from the copy that was
        // loaded before.
        const { id, connectorId, status, credentialConfigured } = connection
        // `expired` is what loading makes of a connection that got past `configured` but has no
        // sign-in left. One that is still `configured` and was never signed in gives false, and so
        // `not_applicable`.
        const wasSignedIn = credentialConfigured || status === 'expired'
        return ok({
          installation: { id, connectorId, status: 'revoked' },
          // The service isn't told: what it gave is forgotten here.
          disconnect: {
            custodyErased: true,
            providerRevocation: wasSignedIn ? 'unsupported' : 'not_applicable',
          },
        } satisfies DisconnectAnswer)
      }),
    },
  ]
}
