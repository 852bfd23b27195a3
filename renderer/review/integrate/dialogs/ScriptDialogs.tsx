/** Runs what the repository has for that: to try the work, and to put its folder away. */
import { type ReactNode, useEffect, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isWorkspaceTrusted } from '#renderer/foundation/workspace/engineCall.ts'
import { readIgnored } from '#renderer/foundation/workspace/worktrees.ts'
import { describeHead } from '#renderer/foundation/workspace/head.ts'
import { setupSourcePath } from '#renderer/foundation/workspace/setup/commands.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { keepsFolder, useCompany } from '#renderer/review/integrate/useCompany.ts'
import { archiveConversation, archiveWorktree } from '#renderer/review/integrateActions/archive.ts'
import { runScript } from '#renderer/review/integrateActions/scripts.ts'
import { useWorkspaceNeeds } from '#renderer/sidebar/workspace/needs.ts'
import { setTrust } from '#renderer/sidebar/workspace/setup.ts'
import styles from './dialogs.module.css'
import { StepDialog } from './StepDialog.tsx'
import type { StepProps } from './steps.ts'

/**
 * One button does two jobs. While trust is missing it only grants that, and the script needs a
 * second click, by which time the label has changed to that of running.
 */
export function RunDialog({ home, steps, seen }: StepProps): ReactNode {
  const script = seen.scripts?.run ?? null
  // Without a script there is nothing to trust, so no question is asked and the button is disabled
  // for want of a script.
  const trust = useTrust(home.threadId, seen.tree.path, script !== null)
  return (
    <StepDialog
      steps={steps}
      title={translate('integrate.run')}
      description={translate('integrate.run_detail', { path: seen.tree.path })}
      label={trust.label ?? translate('integrate.run')}
      isReady={script !== null && (trust.give !== null || (trust.isGiven && home.traffic.canRun))}
      onConfirm={trust.give ?? (() => void steps.act(seen, (site) => runScript(site, script!)))}
    >
      {trust.note}
      <Script text={script} />
    </StepDialog>
  )
}

export function ArchiveDialog({ home, steps, seen, work }: StepProps): ReactNode {
  const company = useCompany(home.threadId, seen.tree.path)
  // Decides most of what follows. If the folder stays, no script is run, no trust is asked for and
  // ignored files aren't looked up, because only the conversation is archived.
  const staysThere = keepsFolder(seen.tree, company)
  const script = staysThere ? null : (seen.scripts?.archive ?? null)
  const trust = useTrust(home.threadId, seen.tree.path, script !== null)
  // The outcome is passed as the last try, so a failed attempt reads the list again before the
  // next one.
  const ignored = useIgnored(home.threadId, staysThere ? null : seen.tree.path, steps.outcome)
  const { canRemove, around } = home.traffic
  const [path, branch] = [seen.tree.path, describeHead(seen.status).name]
  const dirtyCount = home.work?.dirtyCount ?? work.dirtyCount
  // A null count is not 0, so a folder whose state git can't tell is not free. This doesn't matter
  // where the folder stays, as the button is ready then.
  const isFree = !company.isWorking && dirtyCount === 0 && canRemove
  const reason = staysThere ? null : reasonToKeep()

  // Gives the first reason that applies: someone at work, then uncommitted files, then running
  // commands. It can be null while the button is disabled, as with an unknown count, or when
  // canRemove is false with no commands around.
  function reasonToKeep(): TextKey | null {
    if (company.isWorking) return 'sessions.kept_working'
    if (dirtyCount) return 'integrate.archive_dirty'
    return !canRemove && around.length > 0 ? 'work.jobs_busy' : null
  }

  async function archive(site: Parameters<typeof archiveWorktree>[0]) {
    // The removal is given the same list of ignored files that the dialog shows, so it covers just
    // what the person was told of.
    const outcome = staysThere ? await archiveConversation(site) : await archiveWorktree(site, script, ignored)
    // Only a finished archive leaves, and it has to be awaited before the outcome is returned.
    // Null stands for a folder that is still there.
    if (outcome?.tone === 'done') await steps.leave(staysThere ? null : seen.tree.path)
    return outcome
  }
  return (
    <StepDialog
      steps={steps}
      title={translate('integrate.archive_title')}
      description={
        staysThere
          ? translate('integrate.archive_external', { path })
          : branch
            ? translate('integrate.archive_detail', { path, branch })
            : translate('integrate.archive_detached', { path })
      }
      label={trust.label ?? translate('integrate.archive')}
      isReady={staysThere || trust.give !== null || (trust.isGiven && isFree)}
      onConfirm={trust.give ?? (() => void steps.act(seen, archive))}
    >
      {staysThere && around.length > 0 && (
        <Notice tone="warning">{translate('integrate.archive_external_jobs')}</Notice>
      )}
      {reason && <Notice>{translate(reason)}</Notice>}
      {ignored.length > 0 && (
        <>
          <Notice tone="warning">{translate('integrate.archive_ignored')}</Notice>
          <Script text={ignored.join('\n')} />
        </>
      )}
      {trust.note}
      {script !== null && <p className={styles.hint}>{translate('integrate.archive_script')}</p>}
      <Script text={script} />
    </StepDialog>
  )
}

