/** The last window doesn't just close: it hides while the application goes on without it, or else the application ends. */
import type { Shell, ShellWindow } from '#desktop/shell.ts'

export interface LastWindowNeeds {
  shell: Pick<Shell, 'app' | 'windows'>
  system: NodeJS.Platform
  isFloatingWindow(window: ShellWindow): boolean
  quit: { isQuitting(): boolean; quitWithConfirmation(): Promise<void> }
  tray: LastWindowTray
}

export interface LastWindowTray {
  /** Whether the last window hides when it is closed: there is a reason to go on without one, and a way back. */
  hidesLastWindow(): boolean
  updateTray(): void
}

/** To be called before any window opens: it must hear of a close before the window itself does. */
export function watchLastWindow({ shell, system, isFloatingWindow, quit, tray }: LastWindowNeeds) {
  shell.windows.onClose((window, request) => {
    const others = shell.windows.all().some((other) => other !== window && !isFloatingWindow(other))
    if (quit.isQuitting() || isFloatingWindow(window) || others) return
    request.refuse()
    void closeLast(window)
  })

  async function closeLast(window: ShellWindow) {
    if (!tray.hidesLastWindow() || (await window.hide()) === 'unsupported') return quit.quitWithConfirmation()
    tray.updateTray()
  }

  shell.app.onAllWindowsClosed(() => {
    if (system !== 'darwin' && !tray.hidesLastWindow()) void quit.quitWithConfirmation()
  })
}
