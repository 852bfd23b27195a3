/** A request to be sent. */
export interface Letter {
  url: URL
  method: string
  headers: Record<string, string>
  body: string | undefined
  /** How much may come with this status; with 0 nothing is read. */
  mostBytes(status: number): number
}

export interface Sent {
  answer: Promise<{ status: number; text: string }>
  /** The answer rejects with this reason. */
  giveUp(reason: Error): void
}
