/** For tests: a home folder with a project in it, and everything that works there, as an Engine has it. */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createWorkspaces } from './workspaces.ts'

export function createFixture(environment: Record<string, string | undefined> = {}) {
  // Not in /tmp, of which every sandbox has one of its own.
  const home = realpathSync(mkdtempSync('/var/tmp/ridavuz-test-'))
  const folder = join(home, 'project')
  const runtime = join(home, '.ridavuz', 'tasks', 'runtime')
  mkdirSync(folder)
  mkdirSync(runtime, { recursive: true })
  const around = { PATH: process.env.PATH, HOME: home, ...environment }
  const workspaces = createWorkspaces({ environment: around, keys: {}, runtime })
  return {
    home,
    folder,
    runtime,
    workspaces,
    write(path: string, text: string | Uint8Array) {
      mkdirSync(dirname(join(folder, path)), { recursive: true })
      writeFileSync(join(folder, path), text)
    },
    /** Runs the person's own git. */
    async git(...args: string[]) {
      const ended = await workspaces.run.program({
        file: '/usr/bin/git',
        args: ['-c', 'user.name=Test', '-c', 'user.email=test@example.org', '-c', 'init.defaultBranch=main', ...args],
        folder,
        environment: { GIT_CONFIG_NOSYSTEM: '1' },
      })
      if (ended.exitCode !== 0) throw new Error(ended.errors)
      return ended.output.toString()
    },
    remove: () => rmSync(home, { recursive: true, force: true }),
  }
}

export type Fixture = ReturnType<typeof createFixture>
