/**
 * The apps that an account is connected to. Nothing in these records is secret: what the account has signed in with is kept
 * apart. What was tested is what its server said at that moment; whoever changes a connection names that moment.
 */
import { randomBytes } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import type { AccountConnectorInstallation, AccountConnectorTool } from '#core/records/accountConnectors.ts'
import type { Person } from '#platform/account/people.ts'
import type { Store } from '#platform/store/store.ts'
import type { App } from './apps.ts'
import { type ServerTool, type ToolServer, toolsOfServer } from './serverTools.ts'
import type { SignIns } from './signIns.ts'

export type Connection = AccountConnectorInstallation & { verificationRevision: string }

export type Connections = ReturnType<typeof createConnections>

/** What an agent can use for somebody. */
export interface Usable {
  app: App
  connection: Connection
  tools: string[]
}

export interface ConnectionsNeeds {
  store: Store
  clock: Clock
  apps: readonly App[]
  /** Whether the person's organization lets them use it. */
  mayConnect(person: Person, app: string): boolean
  signIns: SignIns
  reach: typeof fetch
  log(line: string): void
}

const newRevision = () => randomBytes(32).toString('hex')

export function createConnections({ store, clock, apps, mayConnect, signIns, reach, log }: ConnectionsNeeds) {
  function read(row: { json: string } | undefined): Connection | null {
    if (!row) return null
    const connection = JSON.parse(row.json) as Connection
    const { id, connectorId, status } = connection
    if (!apps.find((app) => app.id === connectorId)?.oauth) return connection
    const isSignedIn = signIns.isThere(id)
    return {
      ...connection,
      // What the service takes no more is forgotten.
      status: isSignedIn || status === 'configured' ? status : 'expired',
      credentialConfigured: isSignedIn,
      oauthCredential: isSignedIn ? { state: 'configured' } : null,
    }
  }

  const load = (person: Person, id: string) =>
    read(store.get('select json from connections where person = ? and id = ?', person.id, id))
  const ofApp = (person: Person, app: string) =>
    read(store.get('select json from connections where person = ? and app = ?', person.id, app))

  const save = (person: Person, connection: Connection) =>
    store.run(
      `insert into connections (id, person, app, json) values (?, ?, ?, ?)
       on conflict (id) do update set json = excluded.json`,
      ...[connection.id, person.id, connection.connectorId, JSON.stringify(connection)],
    )

  function serverOf({ id }: Connection, { manifest, oauth }: App): ToolServer {
    const { url } = manifest.server!
    return { url, reach, auth: oauth ? signIns.authFor(id, url) : undefined }
  }

  async function tested(connection: Connection, app: App): Promise<Connection> {
    const now = { ...connection, verificationRevision: newRevision() }
    try {
      const found = await toolsOfServer(serverOf(connection, app))
      return {
        ...{ ...now, status: 'verified', verifiedAt: new Date(clock.now()).toISOString() },
        discoveredTools: found.map(({ name, description }) => ({ name, description })),
        tools: found.map((tool) => declared(app, tool)),
      }
    } catch (error) {
      log(`${connection.connectorId}: ${error instanceof Error ? error.message : error}`)
      return { ...now, status: 'failed' }
    }
  }

  /** Null when it was changed meanwhile. */
  async function test(person: Person, connection: Connection, app: App): Promise<Connection | null> {
    const next = await tested(connection, app)
    return store.write(() => {
      if (load(person, connection.id)?.verificationRevision !== connection.verificationRevision) return null
      save(person, next)
      return load(person, next.id)
    })
  }

  return {
    load,
    ofApp,
    serverOf,
    test,
    /** Null when there is one by then, or the account has ended. */
    async add(person: Person, app: App, enabledScopes: string[]): Promise<Connection | null> {
      const { id: connectorId, label, manifest } = app
      const made: Connection = {
        id: `${connectorId}-${randomBytes(8).toString('hex')}`,
        ...{ connectorId, kind: manifest.kind, label, server: manifest.server, status: 'configured' },
        ...{ matchesCatalog: true, verificationRevision: newRevision(), enabledScopes, discoveredTools: [] },
        ...{ tools: manifest.tools, permissions: { default: 'ask', tools: {} }, credentialConfigured: false },
      }
      // Whoever has to sign in first does that next.
      const connection = manifest.kind === 'mcp' && !app.oauth ? await tested(made, app) : made
      return store.write(() => {
        const isThere = store.get('select 1 as some from people where id = ?', person.id)
        if (!isThere || ofApp(person, connectorId)) return null
        save(person, connection)
        return connection
      })
    },
    /** With the carts that were proposed through it, and what the account has signed in with. */
    remove({ id }: Connection) {
      signIns.forget(id)
      store.run('delete from carts where connection = ?', id)
      store.run('delete from connections where id = ?', id)
    },
    /** What the agent can use when this person speaks with it, and which tools of it. */
    usableBy: (person: Person): Usable[] =>
      apps.flatMap((app) => {
        const connection = ofApp(person, app.id)
        const isReady = connection?.status === 'verified' || (connection?.status === 'configured' && !app.oauth)
        if (!isReady || !mayConnect(person, app.id)) return []
        const tools = (connection.tools ?? []).filter(({ requiredScopes }) =>
          requiredScopes.every((scope) => connection.enabledScopes.includes(scope)),
        )
        return tools.length ? [{ app, connection, tools: tools.map(({ id }) => id) }] : []
      }),
  }
}

/**
 * A tool that the catalog doesn't know may be used only if it says itself that it changes nothing, and none where the catalog
 * has chosen some.
 */
function declared({ manifest, isChosen }: App, { name, description, isReading }: ServerTool): AccountConnectorTool {
  const { scopes, tools } = manifest
  const known = tools.find(({ id }) => id === name)
  if (known) return known
  const requiredScopes = isReading && !isChosen ? scopes : ['write']
  return { id: name, label: name, description, mutating: !isReading, requiredScopes }
}
