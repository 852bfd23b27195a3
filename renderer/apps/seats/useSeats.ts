import { useState } from 'react'
import { type PluginSeatName, pluginsIn, seatAllowances, seatFrameHeightCap } from './eligible.ts'
import { useSeatPlugins } from './usePlugins.ts'

/** The plugins that may draw in a place of the window, and how tall each may be. */
export function useSeats(slot: PluginSeatName) {
  const plugins = pluginsIn(slot, useSeatPlugins())
  const [silent, setSilent] = useState<ReadonlySet<string>>(new Set())
  const shown = seatAllowances(plugins, silent, slot)
  return {
    shown,
    most: seatFrameHeightCap(slot, shown.filter(({ id }) => !silent.has(id)).length),
    /** Whoever has nothing to show leaves its place to the next. */
    note(id: string, draws: boolean) {
      setSilent((before) => {
        if (before.has(id) !== draws) return before
        return draws ? new Set([...before].filter((other) => other !== id)) : new Set(before).add(id)
      })
    },
  }
}
