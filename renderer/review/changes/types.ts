/** What the review lists. */
export type { ReviewScope } from '#renderer/shell/stores/review.ts'

export interface ReviewFile {
  path: string
  /** Where a renamed file comes from. */
  oldPath: string | null
  /** Git's word for what has happened to it; null where only a patch can tell. */
  status: string | null
  /** Lines; null where nobody has counted. */
  added: number | null
  removed: number | null
  /** One after the other. Empty: there is nothing to show as text. Null: whoever wants to see them has to ask. */
  patches: readonly string[] | null
  /** What came along is not all of it. */
  truncated: boolean
  /** Another one whenever the file's content is. Null where nobody can say. */
  revision: string | null
}

export interface ChangeSource {
  files: readonly ReviewFile[]
  /** They can be read from the folder itself, on this computer. */
  local: boolean
  /** Whose they are, when not the conversation's own. */
  title: string | null
  loading: boolean
  unavailable: boolean
  /** There are more files than are listed. */
  truncated: boolean
  /** Files that an agent said it had changed, where nobody saw how. Null: there was no such call. */
  reportedEdits: readonly string[] | null
  retry: (() => void) | null
}

export const noChanges: ChangeSource = {
  ...{ files: [], local: true, title: null, loading: false, unavailable: false, truncated: false },
  ...{ reportedEdits: null, retry: null },
}
