/** What host and pages agree on when they search in texts. */

/** Folders that hold what programs have made: never looked into, wherever they lie. */
export const searchIgnoredFolders: ReadonlySet<string> = new Set([
  ...['.git', 'node_modules', 'target', 'dist', 'out', '.next', 'build', '.venv', '__pycache__', '.turbo', '.cache'],
])

const searchLineCharacters = 240

/** A line as a result shows it. */
export function clipMatchLine(line: string): string {
  const text = line.replace(/\r$/, '')
  return text.length > searchLineCharacters ? `${text.slice(0, searchLineCharacters)}…` : text
}

export interface SearchPatternOptions {
  regex?: boolean | undefined
  wholeWord?: boolean | undefined
}

/** The source of an expression that finds what was asked for. Whether it is a valid one shows when it is made. */
export function searchPatternSource(query: string, { regex, wholeWord }: SearchPatternOptions): string {
  const source = regex ? query : query.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  return wholeWord ? `(?<![A-Za-z0-9_])(?:${source})(?![A-Za-z0-9_])` : source
}
