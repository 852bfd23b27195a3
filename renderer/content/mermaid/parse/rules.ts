import { unreadable } from './refusal.ts'
import { readDirection } from './source.ts'

/** A kind of line, and what it does with the parts that the pattern names; one that isn't there is an empty text. */
export type Rule = [pattern: RegExp, act: (...parts: string[]) => void]

export const ignore = (): void => {}

/** The first rule that fits has the line. One that nobody can read would be missing in the drawing. */
export function readLine(line: string, rules: readonly Rule[]): void {
  for (const [pattern, act] of rules) {
    const found = pattern.exec(line)
    if (!found) continue
    act(...found.slice(1).map((part) => part ?? ''))
    return
  }
  throw unreadable(line)
}

/** How it looks and where it leads; neither is ever applied. */
export const styling: Rule = [/^(?:classDef|class|style|linkStyle|click|cssClass|callback|link) [^\s&<=-]/i, ignore]

export const directionRule = (act: (direction: ReturnType<typeof readDirection>) => void): Rule => [
  /^direction (TD|TB|LR|RL|BT)$/i,
  (word = '') => act(readDirection(word)),
]
