import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { showUndoToast } from '#renderer/kit/toast/undoToast.ts'

/** Says something in passing, maybe with a way to take it back. */
export function toast(title: string, undo?: () => void): void {
  if (undo) showUndoToast(pageToasts, title, undo)
  else pageToasts.add({ title })
}
