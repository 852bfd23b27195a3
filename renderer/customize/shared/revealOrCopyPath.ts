import type { HostApi } from '#core/bridge/hostApi.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import type { ToastManager } from '#renderer/kit/toast/toastManager.ts'

/** The folder around a file or folder; null where nothing is around it. */
export function parentFolder(path: string | null | undefined): string | null {
  const trimmed = (path ?? '').replace(/[\\/]+$/, '')
  const at = Math.max(trimmed.lastIndexOf('/'), trimmed.lastIndexOf('\\'))
  return at > 0 ? trimmed.slice(0, at) : null
}

/** In the system's own program for files. Where none can be opened, the person gets the path. */
export async function revealOrCopyPath(api: HostApi, path: string, toasts: ToastManager): Promise<void> {
  const outcome = await api.openIn?.open('file_manager', path).catch(() => null)
  if (outcome?.ok) return
  if (copyText(path)) toasts.add({ title: translateLive('action.copied'), description: path })
  else toasts.add({ title: translateLive('actions.not_done') })
}
