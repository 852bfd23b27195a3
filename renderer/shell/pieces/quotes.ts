/** The forms in which a text is quoted into the composer. */

export const quoteLines = (text: string): string => `> ${text.replace(/\r?\n/g, '\n> ')}`

export const quoteForComposer = (text: string): string => `${quoteLines(text.trim())}\n\n`

/** Between fences that nothing in the code can close. */
export function fenced(code: string, lang = ''): string {
  const longestRun = (code.match(/`+/g) ?? []).reduce((longest, run) => Math.max(longest, run.length), 0)
  const fence = '`'.repeat(Math.max(3, longestRun + 1))
  return `${fence}${lang}\n${code}\n${fence}`
}

export function fenceText(text: string): string {
  const code = text.replaceAll('\r\n', '\n').replace(/(?<!\n)\n+$/, '')
  return code.trim() ? `${fenced(code)}\n\n` : ''
}
