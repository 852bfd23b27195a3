import type { Toasts } from '#renderer/foundation/notices/toasts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'

/** Says something in passing. What is `sticky` went wrong, and stays until it has been seen. */
export function reportNotice(toasts: Toasts, title: string, sticky = false): void {
  if (!sticky) return void toasts.add({ title })
  const id = toasts.add({
    title,
    timeout: 0,
    data: { tone: 'error' },
    actionProps: { children: translateLive('ui.notice.dismiss'), onClick: () => toasts.close(id) },
  })
}
