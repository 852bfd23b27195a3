/** Finds text in the folder in which the conversation works. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { compileGlobFilters } from '#core/search/globs.ts'
import { compileSearchPattern, findPatternMatches, type PatternOptions } from './pattern.ts'
import { type Found, type SearchPlace, scanWorkspaceText, type WorkspaceSearchMatch } from './scan.ts'

export interface SearchWish extends PatternOptions {
  query: string
  /** Patterns of paths, with commas between them. */
  include: string
  exclude: string
}

export type WorkspaceSearchResult =
  | ({ ok: true } & Found)
  | { ok: false; error: 'empty' | 'search_failed' }
  | { ok: false; error: 'invalid_regex'; message: string }

/**
 * The scan looks for one more than this, to know whether the list was cut.
 */
const maxMatches = 200
const failed = { ok: false, error: 'search_failed' } as const

export async function searchWorkspace(
  host: Pick<HostApi, 'searchWorkspaceText'>,
  place: SearchPlace,
  { query, include, exclude, ...options }: SearchWish,
  signal: AbortSignal,
): Promise<WorkspaceSearchResult> {
  const compiled = compileSearchPattern(query, options)
  if (!compiled.ok) return compiled
  const { pattern } = compiled
  const { workspace, readThread, threadFolder } = place
  // An expression that is wrong is reported before this, even without a folder. A thread that is
  // read must have a folder of its own, or nothing is searched.
  if (!workspace || (readThread && !threadFolder)) return failed

  const filters = compileGlobFilters(include, exclude)
  // The host is given words, case, a limit and a folder, nothing else. So "foo" alone goes to it,
  // while "foo" with a path pattern, as whole word or as expression is scanned file by file.
  const isPlain = !options.regex && !options.wholeWord && !filters.include.length && !filters.exclude.length
  if (!isPlain) {
    const found = await scanWorkspaceText({ place, pattern, filters, maxMatches, signal })
    return found ? { ok: true, ...found } : failed
  }
  const folder = readThread ? { folder: threadFolder } : {}
  const wanted = { caseSensitive: options.caseSensitive ?? false, maxMatches, ...folder }
  // A rejected call becomes null and so the same `failed` as a scan without result; the caller
  // needs no catch for it.
  const found = await host.searchWorkspaceText(query.trim(), wanted).catch(() => null)
  if (!found) return failed
  // Plain words: these never take long.
  const matches = found.matches.map((match) => ({ ...match, ranges: findPatternMatches(match.text, pattern) }))
  return { ok: true, matches, truncated: found.truncated }
}

export interface MatchGroup {
  path: string
  matches: WorkspaceSearchMatch[]
}

/** By file, in the order in which they were found. */
export function groupMatchesByPath(matches: readonly WorkspaceSearchMatch[]): MatchGroup[] {
  // A Map keeps the order in which keys were first set, and setting one again doesn't move it.
  // Matches in a, b, a give a with two and then b with one.
  const groups = new Map<string, MatchGroup>()
  for (const match of matches) {
    const group = groups.get(match.path) ?? { path: match.path, matches: [] }
    group.matches.push(match)
    groups.set(match.path, group)
  }
  return [...groups.values()]
}
