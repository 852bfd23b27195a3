/** What is looked for in a folder, and within which limits. */
import { compileGlobFilters, type GlobFilters, parseGlobList } from '#core/search/globs.ts'
import { type SearchPatternOptions, searchPatternSource } from '#core/search/lines.ts'

export interface SearchOptions extends SearchPatternOptions {
  caseSensitive?: boolean | undefined
  maxMatches?: number | undefined
  maxDepth?: number | undefined
  /** Git has no such limit, and isn't asked then. */
  maxFiles?: number | undefined
  /** Patterns of paths, with commas between them. */
  include?: string | undefined
  exclude?: string | undefined
  signal?: AbortSignal | undefined
}

/** A search that was found sound. */
export interface Search {
  /** The real path of the folder. */
  root: string
  query: string
  options: SearchOptions
  /** Where the first match begins in a line, from 1; 0 without any. */
  columnIn(line: string): number
  filters: GlobFilters
  include: string[]
  exclude: string[]
  maxMatches: number
  maxDepth: number
  maxFiles: number
}

const bounded = (value: number | undefined, least: number, most: number, usual: number) =>
  value !== undefined && Number.isInteger(value) && value >= least ? Math.min(value, most) : usual

/** Null for an expression that is none. */
export function prepareSearch(root: string, query: string, options: SearchOptions): Search | null {
  const columnIn = compileMatcher(query, options)
  if (!columnIn) return null
  const { include, exclude } = options
  return {
    ...{ root, query, options, columnIn },
    filters: compileGlobFilters(include, exclude),
    ...{ include: parseGlobList(include ?? ''), exclude: parseGlobList(exclude ?? '') },
    maxMatches: bounded(options.maxMatches, 1, 200, 200),
    maxDepth: bounded(options.maxDepth, 0, 64, 32),
    maxFiles: bounded(options.maxFiles, 1, 25_000, 10_000),
  }
}

function compileMatcher(query: string, options: SearchOptions): Search['columnIn'] | null {
  const { caseSensitive, regex, wholeWord } = options
  if (!regex && !wholeWord) {
    const fold = (text: string) => (caseSensitive ? text : text.toLowerCase())
    const wanted = fold(query)
    return (line) => fold(line).indexOf(wanted) + 1
  }
  try {
    const pattern = new RegExp(searchPatternSource(query, options), caseSensitive ? '' : 'i')
    return (line) => line.search(pattern) + 1
  } catch {
    return null
  }
}
