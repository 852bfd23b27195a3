/** Whom a message in a conversation of several people is for. */

const escaped = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

/** As one word: no address, no path, no package, and not "@Mira’s". */
const isNamed = (text: string, name: string) =>
  new RegExp(`(?<![\\p{L}\\p{N}._%+-])@${escaped(name)}(?![\\p{L}\\p{N}_/@-]|[.'’]\\p{L})`, 'iu').test(text)

/** It names somebody of `others`, by first name or in full, and not the Vuzez. */
export function isForPeople(text: string, others: readonly string[]): boolean {
  if (!text.includes('@')) return false
  const words = text.normalize('NFC')
  const names = others.flatMap((name) => {
    const whole = name.normalize('NFC').trim()
    return whole ? [whole, whole.split(/\s/, 1)[0]!] : []
  })
  return !isNamed(words, 'vuzez') && names.some((name) => isNamed(words, name))
}
