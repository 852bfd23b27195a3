/** Branches and remotes of a repository. They are read again only when one of the files that hold them has changed. */
import { createHash } from 'node:crypto'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { AskGit, Said } from './askGit.ts'
import { gitFoldersOf } from './repository.ts'

export interface GitRefs {
  /** Those of this computer. */
  branches: string[]
  remotes: string[]
  /** By whichever name it can be compared with. */
  defaultBranch: string | null
  /** What each branch follows, also if it is gone. */
  upstreams: ReadonlyMap<string, string>
  /** Another one whenever a branch ends elsewhere. */
  token: string
}

/** What changes within the same moment may bear the same time. A time to come is from another clock. */
const momentMs = 100

export function createGitRefs(read: AskGit['read']) {
  const known = new Map<string, { mark: string; refs: Promise<GitRefs>; distances: Map<string, Promise<Said>> }>()

  async function look(folder: string): Promise<GitRefs> {
    const shape = '--format=%(refname)%00%(symref)%00%(upstream)%00%(objectname)'
    const [listed, remotes] = await Promise.all([
      read(folder, ['for-each-ref', shape, 'refs/heads', 'refs/remotes/*/HEAD']),
      read(folder, ['remote']),
    ])
    const refs = {
      ...{ branches: [] as string[], remotes: linesOf(remotes.output), upstreams: new Map<string, string>() },
      token: createHash('sha256').update(listed.output).digest('hex').slice(0, 32),
    }
    const heads = new Map<string, string>()
    for (const line of linesOf(listed.output)) {
      const [name = '', target = '', upstream = ''] = line.split('\0')
      if (name.startsWith('refs/heads/')) {
        const branch = name.slice('refs/heads/'.length)
        refs.branches.push(branch)
        if (upstream) refs.upstreams.set(branch, upstream)
      } else heads.set(name.split('/')[2]!, target.slice('refs/remotes/'.length))
    }
    const [remote, head] = [...heads].find(([name]) => name === 'origin') ?? [...heads][0] ?? []
    const own = head?.slice(remote!.length + 1)
    if (head) return { ...refs, defaultBranch: own && refs.branches.includes(own) ? own : head }
    // Nobody has said. The names that git gives to a first branch are never those of a piece of work.
    return { ...refs, defaultBranch: ['main', 'master'].find((name) => refs.branches.includes(name)) ?? null }
  }

  async function entryOf(folder: string) {
    const { mark, isSettled } = await markOf(folder)
    const last = known.get(folder)
    if (last?.mark === mark) return last
    const entry = { mark, refs: look(folder), distances: new Map<string, Promise<Said>>() }
    if (isSettled) known.set(folder, entry)
    if (known.size > most) known.delete(known.keys().next().value!)
    return entry
  }

  return {
    of: async (folder: string) => (await entryOf(folder)).refs,

    /** How far a branch is from the one that it follows, where `git status` may not know what that is. */
    async distance(folder: string, branch: string) {
      const { refs, distances } = await entryOf(folder)
      const upstream = (await refs).upstreams.get(branch)
      if (!upstream) return null
      const range = `refs/heads/${branch}...${upstream}`
      const counted = distances.get(branch) ?? read(folder, ['rev-list', '--left-right', '--count', range, '--'])
      distances.set(branch, counted)
      const [, ahead, behind] = /^(\d+)\s+(\d+)/.exec((await counted).output.toString()) ?? []
      const name = upstream.replace(/^refs\/(heads|remotes)\//, '')
      return ahead ? { name, ahead: Number(ahead), behind: Number(behind) } : null
    },
  }
}

const most = 50

const linesOf = (output: Buffer) => output.toString().split('\n').filter(Boolean)

/** Two marks are the same as long as no branch, remote or setting has changed. */
async function markOf(folder: string) {
  const { own, shared } = await gitFoldersOf(folder)
  const times: string[] = []
  const now = Date.now()
  let isSettled = true
  async function note(path: string) {
    const found = await stat(path, { bigint: true }).catch(() => null)
    times.push(`${path} ${found?.mtimeNs} ${found?.ino} ${found?.size}`)
    if (found && Math.abs(now - Number(found.mtimeMs)) <= momentMs) isSettled = false
  }
  /** A branch moves when its file is replaced, and its folder bears the time of that. */
  async function noteFolders(path: string): Promise<void> {
    await note(path)
    const entries = await readdir(path, { withFileTypes: true }).catch(() => [])
    for (const entry of entries) if (entry.isDirectory()) await noteFolders(join(path, entry.name))
  }
  await note(join(own, 'HEAD'))
  for (const name of ['config', 'packed-refs', join('reftable', 'tables.list')]) await note(join(shared, name))
  for (const name of ['heads', 'remotes']) await noteFolders(join(shared, 'refs', name))
  return { mark: times.join('\n'), isSettled }
}
