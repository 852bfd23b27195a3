/** What pages say in passing. The toasts themselves are components, which lie higher: whoever shows one is given them. */
import type { ReactNode } from 'react'

export interface ToastNotice {
  /** That of a toast that still shows puts this one in its place. */
  id?: string
  title?: ReactNode
  description?: ReactNode
  /** In milliseconds; 0 for one that stays until it is closed. */
  timeout?: number
  data?: { tone?: 'success' | 'error' | 'attention'; shortcut?: string }
  actionProps?: { children: ReactNode; onClick(): void }
}

export interface Toasts {
  /** Answers the id of the toast. */
  add(notice: ToastNotice): string
  close(id: string): void
}
