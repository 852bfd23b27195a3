/** Gives a branch a worktree of its own, below the repository. */
import { join } from 'node:path'
import { isOwnBranch, managedPlace, managedPlaceIgnored, worktreeFolderName } from '#core/git/worktrees.ts'
import type { AttachOutcome, AttachSource } from '#core/records/worktrees.ts'
import type { ToolRun } from '#main/run/tool.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { AskGit, Checkout, Git } from './askGit.ts'
import { pullRequestRef } from './inventory.ts'
import { errorOf } from './messages.ts'
import { entryAt } from './paths.ts'
import { gitPlaces } from './places.ts'
import { isFolder, type Repositories, type RepositoryLayout } from './repository.ts'

export interface AttachNeeds {
  askGit: AskGit
  repositories: Repositories
}

/**
 * Two minutes, for the commands that fetch or write many files. The other commands here name no
 * limit.
 */
const longMs = 120_000

type Refused = Extract<AttachOutcome, { kind: 'refused' }>

const refused = (code: Refused['code'], message = ''): Refused => ({ kind: 'refused', code, message })

const failed = (run: ToolRun) => refused('failed', errorOf(run))

/** A head that comes from others gets a branch that can't be taken for one of the person's own. */
const branchFor = (source: AttachSource) =>
  source.kind === 'pull'
    ? `pr-${source.number}-${worktreeFolderName(source.branch) || 'head'}`.slice(0, 120)
    : source.name

