/** What the Engine says of the window's folder, or of the one in which the open conversation works. */
export interface WorkspaceInfo {
  /** Which of them it speaks of; null when it doesn't say. */
  folder: string | null
  /** Null: the Engine doesn't say. */
  trusted: boolean | null
  branch: string | null
  /** It is a git repository. */
  repo: boolean
  /** The folder is no longer there, or can't be read. */
  missing: boolean
}

export interface ChangedFileEntry {
  path: string
  /** Lines; null where nobody counted. */
  added: number | null
  removed: number | null
  patch: string | null
  /** Another one whenever the file's content is. Null where nobody can say. */
  revision: string | null
}

/** Everything that no commit holds. */
export interface WorkspaceChanges {
  /** Not every file that is listed has all of its patch. */
  truncated: boolean
  repo: boolean | null
  files: readonly ChangedFileEntry[]
}
