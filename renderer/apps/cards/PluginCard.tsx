/** A plugin that the agent points to, with the next step towards using it. */
import { type ReactNode, useContext, useId, useState } from 'react'
import { HostContext, PaneContext, useHost, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PluginsIcon } from '#renderer/kit/icons/icons.ts'
import { GlyphMark } from '#renderer/kit/marks/BrandMark.tsx'
import { actOnPluginCard } from './act.ts'
import styles from './cards.module.css'
import { offerFor, reasonAgainst } from './offers.ts'
import { humanizePluginId, type ResolvedPlugin } from './resolve.ts'
import { usePluginNamed } from './useKnownPlugins.ts'

export interface PluginCardProps {
  pluginId: string
  /** Why the agent thinks of it. */
  reason?: string
}

/**
 * Picks between two ways to draw the same card. With a host and panes around it, the card looks
 * the plugin up and can act. Elsewhere it knows only the id, so it shows the `unknown` state under
 * a title made from that id, and its button is disabled because no `onAction` is passed.
 */
export function PluginCard(props: PluginCardProps): ReactNode {
  useLocale()
  // Both contexts are read inside the array before they are tested, so the same hooks run on every
  // render. Joined with `&&`, the second would be skipped whenever the first is missing.
  const isLive = [useContext(HostContext), useContext(PaneContext)].every(Boolean)
  if (isLive) return <LiveCard {...props} />
  const resolved: ResolvedPlugin = { kind: 'unknown', title: humanizePluginId(props.pluginId), summary: '' }
  return <PluginCardView {...props} resolved={resolved} />
}

function LiveCard(props: PluginCardProps) {
  const { resolved, isKnown } = usePluginNamed(props.pluginId)
  const api = useHost(({ api }) => api)
  const openPane = useOpenPane()
  const [isBusy, setBusy] = useState(false)
  // The failure is kept with the state that the plugin was in when the step was taken, which
  // decides below whether it still applies.
  const [failure, setFailure] = useState<{ at: ResolvedPlugin['kind']; problem: string } | null>(null)

  // One step at a time: a press during a running step is ignored, and a new attempt first clears
  // the old failure. `resolved` is the one from the render that was pressed, so `at` records the
  // state before the step even if the plugin has moved on meanwhile.
  async function take() {
    if (isBusy) return
    setFailure(null)
    setBusy(true)
    const result = await actOnPluginCard(api, resolved, openPane)
    setBusy(false)
    if (result.ok) return
    setFailure({ at: resolved.kind, problem: result.problem ?? translate('markdown.plugin_card.action_failed') })
  }
  // What has failed can be done by now, elsewhere.
  const problem = failure?.at === resolved.kind ? failure.problem : null
  // While `isKnown` is false there is no `onAction`, so the button can't act on a state that may
  // still change. A step that throws, instead of returning a problem, goes to `reportError`.
  return (
    <PluginCardView
      {...{ ...props, resolved, isBusy, problem }}
      onAction={isKnown ? () => void take().catch(reportError) : undefined}
    />
  )
}

interface PluginCardViewProps extends PluginCardProps {
  resolved: ResolvedPlugin
  isBusy?: boolean
  problem?: string | null
  /** Without it there is nothing to press. */
  onAction?(): void
}

/**
 * Draws the card from its props alone; what the button says and whether it can be pressed come
 * from `offerFor`.
 */
export function PluginCardView(props: PluginCardViewProps): ReactNode {
  const { pluginId, reason, resolved, isBusy = false, problem, onAction } = props
  const offer = offerFor(resolved)
  // The agent's reason goes before the plugin's own summary. A reason of nothing but spaces counts
  // as none.
  const summary = reason?.trim() || resolved.summary
  // A failed step outranks the standing reason against the offer, as there is room for one notice.
  // An empty string from either draws none.
  const notice = problem || reasonAgainst(resolved)
  // A marketplace's display name takes the place of the status words; where it is missing or
  // blank, the translated status is shown.
  const from = resolved.kind === 'marketplace' ? resolved.market.display_name?.trim() : ''
  const titleId = useId()
  return (
    <article
      aria-labelledby={titleId}
      className={`card ${styles.card}`}
      data-inline-plugin-card={pluginId}
      data-plugin-card-state={resolved.kind}
    >
      <GlyphMark icon={<PluginsIcon />} size={32} />
      <div className={styles.words}>
        <div className={styles.title}>
          <b id={titleId}>{resolved.title}</b>
          <span data-tone={offer.tone} data-plugin-card-status="">
            {from || translate(offer.status)}
          </span>
        </div>
        {summary && <p dir="auto">{summary}</p>}
        <div className={styles.meta}>
          <code>{pluginId}</code>
          {notice && (
            <span role="status" data-plugin-card-notice="">
              {notice}
            </span>
          )}
        </div>
      </div>
      <Button
        variant={offer.isNext ? 'primary' : 'glass'}
        loading={isBusy}
        disabled={offer.isOff || !onAction}
        data-plugin-card-action={offer.action}
        onClick={onAction}
      >
        {translate(offer.label)}
      </Button>
    </article>
  )
}
