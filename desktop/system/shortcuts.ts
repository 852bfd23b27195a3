/** Keys that work in every program. Only X has them for programs like ours; under Wayland they would work in some. */
import type { Off } from '#core/signal.ts'
import type { Display } from '#core/x11/display.ts'
import { holdKeys } from '#core/x11/keyboard.ts'
import type { GlobalShortcuts, Unsupported } from '#desktop/shell.ts'
import type { Environment } from './programs.ts'

export function createGlobalShortcuts({
  display,
  environment,
  unsupported,
}: {
  display(): Promise<Display | null>
  environment: Environment
  unsupported(what: string): Unsupported
}): GlobalShortcuts {
  const held = new Map<string, Off>()
  /** What was let go while the display was still being asked for it. */
  const wanted = new Map<string, object>()

  function unregister(accelerator: string) {
    wanted.delete(accelerator)
    held.get(accelerator)?.()
    held.delete(accelerator)
  }

  return {
    async register(accelerator, run) {
      const wish = {}
      wanted.set(accelerator, wish)
      const found = environment.WAYLAND_DISPLAY ? null : await display()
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
  }
}
