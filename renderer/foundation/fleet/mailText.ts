/** Names and texts of what agents write to each other: none of it is the person's, and all of it has bounds. */
import { utf8Length } from '#core/web.ts'

export const longestMail = 2048
export const longestMailLabel = 64

export const isMailThreadId = (text: string): boolean =>
  /^[A-Za-z0-9_.:@-]{1,128}$/.test(text) && text !== '.' && !text.includes('..')

export const isMailMessageId = (text: string): boolean => /^mail_[A-Za-z0-9_-]{1,75}$/.test(text)

export const newMailMessageId = (): string => `mail_${crypto.randomUUID().replaceAll('-', '')}`

export const isFleetCursor = (cursor: string | null | undefined): cursor is string =>
  /^fev1_[A-Za-z0-9_]{1,91}$/.test(cursor ?? '')

/** As much of it from the start as takes at most `most` bytes, in whole characters. */
export function clipUtf8(text: string, most: number): string {
  if (utf8Length(text) <= most) return text
  let [bytes, end] = [0, 0]
  for (const character of text) {
    bytes += utf8Length(character)
    if (bytes > most) break
    end += character.length
  }
  return text.slice(0, end).trimEnd()
}

/** Without what could move a cursor or ring a bell. */
export function sanitizeMailText(text: string, most: number, { lines = false } = {}): string {
  const kept = lines ? '\n\t' : ''
  const clean = text
    .replaceAll('\r', '')
    .replace(/[\0-\x1f\x7f-\x9f]/g, (character) => (kept.includes(character) ? character : ' '))
  return clipUtf8(clean.trim(), most)
}
