/** Where hooks come from: the person's settings file, the folder, and plugins. */
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { ActivePlugin } from '#engine/plugins/active.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { type Hook, type HooksOfFile, readHooks } from './readHooks.ts'

export interface FoundHook extends Hook {
  source: 'global' | 'project' | 'plugin'
  /** The folder of the plugin that brings it. */
  plugin: string | null
}

export interface SourcesNeeds {
  /** The person's own. */
  settingsFile: string
  workspaces: Pick<Workspaces, 'isTrusted'>
}

/** Where a folder has its hooks. */
export const hooksPath = '.ridavuz/hooks.toml'

export function createSources({ settingsFile, workspaces }: SourcesNeeds) {
  const known = new Map<string, { print: string; read: Promise<HooksOfFile> }>()

  /** Each file anew only when it has changed: this is asked before and after every call. */
  async function readOnce(file: string): Promise<HooksOfFile> {
    const found = await stat(file).catch(() => null)
    if (!found?.isFile()) return { hooks: [], problems: [] }
    const print = `${found.ino} ${found.size} ${found.mtimeMs} ${found.ctimeMs}`
    const last = known.get(file)
    if (last?.print === print) return last.read
    const read = readHooks(file)
    known.set(file, { print, read })
    return read
  }

  /** `folder` is a real path; null where there is none. Those of a folder that nobody trusts don't count. */
  return async (
    folder: string | null,
    plugins: readonly ActivePlugin[],
  ): Promise<{ hooks: FoundHook[]; problems: string[] }> => {
    const isTrusted = folder !== null && (await workspaces.isTrusted(folder))
    const [own, here, ...brought] = await Promise.all([
      readOnce(settingsFile),
      isTrusted ? readOnce(join(folder, hooksPath)) : { hooks: [], problems: [] },
      ...plugins.map(async (plugin) => ({ ...(await readOnce(join(plugin.folder, 'hooks.toml'))), plugin })),
    ])
    return {
      hooks: [
        ...own.hooks.map((hook) => ({ ...hook, source: 'global' as const, plugin: null })),
        ...here.hooks.map((hook) => ({ ...hook, source: 'project' as const, plugin: null })),
        ...brought.flatMap(({ hooks, plugin }) =>
          hooks.map((hook) => ({ ...hook, source: 'plugin' as const, plugin: plugin.folder })),
        ),
      ],
      problems: [own, here, ...brought].flatMap(({ problems }) => problems),
    }
  }
}
