import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import type { Moment } from '#renderer/foundation/texts/formats.ts'

/** "Mar 3", in the language of the page. Empty for what is no date. */
export function formatShortDate(moment: Moment): string {
  const date = new Date(moment)
  if (Number.isNaN(date.getTime())) return ''
  return date.toLocaleDateString(document.documentElement.lang || undefined, { month: 'short', day: 'numeric' })
}

/** The key of the text that says where the Vuzez lives. */
export function vuzezLivesLabel() {
  if (!HOST_CAN.thisComputer) return 'settings.row.cloud'
  return isMac ? 'your_vuzez.lives.this_mac' : 'your_vuzez.lives.this_computer'
}
