/** The last window doesn't just close: it hides while the application goes on without it, or else the application ends. */
import type { Shell, ShellWindow } from '#desktop/shell.ts'

export interface LastWindowNeeds {
  shell: Pick<Shell, 'app' | 'windows'>
  system: NodeJS.Platform
  isFloatingWindow(window: ShellWindow): boolean
  quit: { isQuitting(): boolean; hidesLastWindow(): boolean; quitWithConfirmation(): Promise<void> }
  updateTray(): void
}

/** To be called before any window opens: it must hear of a close before the window itself does. */
export function watchLastWindow({ shell, system, isFloatingWindow, quit, updateTray }: LastWindowNeeds) {
  shell.windows.onClose((window, request) => {
    const others = shell.windows.all().some((other) => other !== window && !isFloatingWindow(other))
    if (quit.isQuitting() || isFloatingWindow(window) || others) return
    request.refuse()
    void closeLast(window)
  })

  async function closeLast(window: ShellWindow) {
    if (!quit.hidesLastWindow() || (await window.hide()) === 'unsupported') return quit.quitWithConfirmation()
    updateTray()
  }

  shell.app.onAllWindowsClosed(() => {
    if (system !== 'darwin' && !quit.hidesLastWindow()) void quit.quitWithConfirmation()
  })
}
