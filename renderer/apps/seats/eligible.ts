/** Which plugins may draw, where, and how much room each gets. */
import type { PluginRecord } from '#core/engine/plugins.ts'
import { isPluginSlot, type PluginSlot } from '#core/plugins/slots.ts'
import { pluginReviewState } from '#renderer/apps/records/plugins.ts'

type Seated = Pick<PluginRecord, 'ui'>

/** Where it draws, as it says itself. */
export const pluginDeclaredSeats = ({ ui }: Seated): readonly PluginSlot[] => (ui?.seats ?? []).filter(isPluginSlot)

/** Those that are on, and that the person has looked at. */
export const uiEligiblePlugins = (plugins: readonly PluginRecord[] | null): readonly PluginRecord[] =>
  (plugins ?? []).filter((plugin) => plugin.active && plugin.enabled && pluginReviewState(plugin) === null)

export const pluginsIn = (slot: PluginSlot, plugins: readonly PluginRecord[] | null): readonly PluginRecord[] =>
  uiEligiblePlugins(plugins).filter((plugin) => pluginDeclaredSeats(plugin).includes(slot))

/** It is on, but not what the person has looked at any more. */
export const awaitsReview = (plugin: PluginRecord): boolean => plugin.enabled && pluginReviewState(plugin) === 'changed'

/** The places of a main window. `frames`: so many draw at once; `tallest`, `total`: pixels for one, and for all. */
export const PLUGIN_SEAT_LIMITS = {
  'conversation.composer.dock': { frames: 3, tallest: 240, total: 360 },
  'conversation.chat.node': { frames: 3, tallest: 480, total: 720 },
  'workpane.panel': { frames: 4, tallest: 720, total: 720 },
  'sidebar.section': { frames: 3, tallest: 240, total: 360 },
  'command.row': { frames: 3, tallest: 240, total: 360 },
} as const satisfies Partial<Record<PluginSlot, object>>

export type PluginSeatName = keyof typeof PLUGIN_SEAT_LIMITS

export const seatFrameHeightCap = (seat: PluginSeatName, drawing: number): number => {
  const { tallest, total } = PLUGIN_SEAT_LIMITS[seat]
  return Math.max(16, Math.floor(Math.min(tallest, total / Math.max(drawing, 1))))
}

/** In their order. One that has nothing to show leaves its place to the next. */
export function seatAllowances<Plugin extends { id: string }>(
  plugins: readonly Plugin[],
  silent: ReadonlySet<string>,
  seat: PluginSeatName,
) {
  let free: number = PLUGIN_SEAT_LIMITS[seat].frames
  return plugins.filter(({ id }) => silent.has(id) || free-- > 0)
}
