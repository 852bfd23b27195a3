export const REWIND_EVENT = 'ridavuz:rewind-files'

export interface RewindRequest {
  threadId: string
  turnId: string
  /** The message that began the turn. */
  text: string
  /** Without it, the files go back too. */
  mode?: 'conversation'
}

/** Opens the dialog that takes a conversation back to before a turn. */
export const askRewind = (detail: RewindRequest): void => void dispatchEvent(new CustomEvent(REWIND_EVENT, { detail }))
