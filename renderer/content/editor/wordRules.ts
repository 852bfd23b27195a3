/** Makes a small grammar from a table: in each state, the first pattern that fits at a place says what stands there. */
import { type Language, StreamLanguage, type StringStream } from '@codemirror/language'

/** What it is (a name of `@lezer/highlight`, or null for plain text), and the state that follows: '<' is the one before. */
export type WordRule = readonly [pattern: RegExp, role: string | null, next?: string]

export interface WordRules {
  name: string
  states: Record<string, readonly WordRule[]> & { root: readonly WordRule[] }
  /** Applies only at the beginning of a line, in the root. */
  lineStart?: readonly WordRule[]
  comment: { line?: string; block?: { open: string; close: string } }
  closes: readonly string[]
}

interface Place {
  states: string[]
}

export function languageOf({ name, states, lineStart = [], comment, closes }: WordRules): Language {
  function token(stream: StringStream, place: Place): string | null {
    const state = place.states.at(-1) ?? 'root'
    const rules = state === 'root' && stream.sol() ? [...lineStart, ...states.root] : states[state]!
    for (const [pattern, role, next] of rules) {
      if (!stream.match(pattern)) continue
      if (next === '<') place.states.pop()
      else if (next) place.states.push(next)
      return role
    }
    stream.next()
    return null
  }
  return StreamLanguage.define<Place>({
    name,
    startState: () => ({ states: [] }),
    copyState: (place) => ({ states: [...place.states] }),
    token,
    languageData: { commentTokens: comment, closeBrackets: { brackets: closes } },
  })
}
