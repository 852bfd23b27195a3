/** Plugins as pages see them. Of what may be secret they get the names alone. */
import type { PluginDetail, PluginRecord } from '#core/engine/plugins.ts'
import type { z } from '#core/schema.ts'
import { type ServerDefinition, variablesIn } from '#engine/connectors/definitions.ts'
import type { Hook } from '#engine/hooks/readHooks.ts'
import { believed } from './catalogs.ts'
import { type Contents, tokenOf } from './contents.ts'
import type { Plugin } from './plugins.ts'

/**
 * The same for every plugin: none of these is counted from its contents.
 */
const none = { agents: 0, lsp: 0, native: 0, filesystem_roots: [], network_hosts: [], lifecycle_mutation: false }

/**
 * The contents are those of the installed files as they are now, not of the reviewed copy, so
 * after a change pages see what would be accepted next.
 */
export function shownPlugin(plugin: Plugin): z.input<typeof PluginRecord> {
  const { id, name, scope, folder, kept, contents, trust, reviewed, isActive } = plugin
  const { manifest, servers, skills, commands, hooks, trouble, problems } = contents
  // The files are still what the person accepted, but the copy to run is missing or altered. The
  // state then says unstaged even if the plugin is switched on, while enabled keeps showing the
  // switch.
  const isLost = trust === 'trusted' && !reviewed
  return {
    ...{ id, name, scope, path: folder, origin: kept.from.catalog?.name ?? kept.from.source },
    ...{ display_name: manifest?.display_name, description: manifest?.description },
    ...{ author: believed(manifest?.author, kept.from.catalog?.name) },
    ...{ version: manifest?.version, platforms: manifest?.platforms },
    state: isLost ? 'unstaged' : kept.enabled ? 'enabled' : 'disabled',
    ...{ enabled: kept.enabled, active: isActive, trust_status: trust, content_hash: contents.hash },
    compatibility: trouble === null ? (problems.length ? 'partial' : 'full') : 'unsupported',
    inventory: {
      ...{ skills: skills.length, mcp_servers: servers.length, commands: commands.length, hooks: hooks.length },
      ...none,
    },
    ui: { seats: Object.keys(manifest?.ui ?? {}) },
    diagnostics: [
      ...(trouble === null ? [] : [{ level: 'error', code: 'unsupported', message: trouble }]),
      ...problems.map((message) => ({ level: 'warning', code: 'unreadable', message })),
      ...(plugin.hidesAnother ? [hiding] : []),
    ],
  }
}

/**
 * Goes to the plugin that holds the name, since the hidden one isn't listed at all.
 */
const hiding = {
  level: 'warning',
  code: 'name_taken',
  message: 'This folder has a plugin of the same name, which isn’t used.',
}

/**
 * The token is made from the same contents as the lists beside it. Trusting works it out again
 * from a fresh copy, so a yes holds only for what was shown here.
 */
export const shownDetail = (plugin: Plugin): z.input<typeof PluginDetail> => ({
  ...shownPlugin(plugin),
  repository: plugin.contents.manifest?.repository,
  license: plugin.contents.manifest?.license,
  staged: plugin.trust === 'trusted' && plugin.reviewed !== null,
  review: {
    token: tokenOf(plugin.contents),
    capabilities: capabilitiesOf(plugin.contents),
    mcp_servers: plugin.contents.servers.map(shownServer),
    skills: plugin.contents.skills.map(({ name, description }) => ({ name, description })),
    commands: plugin.contents.commands.map(({ name }) => name),
    hooks: plugin.contents.hooks.map(shownHook),
  },
})

/**
 * Names the kinds that have at least one entry: with one skill, two hooks and nothing else it
 * gives skills and hooks.
 */
const capabilitiesOf = ({ manifest, servers, skills, commands, hooks }: Contents) =>
  Object.entries({ skills, commands, hooks, mcp_servers: servers, ui: Object.keys(manifest?.ui ?? {}) }).flatMap(
    ([kind, all]) => (all.length ? [kind] : []),
  )

/**
 * A value in env that is nothing but one reference is left out of the command and appears by the
 * name of its variable in env_keys; other values stand before the command as written. So KEY with
 * a reference to BROOM_KEY gives BROOM_KEY, not KEY. Headers give their names and the variables
 * they read, not their values.
 */
const shownServer = ({ name, command, args, url, env, headers }: ServerDefinition) => ({
  ...{ name, kind: url === null ? 'stdio' : 'remote', args, url },
  command: command && [...settingsOf(env), command].join(' '),
  // What it reads of the person's own, whatever it calls that.
  env_keys: [...new Set([...Object.values(env), ...Object.values(headers)].flatMap(variablesIn))],
  header_keys: Object.keys(headers),
})

/** As one would type them before the command: they can make a harmless program run another one. */
const settingsOf = (env: ServerDefinition['env']) =>
  Object.entries(env).flatMap(([name, value]) => (/^\$\{\w+\}$/.test(value) ? [] : `${name}=${JSON.stringify(value)}`))

/**
 * For example “turn_end: make tidy”.
 */
const shownHook = ({ event, command }: Hook) => `${event}: ${command}`
