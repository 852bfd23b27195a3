/** The tree as the rows that are drawn. */
import type { ChangedFileEntry } from '#renderer/foundation/state/workspace/types.ts'
import type { TreeState } from './fileTree.ts'
import { byName, type FileEntry, fileName } from './listing.ts'

export interface EntryRow {
  entry: FileEntry
  /** 1 at the top. */
  level: number
  /** Which one it is in its folder, from 1, and of how many. */
  at: number
  of: number
}

/** Stands where the first file of an open folder would. */
export interface StatusRow {
  folder: string
  status: 'loading' | 'failed' | 'empty'
  level: number
}

export type TreeRow = EntryRow | StatusRow

export const isEntryRow = (row: TreeRow | undefined): row is EntryRow => row !== undefined && 'entry' in row
export const pathOfRow = (row: TreeRow): string => (isEntryRow(row) ? row.entry.path : row.folder)

export function treeRows({ listings, open }: Pick<TreeState, 'listings' | 'open'>): TreeRow[] {
  const rows: TreeRow[] = []
  function add(folder: string, level: number) {
    const listed = listings.get(folder) ?? 'loading'
    if (typeof listed === 'string') return void rows.push({ folder, status: listed, level })
    const { entries } = listed
    if (entries.length === 0) rows.push({ folder, status: 'empty', level })
    for (const [index, entry] of entries.entries()) {
      rows.push({ entry, level, at: index + 1, of: entries.length })
      if (entry.dir && open.has(entry.path)) add(entry.path, level + 1)
    }
  }
  add('', 1)
  return rows
}

export interface Filter {
  query: string
  changedOnly: boolean
  changed: ReadonlyMap<string, ChangedFileEntry>
  /** Paths that the Engine has found for what is typed. */
  found: readonly string[]
}

/** Files alone, one below the other. Those that changed are there even if nobody has opened their folder. */
export function filteredRows(listings: TreeState['listings'], filter: Filter): EntryRow[] {
  const { changedOnly, changed } = filter
  const query = filter.query.trim().toLowerCase()
  const paths = new Set(changed.keys())
  if (!changedOnly) {
    for (const path of filter.found) paths.add(path)
    for (const listed of listings.values()) {
      if (typeof listed === 'object') for (const { path, dir } of listed.entries) if (!dir) paths.add(path)
    }
  }
  const shown = [...paths].filter((path) => path.toLowerCase().includes(query)).sort(byName)
  return shown.map((path, index) => ({
    entry: { name: fileName(path), path, dir: false },
    ...{ level: 1, at: index + 1, of: shown.length },
  }))
}
