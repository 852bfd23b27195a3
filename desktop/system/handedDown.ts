/**
 * What a new program gets of this process without being given it. Node closes its own files there, but not our side of a
 * terminal: whoever had that could read what the person does there, and type.
 */
import type { StdioOptions } from 'node:child_process'
import { openSync } from 'node:fs'

/** Our side of every terminal that is open. */
export const openTerminals = new Set<number>()

let nothing: number | undefined

/** These streams, and nothing where a terminal would be. */
export function withoutTerminals(streams: Exclude<StdioOptions, string>): StdioOptions {
  const all = [...streams]
  for (const one of openTerminals) {
    if (one < streams.length) continue
    while (all.length < one) all.push('ignore')
    nothing ??= openSync('/dev/null', 'r+')
    all[one] = nothing
  }
  return all
}
