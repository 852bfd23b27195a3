import { useCallback, useEffect, useState } from 'react'
import { latest } from '#renderer/foundation/latest.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { distinctFolders } from './folders.ts'

/** The folders that were open lately, newest first; null until the host has said. A reading that fails changes nothing. */
export function useRecentFolders() {
  const api = useHost(({ api }) => api)
  const current = useHost(({ state }) => state.workspace)
  const scratch = useHost(({ state }) => state.scratchFolder)
  const [paths, setPaths] = useState<readonly string[] | null>(null)
  const [begin] = useState(latest)

  const read = useCallback(async () => {
    const isLatest = begin()
    try {
      const paths = await api.recentFolders()
      if (isLatest()) setPaths(paths)
    } catch {
      setPaths((known) => known ?? [])
    }
  }, [api, begin])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the host's list changes with the window's folder
  useEffect(() => {
    if (HOST_CAN.folders) void read()
  }, [read, current])

  return { folders: paths && distinctFolders(paths, current, scratch), current, scratch, read }
}

/** Takes the window to a folder, and says so when it can't. */
export function useOpenFolder(): (path: string) => Promise<boolean> {
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  return async (path) => {
    const isOpen = await api.openFolder(path).catch(() => false)
    if (!isOpen) toasts.add({ title: translateLive('actions.not_done') })
    return isOpen
  }
}
