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
  const { data: context } = useThreadContext(key)
  const { data: usage } = useThreadUsage(key)
  const openPane = useOpenPane()
  const summary = overviewUsageSummary(context, usage)
  if (!summary) return null
  const { pane, percent, cost } = summary
  const openCost = () => openWorkPane(openPane, 'cost')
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
      onOpen={() => openWorkPane(openPane, pane)}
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
