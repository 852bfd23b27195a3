/** The ways in which rows fall into sections. Rows keep their order within each. */
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import { folderLabel, isTemporaryFolder } from '#renderer/foundation/state/list/folders.ts'
import { CLOUD_ENVIRONMENT, LOCAL_ENVIRONMENT } from '#renderer/foundation/state/list/view.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { Named } from '#renderer/sidebar/slots.ts'

export interface SessionSection<Row> {
  key: string
  /** Empty for one without a heading. */
  label: string
  rows: Row[]
}

export const TEMPORARY_SECTION = 'folder:__temporary'

/**
 * True for the temporary section as well, since its key has the same prefix.
 */
export const isFolderSection = (key: string): boolean => key.startsWith('folder:')

interface Order {
  /** These stand before and after the others, which come as they are first seen. */
  first?: readonly string[]
  last?: string
}

/**
 * The map keeps keys in the order in which they were first seen, and each section takes its label
 * from its first row. Later rows with the same key add only themselves.
 */
function groupBy<Row>(
  rows: readonly Row[],
  sectionOf: (row: Row) => { key: string; label: string },
  { first = [], last }: Order,
): SessionSection<Row>[] {
  const sections = new Map<string, SessionSection<Row>>()
  for (const row of rows) {
    const { key, label } = sectionOf(row)
    const section = sections.get(key) ?? { key, label, rows: [] }
    section.rows.push(row)
    sections.set(key, section)
  }
  // With `first` as a, b and `last` as z, a ranks 0, b 1, z 3 and all others 2. The sort is
  // stable, so those of equal rank stay as first seen.
  const rank = (key: string) => (first.includes(key) ? first.indexOf(key) : first.length + Number(key === last))
  return [...sections.values()].sort((a, b) => rank(a.key) - rank(b.key))
}

/** No sections where no row has a folder to speak of. */
export function groupRowsByFolder<Row extends { folder: string | null }>(
  rows: readonly Row[],
  windowFolder: string | null,
  scratchFolder: string | null,
): SessionSection<Row>[] {
  // Also holds for no rows at all, as `every` is true for an empty list.
  if (rows.every(({ folder }) => !folder || folder === scratchFolder)) return []
  // All temporary folders share one section, and rows without a folder share the key "folder:".
  const sectionOf = ({ folder }: Row) =>
    folder && isTemporaryFolder(folder)
      ? { key: TEMPORARY_SECTION, label: translate('sessions.folder_temporary') }
      : {
          key: `folder:${folder ?? ''}`,
          label: folderLabel(folder, scratchFolder) || translate('sessions.folder_other'),
        }
  // The window's folder is traced to its repository root, so a window in a worktree puts that
  // repository's section first. The scratch folder gets no such place.
  const own = worktreeRepoRoot(windowFolder)
  const first = own && own !== scratchFolder ? [`folder:${own}`] : []
  return groupBy(rows, sectionOf, { first, last: TEMPORARY_SECTION })
}

/**
 * Rows without a project are gathered under one key, which ranks last wherever it was first seen.
 */
export function groupRowsByProject<Row>(rows: readonly Row[], projectOf: (row: Row) => Named | null) {
  const sectionOf = (row: Row) => {
    const { id, name } = projectOf(row) ?? { id: '__none', name: translate('sessions.no_project') }
    return { key: `project:${id}`, label: name }
  }
  return groupBy(rows, sectionOf, { last: 'project:__none' })
}

export function groupRowsByEnvironment<Row>(
  rows: readonly Row[],
  environmentOf: (row: Row) => string,
  labelOf: (environment: string) => string,
) {
  const sectionOf = (row: Row) => ({ key: `env:${environmentOf(row)}`, label: labelOf(environmentOf(row)) })
  // Local comes first, then cloud, then the rest as they were first seen.
  return groupBy(rows, sectionOf, { first: [`env:${LOCAL_ENVIRONMENT}`, `env:${CLOUD_ENVIRONMENT}`] })
}

/** Each row is followed by those that were made from it, one level deeper. Writes each one's level into `depths`. */
export function nestChildRows<Row extends { id: string }>(
  rows: readonly Row[],
  parentOf: (row: Row) => string | null | undefined,
  depths: Map<string, number>,
): Row[] {
  const ids = new Set(rows.map(({ id }) => id))
  const children = new Map<string | null, Row[]>()
  for (const row of rows) {
    const parent = parentOf(row)
    // A row whose parent is missing from `rows`, or is the row itself, counts as top level;
    // otherwise it would never be reached from there.
    const key = parent && parent !== row.id && ids.has(parent) ? parent : null
    children.set(key, [...(children.get(key) ?? []), row])
  }

  const placed = new Set<Row>()
  function placeChildren(parent: string | null, depth: number) {
    for (const row of children.get(parent) ?? []) {
      placed.add(row)
      // A level already in the map is kept, so the first one written wins.
      if (!depths.has(row.id)) depths.set(row.id, depth)
      placeChildren(row.id, depth + 1)
    }
  }
  // Goes depth first: for c, b (made from a) and a, the result is c, a, b with levels 0, 0, 1.
  // Rows in a loop of parents aren't reached from the top, so the recursion ends; they're added
  // afterwards without a level.
  placeChildren(null, 0)
  // The rest are each other's parents.
  return [...new Set([...placed, ...rows])]
}
