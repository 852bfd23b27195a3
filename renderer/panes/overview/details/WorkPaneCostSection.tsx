import type { ReactNode } from 'react'
import { translateWithFallback } from '#renderer/foundation/texts/ownWords.ts'
import type { UsageTotals } from '#renderer/foundation/state/polled/resources.ts'
import { formatNumber, formatUsd } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import styles from '#renderer/panes/overview/overview.module.css'
import { cacheHitPercent } from '#renderer/shell/pieces/usage/spending.ts'
import { useThreadResourceKey, useThreadUsage } from '#renderer/shell/stores/threadResources.ts'
import { showTurnReceipt } from '#renderer/transcript/replyActions/turnReceipt.ts'
import { Quiet, restingDetail, WorkPaneSection } from './WorkPaneSection.tsx'

/** What the conversation has cost, and who says so. */
export default restingDetail(function WorkPaneCostSection() {
  const key = useThreadResourceKey()
  const { data: totals } = useThreadUsage(key)
  return (
    <WorkPaneSection id="cost" title="overview.cost" aside={key && <ReceiptButton threadId={key.threadId} />}>
      {key === null ? (
        <Quiet text="work.no_conversation" />
      ) : totals ? (
        <Facts {...totals} />
      ) : (
        <Quiet text="work.context_empty" />
      )}
    </WorkPaneSection>
  )
})

/** Of the whole conversation, not of one turn. */
function ReceiptButton({ threadId }: { threadId: string }) {
  return (
    <Button variant="ghost" data-size="compact" data-cost-receipt="" onClick={() => showTurnReceipt(threadId, null)}>
      {translate('actions.what_it_did')}
    </Button>
  )
}

function Facts({ costUsd, partial, costSources, input, output, reasoning, cached }: UsageTotals) {
  const cost = costUsd === null ? null : formatUsd(costUsd)
  const amount = cost && (partial ? translate('work.cost_at_least', { cost }) : cost)
  const tokens = (count: number | null) => (count === null ? '—' : formatNumber(count))
  const share = cacheHitPercent({ input, cached })
  return (
    <dl className={styles.facts} data-cost-card="">
      <Fact name={translate('overview.cost')}>
        {amount ? (
          <span data-cost-amount="">{amount}</span>
        ) : (
          <span className={styles.muted}>{translate('command.agent.usage_source')}</span>
        )}
      </Fact>
      <Fact name={translate('overview.cost_source')}>{costSources.map(sourceName).join(', ') || '—'}</Fact>
      <Fact name={translate('work.tokens_sent')}>{tokens(input)}</Fact>
      <Fact name={translate('work.tokens_received')}>{tokens(output)}</Fact>
      {reasoning > 0 && <Fact name={translate('usage.thinking')}>{tokens(reasoning)}</Fact>}
      {share !== null && (
        <Fact name={translate('work.tokens_cached')}>{`${tokens(cached)} · ${formatNumber(share)}%`}</Fact>
      )}
    </dl>
  )
}

const Fact = ({ name, children }: { name: string; children: ReactNode }) => (
  <>
    <dt>{name}</dt>
    <dd>{children}</dd>
  </>
)

const sourceName = (source: string) => translateWithFallback(`work.cost_source.${source}`, source)
