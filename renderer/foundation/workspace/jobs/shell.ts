/** What comes from elsewhere, in a command line for a POSIX shell. */

/** One word, whatever is in it. */
export const shellQuote = (word: string): string => `'${word.replaceAll("'", "'\\''")}'`

/** A branch's name that no program takes for an option. */
export function isSafeRefArgument(text: string): boolean {
  const name = text.trim()
  return name !== '' && !name.startsWith('-') && !/[\0\r\n]/.test(name)
}
