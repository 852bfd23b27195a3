/**
 * Narrows a list of projects by the words of a filter, looked for in name, description, folders
 * and owner alike.
 */
interface Searched {
  name?: string | null
  description?: string | null
  folders?: readonly string[]
  owner?: string | null
}

/** Those that have all words of the filter, in their order. */
export function filterProjects<Project extends Searched>(
  projects: readonly Project[],
  filter: string,
): readonly Project[] {
  const words = filter.toLowerCase().split(/\s+/).filter(Boolean)
  // A filter of blanks gives back the very same list.
  if (words.length === 0) return projects
  return projects.filter(({ name, description, folders = [], owner }) => {
    // `join` turns null and undefined into empty text.
    const text = [name, description, ...folders, owner].join(' ').toLowerCase()
    return words.every((word) => text.includes(word))
  })
}
