/** What lets an agent act at this computer happens only because the person has just asked for it, in this very window. */
import type { ShellWindow } from '#desktop/shell.ts'

export interface GestureNeeds {
  isAppUrl(url: string): boolean
  updateIsHolding(): boolean
}

export function createGestureGate({ isAppUrl, updateIsHolding }: GestureNeeds) {
  /** Answers why not, for a developer; null when all is well. */
  return async function requireUserGesture(window: ShellWindow): Promise<string | null> {
    const { page } = window
    if (window.closed) return 'Window closed.'
    if (!window.focused) return 'Focus the window first.'
    if (updateIsHolding()) return 'An app update is holding work.'
    const { url } = page
    if (!isAppUrl(url)) return 'Invalid caller page.'
    if (!(await page.hasGesture().catch(() => false))) return 'User gesture required.'
    const changed = window.closed || !window.focused || page.url !== url
    return changed ? 'Window changed during click.' : null
  }
}
