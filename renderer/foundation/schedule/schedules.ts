/**
 * When work runs that begins by itself: the rule that the Engine keeps ("FREQ=WEEKLY;BYDAY=MO;BYHOUR=9;BYMINUTE=0"), the
 * plan that a form shows, and the words for people. All hours are those of this computer.
 */
import { formatClockTime, formatMonthDay } from '#renderer/foundation/texts/formats.ts'
import { clockTimes, usualClockTimes, weekdays } from '#renderer/foundation/texts/formatters.ts'
import { capitalized } from '#renderer/foundation/texts/names.ts'
import { getLocale, translate, translatePlural } from '#renderer/foundation/texts/texts.ts'

/**
 * Monday must stay first and the weekend last: `slice(0, 5)` takes the weekdays, and the sums in
 * `whenText` and `weekdayName` count from Monday.
 */
export const WEEKDAY_CODES = ['MO', 'TU', 'WE', 'TH', 'FR', 'SA', 'SU'] as const
export type WeekdayCode = (typeof WEEKDAY_CODES)[number]

export const scheduleRepeats = ['daily', 'weekdays', 'weekly', 'hours'] as const

export interface SchedulePlan {
  repeat: (typeof scheduleRepeats)[number]
  /** "09:00"; counts unless it repeats after some hours. */
  time: string
  /** Of each week. */
  day: WeekdayCode
  /**
   * Counts only when `repeat` is 'hours'. Writing the rule rounds it and keeps it from 1 to 24.
   */
  hours: number
}

/**
 * Also fills the fields that a rule says nothing of when `rruleToPlan` reads it.
 */
export const DEFAULT_SCHEDULE_PLAN: SchedulePlan = { repeat: 'daily', time: '09:00', day: 'MO', hours: 4 }

/**
 * NaN would pass through both limits, which is why `readTime` turns it into 0 first.
 */
const between = (least: number, value: number, most: number) => Math.min(most, Math.max(least, value))
const twoDigits = (value: number) => `${value}`.padStart(2, '0')
const isWeekday = (code: string | undefined): code is WeekdayCode => WEEKDAY_CODES.includes(code as WeekdayCode)

/**
 * Bad input gives a valid time, never an error: "25:70" becomes 23:59, "8" becomes 8:00 and an
 * empty text 0:00.
 */
function readTime(text: string): [hour: number, minute: number] {
  const [hour = '9', minute = '0'] = text.split(':')
  return [between(0, Number(hour) || 0, 23), between(0, Number(minute) || 0, 59)]
}

// Rules ------------------------------------------------------------------------------------------------------------------

function daysOf({ repeat, day }: SchedulePlan): readonly WeekdayCode[] {
  if (repeat === 'weekly') return [day]
  return repeat === 'weekdays' ? WEEKDAY_CODES.slice(0, 5) : WEEKDAY_CODES
}

/**
 * The order of the parts and the numbers without leading zeros are fixed, because
 * `rruleRoundTrips` compares whole texts. A weekly plan for TH at "09:05" gives
 * FREQ=WEEKLY;BYDAY=TH;BYHOUR=9;BYMINUTE=5.
 */
export function planToRrule(plan: SchedulePlan): string {
  if (plan.repeat === 'hours') return `FREQ=HOURLY;INTERVAL=${between(1, Math.round(plan.hours), 24)}`
  const [hour, minute] = readTime(plan.time)
  return `FREQ=WEEKLY;BYDAY=${daysOf(plan).join(',')};BYHOUR=${hour};BYMINUTE=${minute}`
}

/**
 * Keys are read in any case, values as they stand. A piece without "=" is skipped, and of a
 * repeated key the last counts.
 */
function readRule(rule: string) {
  const parts = new Map<string, string>()
  for (const piece of rule.split(';')) {
    const [key = '', value] = piece.split('=')
    if (key && value !== undefined) parts.set(key.trim().toUpperCase(), value.trim())
  }
  // Splitting an empty text gives one empty entry, which would otherwise count as a day.
  const days = (parts.get('BYDAY') ?? '').split(',').filter(Boolean)
  // "Daily" is how others write a week with all its days.
  const isDaily = parts.get('FREQ') === 'DAILY' && intervalOf(parts) === 1
  // Changed in the map itself, so both readers of a rule need to know only WEEKLY. A daily rule
  // with INTERVAL=2 stays DAILY and ends as a custom schedule.
  if (isDaily) parts.set('FREQ', 'WEEKLY')
  // A daily rule that names days keeps them: with BYDAY=MO it is a plain Monday.
  return { parts, days: isDaily && !days.length ? WEEKDAY_CODES : days }
}

