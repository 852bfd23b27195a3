import type { PluginRecord } from '#core/engine/plugins.ts'
import type { PluginSlot } from '#core/plugins/slots.ts'
import { pluginDeclaredSeats } from '#renderer/apps/seats/eligible.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/** The places of the window in which plugins can draw. */
const PLUGIN_SEAT_WORDS: Partial<Record<PluginSlot, TextKey>> = {
  'customize.plugins.detail': 'plugins.seat.detail',
  'conversation.composer.dock': 'plugins.seat.composer',
  'conversation.chat.node': 'plugins.seat.conversation',
  'workpane.panel': 'plugins.seat.workpane',
  'sidebar.section': 'plugins.seat.sidebar',
}

/** Where it draws, in words. */
export const placesOf = (plugin: Pick<PluginRecord, 'ui'>): string[] =>
  pluginDeclaredSeats(plugin).flatMap((slot) => (PLUGIN_SEAT_WORDS[slot] ? translate(PLUGIN_SEAT_WORDS[slot]) : []))
