import type { Toasts } from '#renderer/foundation/notices/toasts.ts'

/** Nobody shows toasts yet. */
export const toasts: Toasts = { add: () => '', close() {} }
