/*
 * Puts the context's fill and the conversation's cost into one heading without a body. Both are
 * read under the same thread key and merged into a summary, which also names the pane that the
 * heading opens.
 */
import type { ReactNode } from 'react'
import { useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { overviewUsageSummary } from '#renderer/panes/overview/usageSummary.ts'
import { useThreadContext, useThreadResourceKey, useThreadUsage } from '#renderer/shell/stores/threadResources.ts'
import { openWorkPane } from '#renderer/shell/stores/workPane.ts'
import { OverviewSection } from './OverviewSection.tsx'
import styles from './sections.module.css'

/** How full the context is, and what the conversation has cost. */
export function UsageSection(): ReactNode {
  const key = useThreadResourceKey()
  const context = useThreadContext(key)
  const usage = useThreadUsage(key)
  const openPane = useOpenPane()
  const summary = overviewUsageSummary(context.data, usage.data)
  // It has its place until it is read: all that stands below would move.
  const isComing = key !== null && (context.status === null || usage.status === null)
  if (!summary && !isComing) return null
  // While the figures are still coming, the heading already stands as that of the context, with
  // nothing beside it.
  const { pane, percent, cost } = summary ?? { pane: 'context', percent: null, cost: null }
  const openCost = () => openWorkPane(openPane, 'cost')
  // It is shown only next to a percentage, where the heading may lead to another pane; a cost
  // without one is plain text. The label adds the word for cost, as the visible text is just the
  // figure.
  const costButton = (
    <button
      type="button"
      aria-label={`${translate('overview.cost')}: ${cost}`}
      className={styles.link}
      onClick={openCost}
    >
      {cost}
    </button>
  )
  return (
    <OverviewSection
      id="usage"
      title={translate(`overview.${pane}`)}
      onOpenPane={() => openWorkPane(openPane, pane)}
      aside={
        percent && cost ? (
          <span>
            {percent} · {costButton}
          </span>
        ) : (
          (percent ?? cost)
        )
      }
    />
  )
}
