import type { Clock } from '#core/clock.ts'
import { refusedByDisk } from '#engine/http/disk.ts'
import { type Answer, problem } from '#engine/http/route.ts'
import type { FullCatalog } from '#engine/models/catalog.ts'
import type { Programs } from '#engine/models/programs/programs.ts'
import type { Thinker } from '#engine/models/thinker.ts'
import type { Answer as Answered } from '#engine/records.ts'
import type { Settings } from '#engine/settings/settings.ts'
import type { Store } from '#engine/store/store.ts'
import { type Deed, findOperation } from '#engine/threads/operations.ts'
import { loadThread, runningIn } from '#engine/threads/threads.ts'
import type { Listening } from '#engine/hooks/hooks.ts'
import type { Runner } from '#engine/threads/runner.ts'

export interface ThreadNeeds {
  store: Store
  clock: Clock
  runner: Runner
  provider: Thinker
  catalog: Pick<FullCatalog, 'routeTo' | 'forNewThreads'>
  /** Agent programs that can work on a conversation. */
  programs?: Pick<Programs, 'executorFrom'>
  /** Hears what happens, and whether a message may be sent. */
  hooks?: Listening | undefined
  /** What conversations begin with, unless they say otherwise. */
  settings: Settings
  /** Where conversations work that name no folder. */
  workspace: string
  /** Makes a worktree anew that was removed. Answers why it can't; null when there is nothing to say. */
  restoreFolder?: ((folder: string, branch?: string) => Promise<string | null>) | undefined
  /** To be called once a conversation is gone. */
  threadGone?(id: string): void
  /** The person has answered something that no turn waits for. */
  answeredLater?(question: string, answers: readonly Answered[]): Promise<unknown>
  /** To be called in the write that changes what is always allowed in a folder. Null stands for none. */
  rulesChanged(folder: string | null): void
  /** Ends when the Engine shuts down. */
  closing: AbortSignal
}

export const now = (clock: Clock) => new Date(clock.now()).toISOString()

/** A caller takes 507 for "perhaps done" and asks again; here it is known that nothing was begun, and why. */
export function refuseWhenFull(error: unknown): Answer<never> {
  const refusal = refusedByDisk(error, 422)
  if (refusal) return refusal
  throw error
}

/** Null when it is taken. One that was taken before isn't asked for again. */
export async function refuseMessage(
  { store, hooks }: Pick<ThreadNeeds, 'store' | 'hooks'>,
  { deed, key, thread: id, prompt }: { deed: Deed; key: string | null; thread: string; prompt: string },
): Promise<Answer<never> | null> {
  if (!hooks || (key !== null && store.read((sql) => findOperation(sql, deed, key)))) return null
  const thread = store.read((sql) => (deed === 'turn' && runningIn(sql, id) ? null : loadThread(sql, id)))
  // Then it is refused for another reason.
  if (!thread) return null
  const why = await hooks.admit({ thread: id, folder: thread.workspace ?? null, mode: thread.mode, prompt })
  return why === null ? null : problem(400, 'message_refused', why)
}

/**
 * To be awaited before a conversation works: its folder may be one that can be made anew. Answers what is to be said if it
 * isn't there all the same.
 */
export async function restoreFolderOf(
  { store, restoreFolder }: Pick<ThreadNeeds, 'store' | 'restoreFolder'>,
  id: string,
): Promise<Answer<never>> {
  const { workspace = '', branch } = store.read((sql) => loadThread(sql, id)) ?? {}
  const why =
    (workspace && (await restoreFolder?.(workspace, branch))) ||
    `The folder ${workspace} is not there, or can’t be read.`
  return problem(422, 'workspace_missing', `${why} To go on in another folder, open it and fork this session.`)
}

export const noThread = () => problem(404, 'thread_not_found', 'This conversation no longer exists.')
/** It moves to another computer, or lives there already. */
export const onItsWay = () => problem(409, 'thread_moving', 'This session is moving to another computer.')
export const noTurn = () => problem(404, 'turn_not_found', 'This conversation has no such turn.')
export const turnOver = () => problem(409, 'turn_not_running', 'This turn has already ended.')
