import { getLocale } from '#renderer/foundation/texts/texts.ts'

const units = ['byte', 'kilobyte', 'megabyte'] as const

/** "900 byte", "1.4 kB"; null for a size that nobody knows. */
export function formatByteSize(bytes: number | null | undefined): string | null {
  if (bytes === null || bytes === undefined || !Number.isFinite(bytes)) return null
  const step = bytes < 1024 ? 0 : bytes < 1024 ** 2 ? 1 : 2
  const options = { style: 'unit', unit: units[step]!, unitDisplay: 'short', maximumFractionDigits: step && 1 } as const
  return new Intl.NumberFormat(getLocale(), options).format(bytes / 1024 ** step)
}

/** To the second: events of a mission follow each other closely. What is no date is shown as it came. */
export function formatEventTime(text: string | null | undefined): string | null {
  if (!text) return null
  const time = new Date(text)
  if (Number.isNaN(time.getTime())) return text
  return new Intl.DateTimeFormat(getLocale(), { timeStyle: 'medium', hourCycle: 'h23' }).format(time)
}
