/** How lists of Customize name things that have no name of their own, and how they are searched. */

/** "developer-tools" as "Developer tools". What is written in capitals stays so. */
export function humanizeWords(text: string): string {
  const words = text.replace(/[-_]+/g, ' ').trim()
  return words ? words[0]!.toUpperCase() + words.slice(1) : text
}

/** The same for names, where dots part words too. */
export const readableId = (text: string): string => humanizeWords(text.replace(/[-_.]+/g, '-'))

/** Whether each word of the search occurs somewhere in the fields. */
export function matchesEveryWord(search: string, fields: readonly (string | null | undefined)[]): boolean {
  const text = fields.join(' ').toLocaleLowerCase()
  return search
    .trim()
    .toLocaleLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word))
}
