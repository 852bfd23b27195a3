/**
 * Searches in the texts of a folder. Git does it where it can, by the repository's own rules of what to leave out;
 * elsewhere the host goes through the files itself.
 */
import { realpath, stat } from 'node:fs/promises'
import type { Clock } from '#core/clock.ts'
import type { TextSearchResult } from '#core/records/files.ts'
import { compileGlobFilters, type GlobFilters, parseGlobList } from '#core/search/globs.ts'
import { type SearchPatternOptions, searchPatternSource } from '#core/search/lines.ts'
import type { Tools } from '#main/run/tool.ts'
import { gitGrepSearch } from './gitGrep.ts'
import { walkFolderSearch } from './walk.ts'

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

export interface SearchNeeds {
  tools: Tools
  clock: Clock
}

const nothing = (): TextSearchResult => ({ matches: [], truncated: false })

const bounded = (value: number | undefined, least: number, most: number, usual: number) =>
  value !== undefined && Number.isInteger(value) && value >= least ? Math.min(value, most) : usual

export function createTextSearch({ tools, clock }: SearchNeeds) {
  async function searchFolderText(
    folder: string | null,
    query: string,
    options: SearchOptions = {},
  ): Promise<TextSearchResult> {
    const length = query.trim().length
    if (options.signal?.aborted || folder === null || query.includes('\0') || length < 1 || length > 256)
      return nothing()
    const root = await realpath(folder).catch(() => null)
    const columnIn = compileMatcher(query, options)
    if (root === null || !columnIn || !(await stat(root)).isDirectory()) return nothing()
    const { include, exclude } = options
    const search: Search = {
      ...{ root, query, options, columnIn },
      filters: compileGlobFilters(include, exclude),
      ...{ include: parseGlobList(include ?? ''), exclude: parseGlobList(exclude ?? '') },
      maxMatches: bounded(options.maxMatches, 1, 200, 200),
      maxDepth: bounded(options.maxDepth, 0, 64, 32),
      maxFiles: bounded(options.maxFiles, 1, 25_000, 10_000),
    }
    const found = options.maxFiles === undefined ? await gitGrepSearch(search, tools) : null
    return found ?? (await walkFolderSearch(search, clock)) ?? nothing()
  }

  return { searchFolderText }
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
