/** What the list knows of its rows beside what is listed. It is forgotten with the list. */
import { createStore, type StoreApi } from 'zustand/vanilla'

export interface RowMarks {
  /** Changes that were made, until the listing shows them. `over` is the title that was listed before. */
  renamed: ReadonlyMap<string, { title: string; over: string | undefined }>
  archived: ReadonlyMap<string, boolean>
  /** Archived at the platform, which then no longer lists them: only this tells whom to ask. */
  platformArchived: ReadonlySet<string>
  /** Being marked as read. */
  marking: ReadonlySet<string>
  exiting: ReadonlySet<string>
  /** The one row that is being renamed, and the one that asks whether to delete it. */
  editing: string | null
  confirming: string | null
  /** The one whose menu is open. */
  menu: string | null
}

export type MarksStore = StoreApi<RowMarks>

export const createMarks = (): MarksStore =>
  createStore<RowMarks>(() => ({
    renamed: new Map(),
    archived: new Map(),
    platformArchived: new Set(),
    marking: new Set(),
    exiting: new Set(),
    editing: null,
    confirming: null,
    menu: null,
  }))

export function mark(marks: MarksStore, name: 'platformArchived' | 'marking' | 'exiting', ids: string[], on: boolean) {
  const before = [...marks.getState()[name]]
  marks.setState({ [name]: new Set(on ? [...before, ...ids] : before.filter((id) => !ids.includes(id))) })
}

interface Listing {
  title(id: string): string | undefined
  archived(id: string): boolean | undefined
}

/** Once the listing has caught up it has the word again: another window may make the next change. */
export function dropSettledChanges(marks: MarksStore, listing: Listing): void {
  const before = marks.getState()
  const renamed = new Map([...before.renamed].filter(([id, { over }]) => listing.title(id) === over))
  const archived = new Map([...before.archived].filter(([id, flag]) => listing.archived(id) !== flag))
  if (renamed.size < before.renamed.size || archived.size < before.archived.size) marks.setState({ renamed, archived })
}
