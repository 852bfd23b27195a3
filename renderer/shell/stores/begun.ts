/** The conversation that the person's message has just begun: the window shows it, but nobody has gone anywhere. */
let begun: string | null = null

export const noteBegun = (id: string) => void (begun = id)

/** Answers for the one step that led there. */
export function takeBegun(): string | null {
  const id = begun
  begun = null
  return id
}
