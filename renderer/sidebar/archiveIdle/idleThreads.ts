import type { ThreadListing } from '#core/engine/threads.ts'

const dayMs = 86_400_000

const over = new Set(['completed', 'failed', 'interrupted', 'cancelled', 'canceled', 'stopped'])

/**
 * Those that nobody has touched for so long, and that need nothing from the person. What the Engine doesn't say counts
 * against it: in doubt a conversation stays.
 */
export function selectIdleThreads(
  listings: readonly ThreadListing[],
  { days, now }: { days: number; now: number },
): ThreadListing[] {
  return listings.filter((one) => {
    const { latest_turn_status: status } = one
    const isOwn = one.archived === false && !one.parent_thread_id
    const isOld = now - Date.parse(one.updated_at ?? '') >= days * dayMs
    return isOwn && isOld && (!status || over.has(status)) && one.pending_attention_count === 0 && !one.unread
  })
}
