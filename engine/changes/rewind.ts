/** What a rewind would take back: all that the agent has changed since a turn began, where nobody has changed it since. */
import type { Inside } from '#engine/workspace/paths.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { CallRecord, ChangedFile } from './records.ts'
import { revisionNow, type Step, wayBack } from './restore.ts'

export interface Plan {
  steps: Step[]
  /** Files that stay as they are, each with its reason, in words. */
  staying: { path: string; why: keyof typeof reasons }[]
  /** Commands of which nobody can tell what they have changed. */
  unknown: number
  /** Some have changed more files than are listed. */
  isCut: boolean
}

const reasons = {
  changed: 'changed by somebody else since',
  large: 'too large to be kept',
  gone: 'what was there before is no longer kept',
}

interface Way {
  first: { owner: CallRecord; file: ChangedFile }
  last: ChangedFile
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
  const ways = new Map<string, Way>()
  for (const owner of calls) {
    // A tool that writes a file knows what it has written.
    const isFound = owner.ended !== owner.began
    for (const file of owner.files ?? []) {
      const way = ways.get(file.path)
      if (!way) ways.set(file.path, { first: { owner, file }, last: file, isBroken: false, isFound })
      else {
        if (file.before !== way.last.after) way.isBroken = true
        way.isFound ||= isFound
        way.last = file
      }
    }
  }
  const unknown = calls.filter(({ files }) => !files).length
  const plan: Plan = { steps: [], staying: [], unknown, isCut: calls.some(({ truncated }) => truncated) }
  for (const [path, { first, last, isBroken, isFound }] of ways) {
    const before = wayBack(first.owner, first.file)
    const now = await revisionNow(files, inside, path)
    const isDeleted = last.change === 'deleted'
    // It is what it was already.
    if (first.file.change === 'added' ? now === null : now && now === first.file.before) continue
    if (!isDeleted && last.after === null) plan.staying.push({ path, why: 'large' })
    else if (isBroken || now !== last.after) plan.staying.push({ path, why: 'changed' })
    else if (before === undefined) plan.staying.push({ path, why: first.file.kept === null ? 'large' : 'gone' })
    else plan.steps.push({ path, now, before, isFound })
  }
  return plan
}

/** For the person, a line for each. */
export function summaryOf({ staying, unknown, isCut }: Plan): string | null {
  const lines = staying.map(({ path, why }) => `${path} stays as it is: ${reasons[why]}.`)
  if (unknown) {
    const many = unknown === 1 ? 'one command' : `${unknown} commands`
    lines.push(`What ${many} changed isn’t known, and stays as it is.`)
  }
  if (isCut) lines.push('Too many files were changed at once to know them all. The rest stays as it is.')
  return lines.join('\n') || null
}
