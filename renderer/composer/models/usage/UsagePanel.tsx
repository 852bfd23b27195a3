/** What was spent with each provider, and what the agent programs' own plans still allow. */
import type { ReactNode } from 'react'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { RetryIcon } from '#renderer/kit/icons/icons.ts'
import { brandKindOf } from '#renderer/kit/marks/brandGlyphs.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { PopoverTitle } from '#renderer/kit/popover/popoverParts.tsx'
import type { UsageBucket } from '#renderer/shell/pieces/usage/spending.ts'
import { type AgentQuota, type LimitWindow, usageWindowLabel, usageTone, usageResetText } from './limits.ts'
import { USAGE_TIMEFRAMES, type Period, spendLineText, spendTotal, type UsageSnapshot } from './usage.ts'
import styles from './usage.module.css'

interface UsagePanelProps {
  /** Null until it is known. */
  usage: UsageSnapshot | null
  /**
   * The panel keeps no period itself: the segmented control shows this one and reports a change
   * through onPeriod.
   */
  period: Period
  isLoading: boolean
  onPeriod(period: Period): void
  onRefresh(): void
}

export function UsagePanel({ usage, period, isLoading, onPeriod, onRefresh }: UsagePanelProps): ReactNode {
  // Both an unknown usage and an unknown spending become an empty list here, as the total needs no
  // difference between them. Spent gets the original value, because its remark does.
  const total = spendTotal(usage?.spent ?? [])
  return (
    <>
      <header className={styles.head}>
        <PopoverTitle className={styles.title}>{translate('usage.title')}</PopoverTitle>
        <IconButton
          label={translate('usage.refresh')}
          icon={<RetryIcon size={14} />}
          data-size="compact"
          disabled={isLoading}
          focusableWhenDisabled
          onClick={onRefresh}
        />
      </header>
      <section aria-label={translate('usage.spend')} className={styles.spent}>
        <div className={styles.sum}>
          <SegmentedControl
            aria-label={translate('usage.timeframe')}
            value={period}
            onValueChange={onPeriod}
            options={USAGE_TIMEFRAMES.map((value) => ({
              value,
              label: translate(`usage.timeframe.${value}`),
              marks: { 'data-usage-frame': value },
            }))}
          />
          {total && (
            <span data-usage-total="">
              <strong>{total.amount}</strong>
              {total.isPartial && translate('usage.total_partial')}
            </span>
          )}
        </div>
        {usage && <Spent buckets={usage.spent} />}
      </section>
      <section aria-label={translate('usage.agent_limits')} className={styles.limits}>
        <h3>{translate('usage.agent_limits')}</h3>
        {usage ? <Limits agents={usage.agents} /> : <p>{translate('usage.loading')}</p>}
      </section>
    </>
  )
}

/**
 * Null means that the spending can't be told, an empty list that there was none, and each has its
 * own remark. While the usage itself is still null, the parent doesn't draw this part at all.
 */
function Spent({ buckets }: { buckets: readonly UsageBucket[] | null }): ReactNode {
  if (!buckets?.length) {
    return <p className={styles.remark}>{translate(buckets ? 'usage.spend_empty' : 'usage.spend_unavailable')}</p>
  }
  return (
    <ul>
      {buckets.map((bucket) => {
        // A null cost means no price, which isn't the same as a cost of 0: data-priced is left out
        // for null but present, with an empty value, for 0.
        const { key, name, costUsd } = bucket
        const { amount, detail } = spendLineText(bucket)
        return (
          <li key={key} data-usage-provider={key}>
            <BrandMark name={name} service={brandKeyFor(key, name)} kind={brandKindOf(key)} />
            <span className="cut">{name}</span>
            <small>{detail}</small>
            <span className={styles.amount} data-priced={costUsd === null ? undefined : ''}>
              {amount}
            </span>
          </li>
        )
      })}
    </ul>
  )
}

/**
 * Splits the agents in two: each one with windows gets a heading and a list, and those without are
 * gathered in a single line at the end.
 */
function Limits({ agents }: { agents: readonly AgentQuota[] }): ReactNode {
  if (!agents.length) return <p>{translate('usage.no_connected_agents')}</p>
  // Of three agents with one reporting windows, two are silent, and the line gives their number. A
  // single silent agent is named instead, so silent[0] exists wherever it is read.
  const silent = agents.filter(({ windows }) => !windows.length)
  return (
    <>
      {agents
        .filter(({ windows }) => windows.length)
        .map(({ id, name, windows }) => (
          <div key={id} data-usage-agent={id}>
            <h4>{name}</h4>
            <ul>
              {windows.map((window) => (
                <Limit key={window.name} window={window} />
              ))}
            </ul>
          </div>
        ))}
      {silent.length > 0 && (
        <p data-usage-unknown="">
          {silent.length > 1
            ? translate('usage.agents_per_session', { n: formatNumber(silent.length) })
            : translate('common.pair', { a: silent[0]!.name, b: translate('usage.reported_per_session') })}
        </p>
      )}
    </>
  )
}

/**
 * Null and 0 are kept apart: null says that nothing was reported and puts an empty span where the
 * ring would be, while 0 is a real value and gets a ring and a percentage.
 */
function Limit({ window: { name, percentLeft, resetsAt } }: { window: LimitWindow }): ReactNode {
  const left =
    percentLeft === null
      ? translate('usage.not_reported')
      : translate('usage.percent_left', { n: formatNumber(percentLeft) })
  // Without a text for the reset, the line holds the remaining share alone instead of a pair with
  // an empty half.
  const resets = usageResetText(resetsAt)
  return (
    <li data-usage-window="">
      {percentLeft === null ? <span /> : <UsageRing percentLeft={percentLeft} />}
      <span className="cut">{usageWindowLabel(name)}</span>
      <small>{resets ? translate('common.pair', { a: left, b: resets }) : left}</small>
    </li>
  )
}

/**
 * The circumference of a circle with radius 11, about 69.1, so it must change together with r
 * below. One dash covers the whole ring and the offset hides the used part: with 75 percent left
 * it is 69.1 × 0.25, about 17.3, which leaves 51.8 drawn. At 100 the offset is 0 and the ring is
 * full.
 */
const RING = 2 * Math.PI * 11

/** The words beside it say the same. */
const UsageRing = ({ percentLeft }: { percentLeft: number }) => (
  <svg
    width="28"
    height="28"
    viewBox="0 0 28 28"
    aria-hidden
    className={styles.ring}
    data-usage-ring=""
    data-tone={usageTone(percentLeft)}
  >
    <circle cx="14" cy="14" r="11" />
    <circle cx="14" cy="14" r="11" strokeDasharray={RING} strokeDashoffset={RING * (1 - percentLeft / 100)} />
  </svg>
)
