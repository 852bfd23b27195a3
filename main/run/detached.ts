import { spawn } from 'node:child_process'
import { isAbsolute } from 'node:path'
import { withoutTerminals } from '#desktop/system/handedDown.ts'
import type { Environment } from './run.ts'

/** Starts a program that has nothing more to do with us and outlives the host. Answers whether it began. */
export function startDetached(
  path: string,
  args: readonly string[],
  { folder, environment }: { folder: string; environment: Environment },
): Promise<boolean> {
  if (!isAbsolute(path)) throw new Error(`Not a whole path: ${path}`)
  return new Promise((done) => {
    try {
      const stdio = withoutTerminals(['ignore', 'ignore', 'ignore'])
      const child = spawn(path, args, { cwd: folder, env: environment, stdio, detached: true })
      child.once('error', () => done(false))
      child.once('spawn', () => done(true))
      child.unref()
    } catch {
      done(false)
    }
  })
}
