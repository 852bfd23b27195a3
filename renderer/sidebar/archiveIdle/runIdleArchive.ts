/** Puts away what nobody has touched for as long as the person has chosen. One window does it for all, a few times a day. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import { ask, type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { patchThread } from '#renderer/foundation/threadActions/changes.ts'
import { readArchiveIdleDays } from './choice.ts'
import { selectIdleThreads } from './idleThreads.ts'
import { keptThreads, openThreads } from './keptThreads.ts'

const betweenMs = 21_600_000
const mostListed = 500
const mostAtOnce = 50

export interface ArchiveIdleNeeds {
  api: HostApi
  /** Reads the window's lists anew. */
  refresh(): Promise<void>
  clock?: Clock
}

/** Not while another window is at it. */
export const runIdleArchive = (needs: ArchiveIdleNeeds): Promise<void> =>
  navigator.locks.request('archive-idle', { ifAvailable: true }, async (lock) => {
    if (lock) await run(needs)
  })

async function run({ api, refresh, clock = systemClock }: ArchiveIdleNeeds): Promise<void> {
  const days = readArchiveIdleDays()
  const now = clock.now()
  if (days === null || now - (Number(readPref('archive-idle-ran')) || 0) < betweenMs) return
  writePref('archive-idle-ran', `${now}`)
  const listings = await look(api, 'GET /v1/threads/summary', { query: { limit: mostListed } })
  const old = selectIdleThreads(listings ?? [], { days, now })
  // What the person has written there is read whole: only when it matters.
  const [kept, awaited] = old.length > 0 ? await Promise.all([keptThreads(), scheduledThreads(api)]) : [null, null]

  const isClean = createFolderCheck(api)
  let archived = 0
  for (const { id, workspace } of old) {
    if (archived === mostAtOnce) break
    if (kept?.has(id) || awaited?.has(id) || !(await isClean(id, workspace))) continue
    // Somebody may have gone there while git was looking.
    if ((await openThreads()).includes(id)) continue
    if (await patchThread(api, id, { archived: true })) archived++
  }
  if (archived > 0) await Promise.all([refresh(), threadSummaries(api).reload()])
}

/** Those in which something will be said by itself: nobody would find it in the archive. */
async function scheduledThreads(api: EngineHost): Promise<Set<string>> {
  const [routines, messages] = await Promise.all([
    look(api, 'GET /v1/automations'),
    look(api, 'GET /v1/triggers', { query: { limit: 100 } }),
  ])
  const pending = messages?.filter(({ status }) => status === 'pending')
  return new Set([...(routines ?? []), ...(pending ?? [])].flatMap((one) => one.destination_thread_id ?? []))
}

/** Whether git holds all that was done in a conversation's folder. Each folder is asked about once. */
function createFolderCheck(api: EngineHost) {
  const known = new Map<string, Promise<boolean>>()
  async function check(id: string) {
    const { answer, body } = await ask(api, 'GET /v1/workspace/status', { query: { thread_id: id } })
    // In a folder that is gone there is nothing left to lose.
    if (answer?.status === 410) return true
    if (!body || body.status_unavailable) return false
    return body.git_repo === false || [body.staged, body.unstaged, body.untracked].every((count) => count === 0)
  }
  return (id: string, folder: string | null | undefined): Promise<boolean> => {
    if (!folder) return Promise.resolve(true)
    const checked = known.get(folder) ?? check(id)
    known.set(folder, checked)
    return checked
  }
}
