/** How long each toast stays. While anything holds them, all wait. */
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'

interface TimedToast {
  id: string
  version: number
  duration: number
  held: boolean
}

/**
 * `remaining` is true as of the last stop. While `running` is set, the time since `since` still
 * has to be taken off.
 */
interface Countdown {
  version: number
  duration: number
  remaining: number
  running?: { since: number; stop: Cleanup }
}

/** Browsers take a longer wait for none. */
const LONGEST = 2 ** 31 - 1

export type ToastTimers = ReturnType<typeof ToastTimerSet>

/** `close` answers whether the toast is gone: one that stays counts from the beginning again. */
export function ToastTimerSet(close: (id: string) => boolean) {
  const countdowns = new Map<string, Countdown>()
  const reasons = new Set<string>()
  let shown: readonly TimedToast[] = []

  function stop(countdown: Countdown) {
    const { running } = countdown
    if (!running) return
    running.stop()
    countdown.remaining -= performance.now() - running.since
    countdown.running = undefined
  }

  function run(id: string, countdown: Countdown) {
    // Endless toasts end here too, as Infinity is more than `LONGEST`: they have a countdown but
    // never a timer.
    if (countdown.running || countdown.remaining > LONGEST) return
    const expire = () => {
      countdown.running = undefined
      countdown.remaining = 0
      // `close` may have led to an `update` that dropped or replaced this countdown; only the one
      // still in the map may start again.
      if (close(id) || countdowns.get(id) !== countdown) return
      countdown.remaining = countdown.duration
      refresh()
    }
    countdown.running = { since: performance.now(), stop: afterTask(expire, Math.max(0, countdown.remaining)) }
  }

  function refresh() {
    // Begins with all countdowns and loses those that show. What is left at the end waits for its
    // turn: stopped, with its time kept.
    const waiting = new Set(countdowns.keys())
    for (const { id, version, duration, held } of shown) {
      waiting.delete(id)
      let countdown = countdowns.get(id)
      if (countdown?.version !== version) {
        // Without this the timer of the old version would still fire and close the updated toast
        // early.
        if (countdown) stop(countdown)
        countdowns.set(id, (countdown = { version, duration, remaining: duration }))
      }
      if (reasons.size || held) stop(countdown)
      else run(id, countdown)
    }
    for (const id of waiting) stop(countdowns.get(id)!)
  }

  return {
    /** `present`: the ids of all toasts, also of those that wait for their turn and keep their time. */
    update(toasts: readonly TimedToast[], present: ReadonlySet<string>) {
      shown = toasts
      for (const [id, countdown] of countdowns) {
        if (present.has(id)) continue
        stop(countdown)
        countdowns.delete(id)
      }
      refresh()
    },
    pause(reason: string) {
      if (reasons.has(reason)) return
      reasons.add(reason)
      refresh()
    },
    resume(reason: string) {
      if (reasons.delete(reason)) refresh()
    },
    remaining(id: string): number | undefined {
      const countdown = countdowns.get(id)
      // After 600 of 1000 ms this is 400, whether it is running or stopped.
      return countdown && countdown.remaining - (countdown.running ? performance.now() - countdown.running.since : 0)
    },
    destroy() {
      for (const countdown of countdowns.values()) stop(countdown)
      countdowns.clear()
    },
  }
}
