import { useEffect, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'

/** "owner/name" of the window's folder at its code host. Null while nobody knows, and where there is none. */
export function useFolderRepository(): string | null {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const [known, setKnown] = useState<{ folder: string | null; name: string | null } | null>(null)
  useEffect(() => {
    let isWanted = true
    void api.worktrees?.hosted().then(
      (name) => isWanted && setKnown({ folder, name }),
      () => {},
    )
    return () => {
      isWanted = false
    }
  }, [api, folder])
  return known?.folder === folder ? known.name : null
}
