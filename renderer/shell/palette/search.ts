/** What the Engine finds for the palette. Answers to an older question are dropped. */
import { useEffect, useState } from 'react'
import { type FileSearch, searchFiles, threadScope } from '#renderer/foundation/engine/threadReads.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { pathBaseName } from '#renderer/foundation/state/list/folders.ts'
import { threadSummaries, type ThreadSummary } from '#renderer/foundation/state/summaries/summaries.ts'
import { start } from '#renderer/foundation/thread/clip.ts'
import type { FileItem } from './items.ts'

export interface Search<Found> {
  found: readonly Found[]
  /** How many were asked for. Null before the first answer. */
  limit: number | null
  /** Nothing has come yet for what is typed now: what was found before may fit or not. */
  searching: boolean
  failed: boolean
}

interface Question<Found> {
  /** Equal for who asks in the same place. */
  place: string
  query: string
  limit: number
  /** It is asked again when this is another. */
  asOf?: unknown
  delay: number
  ask(): Promise<readonly Found[] | null>
}

interface Answer<Found> extends Pick<Question<Found>, 'place' | 'query' | 'limit'> {
  found: readonly Found[] | null
}

const none: readonly never[] = []

/**
 * Whatever was asked before, only the last answer is shown. Until that is there, the rows of the one before it stay, for the
 * caller to keep those that fit: a list that emptied itself at each letter could not be read.
 */
function useSearch<Found>(question: Question<Found> | null): Search<Found> {
  const [answer, setAnswer] = useState<Answer<Found> | null>(null)
  const { place, query, limit, asOf } = question ?? {}
  // biome-ignore lint/correctness/useExhaustiveDependencies: these four say all that is asked
  useEffect(() => {
    if (!question) return setAnswer(null)
    let isOver = false
    const timer = setTimeout(async () => {
      const found = await question.ask()
      if (!isOver) setAnswer({ ...question, found })
    }, question.delay)
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [place, query, limit, asOf])
  const here = question && answer?.place === place ? answer : null
  const isAnswered = here !== null && here.query === query && here.limit === limit
  return {
    found: here?.found ?? none,
    limit: here?.limit ?? null,
    searching: question !== null && !isAnswered,
    failed: isAnswered && here.found === null,
  }
}

// Conversations ----------------------------------------------------------------------------------------------------------

const longestQuery = 150
const conversationDelay = 180

/** `limit`: how many are to be shown. One more is asked for, to learn whether there are more. */
export function useConversationSearch(
  host: EngineHost,
  folder: string | null,
  query: string | null,
  limit: number,
  asOf?: unknown,
): Search<ThreadSummary> {
  const search = [...(query ?? '').trim()].slice(0, longestQuery).join('')
  return useSearch(
    search === ''
      ? null
      : {
          ...{ place: folder ?? '', query: search, limit, asOf, delay: conversationDelay },
          ask: () => threadSummaries(host).search({ search, limit: limit + 1 }, folder),
        },
  )
}

// Files ------------------------------------------------------------------------------------------------------------------

const fileDelay = 120

export const fileItem = (path: string): FileItem => {
  const label = pathBaseName(path)
  return {
    kind: 'file',
    value: `f:${path}`,
    label,
    path,
    dir: path.slice(0, Math.max(0, path.length - label.length - 1)),
  }
}

/** Null when the Engine couldn't tell. Without a query: the files at the top of the folder. */
export async function findWorkspaceFiles(host: EngineHost, search: FileSearch): Promise<FileItem[] | null> {
  const { query, limit, threadId, folder } = search
  if (query) {
    const paths = (await searchFiles(host, search)).body?.paths
    return paths?.filter(Boolean).slice(0, limit).map(fileItem) ?? null
  }
  const asked = { query: { limit, ...(await threadScope(host, threadId)) }, expectedWorkspace: folder }
  const entries = (await look(host, 'GET /v1/workspace/files', asked))?.entries
  const files = entries?.filter(({ path, kind }) => !path.startsWith('.') && kind !== 'directory')
  return files?.slice(0, limit).map(({ path }) => fileItem(path)) ?? null
}

/** `place` is null where there are no files to be found. */
export function useFileSearch(
  host: EngineHost,
  place: Pick<FileSearch, 'threadId' | 'folder' | 'conversationFolder'> | null,
  query: string,
  limit: number,
): Search<FileItem> {
  const search = start(query.trim(), longestQuery)
  return useSearch(
    place && {
      ...{ place: JSON.stringify(place), query: search, limit, delay: search ? fileDelay : 0 },
      ask: () => findWorkspaceFiles(host, { ...place, query: search, limit }),
    },
  )
}

/** Whether a file that was found before still fits what is typed now. */
export function fitsFile({ path }: FileItem, query: string): boolean {
  const text = path.toLowerCase()
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word))
}
