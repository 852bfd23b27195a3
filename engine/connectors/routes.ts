/** What pages see of the tool servers, and change. Of whatever may be secret only the names leave the Engine. */
import { connectorLines } from '#core/engine/connectors.ts'
import type { Answered } from '#core/engine/line.ts'
import type { Box } from '#engine/account/box.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route } from '#engine/http/route.ts'
import { ServerTrouble } from './connection.ts'
import { changed, type DefinitionBody, isDefinition, isReserved, type Place, placeFrom } from './definitionBody.ts'
import { isServerName } from './definitions.ts'
import { browserServer } from './desktopBrowser.ts'
import type { KeptServer } from './personServers.ts'
import { resourceFrom } from './results.ts'
import { levelOf } from './roster.ts'
import { createShown, type ShownNeeds } from './shown.ts'

export interface ConnectorRoutesNeeds extends ShownNeeds {
  box: Box
}

type Saved = Answered<(typeof connectorLines)['PATCH /v1/apps/mcp/servers/{name}']>

/** Whoever asks for all gets what is there by then. */
const allPatienceMs = 18_000

export function connectorRoutes({ connectors, browser, box }: ConnectorRoutesNeeds): Route[] {
  const { file, roster, pool, signIns, known, tokenOf } = connectors

  const { shown, shownBrowser, connectionOf, shownTools } = createShown({ connectors, browser })
  const find = async (name: string) => (await roster.read()).servers.find((server) => server.name === name)

  /** Its values are sealed before anybody waits for the file: the keyring may ask the person for its password. */
  async function sealed(env: Record<string, string>): Promise<Record<string, string>> {
    const all = Object.entries(env).map(async ([name, value]) => [name, await box.seal(value, true)] as const)
    return Object.fromEntries(await Promise.all(all))
  }

  async function withSealed(
    name: string,
    body: { [Field in keyof DefinitionBody]?: unknown },
    work: (
      definition: DefinitionBody,
      given: { env: Record<string, string> | undefined; place: Place },
    ) => ReturnType<typeof file.change>,
  ) {
    const read = isDefinition(body)
    if ('refusal' in read) return problem(400, 'invalid_connector', read.refusal)
    const { definition } = read
    const kept = file.read().servers.get(name) ?? null
    let given: Parameters<typeof work>[1]
    try {
      const place = await placeFrom(kept, definition, box)
      given = { env: definition.env && (await sealed(definition.env)), place }
    } catch (error) {
      return lockedAway(error)
    }
    return work(definition, given)
  }

  /** Changes one that is there. */
  const change = (ifMatch: string | undefined, name: string, work: (kept: KeptServer) => KeptServer | Answer<never>) =>
    file.change(ifMatch, (servers) => {
      const kept = servers.get(name)
      if (!kept) return missing(name)
      const made = work(kept)
      if ('status' in made) return made
      servers.set(name, made)
      return null
    })

  async function setEnabled(ifMatch: string | undefined, name: string, enabled: boolean): Promise<Answer<Saved>> {
    const done = await change(ifMatch, name, (kept) => ({ ...kept, enabled }))
    if ('status' in done) return done
    if (!enabled) pool.restart(name)
    return ok({ name, enabled, revision: done.revision })
  }

  return answers(connectorLines, {
    async 'GET /v1/apps/mcp/servers'() {
      const { revision, servers } = await roster.read()
      pool.keepOnly(servers)
      return ok({ revision, servers: [...servers.map(shown), ...shownBrowser()] })
    },

    async 'POST /v1/apps/mcp/servers'({ body, headers }) {
      const { name, enabled, ...rest } = body
      if (!isServerName(name) || isReserved(name)) {
        return problem(400, 'invalid_name', 'A connector’s name is made of letters, digits and . _ -')
      }
      if (typeof enabled !== 'boolean') return problem(400, 'invalid_connector', 'Say whether it is switched on.')
      const done = await withSealed(name, rest, (definition, given) =>
        file.change(headers['if-match'], (servers) => {
          if (servers.has(name)) return problem(409, 'name_taken', 'There is a connector of that name.')
          const made = changed(null, definition, { name, ...given, hasSignIn: false })
          if ('status' in made) return made
          servers.set(name, { ...made, enabled })
          return null
        }),
      )
      return 'status' in done ? done : ok({ name, enabled, revision: done.revision })
    },

    async 'GET /v1/apps/mcp/servers/{name}'({ params: { name } }) {
      const { revision, servers } = await roster.read()
      const server = servers.find((one) => one.name === name)
      if (!server) {
        const [own] = name === browserServer ? shownBrowser() : []
        return own ? ok({ ...own, revision }) : missing(name)
      }
      const { url, tokenVariable } = server
      const { env, env_headers } = file.read().servers.get(name) ?? { env: {}, env_headers: {} }
      const target = await server.target().catch(lockedAway)
      if ('status' in target) return target
      return ok({
        ...{ ...shown(server), ...target },
        ...{ revision, transport: server.transport },
        env_keys: Object.keys(env),
        env_header_keys: Object.keys(env_headers),
        has_bearer_token_env_var: tokenVariable !== null,
        credential_configured: Boolean(tokenOf(server)) || (url !== null && signIns.isThere({ name, url })),
      })
    },

    async 'PATCH /v1/apps/mcp/servers/{name}'({ params: { name }, body, headers }) {
      let enabled = true
      const done = await withSealed(name, body, (definition, given) =>
        change(headers['if-match'], name, (kept) => {
          enabled = kept.enabled
          const hasSignIn = kept.url !== null && signIns.isThere({ name, url: kept.url })
          return changed(kept, definition, { name, ...given, hasSignIn })
        }),
      )
      return 'status' in done ? done : ok({ name, enabled, revision: done.revision })
    },

    async 'DELETE /v1/apps/mcp/servers/{name}'({ params: { name }, headers }) {
      const server = await find(name)
      const done = await file.change(headers['if-match'], (servers) => (servers.delete(name) ? null : missing(name)))
      if ('status' in done) return done
      pool.restart(name)
      signIns.forget(name)
      if (server) known.forget(server)
      return ok({ revision: done.revision })
    },

    'POST /v1/apps/mcp/servers/{name}/enable': ({ params: { name }, headers }) =>
      setEnabled(headers['if-match'], name, true),
    'POST /v1/apps/mcp/servers/{name}/disable': ({ params: { name }, headers }) =>
      setEnabled(headers['if-match'], name, false),

    async 'POST /v1/apps/mcp/servers/{name}/reconnect'({ params: { name } }) {
      if (name === browserServer) {
        const own = browser.server()
        own?.forget()
        return ok({ ok: own !== null, connection: { server: name, connected: own !== null } })
      }
      const server = await find(name)
      if (!server) return missing(name)
      if (!server.enabled) return problem(409, 'connector_off', 'This connector is switched off.')
      pool.restart(name)
      await pool.connectionTo(server).catch(() => {})
      const connection = connectionOf(server)
      return ok({ ok: connection.connected === true, connection })
    },

    async 'POST /v1/apps/mcp/servers/{name}/resources/read'({ params: { name }, body: { uri }, signal }) {
      const server = await find(name)
      if (!server?.enabled) return missing(name)
      if (typeof uri !== 'string' || !uri) return problem(400, 'invalid_uri', 'Say which resource.')
      try {
        const answer = await pool.use(server, signal, (connection) => connection.readResource(uri, signal))
        const resource = resourceFrom(answer, uri)
        return resource ? ok(resource) : problem(404, 'no_resource', 'There is no text in this resource.')
      } catch (error) {
        return troubleOf(error)
      }
    },

    async 'POST /v1/apps/mcp/servers/{name}/tools/call'({ params: { name }, body, signal }) {
      const { tool, arguments: input } = body
      const server = await find(name)
      if (!server?.enabled) return missing(name)
      if (typeof input !== 'object' || input === null || Array.isArray(input)) {
        return problem(400, 'invalid_arguments', 'The arguments have to be a record.')
      }
      const offered = known.of(server)?.tools.find((one) => one.name === tool)
      if (!offered) return problem(404, 'no_tool', 'This connector has no such tool.')
      const isForPages = !offered.visibility.length || offered.visibility.includes('app')
      if (!isForPages || levelOf(server, offered.name) === 'off') {
        return problem(403, 'tool_not_allowed', 'This tool can’t be called from a page.')
      }
      try {
        const given = input as Record<string, unknown>
        return ok(
          await pool.use(server, signal, (connection) =>
            connection.call(offered.name, given, { signal, patienceMs: connectors.callPatienceMs }),
          ),
        )
      } catch (error) {
        return troubleOf(error)
      }
    },

    async 'GET /v1/apps/mcp/tools'({ query }) {
      const one = query.get('server')
      const servers = (await roster.read()).servers.filter(({ enabled }) => enabled)
      const asked = one === null ? servers : servers.filter(({ name }) => name === one)
      if (query.get('connect') === 'true') {
        const needed = one === null ? asked.filter((server) => !pool.isLeftAlone(server)) : asked
        await (one === null
          ? connectors.begin(needed, allPatienceMs)
          : Promise.allSettled(needed.map((server) => pool.connectionTo(server))))
      }
      // All of them, since names depend on each other.
      const tools = await shownTools(servers)
      return ok({
        tools: one === null ? tools : tools.filter(({ server }) => server === one),
        connections: asked.map(connectionOf),
      })
    },

    // The application looks into other programs' settings itself.
    'GET /v1/apps/mcp/imports': noImports,
    'POST /v1/apps/mcp/imports': noImports,
  })
}

const lockedAway = (error: unknown) =>
  problem(503, 'no_keyring', `What is secret of it belongs into the system’s keyring: ${(error as Error).message}`)

const noImports = () => problem(404, 'not_offered', 'This Engine takes nothing over from other programs.')

const missing = (name: string) => problem(404, 'no_connector', `There is no connector “${name.slice(0, 100)}”.`)

const troubleOf = (error: unknown) =>
  error instanceof ServerTrouble && error.wantsSignIn
    ? problem(401, 'auth_required', error.message)
    : problem(502, 'connector_failed', error instanceof Error ? error.message : String(error))
