/**
 * The person turns to an application that runs already: by starting it again, or at the dock. They get the window that
 * they had, a new one when there is none, or what their link leads to.
 */
import type { Clock } from '#core/clock.ts'
import type { Shell, ShellWindow } from '#desktop/shell.ts'
import type { DeepLinks } from '#main/links/links.ts'
import { comeForward } from '#main/windows/forward.ts'

export interface ComingBackNeeds {
  shell: Pick<Shell, 'app'>
  clock: Clock
  links: Pick<DeepLinks, 'takeDeepLinkArg'>
  quit: { isStopping(): boolean }
  /** The window that a command without a window of its own is meant for. */
  menuTargetWindow(): ShellWindow | null
  /** Shows the first window, or opens one. */
  showAnyWindow(): Promise<void>
  logError(context: string, error: unknown): void
}

const lookAgainMs = 500

export function createComingBack(needs: ComingBackNeeds) {
  const { shell, clock, links, quit, menuTargetWindow, showAnyWindow, logError } = needs
  const { app } = shell
  let hasWindows = false
  let missed = false
  /** The words of a start that came while this run was ending. */
  let next: string[] | null = null

  const show = (how: () => Promise<void>) => {
    if (hasWindows) how().catch((error) => logError('show window', error))
    else missed = true
  }

  function comeBack(words: string[]) {
    if (quit.isStopping()) return wait(words)
    if (links.takeDeepLinkArg(words)) return
    show(async () => {
      const window = menuTargetWindow()
      await (window ? comeForward(window) : showAnyWindow())
    })
  }

  /** The next run takes it over, unless the person decides to stay in this one. */
  function wait(words: string[]) {
    const first = next === null
    next = words
    if (first) clock.after(lookAgainMs, look)
  }

  function look() {
    if (next === null) return
    if (quit.isStopping()) return void clock.after(lookAgainMs, look)
    const words = next
    next = null
    comeBack(words)
  }

  return {
    listen() {
      app.onSecondInstance((start) => comeBack(start.arguments))
      app.onActivate(() => show(showAnyWindow))
      app.onWillQuit(() => {
        if (next !== null) app.relaunch({ arguments: next })
      })
    },
    /** From here on there are windows to show. */
    windowsRestored() {
      hasWindows = true
      if (missed) show(showAnyWindow)
    },
  }
}