/**
 * A missing interval, 0 and anything that is no number count as 1.
 */
const intervalOf = (parts: ReadonlyMap<string, string>) => Number(parts.get('INTERVAL')) || 1

/** The nearest that the form can show. Whether it is the same tells `rruleRoundTrips`. */
export function rruleToPlan(rule: string): SchedulePlan {
  const { parts, days } = readRule(rule)
  // The interval isn't limited here. INTERVAL=30 gives a plan of 30 hours, which is written as 24,
  // and so the rule doesn't round-trip.
  if (parts.get('FREQ') === 'HOURLY') return { ...DEFAULT_SCHEDULE_PLAN, repeat: 'hours', hours: intervalOf(parts) }
  // Without BYHOUR it is 9. A list such as "9,17" is no number and becomes 0, which again differs
  // from the rule once written.
  const [hour, minute] = [Number(parts.get('BYHOUR') ?? 9) || 0, Number(parts.get('BYMINUTE') ?? 0) || 0]
  const time = `${twoDigits(hour)}:${twoDigits(minute)}`
  if (days.length === 7) return { ...DEFAULT_SCHEDULE_PLAN, time }
  // No days at all, or several such as SA,SU, end here as weekdays: a near guess, not the same
  // rule.
  if (days.length !== 1) return { ...DEFAULT_SCHEDULE_PLAN, repeat: 'weekdays', time }
  // A single day that is no plain code, such as 1FR, leaves the default Monday.
  return { ...DEFAULT_SCHEDULE_PLAN, repeat: 'weekly', time, ...(isWeekday(days[0]) && { day: days[0] }) }
}

/** Models write a plain "daily" for what people ask, and nobody shall meet that as a rule of their own. */
const plainly = (rule: string) =>
  rule.replace(/^FREQ=DAILY;(?=BYHOUR=\d+;BYMINUTE=\d+$)/, `FREQ=WEEKLY;BYDAY=${WEEKDAY_CODES.join(',')};`)

/**
 * Compares text, not meaning: the same parts in another order give false.
 * FREQ=DAILY;BYHOUR=7;BYMINUTE=5 is planned as daily at 07:05 and written with all seven days,
 * just as `plainly` spells it, so it gives true. With BYHOUR=07 it would be false, for 7 is
 * written.
 */
export const rruleRoundTrips = (rule: string): boolean => planToRrule(rruleToPlan(rule)) === plainly(rule)

// Words ------------------------------------------------------------------------------------------------------------------

/** They say that it happens less often than its days and hours tell. */
const limits = ['COUNT', 'UNTIL', 'BYMONTH', 'BYWEEKNO', 'BYYEARDAY', 'BYMONTHDAY', 'BYSETPOS']

/**
 * A missing part counts as one number; "9,17" and an empty value don't.
 */
const isOneNumber = (value = '0') => /^\d+$/.test(value)

/**
 * Goes from the single moment to hours to days, and whatever fits none of them is called custom.
 * Unlike `rruleRoundTrips` it doesn't mind the order of parts or days.
 */
