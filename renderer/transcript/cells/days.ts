import { formatDay } from '#renderer/foundation/state/conversations/days.ts'
import { formatClockTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { TRAITS, type TranscriptCell } from './kinds.ts'

/** A line before the first message of each day. */
export function insertDaySeparators(
  cells: readonly TranscriptCell[],
  at: (entryId: string) => string | null,
): TranscriptCell[] {
  const withDays: TranscriptCell[] = []
  let label = ''
  // Naming a day is slow, and thousands of messages share a few.
  let day = { from: 0, until: 0 }

  for (const cell of cells) {
    const time = TRAITS[cell.kind].dated ? at(cell.id) : null
    const ms = time ? Date.parse(time) : Number.NaN
    if (ms < day.from || ms >= day.until) {
      day = { from: new Date(ms).setHours(0, 0, 0, 0), until: new Date(ms).setHours(24, 0, 0, 0) }
      const before = label
      label = formatDay(time)
      if (label !== before) {
        const text = translate('day.at', { day: label, time: formatClockTime(time) })
        withDays.push({ kind: 'day', id: `day:${cell.id}`, text })
      }
    }
    withDays.push(cell)
  }
  return withDays
}
