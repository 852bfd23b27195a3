import { useMemo } from 'react'
import type { PluginFrameContext } from '#core/plugins/messages.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'

/** The last part of a path. A disk's root has none, and is its own name. */
export const folderName = (path: string): string => path.split(/[/\\]/).filter(Boolean).at(-1) ?? path

/** What plugins are told about where they are: the same object until something of it is different. */
export function useFrameContext(): PluginFrameContext {
  const connected = useHost(({ state }) => state.engine.state === 'ready')
  const folder = useHost(({ state }) => state.workspace)
  const id = useApp(({ activeId }) => activeId)
  const title = useApp(({ conversations }) => conversations.find((row) => row.id === id)?.title) || undefined
  const model = useApp(({ config }) => config?.model) || undefined
  return useMemo(
    () => ({
      connected,
      workspace: { path: folder, name: folder && folderName(folder) },
      conversation: id === null ? null : { id, title, cwd: folder ?? undefined, model },
    }),
    [connected, folder, id, title, model],
  )
}
