import { isLive, toolCategory } from '#renderer/foundation/thread/tools.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'

/** Whether a command runs: what the agent does now stands among the last entries, or it isn't doing it any more. */
export function hasRunningCommand(state: ThreadState | null | undefined): boolean {
  const last = state?.entries.all.slice(-40).findLast((entry) => entry.kind === 'tool' && isLive(entry.item))
  return last?.kind === 'tool' && toolCategory(last.item) === 'run'
}

/** Runs `handle` for all, at most `limit` at a time, in their order. Answers those for which it failed. */
export async function runWithConcurrencyLimit<Item>(
  items: readonly Item[],
  limit: number,
  handle: (item: Item) => Promise<unknown>,
): Promise<Item[]> {
  const failed: Item[] = []
  const waiting = items.values()
  const work = async () => {
    for (const item of waiting) if ((await handle(item).catch(() => false)) === false) failed.push(item)
  }
  await Promise.all(Array.from({ length: Math.max(1, limit) }, work))
  return failed
}
