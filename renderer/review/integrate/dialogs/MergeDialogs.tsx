/** Takes the work to where it belongs: at the code host, or in the repository's first checkout. */
import { type ReactNode, useEffect, useState } from 'react'
import { type MergeMethod, mergeMethods } from '#core/pullRequests/single.ts'
import type { BringBackMode } from '#core/records/worktrees.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { readMergeMethods } from '#renderer/review/integrateActions/codeHost.ts'
import { bringBack, mergePull } from '#renderer/review/integrateActions/merge.ts'
import { checksText } from '#renderer/review/integrate/words.ts'
import { Choice } from './Choice.tsx'
import { StepDialog } from './StepDialog.tsx'
import type { StepProps } from './steps.ts'

/**
 * Builds the text key from the method, so each merge method needs a text of that name.
 */
const methodName = (method: MergeMethod) => translate(`integrate.merge_method_${method}`)

export function MergeDialog({ home, steps, seen, work }: StepProps): ReactNode {
  // Null until the answer is there. The choice then lists every method but is disabled, and so is
  // the button.
  const allowed = useMergeMethods(home.threadId, seen.tree.path)
  const [chosen, setMethod] = useState<MergeMethod>('squash')
  // The pull request that the dialog was opened for: look-ups go on behind it.
  const [pull] = useState(home.pull.found)
  // This has to stay below the hooks, which must run in the same order on every render.
  if (!pull) return null
  const { number, baseRefName } = pull
  // The person's choice holds as long as it is allowed, or nothing is known to the contrary. With
  // squash chosen and only rebase allowed, this gives rebase. It is worked out on each render
  // rather than stored, so the late answer needs no effect to correct the state. An empty list
  // keeps the choice, but then includes fails, the button stays disabled and a notice takes the
  // place of the select.
  const method = !allowed?.length || allowed.includes(chosen) ? chosen : allowed[0]!
  const names = {
    branch: work.branch ?? '',
    base: baseRefName ?? work.base ?? '',
    method: methodName(method),
    head: seen.status.head_oid?.slice(0, 12) ?? '',
  }

  async function merge(site: Parameters<typeof mergePull>[0]) {
    const outcome = await mergePull(site, number, method)
    // Archiving is offered only after a merge that went through, and not for the repository's main
    // checkout. Any other outcome is just passed on to steps.act.
    if (outcome?.tone === 'done' && !seen.tree.main) steps.offerArchive()
    return outcome
  }
  return (
    <StepDialog
      steps={steps}
      title={translate('integrate.merge_title', { number })}
      description={translate('integrate.merge_method_detail', names)}
      label={names.method}
      isReady={!home.traffic.isBlocked && allowed !== null && allowed.includes(method)}
      onConfirm={() => void steps.act(seen, merge)}
    >
      <p>{checksText(home.pull.found ?? pull)}</p>
      {allowed?.length === 0 ? (
        <Notice tone="warning">{translate('integrate.merge_none_allowed')}</Notice>
      ) : (
        <Choice
          label={translate('integrate.merge_method')}
          value={method}
          options={allowed ?? mergeMethods}
          nameOf={methodName}
          disabled={steps.isBusy || allowed === null || allowed.length === 1}
          onChange={setMethod}
        />
      )}
    </StepDialog>
  )
}

/** Null while nobody knows. */
function useMergeMethods(threadId: string, workspace: string): readonly MergeMethod[] | null {
  const api = useHost(({ api }) => api)
  const [methods, setMethods] = useState<readonly MergeMethod[] | null>(null)
  useEffect(() => {
    // An answer that comes after the dialog was closed, or after the folder changed, is dropped:
    // the cleanup sets the flag of its own run only.
    let isOver = false
    void readMergeMethods(api, threadId, { workspace }).then((found) => isOver || setMethods(found))
    return () => {
      isOver = true
    }
  }, [api, threadId, workspace])
  return methods
}

/**
 * The satisfies check holds each entry to a known mode, while as const keeps the exact names, from
 * which the type of the way state is made.
 */
const ways = ['ff', 'merge', 'squash', 'rebase'] as const satisfies readonly BringBackMode[]

export function BringBackDialog({ home, steps, seen, work }: StepProps): ReactNode {
  // A fast-forward works only if the target has no commits that the branch lacks. So 2 commits
  // behind start with merge, and 0 with ff. This is just the starting value: a later change of
  // work.behind doesn't move it.
  const [way, setWay] = useState<(typeof ways)[number]>(work.behind > 0 ? 'merge' : 'ff')
  // Where the host offers worktrees itself, blocked traffic doesn't disable the button; elsewhere
  // it does.
  const byHost = useHost(({ api }) => api.worktrees !== undefined)
  const { repository: path, parentBranch } = seen
  const branch = work.branch ?? ''
  // The latest count wins, and a 0 counts as known. If both are null the button stays disabled,
  // for null is not 0, yet no warning is shown, since nobody knows of changed files.
  const dirtyCount = home.work?.dirtyCount ?? work.dirtyCount
  return (
    <StepDialog
      steps={steps}
      title={translate('integrate.bring_back_title', { branch })}
      description={
        parentBranch
          ? translate('integrate.bring_back_detail_branch', { branch, parentBranch, path })
          : translate('integrate.bring_back_detail', { branch, path })
      }
      label={translate('integrate.bring_back')}
      isReady={work.branch !== null && dirtyCount === 0 && (byHost || !home.traffic.isBlocked)}
      onConfirm={() => void steps.act(seen, (site) => bringBack(site, way))}
    >
      <Choice
        label={translate('integrate.bring_back_mode')}
        value={way}
        options={ways}
        nameOf={(one) => translate(`integrate.bring_back_mode_${one}`)}
        disabled={steps.isBusy}
        onChange={setWay}
      />
      {(dirtyCount ?? 0) > 0 && (
        <Notice tone="warning">{translate('integrate.bring_back_dirty_worktree', { branch })}</Notice>
      )}
    </StepDialog>
  )
}
