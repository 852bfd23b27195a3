/** What a set-up writes, line by line, without the secrets that it knows. */
import { stripVTControlCharacters } from 'node:util'
import { hiddenPieces } from '#core/secrets/hidden.ts'
import { redactSecrets } from '#core/secrets/redact.ts'

export interface Line {
  text: string
  stream: 'out' | 'err'
}

/** Whoever reads gives up after fifty thousand. What went wrong stands at the end, so that is kept in any case. */
const mostAtFirst = 40_000
const mostAtEnd = 500
const longest = 8192
const longestUnfinished = 65_536

/** `keep` gets each line in its order. */
export function createLog(keep: (lines: Line[]) => void, secrets: readonly string[]) {
  const known = hiddenPieces(secrets)
  const unfinished = { out: '', err: '' }
  let count = 0
  let atEnd: Line[] = []

  function clean({ text, stream }: Line): Line {
    // A line that is written over and over shows what it said last.
    let shown = stripVTControlCharacters(text).split('\r').findLast(Boolean) ?? ''
    for (const secret of known) shown = shown.replaceAll(secret, '[redacted]')
    return { text: redactSecrets(shown).slice(0, longest), stream }
  }

  function add(lines: Line[]) {
    const first = lines.slice(0, Math.max(0, mostAtFirst - count))
    count += lines.length
    if (first.length > 0) keep(first.map(clean))
    // Most of these are never shown, and there can be any number.
    if (first.length < lines.length)
      atEnd = [...atEnd, ...lines.slice(first.length).slice(-mostAtEnd)].slice(-mostAtEnd)
  }

  return {
    write(text: string, isError: boolean) {
      const stream = isError ? 'err' : 'out'
      const lines = (unfinished[stream] + text).split('\n')
      unfinished[stream] = lines.pop()!.slice(0, longestUnfinished)
      if (lines.length > 0) add(lines.map((text) => ({ text, stream })))
    },
    say: (text: string) => add([{ text, stream: 'out' }]),
    /** Nothing may follow. */
    end(trouble?: string) {
      for (const stream of ['out', 'err'] as const) {
        if (unfinished[stream]) add([{ text: unfinished[stream], stream }])
      }
      if (trouble) add([{ text: trouble, stream: 'err' }])
      const leftOut = count - mostAtFirst - atEnd.length
      if (leftOut > 0) keep([{ text: `… ${leftOut} lines are left out here …`, stream: 'out' }])
      if (atEnd.length > 0) keep(atEnd.map(clean))
    },
  }
}
