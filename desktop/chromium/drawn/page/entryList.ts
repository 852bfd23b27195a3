/*
 * Draws the entries of one folder as a list box and keeps track of which row is current and which
 * are picked. Keys, clicks and typed letters all end in `pick`, which updates the rows and then
 * tells the owner through `picked`. Opening, going up and creating are passed on as callbacks, and
 * a new listing comes back through `show`, which has to be called before the keys do anything.
 * Rows and entries share their indexes, so positions hold for one listing and are reset with the
 * next.
 */
import type { ChooserWord, FolderEntry, FolderView } from '#core/drawn/messages.ts'
import { icon, make } from './dom.ts'

interface EntryListNeeds {
  words: Record<ChooserWord, string>
  /** Files can be picked together, with Shift and Ctrl. */
  several: boolean
  /** Another entry stands out, or none. */
  picked(): void
  activate(entry: FolderEntry): void
  up(): void
  create(name: string): void
}

/** Letters typed within this time are one word to look for. */
const wordWait = 700

/** The entries of a folder, of which some can stand out, and the field for the name of a new folder above them. */
export function createEntryList({ words, several, picked, activate, up, create }: EntryListNeeds) {
  let folder: FolderView | null = null
  // The current row, or -1 for none.
  let at = -1
  let chosen: number[] = []
  /** Where a range begins. */
  let start = -1
  let typed = ''
  let typedAt = 0

  // The focus stays on the box itself. Rows are never focused; `aria-activedescendant` names the
  // current one by its id.
  const box = make('div', {
    class: 'entries scroll',
    role: 'listbox',
    tabindex: 0,
    'aria-label': words.path,
    'aria-multiselectable': several && 'true',
    'data-ring': 'inside',
  })
  const newName = make('input', {
    type: 'text',
    'aria-label': words.new_folder,
    'aria-describedby': 'status',
    spellcheck: 'false',
  })
  const making = make(
    'div',
    { class: 'making', hidden: true },
    make('span', { class: 'input' }, icon('new_folder'), newName),
    make(
      'button',
      { class: 'button', type: 'button', 'data-variant': 'glass', onclick: () => create(newName.value) },
      words.create,
    ),
  )
  const element = make('section', {}, making, box)

  // Counts options alone: the lines for an empty folder and for further entries are left out,
  // which keeps each index equal to the one in `folder.entries`.
  const rows = () => box.querySelectorAll<HTMLElement>('[role="option"]')

  /** Alone, with the files that stand out already, or with all files from the last one up to it. */
  function pick(next: number, how: 'alone' | 'with' | 'up to' = 'alone') {
    const all = rows()
    const before = chosen
    all[at]?.removeAttribute('data-at')
    // With five rows, 9 becomes 4. A click beside the rows gives -1, which clears the pick.
    at = all.length ? Math.max(-1, Math.min(next, all.length - 1)) : -1
    all[at]?.setAttribute('data-at', '')
    const isFile = (index: number) => folder?.entries[index]?.folder === false
    // Several can stand out together if they are files; a folder is picked alone whatever key is
    // held.
    if (!several || how === 'alone' || !isFile(at)) chosen = at < 0 ? [] : [at]
    else if (how === 'with') {
      // Works as a switch: with 1 and 3 chosen, 3 leaves 1, and 4 gives 1, 3 and 4. A folder
      // chosen before drops out.
      const others = before.filter((index) => index !== at && isFile(index))
      chosen = before.includes(at) ? others : [...others, at]
    } else {
      // Works in both directions: from 4 to 2 gives rows 2, 3 and 4. Without a beginning (-1) the
      // range runs from the first row. Folders in between are left out.
      const from = Math.max(0, Math.min(start, at))
      const count = Math.max(start, at) - from + 1
      chosen = Array.from({ length: count }, (_, index) => from + index).filter(isFile)
    }
    // A range keeps its beginning, so a further Shift press stretches or shrinks it from the same
    // row.
    if (how !== 'up to') start = at
    // The old marks go first, since a row can be in both lists and must end up selected.
    for (const index of before) all[index]?.setAttribute('aria-selected', 'false')
    for (const index of chosen) all[index]?.setAttribute('aria-selected', 'true')
    const row = all[at]
    row?.scrollIntoView({ block: 'nearest' })
    // With none picked, the first row is the one that Enter opens.
    const active = row ?? all[0]
    if (active) box.setAttribute('aria-activedescendant', active.id)
    else box.removeAttribute('aria-activedescendant')
    // Comes last, because the owner reads the finished choice back through `picked()`.
    picked()
  }

  function find(letter: string) {
    const now = performance.now()
    typed = now - typedAt < wordWait ? typed + letter : letter
    typedAt = now
    const entries = folder!.entries
    // One letter again and again goes through all that begin with it.
    const again = [...typed].every((other) => other === typed[0])
    const text = (again ? typed[0]! : typed).toLocaleLowerCase()
    // A repeated letter starts after the current row to move on. A longer word starts at the
    // current row, so "a" and then "ab" stays put if that row still fits. The remainder below
    // wraps round the end.
    const from = again ? at + 1 : Math.max(at, 0)
    for (let step = 0; step < entries.length; step++) {
      const next = (from + step) % entries.length
      if (entries[next]!.name.toLocaleLowerCase().startsWith(text)) return pick(next)
    }
  }

  box.addEventListener('keydown', (event) => {
    // Combinations with Ctrl, Meta or Alt are left for the shortcuts of the document. `find`
    // relies on the check for a folder.
    if (!folder || event.isComposing || event.ctrlKey || event.metaKey || event.altKey) return
    const { key } = event
    const entry = folder.entries[Math.max(at, 0)]
    const how = event.shiftKey ? 'up to' : 'alone'
    // One row less than fits, so that a row stays in view: 300 pixels with rows of 28 hold 10, and
    // the step is 9. The 28 stands in where there is no row to measure.
    const page = Math.max(1, Math.floor(box.clientHeight / (rows()[0]?.offsetHeight || 28)) - 1)
    if (key === 'ArrowDown') pick(at + 1, how)
    else if (key === 'ArrowUp') pick(Math.max(0, at - 1), how)
    else if (key === 'Home') pick(0, how)
    else if (key === 'End') pick(folder.entries.length - 1, how)
    else if (key === 'PageDown') pick(at + page, how)
    else if (key === 'PageUp') pick(Math.max(0, at - page), how)
    else if (key === 'Enter' && entry) activate(entry)
    else if (key === 'ArrowRight' && entry?.folder) activate(entry)
    else if (key === 'Backspace' || key === 'ArrowLeft') up()
    else if (key.length === 1) find(key)
    else return
    // Stops the box from scrolling by itself, and shows the document's handler that the key is
    // used up.
    event.preventDefault()
  })
  const rowOf = (event: Event) =>
    [...rows()].indexOf((event.target as Element).closest('[role="option"]') as HTMLElement)
  box.addEventListener('click', (event) =>
    pick(rowOf(event), event.shiftKey ? 'up to' : event.ctrlKey || event.metaKey ? 'with' : 'alone'),
  )
  // The clicks of a double click come first, so a plain one has already picked the row when the
  // entry is activated.
  box.addEventListener('dblclick', (event) => {
    const entry = folder?.entries[rowOf(event)]
    if (entry) activate(entry)
  })

  const endMaking = () => {
    making.hidden = true
    box.focus()
  }
  newName.addEventListener('keydown', (event) => {
    if (event.isComposing) return
    // The row stays open after Enter: the next `show` closes it, or `refuseName` marks it.
    if (event.key === 'Enter') create(newName.value)
    else if (event.key === 'Escape') endMaking()
    else return
    event.preventDefault()
  })

  return {
    element,
    focus: () => box.focus(),
    // In the order of the folder, not in the order of picking.
    picked: () => folder?.entries.filter((_, index) => chosen.includes(index)) ?? [],

    show(next: FolderView, path: string | null) {
      // An open name field closes at the end, and the focus goes to the list. Otherwise the focus
      // isn't touched.
      const made = !making.hidden
      folder = next
      at = -1
      // Must be empty before `pick`, which would take the old indexes for rows of the new listing.
      chosen = []
      const { entries, more } = next
      box.replaceChildren(
        ...entries.map((entry, index) =>
          make(
            'div',
            { class: 'entry', role: 'option', id: `entry-${index}`, 'aria-selected': 'false' },
            icon(entry.folder ? 'folder' : 'file'),
            make('span', { class: 'cut', dir: 'auto' }, entry.name),
          ),
        ),
      )
      if (!entries.length) box.append(make('p', { class: 'empty' }, words.empty))
      if (more) box.append(make('p', { class: 'empty' }, words.more.replace('{count}', String(more))))
      box.scrollTop = 0
      element.removeAttribute('aria-busy')
      // A null path, or one that isn't listed, gives -1 and so no pick; the owner is told all the
      // same.
      pick(entries.findIndex((entry) => entry.path === path))
      if (made) endMaking()
    },

    /** Asks for the name of a new folder, in place. */
    askName(suggested: string) {
      making.hidden = false
      newName.removeAttribute('aria-invalid')
      newName.value = suggested
      newName.select()
    },
    // The text stays and is selected, so the person can type another name at once.
    refuseName() {
      newName.setAttribute('aria-invalid', 'true')
      newName.select()
    },
  }
}
