/** What the keyboard opens over the window: palette, shortcut sheet, switcher, and the dialog for feedback. */
import { createStore } from 'zustand/vanilla'
import { hookOf } from './hook.ts'

export interface PaletteOverlayState {
  palette: boolean
  mode: 'all' | 'files'
  /** The words with which the palette opens. */
  query: string
  /** The palette asks which conversation this action is for. */
  picker: { action: string } | null
  shortcuts: boolean
  switcher: boolean
  /** `nonce` tells one request from the next. */
  feedback: { category: string; source: string; nonce: number } | null
}

export const PaletteOverlayStore = createStore<PaletteOverlayState>(() => ({
  palette: false,
  mode: 'all',
  query: '',
  picker: null,
  shortcuts: false,
  switcher: false,
  feedback: null,
}))

export const usePaletteOverlay = hookOf(PaletteOverlayStore)
export const getPaletteOverlay = PaletteOverlayStore.getState
export const setPaletteOverlay = (patch: Partial<PaletteOverlayState>): void => PaletteOverlayStore.setState(patch)

/** Tells one request for the feedback dialog from the next, which may ask for the same. */
let feedbackNonce = 0

export function openFeedback(category = 'problem', source = 'bug_report'): void {
  feedbackNonce += 1
  const feedback = { category, source, nonce: feedbackNonce }
  setPaletteOverlay({ feedback, palette: false, shortcuts: false, switcher: false })
}
