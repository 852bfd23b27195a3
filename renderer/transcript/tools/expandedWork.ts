/** The cards that have played their entrance since their turn was opened, as "turn:row". */
export const expandedWorkKeys = new Set<string>()

/** Its cards come in anew when the turn is opened again. */
export function forgetExpandedWork(turnId: string): void {
  for (const key of expandedWorkKeys) if (key.startsWith(`${turnId}:`)) expandedWorkKeys.delete(key)
}
