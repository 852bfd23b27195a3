/**
 * The code host: each person's repositories, as bare ones in the platform's folder. Everybody begins with a small one, and
 * whatever they push under their own name is there from then on.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isRepository } from '#core/records/environments.ts'
import type { Person } from '#platform/account/people.ts'
import { firstCommit, firstName } from './first.ts'
import { askGit } from './git.ts'

type Owner = Pick<Person, 'id'>

export type Repositories = ReturnType<typeof createRepositories>

/** Without a folder nobody has any. */
export function createRepositories(folder: string | null) {
  const all = folder && join(folder, 'repositories')
  const making = new Map<string, Promise<void>>()

  function named({ id }: Owner): string[] {
    const own = all && join(all, id)
    if (!own || !existsSync(own)) return []
    const names = readdirSync(own).filter((name) => name.endsWith('.git'))
    return names.map((name) => `${id}/${name.slice(0, -4)}`).sort()
  }

  const pathTo = (repo: string) => join(all!, `${repo}.git`)

  async function make(repo: string, commit = '') {
    const path = pathTo(repo)
    const unfinished = `${path}.new`
    rmSync(unfinished, { recursive: true, force: true })
    mkdirSync(unfinished, { recursive: true, mode: 0o700 })
    const begun = await askGit(unfinished, ['init', '--quiet', '--bare', '--template=', '--initial-branch=main'])
    const filled = commit === '' ? begun : await askGit(unfinished, ['fast-import', '--quiet'], commit)
    if (begun === null || filled === null) throw new Error(`The repository ${repo} could not be made.`)
    renameSync(unfinished, path)
  }

  /** Once, however many ask for it meanwhile. */
  function makeOnce(repo: string, commit?: string) {
    const made = making.get(repo) ?? make(repo, commit).finally(() => making.delete(repo))
    making.set(repo, made)
    return made
  }

  return {
    pathTo,
    async of(owner: Owner): Promise<string[]> {
      if (all && !named(owner).some((name) => !name.includes('/.')))
        await makeOnce(`${owner.id}/${firstName}`, firstCommit())
      // Those that begin so are on their way somewhere.
      return named(owner).filter((name) => !name.includes('/.'))
    },
    /** As it is written there: letters may be large or small. Null when this person has none of that name. */
    find: (repo: string, owner: Owner): string | null =>
      named(owner).find((one) => one.toLowerCase() === repo.toLowerCase()) ?? null,
    /** An empty one, for what its owner is about to push. Null when it can't be theirs. */
    async add(repo: string, { id }: Owner): Promise<string | null> {
      if (!all || !isRepository(repo) || !repo.startsWith(`${id}/`)) return null
      await makeOnce(repo)
      return repo
    },
    /** Of a branch, or of the one that it begins with; null when there is none. */
    commitOf(repo: string, branch: string | null): string | null {
      const look = (name: string) => {
        const file = join(pathTo(repo), name)
        return existsSync(file) ? readFileSync(file, 'utf8').trim() : ''
      }
      const ref = branch ? `refs/heads/${branch}` : look('HEAD').replace(/^ref: /, '')
      return look(ref) || null
    },
    /** Names a branch that there is as the one to begin with, if the named one isn't there. */
    async settleHead(repo: string) {
      const path = pathTo(repo)
      if ((await askGit(path, ['rev-parse', '--verify', '--quiet', 'HEAD'])) !== null) return
      const branches = await askGit(path, ['for-each-ref', '--count=1', '--format=%(refname)', 'refs/heads/'])
      if (branches?.trim()) await askGit(path, ['symbolic-ref', 'HEAD', branches.trim()])
    },
    remove(repo: string) {
      if (all) rmSync(pathTo(repo), { recursive: true, force: true })
    },
    removeAllOf({ id }: Owner) {
      if (all) rmSync(join(all, id), { recursive: true, force: true })
    },
  }
}
