/** What replacing a text changes, line by line. */
export interface Difference {
  /** As git writes it, with three lines around each change. Empty when nothing changes. */
  diff: string
  added: number
  removed: number
}

/** Some lines of the old text give way to some of the new one. Each end is the first line that doesn't belong to it. */
interface Change {
  old: [from: number, to: number]
  fresh: [from: number, to: number]
}

const around = 3
/** Texts with more changes are compared in steps of so many: that takes far less time, and finds nearly as much. */
const mostAtOnce = 200

export function difference(path: string, before: string | null, after: string): Difference {
  const [old, fresh] = [linesOf(before ?? ''), linesOf(after)]
  const changes = changesBetween(old, fresh)
  if (!changes.length) return { diff: '', added: 0, removed: 0 }
  const lines = [`--- ${before === null ? '/dev/null' : `a/${path}`}`, `+++ b/${path}`]
  for (const hunk of hunksOf(changes)) {
    const [first, last] = [hunk[0]!, hunk.at(-1)!]
    const from = Math.max(0, first.old[0] - around)
    const to = Math.min(old.length, last.old[1] + around)
    const start = first.fresh[0] - (first.old[0] - from)
    const length = last.fresh[1] + (to - last.old[1]) - start
    const span = (at: number, count: number) => `${count ? at + 1 : at},${count}`
    lines.push(`@@ -${span(from, to - from)} +${span(start, length)} @@`)
    let at = from
    for (const change of hunk) {
      lines.push(...old.slice(at, change.old[0]).map((line) => ` ${line}`))
      lines.push(...old.slice(...change.old).map((line) => `-${line}`))
      lines.push(...fresh.slice(...change.fresh).map((line) => `+${line}`))
      at = change.old[1]
    }
    lines.push(...old.slice(at, to).map((line) => ` ${line}`))
  }
  const count = (side: keyof Change) => changes.reduce((sum, change) => sum + change[side][1] - change[side][0], 0)
  return { diff: `${lines.join('\n')}\n`, added: count('fresh'), removed: count('old') }
}

const linesOf = (text: string) => {
  const lines = text.split('\n')
  if (lines.at(-1) === '') lines.pop()
  return lines
}

/** Those whose surroundings would touch stand together. */
function hunksOf(changes: readonly Change[]): Change[][] {
  const hunks: Change[][] = []
  for (const change of changes) {
    const last = hunks.at(-1)
    if (last && change.old[0] - last.at(-1)!.old[1] <= 2 * around) last.push(change)
    else hunks.push([change])
  }
  return hunks
}

function changesBetween(old: readonly string[], fresh: readonly string[]): Change[] {
  // Most of what was changed stands in one of the texts only, and needn't be looked for in the other.
  const [inOld, inFresh] = [new Set(old), new Set(fresh)]
  const mayStay = [...old.keys()].filter((at) => inFresh.has(old[at]!))
  const mayHaveStayed = [...fresh.keys()].filter((at) => inOld.has(fresh[at]!))
  const same = sameLines(
    mayStay.map((at) => old[at]!),
    mayHaveStayed.map((at) => fresh[at]!),
  )
  const changes: Change[] = []
  let [x, y] = [0, 0]
  for (const [one, other] of [...same.map(([x, y]) => [mayStay[x]!, mayHaveStayed[y]!]), [old.length, fresh.length]]) {
    if (one! > x || other! > y) changes.push({ old: [x, one!], fresh: [y, other!] })
    ;[x, y] = [one! + 1, other! + 1]
  }
  return changes
}

/**
 * Pairs of lines that are the same, as many as possible, in their order. After one change more at a time it is noted how
 * far one gets in the old text on each diagonal, which is how many more lines have gone until there than were added.
 */
function sameLines(old: readonly string[], fresh: readonly string[]): [old: number, fresh: number][] {
  const pairs: [number, number][] = []
  for (let [x, y] = [0, 0]; x < old.length && y < fresh.length; ) {
    const start = x - y
    const reached: number[][] = []
    const farthest = { x, y, count: 0 }
    for (let count = 0; count <= mostAtOnce && (farthest.x < old.length || farthest.y < fresh.length); count++) {
      const now: number[] = []
      for (let diagonal = -count; diagonal <= count; diagonal += 2) {
        let toX = count ? stepTo(reached[count - 1]!, diagonal) : x
        let toY = toX - start - diagonal
        while (toX < old.length && toY < fresh.length && old[toX] === fresh[toY]) {
          toX++
          toY++
        }
        now[diagonal + count] = toX
        const isFarther = !count || toX + toY > farthest.x + farthest.y
        if (isFarther && toX <= old.length && toY <= fresh.length) Object.assign(farthest, { x: toX, y: toY, count })
      }
      reached.push(now)
    }
    // And back, by what was noted.
    const found: [number, number][] = []
    let { count, x: atX, y: atY } = farthest
    for (; count >= 0; count--) {
      const diagonal = atX - atY - start
      const before = reached[count - 1]
      const from = before ? stepTo(before, diagonal) : x
      while (atX > from) found.push([--atX, --atY])
      if (before && isAdded(before, diagonal)) atY--
      else atX--
    }
    pairs.push(...found.reverse())
    ;({ x, y } = farthest)
  }
  return pairs
}

/** One more change leads to a diagonal from both beside it: by a line that was added, or by one that has gone. */
const besides = (before: readonly number[], diagonal: number) => {
  const middle = (before.length - 1) / 2
  return [before[diagonal - 1 + middle] ?? -1, before[diagonal + 1 + middle] ?? -1] as const
}

function stepTo(before: readonly number[], diagonal: number): number {
  const [gone, added] = besides(before, diagonal)
  return Math.max(gone + 1, added)
}

function isAdded(before: readonly number[], diagonal: number): boolean {
  const [gone, added] = besides(before, diagonal)
  return added > gone
}
