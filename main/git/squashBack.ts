/** Brings a branch back as one commit, again and again. */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { BringBackOutcome } from '#core/records/worktrees.ts'
import type { ToolRun } from '#main/run/tool.ts'
import type { Checkout } from './askGit.ts'
import { type Bringing, isConflicted, longMs, troubleOf, verdictOf } from './merging.ts'

/** Remembers, for git knows nothing of it, up to where a branch has come in: a commit with two parents, both below. */
const rememberedIn = (branch: string) => `refs/ridavuz/squashed/${branch}`

interface Squashed {
  /** The commit on the parent branch. */
  squash: string
  /** The last commit of the branch that is in it. */
  tip: string
}

export async function squashBack(bringing: Bringing): Promise<BringBackOutcome> {
  const { branch, source, parentBranch, parent, common } = bringing
  const { git } = parent
  const message = join(common, 'SQUASH_MSG')
  const forgetMessage = () => rmSync(message, { force: true })

  /** Takes back what the merge has staged. What the person has changed since stays; git refuses when it can't. */
  async function undo(): Promise<ToolRun | null> {
    const reset = await git(['reset', '--merge', 'HEAD'])
    forgetMessage()
    return reset.ok ? null : reset
  }

  const before = await lastSquash(bringing)
  const merged = before
    ? // A plain merge would take the lines that came in by the last squash for somebody else's.
      await git(['merge-recursive', before.tip, '--', 'HEAD', source], longMs)
    : await git(['merge', '--squash', '--', source], longMs)
  if (!merged.ok) {
    const conflicted = await isConflicted(parent)
    const stuck = await undo()
    return stuck ? troubleOf(stuck) : verdictOf(merged, conflicted)
  }

  if (!(await git(['diff', '--cached', '--quiet'])).ok) {
    if (before) {
      const text = await describeCommits(parent, `${before.tip}..${source}`)
      forgetMessage()
      // A new file, or what somebody has put there meanwhile could be a link.
      writeFileSync(message, text, { flag: 'wx' })
    }
    const committed = await git(['commit', '--no-edit'], 60_000)
    if (!committed.ok) return troubleOf((await undo()) ?? committed)
  }
  forgetMessage()
  await remember(parent, branch, source)
  return { kind: 'ok', mode: 'squash', parentBranch }
}

/** The last squash, if the branch only went on since, and the parent branch still has it. */
async function lastSquash({ branch, source, parent: { git } }: Bringing): Promise<Squashed | null> {
  const found = await git(['rev-list', '--parents', '--max-count=1', rememberedIn(branch), '--'])
  const [, squash, tip] = found.stdout.trim().split(' ')
  if (!found.ok || !squash || !tip) return null
  const isIn = async (commit: string, whole: string) => (await git(['merge-base', '--is-ancestor', commit, whole])).ok
  const holds = (await isIn(tip, source)) && (await isIn(squash, 'HEAD')) && !(await isIn(squash, source))
  return holds ? { squash, tip } : null
}

async function remember({ git }: Checkout, branch: string, source: string) {
  const parents = ['-p', 'HEAD', '-p', source]
  const made = await git(['commit-tree', ...parents, '-m', `Squashed ${branch}`, 'HEAD^{tree}'])
  if (made.ok) await git(['update-ref', rememberedIn(branch), made.stdout.trim()])
}

/** As git writes it after `merge --squash`. */
async function describeCommits({ git }: Checkout, range: string) {
  const { stdout } = await git(['log', '--no-merges', '--no-decorate', '--no-show-signature', range, '--'])
  return `Squashed commit of the following:\n\n${stdout}`
}
