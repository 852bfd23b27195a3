/**
 * A record as it was written into the store; undefined when damage on the disk has made it unreadable. That may cost only
 * the record itself, so its reader goes on with what else is known.
 */
export function readKept<Kept>(json: string): Kept | undefined {
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}
