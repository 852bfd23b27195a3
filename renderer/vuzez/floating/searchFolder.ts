/*
 * Answers a file search for the small window. The window's own folder is read by the composer's
 * reader with the thread being read; for another, a conversation that works there lends its thread
 * scope to the request. Both ways end in mentionFileRows, and a read that brings nothing gives an
 * empty list.
 */
import type { StoreApi } from 'zustand/vanilla'
import { readMentionFiles } from '#renderer/composer/mentions/useMentionFiles.ts'
import { MENTION_LIMIT, mentionFileRows } from '#renderer/composer/mentions/mentions.ts'
import { threadScope } from '#renderer/foundation/engine/threadReads.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import type { SessionRoster } from '#renderer/foundation/state/conversations/types.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import type { FloatingFile } from './messages.ts'

interface Needs {
  api: EngineHost
  app: StoreApi<AppState>
  registry: SessionRoster
  /** The window's. */
  folder: string | null
}

/** Files that a question about a folder can name. Another folder than the window's is read through a conversation there. */
export async function searchFolder(
  { api, app, registry, folder: own }: Needs,
  folder: string,
  typed: string,
): Promise<readonly FloatingFile[]> {
  const query = typed.trim()
  const { readThread, conversations } = app.getState()
  const folderOf = (id: string | null) => registry.get(id)?.conv.store.getState().workspace ?? null
  if (folder === own) {
    const place = { query, threadId: readThread, folder, conversationFolder: folderOf(readThread) }
    const found = await readMentionFiles(api, place)
    return found ? mentionFileRows(query, found) : []
  }
  // Conversations in a group are passed over. So is one that the registry doesn't hold, as
  // folderOf gives null for it and that never equals a folder.
  const there = conversations.find(({ id, group }) => !group && folderOf(id) === folder)
  const scope = await threadScope(api, there?.id)
  // Nothing else in the requests below names the folder, so without a thread there is nothing to
  // ask.
  if (!scope.thread_id) return []
  const found = query
    ? await look(api, 'GET /v1/workspace/files/search', { query: { query, limit: MENTION_LIMIT, ...scope } })
    : await look(api, 'GET /v1/workspace/files', { query: { limit: MENTION_LIMIT, ...scope } })
  return found ? mentionFileRows(query, found) : []
}
