/** Which processes were started from a window: below its terminals' shells, or below its Engine. */
import type { TerminalPlace } from '#main/terminals/places.ts'

/** Where a terminal began; of the Engine's programs only their own folder tells. */
export type Origin = { from: 'terminal'; place: string } | { from: 'engine' }

export type ChildrenOf = (pid: number) => readonly number[]

export interface Roots {
  shells: readonly { pid: number; place: TerminalPlace['place'] }[]
  engine: number | null
}

const mostProcesses = 4096

export function findFamily({ shells, engine }: Roots, childrenOf: ChildrenOf): Map<number, Origin> {
  const family = new Map<number, Origin>()
  function walk(first: readonly number[], origin: Origin) {
    const waiting = [...first]
    for (let at = 0; at < waiting.length && family.size < mostProcesses; at++) {
      const pid = waiting[at]!
      if (family.has(pid)) continue
      family.set(pid, origin)
      waiting.push(...childrenOf(pid))
    }
  }
  for (const { pid, place } of shells) walk([pid], { from: 'terminal', place })
  if (engine !== null) walk(childrenOf(engine), { from: 'engine' })
  return family
}

/** From lines that begin with a process and its parent. */
export function parseFamilies(lines: string): ChildrenOf {
  const children = new Map<number, number[]>()
  for (const [, pid, parent] of lines.matchAll(/^\s*(\d+)\s+(\d+)/gm)) {
    if (pid !== parent) children.set(Number(parent), [...(children.get(Number(parent)) ?? []), Number(pid)])
  }
  return (pid) => children.get(pid) ?? []
}
