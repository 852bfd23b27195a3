/** Asking about files and changes as a conversation sees them: it may work in a copy of the folder. */
import type { FoundFiles } from '#core/engine/workspace.ts'
import { ask, type EngineHost, type Told } from '#renderer/foundation/failure/ask.ts'
import { onCapabilityCachesReset, probeOf, supportsThreadScopedReads } from './capabilities.ts'

/** Goes into the query, and narrows it to the conversation where the Engine can do that. */
export const threadScope = async (host: EngineHost, threadId: string | null | undefined) => ({
  thread_id: threadId && (await supportsThreadScopedReads(host)) ? threadId : null,
})

/** Engines that say that they can, but search for files only in the whole folder. */
const searchesUnscoped = new WeakSet<EngineHost>()
onCapabilityCachesReset((host) => void searchesUnscoped.delete(host))

export interface FileSearch {
  query: string
  limit: number
  threadId: string | null
  /** The folder that the window is believed to show. */
  folder: string
  /** Where the conversation works. */
  conversationFolder: string | null
}

/** Where the conversation works in the window's own folder, a search of that folder finds the same files. */
export async function searchFiles(
  host: EngineHost,
  { threadId, folder, conversationFolder, ...wanted }: FileSearch,
): Promise<Told<FoundFiles>> {
  const search = (thread_id: string | null) =>
    ask(host, 'GET /v1/workspace/files/search', { query: { ...wanted, thread_id }, expectedWorkspace: folder })
  const { thread_id: thread } = await threadScope(host, threadId)
  if (!thread || conversationFolder !== folder) return search(thread)
  if (searchesUnscoped.has(host)) return search(null)

  const probe = probeOf(host)
  const told = await search(thread)
  if (told.answer?.status !== 400) return told
  const plain = await search(null)
  if (plain.kind !== 'done') return told
  if (probeOf(host) === probe) searchesUnscoped.add(host)
  return plain
}
