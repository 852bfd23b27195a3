import type { Beside, ChangedFile } from './records.ts'

/** While others end, a long call is looked at again and again. In the end each file is listed once, with its whole way. */
export function joinSteps(files: readonly ChangedFile[]): ChangedFile[] {
  const whole: ChangedFile[] = []
  for (const file of files) {
    const at = whole.findLastIndex(({ path }) => path === file.path)
    const joined = at < 0 ? null : join(whole[at]!, file)
    if (joined) whole.splice(at, 1, ...joined)
    else whole.push(file)
  }
  return whole
}

/** None for a file that has come and gone, null where somebody else has changed it in between. */
function join(first: ChangedFile, next: ChangedFile): ChangedFile[] | null {
  const { before, kept, executable, mode, wasLink } = first
  const start = { before, kept, executable, mode, wasLink }
  // The same step, seen once more when it had gone on.
  if (before === next.before && first.change === next.change) return [{ ...next, ...start }]
  if (first.after !== next.before) return null
  const isNew = first.change === 'added'
  if (isNew && next.change === 'deleted') return []
  const change = isNew ? 'added' : next.change === 'added' ? 'modified' : next.change
  const added = sum(first.added, next.added)
  const removed = sum(first.removed, next.removed)
  // One head is enough.
  const diff = first.diff && next.diff && first.diff + next.diff.slice(next.diff.indexOf('\n@@') + 1)
  const runs = next.runs ?? first.runs
  return [{ ...next, ...start, runs, change, added, removed, diff, ...((first.cut || !diff) && { cut: true }) }]
}

const sum = (one: number | null, other: number | null) => (one === null || other === null ? null : one + other)

/** What comes and goes leaves nothing. */
export function joinBeside(first: Beside, next: Beside): Beside {
  const without = (names: readonly string[] = [], others: readonly string[] = []) =>
    names.filter((name) => !others.includes(name))
  return {
    lost: [...(first.lost ?? []), ...(next.lost ?? [])],
    gone: [...without(first.gone, next.made), ...without(next.gone, first.made)],
    made: [...without(first.made, next.gone), ...without(next.made, first.gone)],
  }
}
