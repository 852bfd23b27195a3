/** How pages say something in passing. */
import { createContext, type ReactNode, useContext } from 'react'
import { createToaster, type ToastOptions, type Toaster } from './toaster.ts'

const ERROR_MS = 8000

export interface ToastNotice {
  /** That of a toast that still shows puts this one in its place. */
  id?: string
  title?: ReactNode
  description?: ReactNode
  /** In milliseconds; 0 for one that stays until it is closed. */
  timeout?: number
  data?: { tone?: 'success' | 'error' | 'attention'; shortcut?: ReactNode }
  /** The press doesn't close the toast: `onClick` does what is to be done. */
  actionProps?: { children: ReactNode; onClick?(event: Event): void }
}

export interface ToastManager {
  readonly toaster: Toaster
  /** Answers the id of the toast. */
  add(notice: ToastNotice): string
  /** What the notice leaves out stays. False when the toast is gone. */
  update(id: string, notice: ToastNotice): boolean
  close(id: string): void
}

function durationOf({ timeout, data }: ToastNotice): number | undefined {
  if (timeout === 0) return Number.POSITIVE_INFINITY
  return timeout ?? (data?.tone === 'error' ? ERROR_MS : undefined)
}

const toastOf = (notice: ToastNotice): ToastOptions => {
  const { id, title, description, data, actionProps } = notice
  return {
    ...{ id, title, description, data },
    duration: durationOf(notice),
    priority: data?.tone === 'error' ? 'assertive' : undefined,
    action: actionProps && {
      label: actionProps.children,
      dismiss: false,
      onAction: (event) => event && void actionProps.onClick?.(event),
    },
  }
}

export function createToastManager(toaster: Toaster = createToaster()): ToastManager {
  return {
    toaster,
    add: (notice) => toaster(toastOf(notice)),
    update: (id, notice) => toaster.update(id, toastOf(notice)),
    close: (id) => toaster.dismiss(id),
  }
}

/** The one of the page. */
export const pageToasts: ToastManager = createToastManager()

export const ToastManagerContext = createContext<ToastManager>(pageToasts)

export const useToastManager = (): ToastManager => useContext(ToastManagerContext)
