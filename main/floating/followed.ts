/** The main window that the floating one speaks for: the one that the person used last. */
import type { Clock } from '#core/clock.ts'
import type { FloatingCommand, FloatingReply, FloatingSnapshot } from '#core/records/floating.ts'
import { liveContexts, type WindowContext, type WindowContexts } from '#main/windows/context.ts'
import { comeForward } from '#main/windows/forward.ts'

export interface FollowedNeeds {
  clock: Clock
  uuid(): string
  windowContexts: WindowContexts
  /** There is something else to show. */
  show(snapshot: FloatingSnapshot): void
  logError(context: string, error: unknown): void
}

/** For what the person sends, pictures included, to be written down. */
const commandMs = 20_000

export function createFollowed({ clock, uuid, windowContexts, show, logError }: FollowedNeeds) {
  /** What each main window told last. */
  const snapshots = new Map<WindowContext, FloatingSnapshot>()
  /** Commands without an answer. */
  const pending = new Map<string, { to: WindowContext; finish(reply: FloatingReply): void }>()
  let last: WindowContext | null = null

  function followed(): WindowContext | null {
    const live = liveContexts(windowContexts)
    return live.find((window) => window === last) ?? live[0] ?? null
  }

  const snapshot = () => {
    const window = followed()
    return (window && snapshots.get(window)) ?? null
  }

  function follow(window: WindowContext) {
    if (window === last) return
    last = window
    const now = snapshot()
    if (now) show(now)
  }

  return {
    followed,
    snapshot,
    follow,

    publish(window: WindowContext, next: FloatingSnapshot) {
      snapshots.set(window, next)
      last ??= window
      if (window === followed()) show(next)
    },

    /** A main window is gone. The next one is shown at once, not when something happens there. */
    leave(window: WindowContext) {
      snapshots.delete(window)
      for (const { to, finish } of [...pending.values()]) if (to === window) finish({ ok: false })
      if (window !== last) return
      last = null
      const next = followed()
      if (next) follow(next)
    },

    /** Has the followed window do what the person wants. It comes forward only where there is something to see. */
    runFloatingCommand(command: FloatingCommand): Promise<FloatingReply> {
      const to = followed()
      if (!to) return Promise.resolve({ ok: false })
      const isSilent = command.kind === 'ask' || command.kind === 'approve'
      if (!isSilent) comeForward(to.window).catch((error) => logError('floating window', error))
      return new Promise((done) => {
        const nonce = uuid()
        const finish = (reply: FloatingReply) => {
          cancel()
          pending.delete(nonce)
          done(reply)
        }
        const cancel = clock.after(commandMs, () => finish({ ok: false }))
        pending.set(nonce, { to, finish })
        to.window.page.push('vl:floating-run', { nonce, command })
      })
    },

    /** Only the window that was asked can answer. */
    receiveReply(from: WindowContext, nonce: string, reply: FloatingReply) {
      const asked = pending.get(nonce)
      if (asked?.to === from) asked.finish(reply)
    },
  }
}