export function describeRrule(rule: string): string {
  const { parts, days } = readRule(rule)
  const at = parts.get('AT')
  const kind = parts.get('FREQ')
  if (kind === 'ONCE' && at) return translate('routines.when.once', { time: whenText(at) })

  const [hour, minute] = [parts.get('BYHOUR'), parts.get('BYMINUTE')]
  const isPlain = isOneNumber(hour) && isOneNumber(minute) && !limits.some((limit) => parts.has(limit))
  // An hourly rule bound to certain days or hours isn't simply "every so many hours", so it falls
  // through to custom.
  if (isPlain && kind === 'HOURLY' && !parts.has('BYDAY') && hour === undefined) {
    return translatePlural('routines.when.hours', intervalOf(parts))
  }
  if (isPlain && kind === 'WEEKLY' && intervalOf(parts) === 1) {
    // The formatter takes a moment, so hour and minute are put on a fixed UTC day: 17 and 30 read
    // "17:30".
    const time = clockTimes(getLocale(), null).format(Date.UTC(2024, 0, 1, Number(hour ?? 0), Number(minute ?? 0)))
    if (days.length === 7) return translate('routines.when.daily', { time })
    // Five entries that include all five weekdays leave no room for another day, so their order is
    // free.
    if (days.length === 5 && WEEKDAY_CODES.slice(0, 5).every((day) => days.includes(day))) {
      return translate('routines.when.weekdays', { time })
    }
    const [day] = days
    if (days.length === 1 && isWeekday(day)) return translate('routines.when.weekly', { day: weekdayName(day), time })
  }
  return translate('routines.when.custom')
}

const dayMs = 86_400_000
/**
 * Local midnight, as `setHours` works in the computer's own zone and returns the moment as a
 * number.
 */
const midnightOf = (time: number) => new Date(time).setHours(0, 0, 0, 0)

/** "Tomorrow, 08:00"; nothing for no moment. */
export function whenText(moment: string | null | undefined, now = Date.now()): string {
  const at = Date.parse(moment ?? '')
  if (Number.isNaN(at)) return ''
  const time = formatClockTime(at)
  // Between two local midnights there may be 23 or 25 hours. Rounding makes 23 / 24 a whole day;
  // cutting off would make it 0.
  const days = Math.round((midnightOf(at) - midnightOf(now)) / dayMs)
  if (days === 0) return translate('routines.at.today', { time })
  if (days === 1) return translate('routines.at.tomorrow', { time })
  if (days === -1) return translate('routines.at.yesterday', { time })
  // `getDay` counts from Sunday as 0, the codes from Monday: Sunday gives (0 + 6) % 7 = 6, which
  // is SU.
  const weekday = WEEKDAY_CODES[(new Date(at).getDay() + 6) % 7]!
  // Up to six days away, in either direction, the weekday is named; from seven on the date is.
  const day = Math.abs(days) < 7 ? capitalized(weekdayName(weekday)) : formatMonthDay(at)
  return translate('routines.at.day', { day, time })
}

/** The first day of 2024 was a Monday. */
export const weekdayName = (code: WeekdayCode): string =>
  weekdays(getLocale(), null).format(Date.UTC(2024, 0, 1 + WEEKDAY_CODES.indexOf(code)))

/** "CET"; nothing where the system can't tell. */
export function shortTimeZoneName(): string {
  try {
    const parts = new Intl.DateTimeFormat(undefined, { timeZoneName: 'short' }).formatToParts()
    return parts.find(({ type }) => type === 'timeZoneName')?.value ?? ''
  } catch {
    return ''
  }
}

// What a form offers -----------------------------------------------------------------------------------------------------

interface Choice {
  value: string
  label: string
}

/** Each half hour, and the time that holds now. */
export function timeChoices(current: string): Choice[] {
  // Entry 19 is hour 9 and odd, hence "09:30". The set keeps a current time on the half hour from
  // being listed twice.
  const times = new Set(Array.from({ length: 48 }, (_, half) => `${twoDigits(half >> 1)}:${half % 2 ? '30' : '00'}`))
  if (/^\d\d:\d\d$/.test(current)) times.add(current)
  const clock = usualClockTimes(getLocale(), null)
  // Zero-padded times sort rightly as text. The value stays in this form for the plan, while the
  // label follows the language.
  return [...times].sort().map((value) => ({ value, label: clock.format(Date.UTC(2024, 0, 1, ...readTime(value))) }))
}

export function hourChoices(current: number): Choice[] {
  const hours = new Set([1, 2, 4, 8, 12])
  const own = Math.round(current)
  // An interval outside a day isn't offered, while 6 gives 1, 2, 4, 6, 8, 12.
  if (own >= 1 && own <= 24) hours.add(own)
  return [...hours]
    .sort((a, b) => a - b)
    .map((n) => ({ value: `${n}`, label: translatePlural('routines.when.hours', n) }))
}
