/** The tree by keyboard. */
import type { KeyboardEvent } from 'react'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import type { FileTree } from './fileTree.ts'
import { type FileEntry, folderOf } from './listing.ts'
import { type EntryRow, isEntryRow, type TreeRow } from './rows.ts'

interface Shown {
  tree: FileTree
  rows: readonly TreeRow[]
  open: ReadonlySet<string>
  press(entry: FileEntry): void
}

/**
 * Finds the row through the `data-file-path` of the element that has the key. A retry button
 * carries none, so its keys are left alone.
 */
export function hearTreeKey(event: KeyboardEvent, { tree, rows, open, press }: Shown): void {
  const { key, altKey, ctrlKey, metaKey, shiftKey } = event
  const { filePath } = (event.target as HTMLElement).dataset
  const entries = rows.filter(isEntryRow)
  const at = entries.findIndex(({ entry }) => entry.path === filePath)
  const row = entries[at]
  if (!row || isComposing(event) || altKey || ctrlKey || metaKey) return
  const { path, dir } = row.entry
  const isOpen = dir && open.has(path)
  // Asks for the keyboard as well, which the view hands over once the row is drawn. Beyond either
  // end there is no row and nothing moves.
  const go = (to: EntryRow | undefined) => to && tree.focus(to.entry.path, true)

  const steps: Readonly<Record<string, () => void>> = {
    ArrowDown: () => go(entries[at + 1]),
    ArrowUp: () => go(entries[at - 1]),
    Home: () => go(entries[0]),
    End: () => go(entries.at(-1)),
    // Looks in `rows`, not `entries`: below an open folder that is loading or empty comes a status
    // row, and focus stays put.
    ArrowRight() {
      if (dir && !isOpen) return tree.toggle(path)
      const next = rows[rows.indexOf(row) + 1]
      if (isOpen && isEntryRow(next) && next.level > row.level) go(next)
    },
    // From `src/a.ts` it goes to `src`. At the top the folder is "", which no entry has.
    ArrowLeft() {
      if (isOpen) return tree.toggle(path)
      go(entries.find(({ entry }) => entry.path === folderOf(path)))
    },
    Enter: () => press(row.entry),
    ' ': () => press(row.entry),
  }
  const step = Object.hasOwn(steps, key) ? steps[key] : undefined
  if (step) step()
  else if ([...key].length === 1 && !shiftKey) go(nextByLetter(entries, at, key))
  else return
  // Reached only for keys the tree has used, so that arrows and space don't scroll too; Tab and
  // the like returned above.
  event.preventDefault()
}

/** The first one below whose name begins so; after the last comes the first. */
const nextByLetter = (entries: readonly EntryRow[], at: number, letter: string) =>
  [...entries.slice(at + 1), ...entries.slice(0, at + 1)].find(({ entry }) =>
    entry.name.toLowerCase().startsWith(letter.toLowerCase()),
  )
