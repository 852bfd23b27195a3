/**
 * Searches in the texts of a folder. Git does it where it can, by the repository's own rules of what to leave out;
 * elsewhere the host goes through the files itself.
 */
import { realpath, stat } from 'node:fs/promises'
import type { Clock } from '#core/clock.ts'
import type { TextSearchResult } from '#core/records/files.ts'
import type { Tools } from '#main/run/tool.ts'
import { gitGrepSearch } from './gitGrep.ts'
import { prepareSearch, type SearchOptions } from './query.ts'
import { walkFolderSearch } from './walk.ts'

export interface SearchNeeds {
  tools: Tools
  clock: Clock
}

const nothing = (): TextSearchResult => ({ matches: [], truncated: false })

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
    const search = root === null ? null : prepareSearch(root, query, options)
    if (!search || !(await stat(search.root)).isDirectory()) return nothing()
    const found = options.maxFiles === undefined ? await gitGrepSearch(search, tools) : null
    return found ?? (await walkFolderSearch(search, clock)) ?? nothing()
  }

  return { searchFolderText }
}
