/**
 * The plugins that there are: the person's, which the Engines of all folders share, and those of the folder that this
 * Engine works in, once that is trusted. None does anything until the person has looked at it. Then it is used from a copy
 * of what they saw, so that nothing written into its folder later ever runs.
 *
 *     plugins.json     what is known of each, see `kept.ts`
 *     files/           the person's plugins
 *     reviewed/HASH/   the copies that are used
 *     settings/        what plugins keep
 *     making/          what isn't whole yet
 */
import { createHash, randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, realpath, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { type Answer, problem } from '#engine/http/route.ts'
import { createFreshly } from '#engine/workspace/freshly.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { ActivePlugins } from './active.ts'
import { type Contents, createContentsReader, readContents, tokenOf } from './contents.ts'
import { createKeptFile, type Kept, type KeptPlugin, settingsFileOf } from './kept.ts'
import { isPluginName, manifestFile } from './manifest.ts'
import { copyTree } from './tree.ts'

export interface PluginsNeeds {
  /** A folder that all Engines share, and nothing else uses. */
  folder: string
  /** Where this Engine works. */
  workspace: string
  workspaces: Pick<Workspaces, 'isTrusted'>
  clock: Clock
  log(line: string): void
}

export interface Plugin {
  /** Where it is from, the mark of that place, its name. */
  id: string
  /** There is no other of this name. */
  name: string
  scope: 'user' | 'workspace'
  /** Where its files lie, as they are now. */
  folder: string
  kept: KeptPlugin
  contents: Contents
  trust: 'trusted' | 'content-changed' | 'capabilities-changed' | 'not-reviewed'
  /** The copy of what the person has looked at; null when there is none. */
  reviewed: string | null
  isActive: boolean
  /** The folder has one of the same name, which nobody uses. */
  hidesAnother: boolean
}

export type Plugins = ReturnType<typeof createPlugins>

/** What is used is a copy: whoever changes the files meanwhile changes nothing of it. */
const momentMs = 2000

const unknown: KeptPlugin = { files: null, from: { source: '', catalog: null }, enabled: false, reviewed: null }

export function createPlugins({ folder, workspace, workspaces, clock, log }: PluginsNeeds) {
  const file = createKeptFile({ folder, clock })
  const contentsOf = createContentsReader(clock)
  const freshly = createFreshly()
  const at = (...names: string[]) => join(folder, ...names)

  /** What the person has looked at; null when that is lost, or somebody has been at it. */
  async function copyOf(hash: string, oldMs = 0): Promise<string | null> {
    const copy = at('reviewed', hash)
    return existsSync(copy) && (await contentsOf(copy, oldMs)).hash === hash ? copy : null
  }

  async function look(id: string, place: string, kept: KeptPlugin, oldMs: number): Promise<Plugin> {
    const [scope, , name] = id.split('/') as [Plugin['scope'], string, string]
    const read = await contentsOf(place, oldMs)
    const isRenamed = read.manifest !== null && read.manifest.name !== name
    const contents = isRenamed ? { ...read, trouble: `${manifestFile} has another name than “${name}”.` } : read
    const trust = trustOf(kept, contents)
    const reviewed = kept.reviewed && (await copyOf(kept.reviewed.hash, oldMs))
    return {
      ...{ id, name, scope, folder: place, kept, contents, trust, reviewed, hidesAnother: false },
      isActive: kept.enabled && trust === 'trusted' && reviewed !== null && contents.trouble === null,
    }
  }

  /** Those that lie in the folder. What the agent writes there is a plugin too, and waits for the person like any other. */
  async function ofWorkspace({ plugins }: Kept, oldMs: number): Promise<Promise<Plugin>[]> {
    const root = await realpath(workspace).catch(() => null)
    if (root === null || !(await workspaces.isTrusted(root))) return []
    const place = join(root, '.ridavuz', 'plugins')
    const entries = await readdir(place, { withFileTypes: true }).catch(() => [])
    const found = entries.filter(
      (entry) => entry.isDirectory() && isPluginName(entry.name) && existsSync(join(place, entry.name, manifestFile)),
    )
    return found.map(({ name }) => {
      const id = `workspace/${markOf(root)}/${name}`
      return look(id, join(place, name), plugins[id] ?? unknown, oldMs)
    })
  }

  /** In the order of their names. The person's own go before those of the folder. */
  const list = (oldMs = 0) => freshly(`${oldMs}`, () => readAll(oldMs))
  async function readAll(oldMs: number): Promise<Plugin[]> {
    const kept = file.read()
    const own = Object.entries(kept.plugins).flatMap(([id, one]) =>
      one.files === null ? [] : look(id, at('files', one.files), one, oldMs),
    )
    const all = new Map<string, Plugin>()
    for (const plugin of await Promise.all([...own, ...(await ofWorkspace(kept, oldMs))])) {
      const other = all.get(plugin.name)
      if (other) other.hidesAnother = true
      else all.set(plugin.name, plugin)
    }
    return [...all.values()].sort((a, b) => (a.name < b.name ? -1 : 1))
  }

  const active: ActivePlugins = async () => {
    // Each command of an agent asks.
    const all = await list(momentMs).catch((error) => {
      log(`Plugins can’t be read: ${String(error)}`)
      return []
    })
    return all.flatMap(({ isActive, name, reviewed, contents }) =>
      isActive ? { name, displayName: contents.manifest?.display_name || name, folder: reviewed! } : [],
    )
  }

  const find = async (name: string): Promise<Plugin | undefined> => (await list()).find((one) => one.name === name)

  /** A new folder, which is gone after the work unless that has moved it. */
  async function making<Result>(work: (made: string) => Promise<Result>): Promise<Result> {
    const made = at('making', randomUUID())
    await mkdir(made, { recursive: true, mode: 0o700 })
    try {
      return await work(made)
    } finally {
      await rm(made, { recursive: true, force: true })
    }
  }

  /** Changes what is known of one, unless it has gone. */
  const note = ({ id, scope }: Plugin, change: (kept: KeptPlugin) => KeptPlugin | Promise<KeptPlugin>) =>
    file.change(async ({ plugins }): Promise<Answer<never> | null> => {
      const known = plugins[id] ?? (scope === 'workspace' ? unknown : null)
      if (!known) return gone
      plugins[id] = await change(known)
      return null
    })

  return {
    ...{ file, clock, active, find, making, at },
    list: () => list(),
    /** The id of the person's plugin of this name. */
    idOf: (name: string) => `user/${markOf(folder)}/${name}`,

    /** The person says yes to what they saw. Answers why not when it is something else by now. */
    trust: (plugin: Plugin, token: string) =>
      making(async (copy): Promise<Answer<never> | null> => {
        await copyTree(plugin.folder, copy)
        const contents = await readContents(copy)
        const { hash, abilities, manifest, trouble } = contents
        if (tokenOf(contents) !== token || manifest?.name !== plugin.name) return changedMeanwhile
        if (trouble !== null) return problem(409, 'plugin_unsupported', trouble)
        return note(plugin, async (kept) => {
          if (!(await copyOf(hash))) {
            await mkdir(at('reviewed'), { recursive: true, mode: 0o700 })
            await rm(at('reviewed', hash), { recursive: true, force: true })
            await rename(copy, at('reviewed', hash))
          }
          return { ...kept, reviewed: { hash, abilities } }
        })
      }),

    enable: (plugin: Plugin) =>
      plugin.trust === 'trusted' && plugin.reviewed
        ? note(plugin, (kept) => ({ ...kept, enabled: true }))
        : problem(409, 'review_required', 'Look at what this plugin can do before you switch it on.'),

    disable: (plugin: Plugin) => note(plugin, (kept) => ({ ...kept, enabled: false })),
    revoke: (plugin: Plugin) => note(plugin, (kept) => ({ ...kept, enabled: false, reviewed: null })),
    remove: ({ id }: Plugin) =>
      file.change(({ plugins, removed }) => {
        const kept = plugins[id]
        if (kept) removed.push({ id, from: kept.from, settings: settingsFileOf({ id, kept }) })
        delete plugins[id]
      }),
  }
}

const gone = problem(404, 'plugin_not_found', 'There is no such plugin any more.')
const changedMeanwhile = problem(
  409,
  'plugin_changed',
  'This plugin has changed since you looked at it. Look again, then decide.',
)

const markOf = (place: string) => createHash('sha256').update(place).digest('hex').slice(0, 12)

function trustOf({ reviewed }: KeptPlugin, { hash, abilities }: Contents): Plugin['trust'] {
  if (!reviewed) return 'not-reviewed'
  if (reviewed.hash === hash) return 'trusted'
  return reviewed.abilities === abilities ? 'content-changed' : 'capabilities-changed'
}
