/** Sends what is committed: as a branch, and as a pull request. */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { openPull, push } from '#renderer/review/integrateActions/commit.ts'
import { PullFields, usePullForm } from './PullFields.tsx'
import { StepDialog } from './StepDialog.tsx'
import type { StepProps } from './steps.ts'

/**
 * Nothing is filled in here, so the button is ready from the start and steps.act gets push as it
 * is. A branch of null, as with a detached head, shows as an empty name.
 */
export function PushDialog({ steps, seen, work }: StepProps): ReactNode {
  const branch = work.branch ?? ''
  return (
    <StepDialog
      steps={steps}
      title={translate('integrate.push_title', { branch })}
      description={translate('integrate.push_detail', { branch })}
      label={translate('integrate.push')}
      isReady
      onConfirm={() => void steps.act(seen, push)}
    />
  )
}

export function PullDialog(props: StepProps): ReactNode {
  const { home, steps, seen, work } = props
  // The same form as in the commit dialog that also opens a pull request, under the same keys for
  // its kept texts. The confirm handler is made anew on each render, so it sends the fields as
  // they stand at the click.
  const form = usePullForm(props)
  return (
    <StepDialog
      steps={steps}
      title={translate('integrate.pr_title')}
      description={translate('integrate.pr_detail', { branch: work.branch ?? '' })}
      label={translate('integrate.pr_create')}
      isReady={form.isReady && !home.traffic.isBlocked && home.pull.canOpen}
      initialFocus={form.field}
      onConfirm={() => void steps.act(seen, (site) => openPull(site, form.wanted))}
    >
      <PullFields form={form} />
    </StepDialog>
  )
}
