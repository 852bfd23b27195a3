/** Reading files and changes as a conversation sees them: it may work in a copy of the folder. */
import type { Answer } from '#renderer/foundation/failure/failure.ts'
import { onCapabilityCachesReset, probeOf, supportsThreadScopedReads } from './capabilities.ts'
import { type EngineHost, getEngine } from './requests.ts'

export function withThreadId(path: string, threadId: string | null | undefined, enabled: boolean): string {
  if (!threadId || !enabled) return path
  return `${path}${path.includes('?') ? '&' : '?'}thread_id=${encodeURIComponent(threadId)}`
}

/** The path that reads for the conversation, where the Engine can do that. */
export const threadScopedPath = async (host: EngineHost, path: string, threadId?: string | null): Promise<string> =>
  threadId ? withThreadId(path, threadId, await supportsThreadScopedReads(host)) : path

const searchPath = '/v1/workspace/files/search?'

/** Engines that say that they can, but search for files only in the whole folder. */
const searchesUnscoped = new WeakSet<EngineHost>()
onCapabilityCachesReset((host) => void searchesUnscoped.delete(host))

export interface ThreadScopedRead {
  path: string
  threadId?: string | null
  /** The folder that the window is believed to show. */
  expectedWorkspace?: string | null
  /** Where the conversation works. */
  conversationFolder?: string | null
}

/** Where the conversation works in the window's own folder, a search of that folder finds the same files. */
export async function readThreadScoped(
  host: EngineHost,
  { path, threadId, expectedWorkspace, conversationFolder }: ThreadScopedRead,
): Promise<Answer> {
  const get = (path: string) => getEngine(host, path, expectedWorkspace)
  const scoped = await threadScopedPath(host, path, threadId)
  const sameFolder = Boolean(conversationFolder) && conversationFolder === expectedWorkspace
  if (scoped === path || !path.startsWith(searchPath) || !sameFolder) return get(scoped)
  if (searchesUnscoped.has(host)) return get(path)

  const probe = probeOf(host)
  const answer = await get(scoped)
  if (answer?.status !== 400) return answer
  const plain = await get(path)
  if (plain?.status !== 200) return answer
  if (probeOf(host) === probe) searchesUnscoped.add(host)
  return plain
}
