/** What a rewind would take back: all that the agent has changed since a turn began, where nobody has changed it since. */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { statsAt } from '#engine/workspace/names.ts'
import type { Inside } from '#engine/workspace/paths.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { Beside, CallRecord, ChangedFile } from './records.ts'
import { revisionNow, type Step, wayBack } from './restore.ts'
import { largestFile } from './snapshots.ts'
import { joinBeside } from './steps.ts'

export interface Plan {
  steps: Step[]
  /** Files that stay as they are, each with its reason. */
  staying: { path: string; why: keyof typeof reasons; isGone: boolean }[]
  /** Folders that have come and gone, and what is gone for good. */
  beside: Beside
  /** Commands of which nobody can tell what they have changed. */
  unknown: number
  /** Some have changed more files than are listed. */
  isCut: boolean
}

const reasons = {
  changed: 'changed by somebody else since',
  large: 'too large to be kept',
  gone: 'what was there before is no longer kept',
  closed: 'it can’t be read',
  taken: 'something else lies in its place',
}

interface Way {
  first: { owner: CallRecord; file: ChangedFile }
  last: ChangedFile
  /** Whether it can be run since, where that has changed. */
  runs: boolean | undefined
  /** Between two calls it has become another file. */
  isBroken: boolean
  isFound: boolean
}

/** `calls` are all since then, in the order in which they ended. */
export async function planRewind(
  files: Workspaces['files'],
  inside: Inside,
  calls: readonly CallRecord[],
): Promise<Plan> {
  const plan: Plan = {
    ...{ steps: [], staying: [], beside: await besideOf(inside, calls) },
    unknown: calls.filter(({ files }) => !files).length,
    isCut: calls.some(({ truncated }) => truncated),
  }
  const ways = waysOf(calls)
  const stay = (path: string, why: keyof typeof reasons, isGone: boolean) => plan.staying.push({ path, why, isGone })
  for (const [path, { first, last, runs, isBroken, isFound }] of ways) {
    // What lies behind a link that has taken a folder's place are other files.
    const isBehind = (await findInWay(inside, path, ways)) !== null
    const stats = isBehind ? null : await statsAt(inside, path)
    const now = stats ? await revisionNow(files, inside, path) : null
    const wasRun = first.file.executable === true
    const isMode = stats?.isFile() === true && runs === !wasRun && runs === (stats.mode & 0o100) > 0
    const before = wayBack(first.owner, first.file)
    // It is what it was already.
    if (first.file.change === 'added' ? now === null : now && now === first.file.before && !isMode) continue
    const isGone = now === null
    if (now === undefined) stay(path, 'closed', isGone)
    else if (last.change !== 'deleted' && last.after === null) {
      stay(path, stats && stats.size <= largestFile ? 'closed' : 'large', isGone)
    } else if (isBroken || now !== last.after) stay(path, 'changed', isGone)
    else if (before === undefined) stay(path, first.file.kept === null ? 'large' : 'gone', isGone)
    else plan.steps.push({ path, now, before, isFound, ...(isMode && { isMode }) })
  }

  const leaving = new Set(plan.steps.filter(({ before }) => !before).map(({ path }) => path))
  const blocked = new Set<Step>()
  for (const step of plan.steps) {
    if (!step.before) continue
    const above = await findInWay(inside, step.path, ways)
    const isFree = above === null || leaving.has(above)
    if (!isFree || !(await holdsOnly(inside, step.path, leaving))) blocked.add(step)
  }
  for (const { path } of blocked) stay(path, 'taken', true)
  return { ...plan, steps: plan.steps.filter((step) => !blocked.has(step)) }
}

function waysOf(calls: readonly CallRecord[]): Map<string, Way> {
  const ways = new Map<string, Way>()
  for (const owner of calls) {
    // A tool that writes a file knows what it has written.
    const isFound = owner.ended !== owner.began
    for (const file of owner.files ?? []) {
      const { path, runs } = file
      const way = ways.get(path)
      if (!way) ways.set(path, { first: { owner, file }, last: file, runs, isBroken: false, isFound })
      else {
        if (file.before !== way.last.after) way.isBroken = true
        way.isFound ||= isFound
        way.runs = runs ?? way.runs
        way.last = file
      }
    }
  }
  return ways
}

/** What lies where a path has its folders. A link that nobody has changed leads on. */
async function findInWay(inside: Inside, path: string, changed: { has(path: string): boolean }) {
  for (let end = 0; (end = path.indexOf('/', end + 1)) > 0; ) {
    const above = path.slice(0, end)
    const stats = await statsAt(inside, above)
    if (!stats) return null
    if (!stats.isDirectory() && (!stats.isSymbolicLink() || changed.has(above))) return above
  }
  return null
}

/** Whether a folder, if one lies there, holds nothing but those files. */
async function holdsOnly(inside: Inside, path: string, files: ReadonlySet<string>): Promise<boolean> {
  const folders = (await statsAt(inside, path))?.isDirectory() ? [path] : []
  for (const folder of folders) {
    const entries = await readdir(join(inside.root, folder), { withFileTypes: true }).catch(() => null)
    if (!entries) return false
    for (const entry of entries) {
      const inner = `${folder}/${entry.name}`
      if (entry.isDirectory()) folders.push(inner)
      else if (!files.has(inner)) return false
    }
  }
  return true
}

/** Nobody needs to hear of what is there again. */
async function besideOf(inside: Inside, calls: readonly CallRecord[]): Promise<Beside> {
  const beside = calls.reduce<Beside>((all, call) => joinBeside(all, call.beside ?? {}), {})
  const stats = await Promise.all((beside.lost ?? []).map((name) => statsAt(inside, name)))
  return { ...beside, lost: beside.lost?.filter((_, at) => !stats[at]) }
}

const mostNames = 20

/** For the person, a line for each. */
export function summaryOf({ staying, unknown, isCut, beside: { lost = [] } }: Plan): string | null {
  const lines = staying.map(
    ({ path, why, isGone }) => `${path} stays ${isGone ? 'deleted' : 'as it is'}: ${reasons[why]}.`,
  )
  if (lost.length) {
    const names = `${lost.slice(0, mostNames).join(', ')}${lost.length > mostNames ? ' and more' : ''}`
    lines.push(`Git ignores these, and they were too much to be kept, so they stay deleted: ${names}.`)
  }
  if (unknown) {
    const many = unknown === 1 ? 'one command' : `${unknown} commands`
    lines.push(`What ${many} changed isn’t known, and stays as it is.`)
  }
  if (isCut) lines.push('Too many files were changed at once to know them all. The rest stays as it is.')
  return lines.join('\n') || null
}
