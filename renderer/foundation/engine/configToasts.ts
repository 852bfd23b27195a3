/** Tells the person what became of a change of the settings, where nothing else on the screen does. */
import type { Toasts } from '#renderer/foundation/notices/toasts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import type { ConfigWriteResult } from './config.ts'

/**
 * A change that was simply applied shows nothing, and `onApplied` isn't called for it: that is
 * kept for a later try that succeeds.
 */
export function toastConfigResult(toasts: Toasts, result: ConfigWriteResult, onApplied?: () => void): void {
  if (result.kind === 'unconfirmed') toasts.add({ title: translateLive('settings.save_unconfirmed') })
  if (result.kind === 'unchanged') {
    const { message } = result
    toasts.add({ title: translateLive('settings.not_saved'), ...(message && { description: message }) })
  }
  toastPendingApply(toasts, result, onApplied)
}

export function toastPendingApply(toasts: Toasts, result: ConfigWriteResult, onApplied?: () => void): void {
  if (result.kind !== 'saved_pending_apply') return
  const tryAgain = async () => {
    // `id` is assigned further down, but this runs only on a click, when `add` has long returned
    // it.
    toasts.close(id)
    // Another failure shows a fresh notice with the same result, so its `retry` can be used again
    // without limit.
    if (await result.retry()) onApplied?.()
    else toastPendingApply(toasts, result, onApplied)
  }
  const id = toasts.add({
    title: translateLive('settings.saved_not_applied'),
    actionProps: { children: translateLive('action.try_again'), onClick: () => void tryAgain() },
  })
}
