/** A plugin that the agent points to, with the next step towards using it. */
import { type ReactNode, useContext, useId, useState } from 'react'
import { setCatalogEntryEnabled } from '#renderer/apps/features/requests.ts'
import { trustAndEnablePlugin } from '#renderer/apps/plugins/flows.ts'
import { notifyPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { installMarketplaceCandidate } from '#renderer/apps/plugins/requests.ts'
import { pluginDeclaredSeats } from '#renderer/apps/seats/eligible.ts'
import { HostContext, PaneContext, useHost, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { browsePlugins, selectPlugin } from '#renderer/foundation/state/shared/customize.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PluginsIcon } from '#renderer/kit/icons/icons.ts'
import { GlyphMark } from '#renderer/kit/marks/BrandMark.tsx'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { openPluginPanel } from '#renderer/shell/stores/workPane.ts'
import styles from './cards.module.css'
import { offerFor, reasonAgainst } from './offers.ts'
import { humanizePluginId, type ResolvedPlugin } from './resolve.ts'
import { usePluginNamed } from './useKnownPlugins.ts'

export interface PluginCardProps {
  pluginId: string
  /** Why the agent thinks of it. */
  reason?: string
}

export function PluginCard(props: PluginCardProps): ReactNode {
  useLocale()
  const isLive = [useContext(HostContext), useContext(PaneContext)].every(Boolean)
  if (isLive) return <LiveCard {...props} />
  const resolved: ResolvedPlugin = { kind: 'unknown', title: humanizePluginId(props.pluginId), summary: '' }
  return <PluginCardView {...props} resolved={resolved} />
}

function LiveCard(props: PluginCardProps) {
  const { resolved, isKnown } = usePluginNamed(props.pluginId)
  const act = useNextStep()
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)

  async function take() {
    if (isBusy) return
    setProblem(null)
    setBusy(true)
    const result = await act(resolved)
    setBusy(false)
    if (!result.ok) setProblem(result.problem ?? translate('markdown.plugin_card.action_failed'))
  }
  return (
    <PluginCardView
      {...{ ...props, resolved, isBusy, problem }}
      onAction={isKnown ? () => void take().catch(reportError) : undefined}
    />
  )
}

const done = { ok: true, problem: null }

function openPlugins(plugin: string | null = null, intent: string | null = null) {
  selectPlugin(plugin, intent)
  openCustomize('plugins')
  return done
}

function useNextStep() {
  const api = useHost(({ api }) => api)
  const openPane = useOpenPane()
  return async (resolved: ResolvedPlugin): Promise<{ ok: boolean; problem: string | null }> => {
    switch (resolved.kind) {
      case 'active': {
        const { id, name } = resolved.plugin
        if (!pluginDeclaredSeats(resolved.plugin).includes('workpane.panel')) return openPlugins(name)
        openPluginPanel(openPane, id)
        return done
      }
      case 'installed-disabled':
        return trustAndEnablePlugin(api, resolved.plugin.name)
      case 'installed-review':
        return openPlugins(resolved.plugin.name, 'review')
      case 'catalog-disabled':
        return setCatalogEntryEnabled(api, resolved.entry, true, resolved.source)
      case 'marketplace': {
        const result = await installMarketplaceCandidate(api, resolved.market.name, resolved.candidate.name)
        if (result.ok) notifyPluginsChanged()
        return result
      }
      case 'unknown':
        openPlugins()
        browsePlugins()
        return done
      default:
        return openPlugins()
    }
  }
}

interface PluginCardViewProps extends PluginCardProps {
  resolved: ResolvedPlugin
  isBusy?: boolean
  problem?: string | null
  /** Without it there is nothing to press. */
  onAction?(): void
}

export function PluginCardView(props: PluginCardViewProps): ReactNode {
  const { pluginId, reason, resolved, isBusy = false, problem, onAction } = props
  const offer = offerFor(resolved)
  const summary = reason?.trim() || resolved.summary
  const notice = problem || reasonAgainst(resolved)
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
