/*
 * Fetches the files and folders a mention menu offers and keeps them in step with typing. An empty
 * query lists the workspace folder, any other runs a search, and mentionFileRows turns either
 * answer into the same kind of row. The hook asks from a delayed effect and stores each answer
 * together with the place and query it was asked for, so that rendering can decide how much of it
 * still applies.
 */
import { useEffect, useState } from 'react'
import { type FileSearch, searchFiles, threadScope } from '#renderer/foundation/engine/threadReads.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { type FileRow, MENTION_DELAY, MENTION_LIMIT, mentionFileRows } from './mentions.ts'

export async function readMentionFiles(api: EngineHost, place: Omit<FileSearch, 'limit'>) {
  if (place.query) return (await searchFiles(api, { ...place, limit: MENTION_LIMIT })).body
  const query = { limit: MENTION_LIMIT, ...(await threadScope(api, place.threadId)) }
  return look(api, 'GET /v1/workspace/files', { query, expectedWorkspace: place.folder })
}

/**
 * The files and folders that fit what is typed. While the Engine is being asked, those of its last answer stay that still
 * fit: a menu that closed at each letter would let Enter send half a path.
 */
export function useMentionFiles(query: string | null): readonly FileRow[] {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const threadId = useApp(({ readThread }) => readThread)
  const conversationFolder = useConversationPart(({ state }) => state.workspace, threadId)
  const [found, setFound] = useState<{ place: string; query: string; rows: FileRow[] } | null>(null)
  // One string, so that folder and thread compare by value; a fresh array would differ at every
  // render and restart the effect.
  const place = JSON.stringify([folder, threadId])

  useEffect(() => {
    if (query === null || folder === null) return setFound(null)
    let isOver = false
    const ask = async () => {
      const files = await readMentionFiles(api, { query, threadId, folder, conversationFolder })
      // Clearing the timer can't call back a request that is already out, so the flag keeps a slow
      // answer from replacing a newer one.
      if (!isOver) setFound({ place, query, rows: files ? mentionFileRows(query, files) : [] })
    }
    const timer = setTimeout(ask, query ? MENTION_DELAY : 0)
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [api, query, place, folder, threadId, conversationFolder])

  // After a change of folder or thread the old rows are hidden at once, before the effect has
  // brought new ones.
  if (query === null || found?.place !== place) return []
  const stillFits = ({ path }: FileRow) => path.toLowerCase().includes(query.toLowerCase())
  // Rows for "ma" such as map.ts and main.ts shrink to main.ts at "mai" until the new answer
  // comes. An answer to this very query is shown unfiltered.
  return found.query === query ? found.rows : found.rows.filter(stillFits)
}
