/** Plugins in the right panel: each that draws there has a tab. */
import { type ReactNode, useEffect, useState } from 'react'
import type { PluginRecord } from '#core/engine/plugins.ts'
import { openPlugins } from '#renderer/apps/cards/act.ts'
import { pluginDisplayName } from '#renderer/apps/records/plugins.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { PluginsIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { PaneTab } from '#renderer/panes/panel/PanelHeader.tsx'
import { clearPluginPanel } from '#renderer/shell/stores/workPane.ts'
import { awaitsReview, PLUGIN_SEAT_LIMITS, pluginsIn } from './eligible.ts'
import { PluginSeatFrame } from './PluginSeatFrame.tsx'
import styles from './seats.module.css'
import { useSeatPlugins } from './usePlugins.ts'

const slot = 'workpane.panel'

/**
 * Until the plugins are loaded there is no list and so no tabs.
 */
export function PluginTabs({ shown, onChoose }: { shown: string | null; onChoose(plugin: string): void }): ReactNode {
  useLocale()
  const plugins = useSeatPlugins()
  const seated = pluginsIn(slot, plugins)
  // The open plugin keeps its tab while it awaits review, though it is no longer seated; otherwise
  // the tab would vanish under the person during an update. Others that await review get none.
  const tabs = plugins?.filter((plugin) => seated.includes(plugin) || (plugin.id === shown && awaitsReview(plugin)))
  return tabs?.map((plugin) => (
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

/**
 * Shows the plugin while it is seated, and goes on showing it through a review if it was seated
 * here before. When it is neither, the panel is cleared.
 */
export function PluginPanelView({ plugin: id }: { plugin: string }): ReactNode {
  useLocale()
  const plugins = useSeatPlugins()
  // The id that was last seen seated in this view; it tells an open plugin that now awaits review
  // from one that never drew here.
  const [opened, setOpened] = useState<string | null>(null)
  const seated = pluginsIn(slot, plugins).find((other) => other.id === id)
  // Set while rendering, so React renders again at once with the new id. The comparison stops this
  // from looping.
  if (seated && opened !== id) setOpened(id)
  const plugin = seated ?? plugins?.find((other) => other.id === id && opened === id && awaitsReview(other))
  // Null means that the list isn't loaded yet, which must not close the panel.
  const isGone = plugins !== null && !plugin
  // Clearing changes a store outside this component, so it waits until the render is done.
  useEffect(() => {
    if (isGone) clearPluginPanel()
  }, [isGone])
  // With the id as key, another plugin starts with its own content hash instead of keeping the
  // previous one's.
  return plugin ? <Panel key={plugin.id} plugin={plugin} /> : null
}

/** What somebody has open stays as it is when the plugin is updated, until they have looked at the new one and want it. */
function Panel({ plugin }: { plugin: PluginRecord }) {
  // Taken once, when the panel opens. A later hash differs from it, which brings up the notice,
  // while the frame keeps its key and so stays mounted.
  const [content, setContent] = useState(plugin.content_hash)
  const isWaiting = awaitsReview(plugin)
  const review = () => openPlugins(plugin.name, 'review')
  // Taking over the new hash hides the notice and changes the frame's key, so the frame is mounted
  // afresh. The notice offers this only once no review is awaited.
  const reload = () => setContent(plugin.content_hash)
  return (
    <section
      aria-label={pluginDisplayName(plugin)}
      data-plugin-seat={slot}
      data-plugin-workpane={plugin.name}
      className={`scroll ${styles.panel}`}
    >
      {content !== plugin.content_hash && (
        <Notice
          // Only a new one is read out.
          key={String(isWaiting)}
          className={styles.notice}
          action={
            isWaiting
              ? { label: translate('plugins.action.review'), onPress: review }
              : { label: translate('plugins.seat.reload'), onPress: reload }
          }
        >
          {translate(isWaiting ? 'plugins.seat.updated_review' : 'plugins.seat.updated')}
        </Notice>
      )}
      <PluginSeatFrame key={content} {...{ plugin, slot }} most={PLUGIN_SEAT_LIMITS[slot].tallest} isAsked />
    </section>
  )
}
