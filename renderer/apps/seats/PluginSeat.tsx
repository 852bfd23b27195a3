/** A place of the window in which plugins draw. Where none does, it takes no room. */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { PluginSeatName } from './eligible.ts'
import { PluginSeatFrame } from './PluginSeatFrame.tsx'
import styles from './seats.module.css'
import { useSeats } from './useSeats.ts'

/**
 * Each frame reports back through `note` whether it has something to show, and `useSeats` gives
 * the plugins to render and their greatest height. The content hash in the key mounts an updated
 * plugin anew at once, unlike in the panel, where the person decides.
 */
export function PluginSeat({ slot }: { slot: PluginSeatName }): ReactNode {
  useLocale()
  const { shown, most, note } = useSeats(slot)
  // The section goes too, so no empty landmark with a label is left behind.
  if (shown.length === 0) return null
  return (
    <section aria-label={translate('plugins.ui.title')} data-plugin-seat={slot} className={styles.seat}>
      {shown.map((plugin) => (
        <PluginSeatFrame
          key={`${plugin.id} ${plugin.content_hash}`}
          {...{ plugin, slot, most }}
          onAnswer={(draws) => note(plugin.id, draws)}
        />
      ))}
    </section>
  )
}

export const PluginDock = (): ReactNode => <PluginSeat slot="conversation.composer.dock" />
