/** Whether the application's last run came to a good end. A mark stands on the disk as long as it runs. */
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { z } from '#core/schema.ts'
import { makePrivateFolder, readOwnFile, removeFile, writePrivateFile } from '#main/files/files.ts'
import { fileLimit, type ProblemEntry, type Problems } from './problems.ts'

export interface LastRunSummary {
  startedAt: string | null
  ended: 'normally' | 'unexpectedly' | 'after an error'
  problems: ProblemEntry[]
}

export interface LastRunNeeds {
  clock: Clock
  pid: number
  problems: Pick<Problems, 'readProblems' | 'saveProblems' | 'keepIn'>
}

const LastRunMarker = z.object({
  startedAt: z.string().nullable().catch(null),
  ended: z.string().nullable().catch(null),
})

export function createLastRun({ clock, pid, problems }: LastRunNeeds) {
  let summary: LastRunSummary | null = null
  let dismissed = false
  let folder: string | null = null
  let startedAt = ''

  const markerIn = (where: string) => join(where, 'running')

  function mark(more: { ended?: 'error' } = {}) {
    if (folder === null) return
    try {
      writePrivateFile(markerIn(folder), JSON.stringify({ pid, startedAt, ...more }))
    } catch {
      // The next run takes this one for a good one.
    }
  }

  return {
    /** Reads what the last run left, and begins to keep notes of this one. */
    initLastRun(where: string) {
      try {
        makePrivateFolder(where)
      } catch {
        return
      }
      const marker = readOwnFile(markerIn(where), fileLimit)
      const left = problems.readProblems(where)
      if (marker !== null || left !== null) {
        summary = { startedAt: null, ended: 'normally', problems: left ?? [] }
        if (marker !== null) Object.assign(summary, readMarker(marker))
      }
      folder = where
      startedAt = new Date(clock.now()).toISOString()
      mark()
      problems.keepIn(where)
    },
    /** The application ends by itself; `error` when it had to tell the person that it can't go on. */
    markRunEnded(error: boolean) {
      problems.saveProblems()
      if (error) mark({ ended: 'error' })
      else if (folder !== null) removeFile(markerIn(folder))
    },
    lastRunRecord: () => summary,
    lastRunUnexpected: () => summary?.ended === 'unexpectedly' && !dismissed,
    dismissLastRun() {
      dismissed = true
    },
  }
}

function readMarker(text: string): Pick<LastRunSummary, 'startedAt' | 'ended'> {
  try {
    const { startedAt, ended } = LastRunMarker.parse(JSON.parse(text))
    return { startedAt: startedAt?.slice(0, 40) ?? null, ended: ended === 'error' ? 'after an error' : 'unexpectedly' }
  } catch {
    return { startedAt: null, ended: 'unexpectedly' }
  }
}
