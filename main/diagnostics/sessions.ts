/** Finds conversations whose record on the disk an Engine can't read any more, so that nobody misses them unawares. */
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { type Clock, pause } from '#core/clock.ts'
import { readOrdinaryText } from '#main/files/ordinary.ts'

export interface SessionsNeeds {
  clock: Clock
  noteProblem(kind: string, detail: string): void
  /** The count is another one now. */
  changed(): void
}

const name = /^thr_[A-Za-z0-9_-]{1,120}\.json$/
const most = 5000
const sizeLimit = 1_048_576
/** Windows come first: so long after an Engine is ready, and then so many files at a time. */
const beforeMs = 2000
const slice = { files: 100, restMs: 20 }

export function createSessionScan({ clock, noteProblem, changed }: SessionsNeeds) {
  /** Names of unreadable records, by the folder that Engines keep their work in. */
  const marks = new Map<string, Set<string>>()
  const scanning = new Set<string>()

  async function scan(runtimeFolder: string) {
    await pause(clock, beforeMs)
    const folder = join(runtimeFolder, 'threads')
    const names = (await readdir(folder)).filter((file) => name.test(file)).slice(0, most)
    const known = marks.get(runtimeFolder)
    const found = new Set<string>()
    for (const [at, file] of names.entries()) {
      if (at > 0 && at % slice.files === 0) await pause(clock, slice.restMs)
      const reason = await whyUnreadable(join(folder, file))
      if (reason === null) continue
      found.add(file)
      // Every Engine start looks again; what was said once must not push everything else out of the log.
      if (known?.has(file)) continue
      const log = join(runtimeFolder, 'events', file.replace(/json$/, 'jsonl'))
      noteProblem('session unreadable', `threads/${file}: ${reason}; ${await describeLog(log)}`)
    }
    if (found.size > 0) marks.set(runtimeFolder, found)
    else marks.delete(runtimeFolder)
  }

  return {
    /** Begins to look through a runtime folder, which many Engines can share. */
    async scanUnreadableSessions(runtimeFolder: string) {
      if (scanning.has(runtimeFolder)) return
      scanning.add(runtimeFolder)
      const before = marks.get(runtimeFolder)?.size ?? 0
      // Without such a folder there is nothing to miss.
      await scan(runtimeFolder).catch(() => {})
      scanning.delete(runtimeFolder)
      if ((marks.get(runtimeFolder)?.size ?? 0) !== before) changed()
    },
    unreadableSessionCount: () => [...marks.values()].reduce((sum, { size }) => sum + size, 0),
    clearUnreadableSessions: () => marks.clear(),
  }
}

async function whyUnreadable(path: string): Promise<string | null> {
  try {
    if ((await stat(path)).size > sizeLimit) return null
    const text = await readOrdinaryText(path, sizeLimit)
    const record = parse(text)
    if (record === undefined) return 'not valid JSON'
    const isRecord =
      typeof record === 'object' && record !== null && typeof (record as { id?: unknown }).id === 'string'
    return isRecord ? null : 'not a session record'
  } catch (error) {
    const { code = 'error' } = error as NodeJS.ErrnoException
    // One that was deleted meanwhile is missed by nobody.
    return code === 'ENOENT' ? null : `could not be read (${code})`
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

const describeLog = (path: string) =>
  stat(path).then(
    ({ size }) => `event log kept (${size} bytes)`,
    () => 'no event log',
  )
