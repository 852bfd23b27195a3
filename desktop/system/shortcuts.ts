/** Keys that work in every program. Only X has them for programs like ours; under Wayland they would work in some. */
import { type Clock, pause } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import type { Display } from '#core/x11/display.ts'
import { focusedWindow, keepTyped } from '#core/x11/grabs.ts'
import { holdKeys } from '#core/x11/keyboard.ts'
import type { GlobalShortcuts, Unsupported } from '#desktop/shell.ts'
import type { Environment } from './programs.ts'

/**
 * Whatever becomes of the window that the keys wait for, nobody's keyboard may be dead for longer. On a very busy computer a
 * window takes half of it.
 */
const longestKept = 10_000
const untilFocused = 500
const lookEvery = 10

export function createGlobalShortcuts({
  display: find,
  environment,
  clock,
  unsupported,
}: {
  display(): Promise<Display | null>
  environment: Environment
  clock: Clock
  unsupported(what: string): Unsupported
}): GlobalShortcuts {
  const held = new Map<string, Off>()
  /** What was let go while the display was still being asked for it. */
  const wanted = new Map<string, object>()

  const display = async () => (environment.WAYLAND_DISPLAY ? null : find())

  async function keep(comes: Promise<void>) {
    const found = await display()
    if (!found) return
    const letGo = keepTyped(found)
    try {
      const before = await focusedWindow(found)
      await Promise.race([comes, pause(clock, longestKept)])
      for (let waited = 0; waited < untilFocused; waited += lookEvery) {
        const now = await focusedWindow(found)
        if (now !== null && now !== before) break
        await pause(clock, lookEvery)
      }
    } finally {
      letGo()
    }
  }

  function unregister(accelerator: string) {
    wanted.delete(accelerator)
    held.get(accelerator)?.()
    held.delete(accelerator)
  }

  return {
    async register(accelerator, run) {
      const wish = {}
      wanted.set(accelerator, wish)
      const found = await display()
      if (!found) return unsupported('system-wide shortcuts')
      const outcome = await holdKeys(found, accelerator, run).catch(() => 'taken' as const)
      if (typeof outcome === 'string') return outcome
      if (wanted.get(accelerator) === wish) held.set(accelerator, outcome)
      else outcome()
      return 'registered'
    },
    unregister,
    unregisterAll() {
      for (const accelerator of [...wanted.keys()]) unregister(accelerator)
    },
    keepTyped() {
      let end = () => {}
      const comes = new Promise<void>((done) => {
        end = done
      })
      // Without a display there is nobody whose keys could wait.
      keep(comes).catch(() => {})
      return end
    },
  }
}
