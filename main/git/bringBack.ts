/**
 * Brings a worktree's branch into the branch that the repository's first folder shows. That is where the person works
 * themselves, so every way either succeeds or leaves the folder as it found it, with all that they save meanwhile.
 */
import { join } from 'node:path'
import type { BringBackMode, BringBackOutcome } from '#core/records/worktrees.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { AskGit, Checkout } from './askGit.ts'
import { detailOf, errorOf } from './messages.ts'
import {
  type Bringing,
  denied,
  fastForward,
  isConflicted,
  isPermissionDenied,
  isRebasing,
  longMs,
  troubleOf,
  verdictOf,
} from './merging.ts'
import { entryAt } from './paths.ts'
import { rebaseBack } from './rebaseBack.ts'
import { isFolder, type Repositories, type RepositoryLayout } from './repository.ts'
import { squashBack } from './squashBack.ts'

export interface BringBackNeeds {
  askGit: AskGit
  repositories: Repositories
}

const failure = (detail = ''): BringBackOutcome => ({ kind: 'failed', detail })

export function createBringBack({ askGit, repositories }: BringBackNeeds) {
  const { resolveRepository, isValidBranchName, refExists } = repositories

  async function bringBack(
    window: WindowContext,
    branch: string,
    named: string | null,
    mode: BringBackMode = 'auto',
  ): Promise<BringBackOutcome> {
    const repository = await resolveRepository(window, named)
    if (!repository || !(await isValidBranchName(repository.main, branch))) return failure()
    const { main, worktrees } = repository
    if (!(await refExists(main, `refs/heads/${branch}`))) return failure(`Branch ${branch} does not exist.`)
    const own = worktrees.find((one) => !one.main && one.branch === branch && isFolder(one.path))
    if (!own) return askGit.inCheckout(main, (parent) => bring(repository, branch, mode, parent, null))
    return askGit.inCheckout(own.path, (worktree) =>
      askGit.inCheckout(main, (parent) => bring(repository, branch, mode, parent, worktree)),
    )
  }

  async function bring(
    { main, common }: RepositoryLayout,
    branch: string,
    mode: BringBackMode,
    parent: Checkout,
    worktree: Checkout | null,
  ): Promise<BringBackOutcome> {
    if (worktree) {
      const { status, files } = await changesIn(worktree)
      if (!status.ok) return failure(errorOf(status))
      if (files.length > 0) return { kind: 'dirty_worktree', files }
      if (await operationInProgress(worktree)) return { kind: 'merge_in_progress' }
    }
    const { status, files } = await changesIn(parent)
    if (!status.ok) return troubleOf(status)
    if (files.length > 0) return { kind: 'dirty_parent', files }
    if (await operationInProgress(parent)) return { kind: 'merge_in_progress' }
    const head = await parent.git(['symbolic-ref', '--quiet', '--short', 'HEAD'])
    const parentBranch = head.stdout.trim()
    if (!head.ok || !parentBranch) return { kind: 'detached_parent' }
    if (parentBranch === branch) return { kind: 'same_branch' }

    const isAmbiguous = await refExists(main, `refs/tags/${branch}`)
    const source = isAmbiguous ? `refs/heads/${branch}` : branch
    const inTheWay = await untrackedCollisions(parent, source)
    if (inTheWay.length > 0) return { kind: 'dirty_parent', files: inTheWay }

    const bringing: Bringing = { branch, source, parentBranch, parent, common }
    if (mode === 'squash') return squashBack(bringing)
    if (mode === 'rebase') return rebaseBack(bringing, worktree)
    if (mode !== 'merge') {
      const forward = await fastForward(bringing)
      if (forward.ok) return { kind: 'ok', mode: 'ff', parentBranch }
      if (isPermissionDenied(detailOf(forward))) return denied(forward)
      if (mode === 'ff') return { kind: 'not_fast_forward', detail: detailOf(forward) }
    }
    return mergeBack(bringing)
  }

  return { bringBack }
}

async function mergeBack({ branch, source, parentBranch, parent }: Bringing): Promise<BringBackOutcome> {
  const message = source === branch ? ['--no-edit'] : ['-m', `Merge branch '${branch}'`]
  const merged = await parent.git(['merge', ...message, '--', source], longMs)
  if (merged.ok) return { kind: 'ok', mode: 'merge', parentBranch }
  const conflicted = await isConflicted(parent)
  if (await hasHead(parent, 'MERGE_HEAD')) await parent.git(['merge', '--abort'])
  return verdictOf(merged, conflicted)
}

const hasHead = async ({ git }: Checkout, name: string) => (await git(['rev-parse', '--verify', '-q', name])).ok

async function operationInProgress(checkout: Checkout): Promise<boolean> {
  for (const name of ['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD']) if (await hasHead(checkout, name)) return true
  return isRebasing(checkout)
}

async function changesIn({ git, statusOptions }: Checkout) {
  const status = await git(['status', '--porcelain=v1', '--untracked-files=normal', ...statusOptions])
  const files = status.stdout
    .split('\n')
    .map((line) => line.trimEnd())
    // Settings that this application keeps in the folder are nobody's work.
    .filter((line) => line && !/^\?\? "?\.ridavuz\//.test(line))
  return { status, files }
}

/** What lies where the branch would put a new file, also when git is told to ignore it. */
async function untrackedCollisions({ git, folder }: Checkout, source: string): Promise<string[]> {
  const added = await git(['diff', '--name-only', '--diff-filter=A', '--no-renames', '-z', `HEAD..${source}`, '--'])
  if (!added.ok) return []
  const paths = added.stdout
    .split('\0')
    .filter((path) => path && !path.startsWith('/') && !path.split('/').includes('..'))
  const found = await Promise.all(paths.map(async (path) => (await entryAt(join(folder, path))) !== null))
  return paths.filter((_, at) => found[at]).map((path) => `!! ${path}`)
}
