/** The tree of a folder: which folders are open, what is known of them, and where the person is in it. */
import { createStore } from 'zustand/vanilla'
import { latest } from '#renderer/foundation/latest.ts'
import type { EditorPlace } from '#renderer/panes/editor/place.ts'
import { type FileListing, folderOf, foldersAround, readListing } from './listing.ts'

export type Listed = FileListing | 'loading' | 'failed'

export interface TreeState {
  /** By path; the folder itself is "". */
  listings: ReadonlyMap<string, Listed>
  open: ReadonlySet<string>
  /** The row that has the keyboard, or had it last. */
  focused: string | null
  takesFocus: boolean
  query: string
  changedOnly: boolean
  /** What is being made, and in which folder. */
  making: { kind: 'file' | 'folder'; folder: string } | null
}

/** The folder that is meant where a row is: itself, or the one in which its file lies. */
export function folderAt(listings: TreeState['listings'], path: string | null): string {
  if (path === null) return ''
  const around = listings.get(folderOf(path))
  const isFolder = typeof around === 'object' && around.entries.some((entry) => entry.dir && entry.path === path)
  return isFolder || listings.has(path) ? path : folderOf(path)
}

export type FileTree = ReturnType<typeof createFileTree>

export function createFileTree(first: EditorPlace) {
  let place = first
  const store = createStore<TreeState>(() => ({
    listings: new Map(),
    open: new Set(),
    focused: null,
    takesFocus: false,
    query: '',
    changedOnly: false,
    making: null,
  }))
  const { getState: now, setState: set } = store
  const questions = new Map<string, ReturnType<typeof latest>>()

  const isListed = (folder: string) => typeof now().listings.get(folder) === 'object'
  const put = (folder: string, listed: Listed) => set({ listings: new Map(now().listings).set(folder, listed) })

  /** What is shown stays until there is something newer. */
  async function load(folder: string) {
    const begin = questions.get(folder) ?? latest()
    questions.set(folder, begin)
    const isLatest = begin()
    if (!isListed(folder)) put(folder, 'loading')
    const listed = await readListing(place, folder)
    if (!isLatest() || (listed === 'away' && isListed(folder))) return
    put(folder, listed === 'away' ? 'failed' : listed)
  }

  function openFolders(folders: readonly string[]) {
    set({ open: new Set([...now().open, ...folders]) })
    for (const folder of folders) void load(folder)
  }

  const reload = () => ['', ...now().open].forEach((folder) => void load(folder))

  return {
    store,
    load,
    reload,

    /** The same folders stay open there. */
    moveTo(next: EditorPlace) {
      if (next === place) return
      place = next
      reload()
    },

    toggle(folder: string) {
      if (!now().open.has(folder)) return openFolders([folder])
      const open = new Set(now().open)
      open.delete(folder)
      set({ open })
    },

    collapseAll() {
      set({ open: new Set(), focused: now().focused?.split('/')[0] ?? null })
    },

    /** `takes`: the row also gets the keyboard, as soon as it is drawn. */
    focus(focused: string, takes = false) {
      if (now().focused !== focused || now().takesFocus !== takes) set({ focused, takesFocus: takes })
    },

    /** Ends what stands above the tree, and goes on in there. */
    leave() {
      const root = now().listings.get('')
      const first = typeof root === 'object' ? root.entries[0]?.path : undefined
      const focused = now().focused ?? first ?? null
      set({ making: null, query: '', changedOnly: false, focused, takesFocus: true })
    },

    filter: (filter: Partial<Pick<TreeState, 'query' | 'changedOnly'>>) => set({ ...filter, takesFocus: false }),

    /** The whole tree shows then: what is made stands in it. */
    make(kind: 'file' | 'folder', folder: string) {
      set({ making: { kind, folder }, query: '', changedOnly: false })
      if (folder) openFolders([...foldersAround(folder), folder])
    },

    /** An editor shows new files, and has the keyboard then. */
    made(path: string) {
      const isFolder = now().making?.kind === 'folder'
      set({ making: null, focused: path, takesFocus: isFolder })
      void load('')
      openFolders([...foldersAround(path), ...(isFolder ? [path] : [])])
    },
  }
}