export function createAttach({ askGit, repositories }: AttachNeeds) {
  const { resolveRepository, listRemotes, isValidBranchName, refExists } = repositories

  // Goes from checks to fetching, then to an empty worktree, and fills it last. A refusal before
  // `worktree add` leaves nothing at the target, though refs may have been fetched by then.
  async function attachWorktree(
    window: WindowContext,
    source: AttachSource,
    named: string | null,
  ): Promise<AttachOutcome> {
    const repository = await resolveRepository(window, named)
    if (!repository) return refused('not_repo')
    const { main, common } = repository
    const branch = branchFor(source)
    // For a pull request both names are checked: the one its author chose and the one made from
    // it.
    const names = source.kind === 'pull' ? [source.branch, branch] : [branch]
    for (const name of names) if (!(await isValidBranchName(main, name))) return refused('invalid')

    const shown = repository.worktrees.find((one) => one.branch === branch)
    // Git lets only one worktree have a branch, so the answer is the folder that has it. A locked
    // one counts even when its folder is gone, since `prune` leaves locked worktrees alone.
    if (shown && (isFolder(shown.path) || shown.locked)) return { kind: 'checked_out', path: shown.path }
    // Git still keeps the branch for a folder that somebody has removed.
    if (shown) await askGit.plain(main, ['worktree', 'prune'])

    const folder = worktreeFolderName(branch)
    // With an empty name `join` would give the place for all worktrees itself as the target.
    if (!folder) return refused('invalid')
    if (await leadsElsewhere(repository)) return refused('failed')
    const target = join(main, managedPlace, folder)

    const args = await askGit.inCheckout(main, ({ send }) => prepare(repository, source, branch, send))
    // An array means that git can go on; a refusal is a plain object and is handed to the caller
    // as it is.
    if (!Array.isArray(args)) return args
    // Git would take an empty folder that is already there. Here whatever stands at the target
    // refuses.
    if ((await entryAt(target)) !== null) return refused('exists', target)
    const [options, from] = args
    // Without `--no-checkout` git would write files here already, before it is settled whose they
    // are. For branch `work` of `origin` the options are `--no-track -b work`, and it begins at
    // `refs/remotes/origin/work`.
    const added = await askGit.plain(main, ['worktree', 'add', '--no-checkout', ...options, '--', target, from], longMs)
    if (!added.ok) return failed(added)
    await gitPlaces.hide({ shared: common }, managedPlaceIgnored)
    const own = await isOwn(main, source)
    const filled = await fill(main, target, own)
    if (!filled.ok) {
      // Git removes only a clean worktree unless forced, and one that was filled halfway isn't
      // clean.
      await askGit.plain(main, ['worktree', 'remove', '--force', target])
      return failed(filled)
    }
    // The branch exists only since `worktree add`, so what it follows can't be set sooner. A
    // failure here doesn't undo the worktree.
    if (source.kind === 'remote') {
      await askGit.plain(main, ['branch', `--set-upstream-to=refs/remotes/${source.remote}/${branch}`, branch])
    }
    return { kind: 'attached', path: target, branch, own }
  }

  // Decides how the files are written. A pull request is never the person's own; for a local
  // branch it depends on what the branch follows. Where a setting is missing git prints nothing,
  // so `followed` gives an empty string.
  async function isOwn(main: string, source: AttachSource) {
    if (source.kind === 'pull') return false
    if (source.kind === 'remote') {
      return isOwnBranch(`refs/remotes/${source.remote}/${source.name}`, { remote: source.remote, merge: '' })
    }
    const followed = async (what: string) =>
      (await askGit.plain(main, ['config', '--get', `branch.${source.name}.${what}`])).stdout.trim()
    return isOwnBranch(`refs/heads/${source.name}`, {
      remote: await followed('remote'),
      merge: await followed('merge'),
    })
  }

  /** Settings may name a program that lies in the files themselves. */
  function fill(main: string, target: string, own: boolean) {
    // The worktree has a HEAD but no files yet, so a hard reset writes all of them.
    const checkOut = ({ git }: Checkout) => git(['reset', '--hard', '--quiet', '--no-recurse-submodules'], longMs)
    // The new folder isn't one the person was asked about, so the trust of `main` counts. Files
    // that aren't the person's own are written without trust, even where `main` has it.
    return own ? askGit.inCheckout(target, checkOut, { like: main }) : askGit.withoutTrust(target, checkOut)
  }

  /** Brings what is wanted from the remote. Answers options for the new worktree, and what it begins with. */
  async function prepare(
    { main }: RepositoryLayout,
    source: AttachSource,
    branch: string,
    send: Git,
  ): Promise<Refused | [options: string[], from: string]> {
    const local = `refs/heads/${branch}`
    // `git fetch` takes an address as well as a name, so only names that the repository lists get
    // through.
    const isKnown = async (remote: string) => (await listRemotes(main)).includes(remote)
    const fetch = (remote: string, refs: string) => send(['fetch', '--no-tags', '--', remote, refs], longMs)

    if (source.kind === 'local') {
      if (!(await refExists(main, local))) return refused('no_branch')
      // Only forward. Where it can't, the branch is taken as it stands.
      if (source.remote && (await isKnown(source.remote))) await fetch(source.remote, `${local}:${local}`)
      // No options: the branch exists and is checked out as it is.
      return [[], branch]
    }

    const { remote } = source
    if (!(await isKnown(remote))) return refused('invalid')
    const isThere = await refExists(main, local)
    if (source.kind === 'remote') {
      // `-b` can't make a branch that is already there.
      if (isThere) return refused('local_exists')
      const tracked = `refs/remotes/${remote}/${branch}`
      // The plus lets the tracking ref follow a branch that was rewritten on the remote. Without
      // `fetch` the ref that is there has to do.
      const fetched = source.fetch ? await fetch(remote, `+${local}:${tracked}`) : null
      if (fetched && !fetched.ok) return failed(fetched)
      return (await refExists(main, tracked)) ? [['--no-track', '-b', branch], tracked] : refused('no_branch')
    }

    const head = pullRequestRef(remote, source.number)
    const fetched = await fetch(remote, `+refs/pull/${source.number}/head:${head}`)
    if (!fetched.ok) return failed(fetched)
    if (!(await refExists(main, head))) return refused('no_branch')
    // It follows no branch of the remote: there is none of that name.
    if (!isThere) return [['--no-track', '-b', branch], head]
    const [ours, theirs] = await Promise.all([local, head].map((ref) => askGit.plain(main, ['rev-parse', ref])))
    // Both runs must have succeeded, or two empty answers would count as the same commit. A branch
    // left from an earlier time is taken again only when it stands exactly at the fetched head;
    // otherwise it may hold commits of its own.
    const same = ours!.ok && theirs!.ok && ours!.stdout === theirs!.stdout
    return same ? [[], branch] : refused('local_exists')
  }

  return { attachWorktree }
}

/** A repository may bring the place for worktrees along as a link: then they would be written wherever it leads. */
async function leadsElsewhere({ main }: RepositoryLayout) {
  // Both levels are looked at, because a link at either one leads away.
  const found = await Promise.all(['.ridavuz', managedPlace].map((name) => entryAt(join(main, name))))
  return found.includes('other')
}
