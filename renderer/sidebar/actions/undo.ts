/** Offers to take something back. One that is about a person's own list goes when that person does. */
import type { ReactNode } from 'react'
import type { ToastManager } from '#renderer/kit/toast/toastManager.ts'
import { showUndoToast } from '#renderer/kit/toast/undoToast.ts'

let personal: { accountId: string; close(): void } | null = null

/** Answers what ends the offer. */
export function offerUndo(toasts: ToastManager, title: ReactNode, undo: () => void, accountId?: string): () => void {
  personal?.close()
  const id = showUndoToast(toasts, title, undo)
  const close = () => toasts.close(id)
  personal = accountId ? { accountId, close } : null
  return close
}

export function withdrawUndoOfOthers(person: string | null): void {
  if (!personal || personal.accountId === person) return
  personal.close()
  personal = null
}
