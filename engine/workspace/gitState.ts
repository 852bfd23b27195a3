/** How a checkout stands, with marks by which a change can be bound to just that. */
import { createHash } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { GitExpectation, gitLines } from '#core/engine/git.ts'
import type { Answered } from '#core/engine/line.ts'
import { readOrdinaryText } from '#engine/run/ordinary.ts'
import type { Git, GitAnswer } from './git.ts'
import type { ChangedFile } from './gitStatus.ts'
import { gitFoldersOf } from './repository.ts'

export type GitState = Answered<(typeof gitLines)['GET /v1/git']>
export type StateOf = (folder: string) => Promise<GitAnswer<{ state: GitState }>>

export function createGitState({ status, refs }: Pick<Git, 'status' | 'refs'>): StateOf {
  return async function stateOf(folder) {
    const [found, { branches, remotes, defaultBranch, token }, begun] = await Promise.all([
      status(folder),
      refs.of(folder),
      begunIn(folder),
    ])
    if (found.kind !== 'known') return found
    const { branch, head, upstream, staged, unstaged, untracked } = found
    const index = markOf([head, ...found.index])
    const revs = await revsOf(folder, found.files)
    const state: GitState = {
      git_repo: true,
      workspace: folder,
      branch,
      detached: !branch,
      head: head?.slice(0, 7) ?? null,
      head_oid: head,
      upstream: upstream?.name ?? null,
      ahead: upstream?.ahead ?? null,
      behind: upstream?.behind ?? null,
      index_token: index,
      revision: markOf([index, ...revs]),
      ...{ staged, unstaged, untracked, branches, remotes },
      default_branch: defaultBranch,
      ...begun,
      branch_preconditions: true,
      named_push: true,
      files: found.files.map(({ path, oldPath, status, letters }, at) => ({
        ...{ path, status, ...letters, rev: revs[at]! },
        // The index has a conflicted file in several versions, and none for the next commit.
        staged: status !== 'conflicted' && letters.index !== ' ' && letters.index !== '?',
        ...(oldPath !== undefined && { old_path: oldPath }),
      })),
    }
    // The files are in the revision.
    return { kind: 'known', state: { ...state, mark: markOf([token, JSON.stringify({ ...state, files: null })]) } }
  }
}

/** What git has begun, and waits for the person. */
export async function begunIn(folder: string): Promise<Pick<GitState, 'merging' | 'rebasing'>> {
  const { own } = await gitFoldersOf(folder)
  const read = (name: string) => readOrdinaryText(join(own, name)).catch(() => null)
  const [merge, ...rebases] = await Promise.all(
    ['MERGE_HEAD', 'rebase-merge/head-name', 'rebase-apply/head-name'].map(read),
  )
  const rebased = rebases.find((name) => name !== null)
  return {
    merging: merge !== null,
    ...(rebased !== undefined && { rebasing: /^refs\/heads\/(.*)/.exec(rebased!)?.[1] ?? '' }),
  }
}

/** Whether a checkout still is what somebody has seen, as far as they say what that was. */
export function isAsExpected(state: GitState, { head, index, revision, files }: GitExpectation): boolean {
  if (head !== undefined && head !== (state.head_oid ?? null)) return false
  if (index !== undefined && index !== state.index_token) return false
  if (revision !== undefined && revision !== state.revision) return false
  const revs = new Map(state.files.map(({ path, rev }) => [path, rev]))
  return Object.entries(files ?? {}).every(([path, rev]) => revs.get(path) === rev)
}

/** So many files at a time, and then it is the turn of others. */
const atOnce = 200

/**
 * From what git knows of each file and what the system says of it: nobody reads it for that. Git has just looked at all of
 * them, so the system knows at once. Asked for all together, thousands of files would keep everybody else from theirs.
 */
async function revsOf(folder: string, files: readonly ChangedFile[]): Promise<string[]> {
  const revs: string[] = []
  for (const { path, line } of files) {
    if (revs.length % atOnce === atOnce - 1) await setImmediate()
    revs.push(`c-${markOf([path, line, ...lookAt(join(folder, path))])}`)
  }
  return revs
}

function lookAt(path: string): string[] {
  try {
    const found = lstatSync(path, { bigint: true, throwIfNoEntry: false })
    return found ? [found.mode, found.size, found.mtimeNs, found.ctimeNs, found.ino].map(String) : []
  } catch {
    // A folder on the way to it is a file by now, or closed.
    return []
  }
}

const markOf = (parts: readonly (string | null)[]) =>
  createHash('sha256').update(JSON.stringify(parts)).digest('hex').slice(0, 32)
