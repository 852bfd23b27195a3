/** Everything that works in folders: their files, git, the person's trust, and the programs that run there. */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { createRun } from '#engine/run/run.ts'
import { createFiles } from './files.ts'
import { createGit } from './git.ts'
import { createPaths } from './paths.ts'
import { createTrust } from './trust.ts'

export interface WorkspacesNeeds {
  /** The Engine's own environment, without its keys. */
  environment: Record<string, string | undefined>
  /** What was taken out of it, by name. */
  keys: Record<string, string>
  /** The folder of the store. */
  runtime: string
}

export type Workspaces = ReturnType<typeof createWorkspaces>

export function createWorkspaces({ environment, keys, runtime }: WorkspacesNeeds) {
  const home = environment.HOME?.trim() || homedir()
  const own = environment.RIDAVUZ_HOME?.trim() || join(home, '.ridavuz')
  const trusted = join(own, 'trusted-folders')
  const data = dataFolders(environment, home)
  const run = createRun({ environment, keys: Object.values(keys), hidden: [own, runtime, ...data] })
  const trust = createTrust(trusted)
  return {
    run,
    trust,
    files: createFiles(),
    git: createGit({ run, isTrusted: trust.isTrusted }),
    // Of our own folder only this much is closed to files: conversations without a project work in there.
    ...createPaths({ store: runtime, closed: [trusted, ...data] }),
  }
}

/** Where the application keeps the person's data: as it was told, and where it does by itself. */
function dataFolders(environment: WorkspacesNeeds['environment'], home: string): string[] {
  const told = environment.RIDAVUZ_PRIVATE_FOLDER?.trim()
  const usual = {
    darwin: join(home, 'Library', 'Application Support'),
    win32: environment.APPDATA ?? join(home, 'AppData', 'Roaming'),
  }[process.platform as string]
  return [
    ...(told ? [told] : []),
    join(usual ?? (environment.XDG_CONFIG_HOME?.trim() || join(home, '.config')), 'Ridavuz'),
  ]
}
