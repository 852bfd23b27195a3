export interface Difference {
  /** As git writes it, with three lines around the change. Empty when nothing changes. */
  diff: string
  added: number
  removed: number
}

/** What replacing a text changes, as one piece from its first changed line to its last. */
export function difference(path: string, before: string | null, after: string): Difference {
  const [old, fresh] = [linesOf(before ?? ''), linesOf(after)]
  let start = 0
  while (start < old.length && start < fresh.length && old[start] === fresh[start]) start++
  let end = 0
  while (end < old.length - start && end < fresh.length - start && old.at(-1 - end) === fresh.at(-1 - end)) end++
  const removed = old.slice(start, old.length - end)
  const added = fresh.slice(start, fresh.length - end)
  if (!removed.length && !added.length) return { diff: '', added: 0, removed: 0 }
  const from = Math.max(0, start - 3)
  const around = { before: old.slice(from, start), after: old.slice(old.length - end, old.length - end + 3) }
  const span = (changed: string[]) => {
    const length = around.before.length + changed.length + around.after.length
    return `${length ? from + 1 : from},${length}`
  }
  const lines = [
    `--- ${before === null ? '/dev/null' : `a/${path}`}`,
    `+++ b/${path}`,
    `@@ -${span(removed)} +${span(added)} @@`,
    ...around.before.map((line) => ` ${line}`),
    ...removed.map((line) => `-${line}`),
    ...added.map((line) => `+${line}`),
    ...around.after.map((line) => ` ${line}`),
  ]
  return { diff: `${lines.join('\n')}\n`, added: added.length, removed: removed.length }
}

const linesOf = (text: string) => {
  const lines = text.split('\n')
  if (lines.at(-1) === '') lines.pop()
  return lines
}
