import { type FSWatcher, watch } from 'node:fs'
import type { Clock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import type { Sql } from './sql.ts'

/** Tells whoever follows a conversation that something was written there, by this Engine or another. */
export interface Changes {
  /** Calls of one moment come as one. */
  follow(thread: string, woken: () => void): Off
  /** This Engine wrote something there. */
  tell(thread: string): void
  stop(): void
}

const leastPause = 10
const tick = 1000
/** Where the system has no watch left to give, looking often is what remains. */
const tickUnwatched = 50

export function createChanges({ log, sql, clock }: { log: string; sql: Sql; clock: Clock }): Changes {
  const followers = new Map<string, { group: Set<() => void>; last: number }>()
  let watcher: FSWatcher | null = null
  let seen = -1
  let lastLook = 0
  let planned: Off | null = null

  const wake = (thread: string) => {
    for (const woken of [...(followers.get(thread)?.group ?? [])]) woken()
  }

  const lastEvent = (thread: string) =>
    sql.get<{ seq: number | null }>('select max(seq) as seq from events where thread = ?', thread)?.seq ?? 0

  /** The store counts what other connections have written; our own commits were told already. */
  function look() {
    planned = null
    lastLook = clock.now()
    const now = sql.get<{ data_version: number }>('pragma data_version')?.data_version ?? 0
    if (now === seen) return
    seen = now
    // Nothing happens to a conversation without an event, and most of those followed are quiet.
    for (const [thread, follower] of [...followers]) {
      const last = lastEvent(thread)
      if (last === follower.last) continue
      follower.last = last
      wake(thread)
    }
  }

  function plan() {
    planned ??= clock.after(Math.max(0, lastLook + leastPause - clock.now()), look)
  }

  /** Only ever the log: on some systems a watch opens its file, and closing the store itself would drop its locks. */
  function startWatch() {
    try {
      watcher = watch(log, { persistent: false }, (kind) => {
        plan()
        // The file was replaced: the next tick watches the new one.
        if (kind === 'rename') endWatch()
      })
      watcher.on('error', endWatch)
    } catch {
      watcher = null
    }
  }

  function endWatch() {
    watcher?.close()
    watcher = null
  }

  let cancelTick = clock.after(0, function round() {
    if (!watcher) startWatch()
    plan()
    cancelTick = clock.after(watcher || !followers.size ? tick : tickUnwatched, round)
  })

  return {
    follow(thread, woken) {
      const follower = followers.get(thread) ?? { group: new Set(), last: -1 }
      followers.set(thread, follower)
      // Two followers may pass the same function.
      const entry = () => woken()
      follower.group.add(entry)
      return () => {
        follower.group.delete(entry)
        if (!follower.group.size && followers.get(thread) === follower) followers.delete(thread)
      }
    },
    tell: wake,
    stop() {
      cancelTick()
      planned?.()
      endWatch()
    },
  }
}
