/** What the shell's own windows and layers are told, and what they say. All of it is JSON. */

/** How a document is to look and speak. */
export interface Look {
  theme: 'dark' | 'light'
  /** BCP 47, for hyphens, sorting and screen readers. */
  locale: string
}

/** A document says 'ready' whenever it has loaded, and is then told what to show. */
export type Ready = { kind: 'ready' }

// Message boxes -------------------------------------------------------------------------------------------------------

export interface ShownMessage {
  look: Look
  kind: 'info' | 'question' | 'warning' | 'error'
  /** What the mark says to who can't see it. */
  kindName: string
  message: string
  detail: string
  buttons: string[]
  default: number
  cancel: number
}

export type MessageSays = Ready | { kind: 'height'; height: number } | { kind: 'answer'; button: number }

// Choosing files and folders ------------------------------------------------------------------------------------------

export interface Place {
  name: string
  path: string
  icon: 'home' | 'desktop' | 'documents' | 'downloads' | 'drive'
}

export interface FolderEntry {
  name: string
  path: string
  folder: boolean
}

export interface FolderView {
  path: string
  /** What the person calls it: its last part, or the drive. */
  name: string
  parent: string | null
  entries: FolderEntry[]
  /** How many entries were too many to show. */
  more: number
}

export type Choosing = 'folder' | 'file' | 'save'

export type ChooserWord =
  | 'accept'
  | 'cancel'
  | 'create'
  | 'empty'
  | 'hidden'
  | 'kind'
  | 'more'
  | 'name'
  | 'new_folder'
  | 'path'
  | 'places'
  | 'replace'
  | 'replace_detail'
  | 'replace_question'
  | 'up'

export interface ShownChooser {
  look: Look
  choosing: Choosing
  /** Files can be picked together. */
  several: boolean
  words: Record<ChooserWord, string>
  places: Place[]
  /** Names of the kinds of file that can be picked, one at a time. */
  kinds: string[]
  hidden: boolean
  /** Whether folders can be made here. */
  create: boolean
  /** The name that a new file begins with. */
  name: string
}

export type ChooserHears =
  | { kind: 'show'; shown: ShownChooser }
  /** The folder to list; `picked` is the path of an entry that stands out. */
  | { kind: 'folder'; folder: FolderView; picked: string | null }
  /** What went wrong, beside what it is about. Everything else stays as it is. */
  | { kind: 'problem'; about: 'path' | 'name' | 'new_folder'; text: string }
  | { kind: 'ask_replace'; name: string }

/** Where the person is: paths that they type count from there. */
export interface ChooserState {
  folder: string
  hidden: boolean
  /** Index into the kinds. */
  fileKind: number
}

export type ChooserSays =
  | Ready
  | { kind: 'open'; path: string; state: ChooserState }
  | { kind: 'create'; name: string; state: ChooserState }
  /** `names` are what is written or picked in the folder; none for the folder itself. */
  | { kind: 'choose'; names: string[]; state: ChooserState; replace: boolean }
  | { kind: 'cancel' }

// Menus over a page ---------------------------------------------------------------------------------------------------

export interface ShownItem {
  /** Where it stands in the menu: "2.0.4". Null for a line between groups. */
  at: string | null
  label: string
  /** The keys for it, for the eye and for screen readers. */
  keys: string
  keyNames: string
  enabled: boolean
  checked: boolean | null
  items: ShownItem[] | null
}

export interface ShownMenu {
  /** Says which menu an answer belongs to. */
  id: number
  /** For screen readers. */
  name: string
  items: ShownItem[]
  /** A bar along the top, or one menu at a point of the page. */
  at: 'bar' | { x: number; y: number }
}

export type LayerSays =
  | { kind: 'chosen'; id: number; at: string }
  | { kind: 'closed'; id: number }
  /** The person turned to a page that waits for a dialog. */
  | { kind: 'touched'; id: number }
