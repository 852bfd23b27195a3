/**
 * A short list of what went wrong lately, kept across runs. It is made to be handed to others, so nothing enters it that
 * could be a secret.
 */
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { z } from '#core/schema.ts'
import { readOwnFile, writePrivateFile } from '#main/files/files.ts'
import type { Redaction } from '#main/secrets/redaction.ts'

export interface ProblemEntry {
  /** When it happened first. */
  at: string
  kind: string
  detail: string
  /** How often in a row, when it was more than once. */
  repeats?: number
}

export interface ProblemsNeeds {
  clock: Clock
  secrets: Pick<Redaction, 'redactForDiagnostics'>
}

export type Problems = ReturnType<typeof createProblems>

const mostEntries = 40
const savePauseMs = 250
/** Files of ours that are longer are none. */
export const fileLimit = 524_288

const problemsFile = (folder: string) => join(folder, 'problems.json')

export function createProblems({ clock, secrets }: ProblemsNeeds) {
  const entries: ProblemEntry[] = []
  let folder: string | null = null
  let savedAt = Number.NEGATIVE_INFINITY
  let saving: (() => void) | null = null

  /** Cut after the secrets are out: half a secret would look like none. */
  const clean = (text: string, limit: number) => secrets.redactForDiagnostics(text).slice(0, limit)

  function noteProblem(kind: string, detail: string, limit = 2000) {
    const said = clean(detail, limit)
    const last = entries.at(-1)
    if (last?.kind === kind && last.detail === said) last.repeats = (last.repeats ?? 1) + 1
    else entries.push({ at: new Date(clock.now()).toISOString(), kind, detail: said })
    entries.splice(0, entries.length - mostEntries)
    saveSoon()
  }

  function saveSoon() {
    if (saving) return
    const rest = savedAt + savePauseMs - clock.elapsed()
    if (rest <= 0) saveProblems()
    else saving = clock.after(rest, saveProblems)
  }

  function saveProblems() {
    saving?.()
    saving = null
    if (folder === null) return
    savedAt = clock.elapsed()
    try {
      writePrivateFile(problemsFile(folder), JSON.stringify(entries))
    } catch {
      // The list still stands in memory, and there is nobody to tell.
    }
  }

  /** What an earlier run wrote down; null when there is no such file. */
  function readProblems(from: string): ProblemEntry[] | null {
    const text = readOwnFile(problemsFile(from), fileLimit)
    if (text === null) return null
    return listOf(text).flatMap((entry) => {
      const { at, kind, detail, repeats } = SavedEntry.safeParse(entry).data ?? {}
      if (at === undefined || kind === undefined || detail === undefined) return []
      const read = { at: at.slice(0, 40), kind: clean(kind, 80), detail: clean(detail, 8000) }
      return repeats !== undefined && repeats > 1 ? { ...read, repeats: Math.trunc(repeats) } : read
    })
  }

  return {
    noteProblem,
    recentProblems: () => structuredClone(entries),
    readProblems,
    saveProblems,
    /** From here on the list is kept. */
    keepIn(where: string) {
      folder = where
      saveProblems()
    },
  }
}

const SavedEntry = z.object({
  at: z.string(),
  kind: z.string(),
  detail: z.string(),
  repeats: z.number().optional().catch(undefined),
})

function listOf(text: string): unknown[] {
  try {
    const list: unknown = JSON.parse(text)
    return Array.isArray(list) ? list.slice(-mostEntries) : []
  } catch {
    return []
  }
}
