/** Reads from the Engine which calls have changed a file, and how. What was read once isn't read again. */
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import type { CallChanges } from '#core/engine/git.ts'
import type { ThreadListing } from '#core/engine/threads.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { pathKey } from '#renderer/foundation/page/paths.ts'
import { runWithConcurrencyLimit } from '#renderer/foundation/state/list/running.ts'
import { parseUnifiedHunks } from '#renderer/foundation/workspace/hunks.ts'
import { type ProvenanceCall, provenanceCalls } from './calls.ts'
import { createRecent } from '#renderer/content/recent.ts'
import type { Touch } from './trace.ts'

/** In the folders themselves, and as many in other worktrees. */
const mostThreads = 25
const atOnce = 4

type FilePatch = Pick<CallChanges['files'][number], 'path' | 'diff' | 'diff_truncated'>

const threads = createRecent<{ updated: string; calls: ProvenanceCall[] }>(100)
const changes = createRecent<readonly FilePatch[]>(250)
/** Most commands change nothing, and there are many. */
const harmless = new Set<string>()
const loading = new Map<string, Promise<unknown>>()

/** Who asks for the same thing meanwhile gets the same answer. */
function once<Answer>(key: string, load: () => Promise<Answer>): Promise<Answer> {
  const known = loading.get(key) as Promise<Answer> | undefined
  if (known) return known
  const answer = load().finally(() => loading.delete(key))
  loading.set(key, answer)
  return answer
}

async function loadProvenanceThread(host: EngineHost, { id, updated_at }: ThreadListing): Promise<ProvenanceCall[]> {
  const known = threads.get(id)
  if (known && known.updated === updated_at) return known.calls
  return once(`${id} ${updated_at}`, async () => {
    const read = await look(host, 'GET /v1/threads/{id}', { params: { id } })
    const calls = read ? provenanceCalls(read) : []
    if (read && updated_at) threads.set(id, { updated: updated_at, calls })
    return calls
  })
}

/** What was written in one worktree may have come home since, and from there into the others. */
const repositoryKey = (folder: string) => pathKey(worktreeRepoRoot(folder) ?? folder)

export interface Place {
  /** Conversations in any of these, or in worktrees of theirs, may have changed the file. */
  folders: readonly string[]
  /** The conversation in view, which is read even when many others are newer. */
  first: string | null
}

/** All calls that may have changed the file, the newest first. */
export async function provenanceSearch(
  host: EngineHost,
  { folders, first }: Place,
  path: string,
): Promise<ProvenanceCall[]> {
  const query = { limit: 500, include_archived: true }
  const listed = (await look(host, 'GET /v1/threads/summary', { query })) ?? []
  const here = new Set(folders.map((folder) => pathKey(folder)))
  const near = new Set(folders.map(repositoryKey))
  const isFirst = ({ id }: ThreadListing) => Number(id === first)
  const isHere = ({ workspace }: ThreadListing) => !workspace || here.has(pathKey(workspace))
  const all = listed
    .filter((thread) => isHere(thread) || near.has(repositoryKey(thread.workspace!)))
    .sort((a, b) => isFirst(b) - isFirst(a) || (b.updated_at ?? '').localeCompare(a.updated_at ?? ''))
  // However much is done in worktrees, it doesn't hide who has worked here.
  const others = all.filter((thread) => !isHere(thread))
  const recent = [...all.filter(isHere).slice(0, mostThreads), ...others.slice(0, mostThreads)]
  const found: ProvenanceCall[][] = recent.map(() => [])
  await runWithConcurrencyLimit([...recent.entries()], atOnce, async ([at, thread]) => {
    found[at] = await loadProvenanceThread(host, thread)
  })
  return found
    .flat()
    .filter(({ files }) => files?.includes(path) ?? true)
    .sort((a, b) => a.at.localeCompare(b.at))
    .reverse()
}

async function provenanceCallChanges(host: EngineHost, { thread, turn, call }: ProvenanceCall, path: string) {
  const key = `${thread}/${turn}/${call}`
  if (harmless.has(key)) return undefined
  const params = { id: thread, turn, call }
  const known =
    changes.get(key) ??
    (await once(key, async () => {
      const line = 'GET /v1/threads/{id}/turns/{turn}/calls/{call}/changes'
      const read = await look(host, line, { params, query: { limit: 1000 } })
      const files = (read?.files ?? []).map(({ path, diff, diff_truncated }) => ({ path, diff, diff_truncated }))
      if (read?.state === 'captured' && files.length === 0) harmless.add(key)
      else if (read && read.state !== 'pending') changes.set(key, files)
      return files
    }))
  return known.find((file) => file.path === path)
}

/** What the calls have done to the file. It is read for as long as somebody wants to know more. */
export async function* touchesOf(
  host: EngineHost,
  calls: readonly ProvenanceCall[],
  path: string,
): AsyncGenerator<Touch> {
  for (let at = 0; at < calls.length; at += atOnce) {
    const some = calls.slice(at, at + atOnce)
    const patches = await Promise.all(some.map((call) => provenanceCallChanges(host, call, path)))
    for (const [index, patch] of patches.entries()) {
      if (!patch) continue
      const isCut = !patch.diff || patch.diff_truncated === true
      yield { call: some[index]!, hunks: parseUnifiedHunks(patch.diff ?? ''), isCut }
    }
  }
}
