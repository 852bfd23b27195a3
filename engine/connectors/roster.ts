/** All tool servers that there are now: the person's own, and those of plugins that work. */
import { createHash } from 'node:crypto'
import { pluginServerName } from '#core/engine/connectors.ts'
import type { Box } from '#engine/account/box.ts'
import { type ActivePlugin, type ActivePlugins, screenPlugin } from '#engine/plugins/active.ts'
import { fillIn, readServers, type ServerDefinition } from './definitions.ts'
import type { KeptServer, PersonFile } from './personServers.ts'
import { openTarget, type Target } from './target.ts'

export interface Server {
  name: string
  /** As people read it. */
  title: string
  /** 'plugin' as in the names of its servers; anything else is the person. */
  origin: 'person' | 'plugin'
  enabled: boolean
  command: string | null
  /** Without the keys that may stand in them, as the address. */
  args: string[]
  url: string | null
  transport: 'sse' | null
  /** Where its files lie; null for one that comes with none. */
  folder: string | null
  /** The variable of the Engine that holds its token. */
  tokenVariable: string | null
  /** When there are any, only these are on. */
  enabledTools: string[]
  disabledTools: string[]
  /** Null: none can be made one of them. */
  alwaysAllowedTools: string[] | null
  /** Another text whenever it has to start anew. */
  like: string
  /** Its arguments and address as they are. Rejects with words for the person. */
  target(): Promise<Target>
  /** What it finds in its environment, and what requests to it carry. Rejects with words for the person. */
  values(): Promise<{ env: Record<string, string>; headers: Record<string, string> }>
}

export type Level = 'off' | 'ask' | 'always'

export function levelOf({ enabledTools, disabledTools, alwaysAllowedTools }: Server, tool: string): Level {
  if (disabledTools.includes(tool) || (enabledTools.length && !enabledTools.includes(tool))) return 'off'
  return alwaysAllowedTools?.includes(tool) ? 'always' : 'ask'
}

/** A server of the same name at another place is another one, and what was allowed for this one doesn't hold there. */
export function placeOf({ name, command, args, url }: Server): string {
  const place = createHash('sha256').update(JSON.stringify([command, args, url]))
  return `${name}:${place.digest('hex').slice(0, 8)}`
}

export interface RosterNeeds {
  file: PersonFile
  plugins: ActivePlugins
  box: Pick<Box, 'open'>
  /** The Engine's own, without its keys. */
  environment: Record<string, string | undefined>
  log(line: string): void
}

export type Roster = ReturnType<typeof createRoster>

export function createRoster({ file, plugins, box, environment, log }: RosterNeeds) {
  function fill(values: Record<string, string>) {
    const filled = Object.entries(values).map(([name, value]): [string, string] => {
      const full = fillIn(value, environment)
      if (full === null) throw new Error(`“${name}” is read from a variable that isn’t set on this computer.`)
      return [name, full]
    })
    return Object.fromEntries(filled)
  }

  async function open(env: Record<string, string>) {
    const opened = Object.entries(env).map(async ([name, sealed]): Promise<[string, string]> => {
      const value = await box.open(sealed)
      if (value === null) throw new Error(`“${name}” is locked in the system’s keyring.`)
      return [name, value]
    })
    return Object.fromEntries(await Promise.all(opened))
  }

  const ofPerson = (name: string, kept: KeptServer): Server => ({
    ...{ name, title: name, origin: 'person', enabled: kept.enabled, folder: null },
    ...{ command: kept.command, args: kept.args, url: kept.url, transport: kept.transport },
    tokenVariable: kept.bearer_token_env_var,
    enabledTools: kept.enabled_tools,
    disabledTools: kept.disabled_tools,
    alwaysAllowedTools: kept.always_allow_tools,
    like: JSON.stringify([
      ...[kept.command, kept.args, kept.url, kept.transport, kept.sealed_target],
      ...[kept.env, kept.env_headers, kept.bearer_token_env_var],
    ]),
    target: () => openTarget(kept, box),
    async values() {
      const headers = Object.entries(kept.env_headers).map(([header, variable]) => [header, `\${${variable}}`])
      return { env: fill(await open(kept.env)), headers: fill(Object.fromEntries(headers)) }
    },
  })

  const ofPlugin = ({ name: plugin, folder }: ActivePlugin, definition: ServerDefinition): Server => ({
    ...{ name: pluginServerName(plugin, definition.name), title: definition.name },
    ...{ origin: 'plugin', enabled: true, folder },
    ...{ command: definition.command, args: definition.args, url: definition.url, transport: definition.transport },
    ...{ tokenVariable: null, enabledTools: [], disabledTools: [], alwaysAllowedTools: null },
    like: JSON.stringify([folder, definition]),
    target: async () => ({ args: definition.args, url: definition.url }),
    values: async () => ({ env: fill(definition.env), headers: fill(definition.headers) }),
  })

  async function fromPlugins(): Promise<Server[]> {
    const active = (await plugins()).filter(({ name }) => name !== screenPlugin)
    const read = await Promise.all(active.map(async (plugin) => ({ plugin, ...(await readServers(plugin.folder)) })))
    return read.flatMap(({ plugin, servers }) => servers.map((one) => ofPlugin(plugin, one)))
  }

  return {
    /** Rejects when the person's file is damaged. */
    async read(): Promise<{ revision: string; servers: Server[] }> {
      const { revision, servers } = file.read()
      const own = [...servers].map(([name, kept]) => ofPerson(name, kept))
      return { revision, servers: [...own, ...(await fromPlugins())] }
    },
    /** For the agent, who can do without those that can't be read. */
    async enabled(): Promise<Server[]> {
      const { servers } = await this.read().catch(async (error) => {
        log(`The person’s connectors can’t be read: ${String(error)}`)
        return { servers: await fromPlugins() }
      })
      return servers.filter(({ enabled }) => enabled)
    },
  }
}
