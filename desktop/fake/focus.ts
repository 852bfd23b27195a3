import { createSignal, type Listen, type Signal } from '#core/signal.ts'
import type { ShellWindow } from '#desktop/shell.ts'

/** Which window has the keyboard. When that one goes out of sight, the system turns to the one that had it before. */
export interface Focus {
  readonly window: ShellWindow | null
  /** A window appears, with the keyboard or without. It hears nothing of that itself. */
  add(window: ShellWindow, takes: boolean): void
  listen(window: ShellWindow): Listen<[focused: boolean]>
  /** To a window, or to another program. */
  give(window: ShellWindow | null): void
  /** A window went out of sight, or closed. */
  leave(window: ShellWindow): void
}

export function createFocus(): Focus {
  const signals = new Map<ShellWindow, Signal<[boolean]>>()
  let order: ShellWindow[] = []
  let has: ShellWindow | null = null

  function give(to: ShellWindow | null) {
    const before = has
    has = to
    if (to) order = [...order.filter((window) => window !== to), to]
    if (before === to) return
    for (const [window, signal] of [...signals]) if (window === before || window === to) signal.tell(window === to)
  }

  return {
    get window() {
      return has
    },
    add(window, takes) {
      const before = has
      order = takes ? [...order, window] : [window, ...order]
      if (!takes) return
      has = window
      if (before) signals.get(before)?.tell(false)
    },
    listen(window) {
      const signal = signals.get(window) ?? createSignal<[boolean]>()
      signals.set(window, signal)
      return signal.on
    },
    give,
    leave(window) {
      if (window.closed) {
        signals.delete(window)
        order = order.filter((other) => other !== window)
      }
      if (has === window) give(order.findLast((other) => other !== window && other.visible && !other.minimized) ?? null)
    },
  }
}
