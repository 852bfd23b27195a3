/*
 * Shows a list of tasks in a card that folds, with the number still to do beside the title and the
 * finished ones out of the total at the side. Both figures are counted from the items at each
 * render, so they can't drift from the list below them.
 */
import type { ReactNode } from 'react'
import type { TaskItem } from '#renderer/composer/status/taskRules.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { CollapsibleSection, type CollapsibleSectionProps } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { Surface } from '#renderer/kit/styled/Surface.tsx'
import { WorkPaneTaskList } from '#renderer/panes/overview/tasks/TaskList.tsx'
import styles from './gallery.module.css'

interface PinnedTaskCardProps extends Pick<CollapsibleSectionProps, 'open' | 'defaultOpen' | 'onOpenChange'> {
  items: readonly TaskItem[]
}

/** The agent's tasks, with how many of them are left. */
export function PinnedTaskCard({ items, defaultOpen = true, ...opening }: PinnedTaskCardProps): ReactNode {
  // Without tasks there is no card at all, rather than a heading over nothing.
  if (items.length === 0) return null
  // One in progress, one pending and three completed give a count of 2 and "3" of "5" at the side.
  // A task of another status counts in the total only.
  const count = (...statuses: string[]) => items.filter(({ status }) => statuses.includes(status)).length
  return (
    <Surface surface="card" className={styles.inset} data-pinned-tasks="">
      <CollapsibleSection
        {...opening}
        flush
        defaultOpen={defaultOpen}
        title={translate('overview.tasks')}
        count={count('in_progress', 'pending')}
        aside={translate('work.of', { done: formatNumber(count('completed')), total: formatNumber(items.length) })}
      >
        <WorkPaneTaskList items={items} />
      </CollapsibleSection>
    </Surface>
  )
}
