/** Which composer the controls around it speak to, and which one has the person's attention. */
import { createContext, useContext } from 'react'
import type { MessageImage } from '#core/records/images.ts'
import { personWaits } from '#renderer/foundation/page/personWaits.ts'

export interface ComposerHandle {
  focus(): void
  insert(text: string): void
  /** Puts a text and its pictures before what is written. */
  restore?(text: string, images: readonly MessageImage[]): void
  /** What is written from now on describes work that is to run by itself. */
  planAutomation?(): void
}

/** Filled by a conversation's view for what it shows. */
export const ComposerContext = createContext<ComposerHandle | null>(null)

export const useComposer = (): ComposerHandle | null => useContext(ComposerContext)

let active: ComposerHandle | null = null

export function setActiveComposer(handle: ComposerHandle | null): void {
  active = handle
}

export const activeComposer = (): ComposerHandle | null => active

const above = [
  ...['dialog', 'alertdialog', 'menu'].map((role) => `[role="${role}"]:not([data-closed])`),
  '[data-trust]',
].join()

/** Something asks for an answer, and keeps the focus. */
export const composerFocusBlocked = (): boolean => document.querySelector(above) !== null

/** What closes needs two frames to be gone. */
const onceShown = (run: () => void) => requestAnimationFrame(() => requestAnimationFrame(run))

/** After an action that was chosen elsewhere, so that one can write on. */
export function focusComposerAfterAction(): void {
  const stillWaits = personWaits()
  onceShown(() => {
    if (!composerFocusBlocked() && stillWaits()) active?.focus()
  })
}

/** In the composer that is just being shown. */
export const planInComposer = (): void => void onceShown(() => active?.planAutomation?.())

/** There as well: the beginning of what the person goes on writing. */
export const beginInComposer = (text: string): void =>
  void onceShown(() => {
    active?.insert(text)
    active?.focus()
  })
