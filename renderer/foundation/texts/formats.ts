/** Numbers, times and lists as the person's language writes them. */
import { clockTimes, dollars, narrowUnits, numbers, relativeTimes, shortDates } from './formatters.ts'
import { getLocale, translate } from './texts.ts'

/** Milliseconds since 1970, or the text of a date. */
export type Moment = number | string | Date

const second = 1000
const minute = 60 * second
const hour = 60 * minute
const day = 24 * hour

export const formatNumber = (value: number, locale = getLocale()): string => numbers(locale, null).format(value)

/** A single reply may cost a fraction of a cent: the smaller the amount, the more digits. */
export function formatUsd(amount: number, locale = getLocale()): string {
  return dollars(locale, amount >= 1 ? 'cents' : amount > 0 && amount < 0.0001 ? 'tiny' : 'small').format(amount)
}

/** Where amounts stand below each other, or are set by the person: always to the cent. */
export const formatDollars = (amount: number, locale = getLocale()): string => dollars(locale, 'cents').format(amount)

/** How long something took: "59 s", "2 min 5 s", "1 h 0 min". */
export function formatDuration(milliseconds: number, locale = getLocale()): string {
  const s = Math.max(0, Math.round(milliseconds / second))
  if (s < 60) return translate('duration.s', { s }, locale)
  const m = Math.floor(s / 60)
  if (m < 60) return translate('duration.m_s', { m, s: s % 60 }, locale)
  return translate('duration.h_m', { h: Math.floor(m / 60), m: m % 60 }, locale)
}

/** Hours and minutes, 00:00 to 23:59; nothing for no moment. */
export function formatClockTime(moment: Moment | null | undefined, locale = getLocale()): string {
  const time = timeOf(moment)
  return time === null ? '' : clockTimes(locale, null).format(localFields(time))
}

const steps = [
  ['second', 60],
  ['minute', 60],
  ['hour', 24],
  ['day', 30],
  ['month', 12],
  ['year', Number.POSITIVE_INFINITY],
] as const

/** "3 minutes ago", "yesterday", "in 2 months". */
export function formatRelativeTime(
  moment: Moment | null | undefined,
  now: Moment = Date.now(),
  locale = getLocale(),
): string | null {
  const time = timeOf(moment)
  const from = timeOf(now)
  if (time === null || from === null) return null
  let distance = (time - from) / second
  for (const [unit, size] of steps) {
    if (Math.abs(distance) < size) return relativeTimes(locale, null).format(Math.round(distance), unit)
    distance /= size
  }
  return null
}

const ages = [
  ['minute', minute, 60],
  ['hour', hour, 24],
  ['day', day, 7],
] as const

/** The age of a row in a list, as short as it can be said: "now", "5m", "2d", then the date. */
export function formatAge(
  moment: Moment | null | undefined,
  now: Moment = Date.now(),
  locale = getLocale(),
): string | null {
  const time = timeOf(moment)
  const from = timeOf(now)
  if (time === null || from === null) return null
  const age = Math.max(0, from - time)
  if (age < minute) return relativeTimes(locale, null).format(0, 'second')
  for (const [unit, size, limit] of ages) {
    const count = Math.floor(age / size)
    if (count < limit) return narrowUnits(locale, unit).format(count)
  }
  const sameYear = new Date(time).getFullYear() === new Date(from).getFullYear()
  return shortDates(locale, sameYear ? undefined : 'numeric').format(localFields(time))
}

/** "Mar 3", whatever the year. */
export const formatMonthDay = (time: number, locale = getLocale()): string =>
  shortDates(locale, undefined).format(localFields(time))

/** The time of today, and of another day with its date. */
export function formatDayTime(moment: Moment | null | undefined, now: Moment = Date.now()): string {
  const time = timeOf(moment)
  if (time === null) return ''
  const isToday = new Date(time).toDateString() === new Date(now).toDateString()
  return isToday
    ? formatClockTime(time)
    : translate('common.pair', { a: formatMonthDay(time), b: formatClockTime(time) })
}

/** "a, b, or c". */
export function formatOrList(items: readonly string[], locale = getLocale()): string {
  if (items.length < 2) return items[0] ?? ''
  if (typeof Intl.ListFormat === 'function') return new Intl.ListFormat(locale, { type: 'disjunction' }).format(items)
  return translate('list.or_two', { a: items.slice(0, -1).join(', '), b: items.at(-1)! }, locale)
}

function timeOf(moment: Moment | null | undefined): number | null {
  const time = moment === null || moment === undefined ? Number.NaN : new Date(moment).getTime()
  return Number.isNaN(time) ? null : time
}

/** What a clock on the wall shows at that time, as if it hung in Greenwich. */
const localFields = (time: number): number => time - new Date(time).getTimezoneOffset() * minute
