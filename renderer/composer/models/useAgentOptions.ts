/*
 * Asks an outside agent for its options in an effect and keeps the answer with the key it was
 * asked under. The key joins agent, folder and number of tries, so changing one of them or calling
 * retry shows 'loading' in that very render, without clearing the old answer.
 */
import { useCallback, useEffect, useState } from 'react'
import { type ExternalAgentOptions, loadExternalAgentOptions } from '#renderer/foundation/engine/agentOptions.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

/** What an agent from outside offers in a folder, and a way to ask it again. Null without agent or folder. */
export function useAgentOptions(
  agentId: string | null | undefined,
  folder: string | null | undefined,
): [options: ExternalAgentOptions | 'loading' | null, retry: () => void] {
  const api = useHost(({ api }) => api)
  const [tries, setTries] = useState(0)
  const [known, setKnown] = useState<{ key: string; options: ExternalAgentOptions } | null>(null)
  const key = [agentId, folder, tries].join('\0')

  useEffect(() => {
    if (!agentId || !folder) return
    // Keeps a late answer to an earlier key from replacing the current one.
    let isOver = false
    void loadExternalAgentOptions(api, agentId, folder).then((options) => {
      if (!isOver) setKnown({ key, options })
    })
    return () => {
      isOver = true
    }
  }, [api, agentId, folder, key])

  const retry = useCallback(() => setTries((count) => count + 1), [])
  if (!agentId || !folder) return [null, retry]
  return [known?.key === key ? known.options : 'loading', retry]
}
