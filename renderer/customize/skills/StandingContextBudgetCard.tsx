/** How much of a model's attention rules, skills and connectors take before anybody has said a word. */
import { type ReactNode, useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { StandingItem } from '#core/engine/skills.ts'
import { look } from '#renderer/foundation/failure/ask.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { named, partNames } from '#renderer/foundation/texts/ownWords.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, ChevronUpIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { leftOutLabel } from './leftOut.ts'
import styles from './standing.module.css'
import { type StandingContextReport, summarizeStandingContext } from './standing.ts'

/**
 * Keys are the kinds that summarizeStandingContext gives out: "skills" or "connectors" where the
 * origin says so, else the scope. A scope can be another word, which is why this is keyed by
 * string and read through named.
 */
const kindLabels: Readonly<Record<string, TextKey>> = {
  project: 'standing_context.scope.project',
  user: 'standing_context.scope.user',
  other: 'standing_context.scope.other',
  skills: 'customize.skills',
  connectors: 'customize.connectors',
}

/**
 * Reads the report once for each pair of host and thread. Null stands both for not read yet and
 * for no thread, and the card draws nothing for either.
 */
function useStandingContext(api: HostApi, thread: string | null) {
  const [context, setContext] = useState<StandingContextReport | null>(null)
  useEffect(() => {
    let isOver = false
    // Without a thread nothing is asked. The null goes through the same promise as a real answer,
    // so that switching to no thread clears the report as well.
    const read = thread === null ? null : look(api, 'GET /v1/threads/{id}/context/standing', { params: { id: thread } })
    void Promise.resolve(read).then((answer) => {
      if (!isOver) setContext(answer)
    })
    // An answer that arrives after the thread has changed or the card is gone is dropped;
    // otherwise a slow one could overwrite the report of the newer thread.
    return () => {
      isOver = true
    }
  }, [api, thread])
  return context
}

/** Nothing while there is nothing to tell. */
export function StandingContextBudgetCard({ api, threadId }: { api: HostApi; threadId: string | null }): ReactNode {
  useLocale()
  const context = useStandingContext(api, threadId)
  const [isOpen, setOpen] = useState(false)
  // Covers a missing report and one with an empty list. It stands below the hooks, which have to
  // run in the same order on each render.
  if (!context?.items.length) return null

  // Percentages are of the budget, or of the tokens when these exceed it, so the bar doesn't
  // overflow. With the usual budget of 16,384, 3,000 tokens of a project make a segment 18.3% wide
  // and the unused rest stays empty.
  const { tokens, budget, shares, trimmed, skipped } = summarizeStandingContext(context)
  // The tilde marks a count that the report itself calls an estimate.
  const used = `${context.estimated ? '~' : ''}${formatNumber(tokens)}`
  const pair = (a: string, b: number) => translate('common.pair', { a, b: formatNumber(b) })
  return (
    <section className={`card ${styles.card}`} aria-label={translate('overview.context')}>
      <div className={styles.line}>
        <h2>{translate('overview.context')}</h2>
        <CountTicker value={context.items.length} max={999} />
        <span className={styles.figures}>{translate('work.context_used', { used, window: formatNumber(budget) })}</span>
        <Button variant="ghost" data-size="compact" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {translate(isOpen ? 'action.hide_details' : 'action.show_details')}
          {isOpen ? <ChevronUpIcon size={12} /> : <ChevronDownIcon size={12} />}
        </Button>
      </div>
      {shares.length > 0 && (
        <div aria-hidden className={styles.bar}>
          {shares.map(({ kind, percent }) => (
            <i key={kind} data-kind={kind} style={{ width: `${percent}%` }} />
          ))}
        </div>
      )}
      <p className={styles.legend}>
        {shares.map(({ kind, tokens }) => (
          <span key={kind}>
            <i aria-hidden data-kind={kind} />
            {pair(named(kindLabels, kind), tokens)}
          </span>
        ))}
        {trimmed > 0 && <span>{pair(translate('standing_context.trimmed'), trimmed)}</span>}
        {skipped > 0 && <span>{pair(translate('standing_context.skipped'), skipped)}</span>}
      </p>
      {isOpen && <Items items={context.items} />}
      {context.not_measured.length > 0 && (
        <p className={styles.legend}>{partNames(context.not_measured).join(' · ')}</p>
      )}
    </section>
  )
}

/**
 * Lists each item with the tokens that were kept of it. The chip appears only where something was
 * done to the item, and names the limit if there is one, else the action. Scope and path make the
 * key together, since one path may occur in two scopes.
 */
const Items = ({ items }: { items: readonly StandingItem[] }) => (
  <ul className={styles.items}>
    {items.map(({ scope, path, origin, action, limit, tokens_kept }) => (
      <li key={`${scope} ${path}`}>
        <span className="cut" title={path}>
          {path}
        </span>
        <small>{origin}</small>
        {action !== 'kept' && <Chip tone="muted">{limit ?? leftOutLabel(action)}</Chip>}
        <span>{formatNumber(tokens_kept)}</span>
      </li>
    ))}
  </ul>
)
