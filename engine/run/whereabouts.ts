/** Where a program, and all that it has started, works by now. Only Linux tells. */
import { readFileSync, readlinkSync } from 'node:fs'

function tried<Value>(read: () => Value, otherwise: Value): Value {
  try {
    return read()
  } catch {
    // It has ended.
    return otherwise
  }
}

export function foldersOf(pid: number): string[] {
  const pids = [pid]
  for (const one of pids) {
    const children = tried(() => readFileSync(`/proc/${one}/task/${one}/children`, 'utf8'), '')
    pids.push(...children.split(' ').filter(Boolean).map(Number))
  }
  return [...new Set(pids.flatMap((one) => tried(() => [readlinkSync(`/proc/${one}/cwd`)], [])))]
}
