import { useEffect, useState } from 'react'
import type { EngineCommand } from '#core/engine/commands.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { loadEngineCommands, loadSkillsAndPlugins, noSkillsOrPlugins, type SkillsAndPlugins } from './sources.ts'

/** Commands, skills and plugins, as far as they have come. They are asked for whenever a draft begins to look like a command. */
export function useSlashSources(isWanted: boolean, cloud: boolean) {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const canAsk = useApp(({ config, activeId }) => config !== null || activeId !== null)
  const threadId = useConversationPart(({ meta }) => (meta.conversationId ? null : meta.threadId))
  const place = JSON.stringify([folder, threadId])
  const [listed, setListed] = useState<{ place: string; commands: EngineCommand[] | null } | null>(null)
  const [added, setAdded] = useState<{ place: string; tools: SkillsAndPlugins } | null>(null)

  useEffect(() => {
    if (!isWanted || !canAsk) return
    let isOver = false
    void loadEngineCommands(api, threadId, folder).then((commands) => isOver || setListed({ place, commands }))
    if (!cloud) void loadSkillsAndPlugins(api, folder).then((tools) => isOver || setAdded({ place, tools }))
    return () => {
      isOver = true
    }
  }, [api, isWanted, canAsk, cloud, folder, threadId, place])

  return {
    /** The Engine hasn't said yet which commands there are. */
    isLoading: listed?.place !== place,
    commands: listed?.place === place ? listed.commands : null,
    tools: added?.place === place && !cloud ? added.tools : noSkillsOrPlugins,
  }
}
