/** Tells the role of each word in a piece of code. The colours are the style sheet's, so results outlast a change of theme. */
import { createRecent } from '#renderer/content/recent.ts'
import type { Grammar, HighlightLine } from './tokenize.ts'

export const HIGHLIGHT_LANGUAGES = {
  ts: 'typescript',
  typescript: 'typescript',
  tsx: 'tsx',
  jsx: 'tsx',
  js: 'javascript',
  javascript: 'javascript',
  mjs: 'javascript',
  rs: 'rust',
  rust: 'rust',
  py: 'python',
  python: 'python',
  sh: 'shellscript',
  bash: 'shellscript',
  shell: 'shellscript',
  zsh: 'shellscript',
  console: 'shellscript',
  shellscript: 'shellscript',
  json: 'json',
  toml: 'toml',
  diff: 'diff',
  patch: 'diff',
  yaml: 'yaml',
  yml: 'yaml',
} satisfies Record<string, Grammar>

const grammars = new Map<string, Grammar>(Object.entries(HIGHLIGHT_LANGUAGES))

/** The grammar for the word behind a fence. */
export const resolveLanguage = (word: string | null | undefined): Grammar | null =>
  grammars.get(word?.toLowerCase() ?? '') ?? null

const results = createRecent<readonly HighlightLine[]>(256)

export const peekHighlight = (code: string, grammar: Grammar): readonly HighlightLine[] | null =>
  results.get(`${grammar}\0${code}`) ?? null

/** Fails when the highlighter can't be fetched, which happens with the first code that needs it. */
export async function highlightCode(code: string, grammar: Grammar): Promise<readonly HighlightLine[]> {
  const known = peekHighlight(code, grammar)
  if (known) return known
  const { tokenize } = await import('./tokenize.ts')
  const lines = await tokenize(code, grammar)
  results.set(`${grammar}\0${code}`, lines)
  return lines
}
