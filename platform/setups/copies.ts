/**
 * Homes as their set-up has left them, one for each environment: the next computer with the same setup, variables and
 * commits begins with a copy.
 */
import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, renameSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { GitHttp } from '#platform/codeHost/gitHttp.ts'
import type { Repositories } from '#platform/codeHost/repositories.ts'
import type { Environment, Environments } from '#platform/environments/environments.ts'
import type { Setup } from '#platform/environments/form.ts'
import type { Waste } from '#platform/store/waste.ts'

export interface CopiesNeeds {
  repositories: Repositories
  gitHttp: GitHttp
  folder: string | null
  waste: Waste
  environments: Pick<Environments, 'isThere'>
}

export type Copies = ReturnType<typeof createCopies>

/** Links stay links, wherever they lead. */
function copy(from: string, to: string) {
  mkdirSync(dirname(to), { recursive: true, mode: 0o700 })
  return new Promise<boolean>((done) => {
    const own = spawn('cp', ['-a', '--reflink=auto', '--', from, to], { stdio: 'ignore' })
    own.once('error', () => done(false)).once('exit', (code) => done(code === 0))
  })
}

export function createCopies({ repositories, gitHttp, folder, waste, environments }: CopiesNeeds) {
  const all = folder && join(folder, 'ready')
  const placeOf = ({ id }: Pick<Environment, 'id'>) => join(all!, id)
  /** Another one for whatever could make another home. */
  function printOf({ owner, variables }: Environment, { script, repositories: all }: Setup): string {
    const fetched = all.map(({ repo, branch }) => {
      const known = repositories.find(repo, { id: owner })
      return known && [gitHttp.addressOf(known), branch, repositories.commitOf(known, branch)]
    })
    const told = Object.entries(variables).map(([name, { version }]) => [name, version])
    return createHash('sha256')
      .update(JSON.stringify([fetched, script, told]))
      .digest('hex')
      .slice(0, 32)
  }

  return {
    printOf,
    /** Answers whether there is one, and it is there now. */
    async take(environment: Environment, print: string, home: string): Promise<boolean> {
      const ready = join(placeOf(environment), print)
      if (!existsSync(ready)) return false
      if (await copy(ready, home)) return true
      waste.discard(home)
      return false
    },
    /** In place of the one before. `isSpare`: nobody else needs this home. */
    async keep(environment: Environment, print: string, home: string, isSpare = false) {
      const place = placeOf(environment)
      const made = isSpare ? home : `${home}.copy`
      // The environment may have been deleted meanwhile.
      if ((!isSpare && !(await copy(home, made))) || !environments.isThere(environment)) return waste.discard(made)
      mkdirSync(place, { recursive: true, mode: 0o700 })
      for (const name of readdirSync(place)) waste.discard(join(place, name))
      renameSync(made, join(place, print))
    },
    /** Whether the next computer begins with one. */
    stateOf(environment: Environment): { state: 'ready' | 'stale' | 'none'; savedAt?: string; buildId?: string } {
      const place = folder && placeOf(environment)
      const [kept] = place && existsSync(place) ? readdirSync(place) : []
      if (!place || !kept) return { state: 'none' }
      const isSame = kept === printOf(environment, environment)
      return { state: isSame ? 'ready' : 'stale', savedAt: statSync(place).mtime.toISOString(), buildId: kept }
    },
    remove(environment: Pick<Environment, 'id'>) {
      if (all) waste.discard(placeOf(environment))
    },
  }
}
