/** Sites as the person writes them down, one a line. */
import { compileUrlPattern } from '#core/sites/patterns.ts'

export const mostRules = 200

export type RuleLines =
  { ok: true; patterns: string[] } | { ok: false; kind: 'invalid'; pattern: string } | { ok: false; kind: 'too_many' }

export const isValidRulePattern = (text: string): boolean => compileUrlPattern(text) !== null

/** The first line that is wrong counts. */
export function parseRuleLines(text: string): RuleLines {
  const patterns: string[] = []
  for (const line of text.split(/\r?\n/)) {
    const pattern = line.trim()
    if (!pattern) continue
    if (!isValidRulePattern(pattern)) return { ok: false, kind: 'invalid', pattern: pattern.slice(0, 64) }
    patterns.push(pattern)
    if (patterns.length > mostRules) return { ok: false, kind: 'too_many' }
  }
  return { ok: true, patterns }
}
