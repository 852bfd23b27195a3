/** Brings a window before the person when something outside of all windows asks for one: the tray, the dock, a notice. */
import type { ShellWindow } from '#desktop/shell.ts'
import type { DeepLinks } from '#main/links/links.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { comeForward } from '#main/windows/forward.ts'

export interface ShowingNeeds {
  windows: {
    otherWindowContexts(window: null): WindowContext[]
    createAppWindow(folder?: string | null, hash?: string): Promise<ShellWindow>
  }
  whenPageLoaded: DeepLinks['whenPageLoaded']
  updateTray(): void
}

const thisComputer = 'application?row=this_computer'

export function createShowing({ windows, whenPageLoaded, updateTray }: ShowingNeeds) {
  // Undefined when there are no windows, and that alone decides below between a new window and the
  // one that is there.
  const first = () => windows.otherWindowContexts(null)[0]?.window

  async function showAnyWindow() {
    const window = first()
    await (window ? comeForward(window) : windows.createAppWindow())
    // Comes after the wait, so the tray is redrawn once the window is there; if opening fails,
    // this is skipped.
    updateTray()
  }

  async function openThisComputerSettings() {
    const window = first()
    // A new window can carry the place to open in its address; one that is open already has a
    // page, which must be told by a push.
    if (!window) return void (await windows.createAppWindow(undefined, `#/settings/${thisComputer}`))
    whenPageLoaded(window, (page) => page.push('vl:notification-open', `settings:${thisComputer}`))
    await comeForward(window)
  }

  return { showAnyWindow, openThisComputerSettings }
}
