/** The host's own git on a person's checkout of a repository at the code host. */
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'
import { systemClock } from '#core/clock.ts'
import type { GhRun } from '#core/pullRequests/problems.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import { sendByFetch } from '#main/engine/send.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { createGitService } from '#main/git/git.ts'
import { createProcesses } from '#main/run/processes.ts'
import { createTools } from '#main/run/tool.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { type Files, startCodeHost } from './codeHost.ts'

/**
 * Everything a test gets back hangs on one `world` object that the service's callbacks also read.
 * A test that changes `trusted`, `recent`, `picked` or `ghAccountLookup` therefore changes what
 * the service is told at its next question, without building it anew. Call it inside a running
 * test, since the host is closed through onTestFinished.
 */
export function createGitWorld({ trusted = true, files = { 'a.txt': 'one\n' } as Files } = {}) {
  const host = startCodeHost()
  onTestFinished(host.close)
  const home = temporaryFolder()
  // git, gh and the service share this environment, so they look for programs on the same PATH and
  // read the .gitconfig of the temporary home, not that of whoever runs the tests.
  const environment = { PATH: host.pathBefore(), HOME: home, RIDAVUZ_HOME: join(home, 'own') }
  writeFileSync(join(home, '.gitconfig'), '[user]\nname = Ada\nemail = ada@example.com\n')

  const remote = host.createRepository('ada/engine', files)
  // A git that exits with an error throws here, so a broken setup stops the test at once. The trim
  // also takes leading blanks: a short status of " M a.txt" comes back as "M a.txt".
  const git = (folder: string, ...args: string[]) =>
    execFileSync('git', args, {
      cwd: folder,
      env: environment,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'pipe'],
    }).trim()
  const main = join(home, 'engine')
  git(home, 'clone', '-q', remote.url, main)

  const logged: string[] = []
  const world = {
    /** Folders that the Engine calls trusted. */
    trusted: new Set(trusted ? [main] : []),
    recent: [main],
    picked: [] as string[],
    ghAccountLookup: true,
  }
  const engine = {
    mode: { kind: 'launch', workspace: main },
    connection: () => ({ endpoint: new URL('http://127.0.0.1:7000/'), token: 'token' }),
  } as unknown as EngineSupervisor
  const service = createGitService({
    clock: systemClock,
    environment,
    tools: createTools({ environment, clock: systemClock, processes: createProcesses({ clock: systemClock }) }),
    home,
    send: sendByFetch(async (url) => {
      // Trust goes by the exact path at the moment of asking: `main` is in the set unless
      // `trusted` was false, while a worktree below it counts as untrusted until a test adds its
      // path.
      const workspace = (url as URL).searchParams.get('workspace')!
      return new Response(JSON.stringify({ workspace, workspace_trusted: world.trusted.has(workspace) }))
    }),
    engines: { allEngines: () => [engine] },
    history: {
      // realpathSync throws for a path that isn't there, hence the look beforehand and the null.
      canonicalFolder: (path) => (existsSync(path) ? realpathSync(path) : null),
      pickedFolders: () => world.picked,
    },
    // The folder asked about comes first, and the Set drops its repetition: `main` beside a recent
    // `main` gives one entry.
    recentFoldersFor: ({ folder }) => [...new Set([...(folder ? [folder] : []), ...world.recent])],
    ghAccountLookup: () => world.ghAccountLookup,
    logError: (context) => logged.push(context),
  })

  // Adds to `world` itself. A spread would make a copy, and a later `ghAccountLookup = false` on
  // that copy would not reach the callbacks above.
  return Object.assign(world, {
    host,
    remote,
    home,
    main,
    logged,
    git,
    window: { folder: main } as WindowContext,
    service,
    ask: service.handlers,
    /** The code host's program, as a job of a conversation would run it. */
    gh(folder: string, args: readonly string[]): GhRun {
      // Unlike `git`, a failing exit doesn't throw but is handed back for the test to judge. The
      // status is null when a signal ended the program, which counts as 1.
      const { status, stdout, stderr } = spawnSync('gh', args, { cwd: folder, env: environment, encoding: 'utf8' })
      return { exitCode: status ?? 1, output: stdout, errors: stderr }
    },
    read: (folder: string, path: string) => readFileSync(join(folder, path), 'utf8'),
    /** Writes files; null for the message leaves them uncommitted. */
    write(folder: string, files: Record<string, string>, message: string | null = 'Change') {
      for (const [path, text] of Object.entries(files)) {
        mkdirSync(dirname(join(folder, path)), { recursive: true })
        writeFileSync(join(folder, path), text)
      }
      if (message === null) return
      // Takes in whatever has changed in the folder, also files that an earlier call with a null
      // message left uncommitted.
      git(folder, 'add', '--all')
      git(folder, 'commit', '-q', '-m', message)
    },
    /** A worktree where the application makes them, with a new branch from where `main` stands. */
    worktree(branch: string) {
      const path = join(main, '.ridavuz/worktrees', branch)
      git(main, 'worktree', 'add', '-q', '--no-track', '-b', branch, path, 'main')
      // The worktrees lie inside the main checkout, so without this line git would show them there
      // as untracked and `write` on `main` would add them. The file is replaced, not extended, so
      // further worktrees leave the same single line.
      writeFileSync(join(main, '.git/info/exclude'), '/.ridavuz/worktrees/\n')
      return path
    },
  })
}
