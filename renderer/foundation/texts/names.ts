/** How things are called that have no name but one made for programs. */

/** As a text begins that stands by itself. */
export const capitalized = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1)

function asWords(name: string, gaps: RegExp): string {
  const words = name.replace(gaps, ' ').trim()
  return capitalized(words) || name
}

/** "release-notes_2" as "Release notes 2". What is written in capitals stays so. */
export const humanizeWords = (name: string): string => asWords(name, /[-_]+/g)

/** The same for ids, where dots part words too. */
export const readableId = (id: string): string => asWords(id, /[-_.]+/g)
