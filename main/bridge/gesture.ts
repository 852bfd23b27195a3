/** What lets an agent act at this computer happens only because the person has just asked for it, in this very window. */
import { type Clock, pause } from '#core/clock.ts'
import type { ShellWindow } from '#desktop/shell.ts'

export interface GestureNeeds {
  clock: Clock
  isAppUrl(url: string): boolean
  updateIsHolding(): boolean
}

/** A click on a window behind others brings it forward first, and we may hear of the click before that. */
const focusPatience = 2000

export function createGestureGate({ clock, isAppUrl, updateIsHolding }: GestureNeeds) {
  async function hasFocus(window: ShellWindow) {
    if (window.focused) return true
    let off = () => {}
    const focus = new Promise<void>((done) => {
      off = window.onFocus((focused) => focused && done())
    })
    await Promise.race([focus, pause(clock, focusPatience)])
    off()
    return window.focused
  }

  /** Answers why not, for a developer; null when all is well. */
  return async function requireUserGesture(window: ShellWindow): Promise<string | null> {
    const { page } = window
    if (window.closed) return 'Window closed.'
    if (!(await hasFocus(window))) return 'Focus the window first.'
    if (updateIsHolding()) return 'An app update is holding work.'
    const { url } = page
    if (!isAppUrl(url)) return 'Invalid caller page.'
    if (!(await page.hasGesture().catch(() => false))) return 'User gesture required.'
    const changed = window.closed || !window.focused || page.url !== url
    return changed ? 'Window changed during click.' : null
  }
}
