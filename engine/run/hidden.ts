/** Values that the person wants in no log and no conversation, though every command has them in its environment. */
import { hiddenPieces } from '#core/secrets/hidden.ts'

/** The names of their variables, as whoever starts the Engine lists them. */
const listed = 'RIDAVUZ_HIDDEN_VARIABLES'

export const hiddenValues = (environment: Readonly<Record<string, string | undefined>>): string[] =>
  hiddenPieces((environment[listed] ?? '').split(',').map((name) => environment[name] ?? ''))

const mark = '[redacted]'

/**
 * Passes on what a program writes with a mark in place of each value. They may come in pieces: what could be the beginning
 * of one waits for the rest, or for the end.
 */
export function withoutValues(values: readonly string[], write: (chunk: Buffer) => void) {
  // A letter for each byte, so that no character is ever cut.
  const known = values.map((value) => Buffer.from(value).toString('latin1'))
  let rest = ''

  const beginningAt = (text: string) => {
    const longest = Math.max(0, ...known.map(({ length }) => length - 1))
    for (let at = Math.max(0, text.length - longest); at < text.length; at++) {
      const end = text.slice(at)
      if (known.some((value) => value.startsWith(end))) return at
    }
    return text.length
  }

  return {
    write(chunk: Buffer) {
      if (known.length === 0) return write(chunk)
      let text = rest + chunk.toString('latin1')
      for (const value of known) text = text.replaceAll(value, mark)
      const end = beginningAt(text)
      rest = text.slice(end)
      if (end > 0) write(Buffer.from(text.slice(0, end), 'latin1'))
    },
    end() {
      if (rest) write(Buffer.from(rest, 'latin1'))
      rest = ''
    },
  }
}
