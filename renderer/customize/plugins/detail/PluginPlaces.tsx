/** Where a plugin that is on draws, and what it draws here. */
import type { ReactNode } from 'react'
import type { PluginRecord } from '#core/engine/plugins.ts'
import type { PluginSlot } from '#core/plugins/slots.ts'
import { pluginDisplayName } from '#renderer/apps/records/plugins.ts'
import { pluginsIn, uiEligiblePlugins } from '#renderer/apps/seats/eligible.ts'
import { PluginSeatFrame } from '#renderer/apps/seats/PluginSeatFrame.tsx'
import { DetailBlock } from '#renderer/customize/connectors/detail/DetailBlock.tsx'
import { placesOf } from '#renderer/customize/plugins/review/places.ts'
import { useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { closeCustomize } from '#renderer/shell/stores/customize.ts'
import { selectPluginPanel } from '#renderer/shell/stores/workPane.ts'
import styles from './detail.module.css'

const TALLEST = 720

/**
 * Shows nothing unless the plugin both has places and is eligible to draw an interface; naming
 * places alone isn't enough. Otherwise the first block lists the places, and a second one embeds
 * the plugin's own interface if it draws in the slot for this very page. That frame is keyed by
 * the content hash, so a plugin whose content changed gets a fresh frame instead of keeping the
 * state of the old one.
 */
export function PluginPlaces({ plugin }: { plugin: PluginRecord }): ReactNode {
  const openPane = useOpenPane()
  // Asks the list filter about a list of one, so a non-empty answer means that this plugin draws
  // in the slot.
  const drawsIn = (slot: PluginSlot) => pluginsIn(slot, [plugin]).length > 0
  const places = placesOf(plugin)
  if (places.length === 0 || uiEligiblePlugins([plugin]).length === 0) return null

  // Customize is closed before the panel is selected, and focus isn't handed back, because the
  // person is being led on to the work pane and not back to where they were.
  function openPanel() {
    closeCustomize({ restoreFocus: false })
    selectPluginPanel(openPane, plugin.id)
  }
  return (
    <>
      <DetailBlock
        title={translate('plugins.seat.title')}
        aside={
          drawsIn('workpane.panel') && (
            <Button variant="ghost" data-size="compact" onClick={openPanel}>
              {translate('plugins.open')}
            </Button>
          )
        }
      >
        <p className={styles.places}>
          {places.map((place) => (
            <StatusLine key={place} state="ready" size={10} word={place} />
          ))}
        </p>
      </DetailBlock>
      {drawsIn('customize.plugins.detail') && (
        <section aria-label={pluginDisplayName(plugin)}>
          <DetailBlock title={translate('plugins.ui.title')}>
            <PluginSeatFrame
              key={plugin.content_hash}
              plugin={plugin}
              slot="customize.plugins.detail"
              most={TALLEST}
              isAsked
            />
          </DetailBlock>
        </section>
      )}
    </>
  )
}
