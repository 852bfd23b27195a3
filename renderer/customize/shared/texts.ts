/** How lists of Customize name things that have no name of their own, and how they are searched. */

/** "agent-planner" as "Agent planner". What is written in capitals stays so. */
export function readableId(text: string): string {
  const words = text.replace(/[-_.]+/g, ' ').trim()
  return words ? words[0]!.toUpperCase() + words.slice(1) : text
}

/** Whether each word of the search occurs somewhere in the fields. */
export function matchesEveryWord(search: string, fields: readonly (string | null | undefined)[]): boolean {
  const text = fields.join(' ').toLocaleLowerCase()
  return search
    .trim()
    .toLocaleLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word))
}
