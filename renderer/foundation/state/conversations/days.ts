import { formatMonthDay } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

const dayMs = 24 * 60 * 60 * 1000

const midnight = (time: number) => new Date(time).setHours(0, 0, 0, 0)

/** "Today", "Yesterday", "Mar 3"; empty for what is no time. */
export function formatDay(text: string | null, now = Date.now()): string {
  const time = Date.parse(text ?? '')
  if (Number.isNaN(time)) return ''
  // Days have 23 or 25 hours too.
  const days = Math.round((midnight(now) - midnight(time)) / dayMs)
  if (days <= 0) return translate('nav.today')
  if (days === 1) return translate('nav.yesterday')
  return formatMonthDay(time)
}
