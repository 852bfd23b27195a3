import { createElement, type ReactNode, useSyncExternalStore } from 'react'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { chordHint } from '#renderer/kit/core/page/chords.ts'
import { isApplePlatform } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { offerUndo, undoKey } from '#renderer/kit/overlay/undo.ts'
import type { ToastManager } from './toastManager.ts'

/** How long one can take something back. */
export const UNDO_TOAST_MS = 6000

/** The key, on the toast that it belongs to. */
function UndoKey({ offer }: { offer: Cleanup }): ReactNode {
  const hasKey = useSyncExternalStore(undoKey.subscribe, () => undoKey.holder() === offer)
  return hasKey && chordHint('mod+z', isApplePlatform())
}

/**
 * Says what was done and offers to take it back: by the toast's button, or by the key until something else was done.
 * Answers the id of the toast; closing it ends the offer.
 */
export function showUndoToast({ toaster, add, close }: ToastManager, title: ReactNode, undo: () => void): string {
  const run = () => {
    close(id)
    undo()
  }
  const withdraw = offerUndo(run)
  const id = add({
    title,
    timeout: UNDO_TOAST_MS,
    data: { shortcut: createElement(UndoKey, { offer: withdraw }) },
    actionProps: { children: translateLive('action.undo'), onClick: run },
  })
  const stop = toaster.subscribe(() => {
    if (toaster.toasts().some((toast) => toast.id === id)) return
    stop()
    withdraw()
  })
  return id
}
