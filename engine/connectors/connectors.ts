/**
 * The tools that others serve: programs on this computer, and services elsewhere, in the model context protocol. Here is
 * what they are made of and who runs; `modelTools.ts` gives them to the model, `routes.ts` shows them to the person.
 *
 * The person signs in to one with the command `ridavuz mcp login NAME`, see `login.ts`.
 */
import { once } from 'node:events'
import { join } from 'node:path'
import { type Clock, pause } from '#core/clock.ts'
import { pluginServerName } from '#core/engine/connectors.ts'
import type { Turn } from '#engine/agent/provider.ts'
import type { Box } from '#engine/account/box.ts'
import type { ActivePlugins } from '#engine/plugins/active.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { connect, ServerTrouble } from './connection.ts'
import { hideKeys } from './hideKeys.ts'
import { createKnownTools, type KnownTool } from './knownTools.ts'
import { runsPackages, startOf } from './local.ts'
import { nameTools } from './names.ts'
import { createPersonFile, tokenVariableOf } from './personServers.ts'
import { createPipe, type Pipe } from './pipe.ts'
import { createPool, type Hears } from './pool.ts'
import { createRemote, type Remote } from './remote.ts'
import { createRoster, placeOf, type Server } from './roster.ts'
import { createSignIns } from './signIns.ts'
import { createWorkplaces } from './workplaces.ts'

export interface ConnectorsNeeds {
  workspaces: Workspaces
  clock: Clock
  box: Box
  /** A folder that all Engines share, and nothing else uses. */
  folder: string
  /** Where this Engine works. */
  workspace: string
  plugins: ActivePlugins
  /** The Engine's own environment, and what was taken out of it. */
  environment: Record<string, string | undefined>
  keys: Readonly<Record<string, string>>
  log(line: string): void
  /** Tests give a part of the usual patience, 0.01 for example. */
  patience?: number
}

export interface OfferedTool extends KnownTool {
  server: string
  from: Server
}

export type Connectors = ReturnType<typeof createConnectors>

const patienceMs = 30_000
/** The first time its package comes from far away. */
const packagePatienceMs = 120_000
/** So long a turn waits for servers that nobody has asked yet. */
const turnPatienceMs = 4000
/** So long a call may last without a sign of life. */
const callPatienceMs = 300_000
const oldMs = 86_400_000

export function createConnectors(needs: ConnectorsNeeds) {
  const { workspaces, clock, box, folder, environment, keys, plugins, log, patience = 1 } = needs
  const file = createPersonFile({ folder, clock })
  const signIns = createSignIns({ folder: join(folder, 'sign-ins'), box, clock })
  const known = createKnownTools(join(folder, 'known'))
  const roster = createRoster({ file, plugins, box, environment, log })
  const workplaces = createWorkplaces({ place: join(folder, 'workplaces'), own: needs.workspace })

  const tokenOf = ({ name, tokenVariable: variable }: Server) =>
    variable === null ? null : variable === tokenVariableOf(name) ? keys[variable] : environment[variable]

  async function connectTo(server: Server, hears: Hears) {
    const { name, transport } = server
    const [{ env, headers }, { args, url }] = await Promise.all([server.values(), server.target()])
    let line: Pipe | Remote | undefined
    const complaint = () => line?.complaint() ?? ''
    if (server.url !== null && url !== null) {
      const token = tokenOf(server)
      if (token === undefined) throw new ServerTrouble('The access token is locked. Unlock it to connect.')
      if (token !== null) headers.authorization = `Bearer ${token}`
      const auth = token === null ? signIns.authFor({ name, url: server.url }, url) : undefined
      const open = async () => (line = await createRemote({ url, transport, headers, ...(auth && { auth }) }, clock))
      return connect({ open, complaint, patienceMs: patienceMs * patience, ...hears }).catch((error) => {
        // Signing in would not help.
        const isRefused = token !== null && error instanceof ServerTrouble && error.wantsSignIn
        throw isRefused ? new ServerTrouble('It doesn’t take the access token.') : error
      })
    }
    return connect({
      complaint,
      async open() {
        const start = await startOf(
          { ...server, args },
          env,
          { workspaces, workplaces },
          hears.signal ?? AbortSignal.timeout(patienceMs),
        )
        return (line = createPipe(start, { run: workspaces.run, clock }))
      },
      patienceMs: (runsPackages(server) ? packagePatienceMs : patienceMs) * patience,
      ...hears,
    })
  }

  const signInOf = ({ name, url }: Server) => (url === null ? '' : signIns.version(name))
  const pool = createPool({
    ...{ clock, known, connect: connectTo, signInOf },
    servers: async () => (await roster.read()).servers,
  })

  /** Those that have held up a turn once. None does it again, unless the person has signed in since. */
  const awaited = new Set<string>()
  const stateOf = (server: Server) => `${server.name} ${server.like} ${signInOf(server)}`

  /** What was noted under a clock that went ahead counts as old, too. */
  function isOld(server: Server) {
    const age = clock.now() - (known.of(server)?.at ?? 0)
    return age < 0 || age > oldMs
  }

  const toolsOf = (servers: readonly Server[]): OfferedTool[] =>
    servers.flatMap((from) => known.of(from)?.tools.map((tool) => ({ ...tool, server: from.name, from })) ?? [])

  /** Each begins by itself, and goes on when this has ended. */
  const begin = (servers: readonly Server[], limitMs: number) =>
    Promise.race([Promise.allSettled(servers.map(pool.connectionTo)), pause(clock, limitMs)])

  return {
    ...{ clock, file, roster, pool, signIns, known, tokenOf, begin, callPatienceMs: callPatienceMs * patience },

    hideKeys: () => hideKeys({ file, signIns, box }),

    /** What those that are on have offered, each with its name for the agent. */
    async tools(servers?: readonly Server[]): Promise<Map<OfferedTool, string>> {
      return nameTools(toolsOf(servers ?? (await roster.enabled())))
    },

    /** The same server as it is now; null once it is switched off, or another has its name. */
    async current(server: Server): Promise<Server | null> {
      const found = (await roster.enabled()).find(({ name }) => name === server.name)
      return found && placeOf(found) === placeOf(server) ? found : null
    },

    /** For a turn. Servers that nobody has asked yet are asked, and may take a few seconds. */
    async forTurn({ workspace, signal }: Pick<Turn, 'workspace' | 'signal'>) {
      if (workspace !== null) workplaces.add(workspace)
      const servers = await roster.enabled()
      const idle = servers.filter((server) => !pool.isLeftAlone(server))
      const unknown = idle.filter((server) => !known.of(server) && !awaited.has(stateOf(server)))
      for (const server of unknown) awaited.add(stateOf(server))
      if (unknown.length) await Promise.race([begin(unknown, turnPatienceMs * patience), once(signal, 'abort')])
      // What they offer may have changed since, or be known at last. The next turn hears of it.
      void begin(idle.filter(isOld), 0)
      return { servers, tools: nameTools(toolsOf(servers)) }
    },

    /** Somebody has signed in, in a process of its own. Who waited for that begins again. */
    reload() {
      for (const server of pool.waiting()) {
        pool.restart(server.name)
        pool.connectionTo(server).catch(() => {})
      }
    },

    /** Whoever removes a plugin calls this: a later one of the same name gets none of its sign-ins. */
    pluginGone: (plugin: string) => signIns.forgetAll(pluginServerName(plugin, '')),
  }
}
