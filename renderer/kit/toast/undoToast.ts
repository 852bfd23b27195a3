import type { ReactNode } from 'react'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { chordHint } from '#renderer/kit/core/page/chords.ts'
import { isApplePlatform } from '#renderer/kit/core/page/dom.ts'
import { offerUndo } from '#renderer/kit/overlay/undo.ts'
import type { ToastManager } from './toastManager.ts'

/** How long one can take something back. */
export const UNDO_TOAST_MS = 6000

/**
 * Says what was done and offers to take it back: by the toast's button, or by the key for it while the toast is there.
 * Answers the id of the toast; closing it ends the offer.
 */
export function showUndoToast({ toaster, add, close }: ToastManager, title: ReactNode, undo: () => void): string {
  const run = () => {
    close(id)
    undo()
  }
  const id = add({
    title,
    timeout: UNDO_TOAST_MS,
    data: { shortcut: chordHint('mod+z', isApplePlatform()) },
    actionProps: { children: translateLive('action.undo'), onClick: run },
  })
  const withdraw = offerUndo(run)
  const stop = toaster.subscribe(() => {
    if (toaster.toasts().some((toast) => toast.id === id)) return
    stop()
    withdraw()
  })
  return id
}
