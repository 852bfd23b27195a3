/** A plugin's name inside a sentence. It opens and closes the plugin's panel; one without a panel shows its page. */
import { type ReactNode, useContext } from 'react'
import { pluginDisplayName } from '#renderer/apps/records/plugins.ts'
import { uiEligiblePlugins } from '#renderer/apps/seats/eligible.ts'
import { useSeatPlugins } from '#renderer/apps/seats/usePlugins.ts'
import { HostContext, PaneContext, useLayout, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { PluginsIcon } from '#renderer/kit/icons/icons.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { clearPluginPanel, useSelectedPluginPanel } from '#renderer/shell/stores/workPane.ts'
import { openPlugin } from './act.ts'
import styles from './cards.module.css'
import { findPlugin, hasPanel, humanizePluginId } from './resolve.ts'

export interface PluginPillProps {
  pluginId: string
  children?: ReactNode
}

/**
 * Without a host and panes there is no plugin list to ask and no panel to open, so the name is
 * made from the id and the pill does nothing.
 */
export function PluginPill(props: PluginPillProps): ReactNode {
  useLocale()
  const isLive = [useContext(HostContext), useContext(PaneContext)].every(Boolean)
  return isLive ? <LivePill {...props} /> : <Pill {...props} name={humanizePluginId(props.pluginId)} />
}

/**
 * Looks among the eligible plugins only. One that is installed but not eligible is treated like
 * one that isn't there: a pill without a step, and a tooltip with its name.
 */
function LivePill(props: PluginPillProps) {
  const plugin = findPlugin(uiEligiblePlugins(useSeatPlugins()), props.pluginId)
  const openPane = useOpenPane()
  const isOpen = useLayout(({ rightOpen }) => rightOpen)
  // A panel can stay selected while the right side is closed, so being selected isn't enough to
  // count as shown.
  const isShown = useSelectedPluginPanel() === plugin?.id && isOpen
  const name = plugin ? pluginDisplayName(plugin) : humanizePluginId(props.pluginId)
  if (!plugin) {
    // `Pill` puts every prop that it doesn't name on its button, so what the tooltip adds to its
    // child ends up on the real element.
    return (
      <Tooltip label={translate('markdown.plugin_pill.inactive', { name })}>
        <Pill {...props} name={name} />
      </Tooltip>
    )
  }
  // A shown panel is cleared; in every other case the plugin is opened. That covers a panel that
  // is selected behind a closed right side, which must appear on the first press and not be
  // cleared.
  const togglePluginPanel = () => (isShown ? clearPluginPanel() : openPlugin(openPane, plugin))
  // Only a plugin with a panel gets `aria-pressed`. For the others the press leads to a page, and
  // a pressed state would announce a toggle that isn't one.
  return (
    <button
      type="button"
      aria-pressed={hasPanel(plugin) ? isShown : undefined}
      className={styles.pill}
      data-plugin-pill={props.pluginId}
      data-plugin-pill-ready="true"
      data-plugin-pill-active={isShown ? 'true' : undefined}
      onClick={togglePluginPanel}
    >
      <PluginsIcon size={14} />
      {props.children ?? name}
    </button>
  )
}

/** One that leads nowhere still says why, also by keyboard. */
const Pill = ({ pluginId, children, name, ...tooltip }: PluginPillProps & { name: string }) => (
  <button
    type="button"
    aria-disabled
    {...tooltip}
    className={styles.pill}
    data-plugin-pill={pluginId}
    data-plugin-pill-disabled="true"
  >
    <PluginsIcon size={14} />
    {children ?? name}
  </button>
)
