import { spawn } from 'node:child_process'
import { isAbsolute } from 'node:path'
import { withoutTerminals } from '#desktop/system/handedDown.ts'
import type { Environment } from './run.ts'

interface Place {
  folder: string
  environment: Environment
}

/** Starts a program that has nothing more to do with us and outlives the host. Answers whether it began. */
export const startDetached = async (path: string, args: readonly string[], place: Place): Promise<boolean> =>
  (await startApart(path, args, place)) !== null

/** The same, and answers its number; null when it didn't begin. */
export function startApart(
  path: string,
  args: readonly string[],
  { folder, environment }: Place,
): Promise<number | null> {
  if (!isAbsolute(path)) throw new Error(`Not a whole path: ${path}`)
  return new Promise((done) => {
    try {
      const stdio = withoutTerminals(['ignore', 'ignore', 'ignore'])
      const child = spawn(path, args, { cwd: folder, env: environment, stdio, detached: true })
      child.once('error', () => done(null))
      child.once('spawn', () => done(child.pid ?? null))
      child.unref()
    } catch {
      done(null)
    }
  })
}
