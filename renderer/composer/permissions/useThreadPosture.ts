import { useEffect, useState } from 'react'
import { keepConfigRead } from '#renderer/foundation/engine/configChanged.ts'
import { loadPermissionDefaults, usePermissionDefaults } from '#renderer/foundation/permissions/defaults.ts'
import { parsePermissionMode, parsePosture } from '#renderer/foundation/permissions/words.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import type { Permissions } from './choices.ts'

/**
 * Posture and mode of a conversation, or without one what new conversations begin with. A conversation's own are read
 * with it and kept in step by its events, so nothing is asked for them here.
 */
export function useThreadPosture(threadId: string | null) {
  const defaults = useFreshDefaults(threadId === null)
  const postureWord = useConversationPart(({ state }) => state.permissionPosture, threadId)
  const modeWord = useConversationPart(({ state }) => state.mode, threadId)

  // The answer to a change can come before its event. It counts until the conversation says anything new.
  const said = JSON.stringify([threadId, postureWord, modeWord])
  const [changed, setChanged] = useState<(Permissions & { supersedes: string }) | null>(null)
  if (changed && changed.supersedes !== said) setChanged(null)

  const ofThread = {
    posture: changed?.posture ?? parsePosture(postureWord),
    mode: changed?.mode ?? parsePermissionMode(modeWord),
  }
  return {
    ...(threadId === null ? { posture: defaults.posture, mode: defaults.mode ?? 'agent' } : ofThread),
    offered: defaults.offered,
    editable: defaults.editable,
    /** Takes the Engine's answer to a change that began while this was drawn. */
    take: (now: Permissions) => setChanged({ ...now, supersedes: said }),
  }
}

/** Where they are `shown` they are followed; otherwise it is enough to know once which postures there are. */
function useFreshDefaults(shown: boolean) {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const defaults = usePermissionDefaults()
  const isWanted = isReady && (shown || !defaults.isRead)

  useEffect(() => {
    if (isWanted) return keepConfigRead(() => loadPermissionDefaults(api))
  }, [api, isWanted])

  return defaults
}
