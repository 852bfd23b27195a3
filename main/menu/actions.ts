/** Commands that the host offers and a page carries out. */
import { type Clock, pause } from '#core/clock.ts'
import type { Page, ShellWindow } from '#desktop/shell.ts'
import { comeForward } from '#main/windows/forward.ts'

export interface PageActionsNeeds {
  clock: Clock
  windows: { createAppWindow(folder?: string | null): Promise<ShellWindow> }
}

/** From the end of a page's load until it surely listens. */
const settlingMs = 500

/** Gives an action to a window, or to a new one, and brings that window before the person. */
export type RunAction = (window: ShellWindow | null, action: string) => Promise<void>

export function createPageActions({ clock, windows }: PageActionsNeeds): RunAction {
  async function whenItListens(page: Page) {
    if (page.loading) {
      await new Promise<void>((done) => {
        page.onLoaded(done)
        page.onClosed(done)
      })
    }
    await pause(clock, settlingMs)
  }

  return async (known, action) => {
    const window = known ?? (await windows.createAppWindow())
    const { page } = window
    const send = () => page.push('vl:run-action', action)
    if (known && !page.loading) send()
    else void whenItListens(page).then(send)
    await comeForward(window)
  }
}
