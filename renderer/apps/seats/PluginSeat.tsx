/** A place of the window in which plugins draw. Where none does, it takes no room. */
import { type ReactNode, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { type PluginSeatName, pluginsIn, seatAllowances, seatFrameHeightCap } from './eligible.ts'
import { PluginSeatFrame } from './PluginSeatFrame.tsx'
import styles from './seats.module.css'
import { useSeatPlugins } from './usePlugins.ts'

export function PluginSeat({ slot }: { slot: PluginSeatName }): ReactNode {
  useLocale()
  const plugins = pluginsIn(slot, useSeatPlugins())
  const [silent, setSilent] = useState<ReadonlySet<string>>(new Set())
  if (plugins.length === 0) return null

  const shown = seatAllowances(plugins, silent, slot)
  const drawing = shown.filter(({ id }) => !silent.has(id)).length
  function note(id: string, draws: boolean) {
    setSilent((before) => {
      if (before.has(id) !== draws) return before
      return draws ? new Set([...before].filter((other) => other !== id)) : new Set(before).add(id)
    })
  }
  return (
    <section aria-label={translate('plugins.ui.title')} data-plugin-seat={slot} className={styles.seat}>
      {shown.map((plugin) => (
        <PluginSeatFrame
          key={`${plugin.id} ${plugin.content_hash}`}
          {...{ plugin, slot }}
          most={seatFrameHeightCap(slot, drawing)}
          onAnswer={(draws) => note(plugin.id, draws)}
        />
      ))}
    </section>
  )
}

export const PluginDock = (): ReactNode => <PluginSeat slot="conversation.composer.dock" />
