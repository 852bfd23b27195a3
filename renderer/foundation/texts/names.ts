/** How things are called that have no name but one made for programs. */

function asWords(name: string, gaps: RegExp): string {
  const words = name.replace(gaps, ' ').trim()
  return words ? words[0]!.toUpperCase() + words.slice(1) : name
}

/** "release-notes_2" as "Release notes 2". What is written in capitals stays so. */
export const humanizeWords = (name: string): string => asWords(name, /[-_]+/g)

/** The same for ids, where dots part words too. */
export const readableId = (id: string): string => asWords(id, /[-_.]+/g)
