/** What conversations say beside themselves: one toast for each, which its next notice replaces. */
import type { Toasts } from '#renderer/foundation/notices/toasts.ts'
import type { NoticeListener } from '#renderer/foundation/state/conversations/types.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'

/**
 * Shows at most one cancellable toast per conversation. Closing the previous one comes first, even
 * when the title is null, so a null title just withdraws it. The cancel button takes the toast
 * away before it runs the cancellation.
 */
export function createNotices(toasts: Toasts): { show: NoticeListener; clear(): void } {
  /** Those that wait for something, by conversation. */
  const open = new Map<string, string>()

  function close(conversation: string) {
    const toast = open.get(conversation)
    open.delete(conversation)
    if (toast !== undefined) toasts.close(toast)
  }

  return {
    show(conversation, title, cancel) {
      close(conversation)
      if (title === null) return
      // Without something to cancel, the toast's id isn't kept, so neither a later notice nor
      // clear() closes it.
      if (!cancel) return void toasts.add({ title })
      const onClick = () => {
        close(conversation)
        cancel()
      }
      const actionProps = { children: translateLive('action.cancel'), onClick }
      open.set(conversation, toasts.add({ title, timeout: 0, actionProps }))
    },
    clear() {
      for (const conversation of [...open.keys()]) close(conversation)
    },
  }
}
