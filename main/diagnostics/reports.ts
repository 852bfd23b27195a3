/** Reports about single problems, and the dumps that crashed processes left. They stay on this computer. */
import { readdirSync, statSync } from 'node:fs'
import { join, relative } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { readOwnFile, removeFile, writePrivateFile } from '#main/files/files.ts'

export type ReportSource = 'engine' | 'window' | 'hang' | 'app'

/**
 * The new report counts among these, and `describeSavedReports` shows only the newest few of them.
 */
const mostReports = 10
const shownReports = 3
const shownLength = 3000
const mostDumps = 20
const dumpDepth = 3

export interface ReportFilesNeeds {
  clock: Clock
  /** The folder of their own. */
  folder: string
}

export function createReportFiles({ clock, folder }: ReportFilesNeeds) {
  /** Names of the reports, the newest first. */
  function names() {
    // A folder that doesn't exist yet, or can't be listed, counts as one without reports.
    try {
      const all = readdirSync(folder).filter((name) => /^report-.+\.txt$/.test(name))
      // The time comes right after `report-` and has a fixed width, so order by name is order by
      // time, whatever the source.
      return all.sort().reverse()
    } catch {
      return []
    }
  }

  return {
    /** Throws when it can't be written. */
    saveReport(source: ReportSource, text: string): string {
      // Windows takes no colon in a file name: 2030-01-02T03:04:05.678Z becomes
      // 2030-01-02T03-04-05-678Z, which still sorts by time.
      const time = new Date(clock.now()).toISOString().replace(/[:.]/g, '-')
      const path = join(folder, `report-${time}-${source}.txt`)
      writePrivateFile(path, text)
      // Runs after the write, so the new report is among the names: with ten older ones, the
      // oldest goes.
      for (const old of names().slice(mostReports)) removeFile(join(folder, old))
      return path
    },
    describeSavedReports(): string[] {
      const reports = names().slice(0, shownReports)
      const lines = reports.flatMap((name) => {
        const text = readOwnFile(join(folder, name))
        return text === null ? [] : describeReport(name, text)
      })
      return ['', `Saved reports (${reports.length} newest):`, ...(reports.length > 0 ? lines : ['  none'])]
    },
  }
}

function describeReport(name: string, text: string) {
  const source = /-([a-z]+)\.txt$/.exec(name)?.[1] ?? 'report'
  const created = /^Created: (.+)$/m.exec(text)?.[1]
  // Skips the general part and starts at the line that names the problem. Without such a line
  // `search` gives -1, which becomes 0, and the text is taken from its beginning.
  const problem = text.slice(Math.max(0, text.search(/^This problem \(/m)))
  const lines = problem.slice(0, shownLength).trimEnd().split('\n')
  return [`  ${source}${created ? ` · ${created}` : ''}`, ...lines.map((line) => `    ${line}`)]
}

export interface CrashDump {
  /** Its path inside the folder. */
  name: string
  bytes: number
  time: string
}

/** The newest dumps. Without a folder there are none. */
export function listCrashDumps(folder: string | null): CrashDump[] {
  const found: CrashDump[] = []
  function look(at: string, depth: number) {
    for (const entry of readdirSync(at, { withFileTypes: true })) {
      const path = join(at, entry.name)
      try {
        // The folder itself is depth 0, so dumps are found down to three levels below it. A
        // subfolder that can't be listed throws into this `try` and is passed over, while the rest
        // goes on.
        if (entry.isDirectory() && depth < dumpDepth) look(path, depth + 1)
        if (!entry.isFile() || !entry.name.endsWith('.dmp')) continue
        const { size, mtime } = statSync(path)
        found.push({ name: relative(folder!, path), bytes: size, time: mtime.toISOString() })
      } catch {
        // It went, or isn't ours to see.
      }
    }
  }
  try {
    if (folder !== null) look(folder, 0)
  } catch {
    // Only a failure to list the folder itself gets out to here.
    return []
  }
  // Sorted before the cut, so that the newest twenty stay and not the first twenty found.
  return found.sort((a, b) => b.time.localeCompare(a.time)).slice(0, mostDumps)
}
