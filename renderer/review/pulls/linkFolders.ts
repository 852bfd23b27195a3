/** Brings a repository that is only at the code host to a folder of this computer. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { splitRepoName } from '#core/pullRequests/names.ts'
import { addLocalProject } from '#renderer/foundation/projects/localProjects.ts'
import { gh, runOf } from '#renderer/review/integrateActions/codeHost.ts'

const limitMs = 120_000

const pick = async (api: HostApi): Promise<string | null> => (await api.pickFolder?.().catch(() => null)) ?? null

/** Answers whether a folder was chosen. What it holds shows when the folders are next looked into. */
export async function linkRepositoryFolder(api: HostApi, person: string | null): Promise<boolean> {
  const folder = await pick(api)
  if (folder) addLocalProject(folder, person)
  return folder !== null
}

/** "C:\Work\" and "owner/name" make "C:\Work\name". */
export function cloneTarget(folder: string, name: string): string {
  const separator = folder.includes('\\') ? '\\' : '/'
  return `${folder.replace(/[\\/]+$/, '')}${separator}${splitRepoName(name).repo}`
}

/** Answers the new folder, null when none was chosen, or that it failed. */
export async function cloneRepository(
  api: HostApi,
  person: string | null,
  { name, threadId, onBegin }: { name: string; threadId: string | null; onBegin(): void },
): Promise<string | null | 'failed'> {
  const folder = await pick(api)
  if (!folder) return null
  if (!threadId) return 'failed'
  onBegin()
  const target = cloneTarget(folder, name)
  const run = runOf(await gh(api, threadId, ['repo', 'clone', name, target], { timeoutMs: limitMs }))
  if (run?.exitCode !== 0) return 'failed'
  addLocalProject(target, person)
  return target
}
