/** What a person has written about lines of the new version. */
export interface LineComment {
  path: string
  startLine: number
  endLine: number
  /** Of these lines, as much as helps to find them. */
  snippet: string
  text: string
}

export interface FileComments {
  /** Where they stand in the document. */
  marks: readonly { editorLine: number; count: number; pending: boolean }[]
  /** Keeps one until all are sent together. */
  queue: ((comment: LineComment) => void) | null
  /** The one that is being written. */
  begun: LineComment | null
  begin(comment: LineComment | null): void
  /** As nobody wants it. It can be had back for a moment. */
  drop(): void
}
