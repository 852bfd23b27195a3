/** Plugins in the right panel: each that draws there has a tab. */
import { type ReactNode, useEffect, useState } from 'react'
import type { PluginRecord } from '#core/engine/plugins.ts'
import { pluginDisplayName } from '#renderer/apps/records/plugins.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { PluginsIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { PaneTab } from '#renderer/panes/panel/PanelHeader.tsx'
import { clearPluginPanel } from '#renderer/shell/stores/workPane.ts'
import { PLUGIN_SEAT_LIMITS, pluginsIn } from './eligible.ts'
import { PluginSeatFrame } from './PluginSeatFrame.tsx'
import styles from './seats.module.css'
import { useSeatPlugins } from './usePlugins.ts'

const slot = 'workpane.panel'

export function PluginTabs({ shown, onChoose }: { shown: string | null; onChoose(plugin: string): void }): ReactNode {
  useLocale()
  return pluginsIn(slot, useSeatPlugins()).map((plugin) => (
    <PaneTab
      key={plugin.id}
      pane={`plugin:${plugin.name}`}
      icon={PluginsIcon}
      word={pluginDisplayName(plugin)}
      isPressed={plugin.id === shown}
      onChoose={() => onChoose(plugin.id)}
    />
  ))
}

export function PluginPanelView({ plugin: id }: { plugin: string }): ReactNode {
  useLocale()
  const plugins = useSeatPlugins()
  const plugin = pluginsIn(slot, plugins).find((other) => other.id === id)
  const isGone = plugins !== null && !plugin
  useEffect(() => {
    if (isGone) clearPluginPanel()
  }, [isGone])
  return plugin ? <Panel key={plugin.id} plugin={plugin} /> : null
}

/** What somebody has open stays as it is when the plugin is updated, until they want the new one. */
function Panel({ plugin }: { plugin: PluginRecord }) {
  const [content, setContent] = useState(plugin.content_hash)
  return (
    <section
      aria-label={pluginDisplayName(plugin)}
      data-plugin-seat={slot}
      data-plugin-workpane={plugin.name}
      className={`scroll ${styles.panel}`}
    >
      {content !== plugin.content_hash && (
        <Notice
          className={styles.notice}
          action={{ label: translate('plugins.seat.reload'), onPress: () => setContent(plugin.content_hash) }}
        >
          {translate('plugins.seat.updated')}
        </Notice>
      )}
      <PluginSeatFrame key={content} {...{ plugin, slot }} most={PLUGIN_SEAT_LIMITS[slot].tallest} isAsked />
    </section>
  )
}
