/** How the work stands, and what can be done with it beside finishing it. */
import type { ReactNode } from 'react'
import { useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { headText } from '#renderer/foundation/workspace/head.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ArchiveIcon, BringBackIcon, GitBranchIcon, GitCompareIcon, PlayIcon } from '#renderer/kit/icons/icons.ts'
import { showBranchReview } from '#renderer/review/openReview.ts'
import type { IntegratePanelData } from './data.ts'
import type { Work } from './facts.ts'
import styles from './integrate.module.css'
import { keepsFolder, useCompany } from './useCompany.ts'
import type { Home } from './useHome.ts'
import type { Steps } from './useSteps.ts'

/**
 * `Way` takes the same props. `IntegratePanel` renders both only once `data` and `work` are there,
 * so neither is null here.
 */
export interface PartProps {
  home: Home
  steps: Steps
  data: IntegratePanelData
  work: Work
}

/**
 * In the first checkout, only the run button can appear. Comparing needs a base other than the
 * branch itself. Bringing back needs a branch and at least one remote; without a remote, `Way`
 * offers it as a leg instead.
 */
export function Tools({ home, steps, data, work }: PartProps): ReactNode {
  const { tree, scripts, status } = data
  const { traffic, threadId } = home
  const openPane = useOpenPane()
  // Decides with `tree` whether the folder stays when the work is archived. If it does,
  // `traffic.canRemove` isn't asked, and the archive button is enabled unless a step is busy.
  const company = useCompany(threadId, tree.path)
  // A button that is disabled by the step it has just started stays focusable, so somebody working
  // by keyboard doesn't lose their place. `as const` keeps `'compact'` a literal type instead of a
  // plain string.
  const common = { 'data-size': 'compact', focusableWhenDisabled: true } as const
  return (
    <div className={styles.bar}>
      <GitBranchIcon size={16} />
      <strong className="cut">{headText(status)}</strong>
      {!tree.main && <WorktreeStatusLine {...work} />}
      <span className={styles.tools}>
        {!tree.main && work.base && work.base !== work.branch && (
          <IconButton
            {...common}
            label={translate('integrate.diff_base', { branch: work.base })}
            icon={<GitCompareIcon size={14} />}
            disabled={steps.isBusy}
            onClick={() => showBranchReview(openPane, threadId)}
          />
        )}
        {!tree.main && work.branch && status.remotes.length > 0 && (
          <IconButton
            {...common}
            label={translate('integrate.bring_back')}
            icon={<BringBackIcon size={14} />}
            disabled={steps.isBusy || !home.canBringBack}
            onClick={() => steps.start('bring_back')}
          />
        )}
        {scripts?.run && (
          <IconButton
            {...common}
            label={translate('integrate.run')}
            icon={<PlayIcon size={14} />}
            disabled={steps.isBusy || !traffic.canRun}
            onClick={() => steps.start('run')}
          />
        )}
        {!tree.main && (
          <IconButton
            {...common}
            label={translate('integrate.archive')}
            icon={<ArchiveIcon size={14} />}
            disabled={steps.isBusy || (!keepsFolder(tree, company) && !traffic.canRemove)}
            onClick={() => steps.start('archive')}
          />
        )}
      </span>
    </div>
  )
}

function WorktreeStatusLine({ dirtyCount, ahead, behind }: Work): ReactNode {
  // Null means that the changes couldn't be counted, which must not read as clean, so it is tested
  // before the number. With 3 changes, `ahead` 2 and `behind` 0, the line tells of the changes and
  // of being ahead, and leaves out the last part.
  const changed =
    dirtyCount === null
      ? translate('integrate.status_unavailable')
      : dirtyCount > 0
        ? translate('integrate.status_dirty', { count: formatNumber(dirtyCount) })
        : translate('integrate.status_clean')
  return (
    <span className={styles.facts}>
      <span>{changed}</span>
      {ahead > 0 && <span>{translate('integrate.status_ahead_short', { count: formatNumber(ahead) })}</span>}
      {behind > 0 && <span>{translate('integrate.status_behind_short', { count: formatNumber(behind) })}</span>}
    </span>
  )
}