/** What would go with the folder though git has no copy of it. Read anew after each try. */
function useIgnored(threadId: string, path: string | null, lastTry: unknown): readonly string[] {
  const api = useHost(({ api }) => api)
  const [ignored, setIgnored] = useState<readonly string[]>([])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a try can fail because there are others by now
  useEffect(() => {
    let isOver = false
    // A null path skips the reading, and the list then stays as it was, which is empty at first.
    if (path !== null) void readIgnored(api, path, threadId).then((files) => isOver || setIgnored(files))
    return () => {
      isOver = true
    }
  }, [api, threadId, path, lastTry])
  return ignored
}

const Script = ({ text }: { text: string | null }): ReactNode =>
  text !== null && (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it is scrolled by keys too
    <pre tabIndex={0} className={`scroll ${styles.script}`}>
      {text}
    </pre>
  )

/** Scripts of a folder that nobody trusts may be a stranger's: the button asks for that first. */
function useTrust(threadId: string, path: string, isNeeded: boolean) {
  const api = useHost(({ api }) => api)
  const needs = useWorkspaceNeeds()
  // Null while the answer is awaited, which is neither yes nor no.
  const [isTrusted, setTrusted] = useState<boolean | null>(null)
  const [hasFailed, setFailed] = useState(false)
  useEffect(() => {
    let isOver = false
    // Asked by conversation, whereas give below sets the trust by path.
    if (isNeeded) void isWorkspaceTrusted(api, threadId).then((trusted) => isOver || setTrusted(trusted))
    return () => {
      isOver = true
    }
  }, [api, threadId, isNeeded])

  // Asks again after setting the trust instead of assuming that it worked. If the answer is still
  // no, the notice turns into an error and the button goes on offering the same.
  async function give() {
    await setTrust(needs, path, true)
    const trusted = await isWorkspaceTrusted(api, threadId)
    setTrusted(trusted)
    setFailed(!trusted)
  }
  // Three cases end here. If trust isn't needed or is there, isGiven is true. If the answer is
  // awaited, isGiven is false with nothing to give, so the callers keep their button disabled and
  // don't flash a warning.
  if (!isNeeded || isTrusted !== false) {
    return { isGiven: !isNeeded || isTrusted === true, give: null, label: null, note: null }
  }
  const file = setupSourcePath('scripts.json')
  return {
    isGiven: false,
    // Callers test give for null to tell whether the button should grant trust, and use it as
    // onConfirm in place of the step itself.
    give: () => void give(),
    label: translate('workspace.trust_cta'),
    note: (
      <Notice tone={hasFailed ? 'error' : 'warning'}>
        {hasFailed ? translate('trust.failed') : translate('workspace.setup_untrusted', { file })}
      </Notice>
    ),
  }
}
