/** What a person wants done again and again, in a few plain words. */
export interface Wish {
  rrule: string
  prompt: string
}

/** What the composer puts before the words of somebody who sets up an automation: a line, and how the field begins. */
const asked = /^(?:set up an automation(?::\s*|\b[^\n]*(?:\n\s*|$)))+/i

const days = ['MO', 'TU', 'WE', 'TH', 'FR', 'SA', 'SU']
const names = ['monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday', 'sunday']
const hours: Record<string, number> = { morning: 9, afternoon: 15, evening: 18, night: 22 }
const part = Object.keys(hours).join('|')
const every = new RegExp(
  `^every\\s+(?:(?:(\\d+)\\s+)?hours?|(day|weekday|${part}|${names.join('|')})s?)(?:\\s+(${part}))?(?:\\s+at\\s+(\\d{1,2})(?::(\\d\\d))?\\s*([ap]m)?)?\\b[\\s,:]*([\\s\\S]*)$`,
  'i',
)

/** Null when nothing is wanted by itself; without a rule when it isn't said what or when. */
export function readWish(text: string): Wish | { rrule: null } | null {
  const wanted = text.replace(asked, '').trim()
  const found = every.exec(wanted)
  if (!found) return wanted === text.trim() ? null : { rrule: null }
  const [, count, day = '', time = '', hour, minute = '0', half = '', prompt = ''] = found
  if (!prompt) return { rrule: null }
  if (!day) return { rrule: `FREQ=HOURLY;INTERVAL=${count ?? 1}`, prompt }
  const given = hour === undefined ? (hours[(time || day).toLowerCase()] ?? 9) : Number(hour)
  const at = half ? (given % 12) + (half.toLowerCase() === 'pm' ? 12 : 0) : given
  const name = names.indexOf(day.toLowerCase())
  const on = /^weekday/i.test(day) ? days.slice(0, 5) : name < 0 ? days : [days[name]]
  return { rrule: `FREQ=WEEKLY;BYDAY=${on.join(',')};BYHOUR=${at};BYMINUTE=${Number(minute)}`, prompt }
}
