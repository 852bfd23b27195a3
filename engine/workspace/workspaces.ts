/** Everything that works in folders: their files, git, the person's trust, and the programs that run there. */
import { createHash } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { createRunningCommands } from '#engine/jobs/runningCommands.ts'
import { createRun } from '#engine/run/run.ts'
import { settingsPath } from '#engine/settings/file.ts'
import { createTerminals } from '#engine/terminals/terminals.ts'
import { createFiles } from './files.ts'
import { createGit } from './git.ts'
import { homeFolder, ownFolder } from './own.ts'
import { createPaths } from './paths.ts'
import { createTrust } from './trust.ts'
import { createTurns } from './turns.ts'

export interface WorkspacesNeeds {
  /** The Engine's own environment, without its keys. */
  environment: Record<string, string | undefined>
  /** What was taken out of it, by name. */
  keys: Record<string, string>
  /** The folder of the store. */
  runtime: string
  /** Whether the person lets agents run commands at all. */
  allowsCommands?: () => boolean
  /** What commands of agents see though it lies in places of this application. */
  shown?: (folder: string) => Promise<readonly string[]>
}

export type Workspaces = ReturnType<typeof createWorkspaces>

export function createWorkspaces(needs: WorkspacesNeeds) {
  const { environment, keys, runtime, allowsCommands = () => true, shown = async () => [] } = needs
  const home = homeFolder(environment)
  const own = ownFolder(environment)
  const trusted = join(own, 'trusted-folders')
  const settings = join(own, 'git')
  /** The host shows the person the files in there. */
  const souls = join(own, 'ossels')
  /** Each store has conversations of its own. */
  const changes = join(own, 'changes', createHash('sha256').update(runtime).digest('hex').slice(0, 16))
  /** Made by the host, for conversations without a project. */
  const scratch = join(own, 'scratch', 'default')
  const data = dataFolders(environment, home)
  // It can lie anywhere.
  const settingsFile = settingsPath(environment)
  const hidden = [own, runtime, ...data, settingsFile]
  const run = createRun({ environment, keys: Object.values(keys), hidden })
  const trust = createTrust(trusted)
  return {
    run,
    terminals: createTerminals({ run }),
    commands: createRunningCommands(),
    trust,
    /** A folder for what files were before agents have changed them. */
    changes,
    /** A folder for what the person's Vuzez and its specialists go by. */
    souls,
    allowsCommands,
    shown,
    /**
     * Whether the agent may be given more rights in a folder than to ask. About the scratch folder nobody is asked:
     * what lies there came by the person and their agent. Git needs no such exception, and goes by `trust` alone.
     */
    isTrusted: async (folder: string) =>
      folder === (await realpath(scratch).catch(() => null)) || trust.isTrusted(folder),
    files: createFiles(createTurns(join(runtime, 'writing'))),
    git: createGit({ run, isTrusted: trust.isTrusted, settings }),
    // Of our own folder only this much is closed to files: conversations without a project work in there.
    ...createPaths({ store: runtime, closed: [trusted, settings, souls, changes, settingsFile, ...data] }),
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
