/*
 * Joins the app's changed files and the git status of a thread into two lookups by path, from
 * which rows take their marks.
 */
import { useMemo } from 'react'
import type { GitFileStatus } from '#core/engine/git.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import type { ChangedFileEntry } from '#renderer/foundation/state/workspace/types.ts'
import { useReviewGitStatus } from '#renderer/review/changes/useReviewGitStatus.ts'

/** What has happened to files, by their paths. */
export interface FileMarks {
  changed: ReadonlyMap<string, ChangedFileEntry>
  git: ReadonlyMap<string, GitFileStatus>
}

/**
 * No files give an empty map; of two with one path, the later stays.
 */
const byPath = <File extends { path: string }>(files: readonly File[] = []) =>
  new Map(files.map((file) => [file.path, file]))

export function useFileMarks(threadId: string | null): FileMarks {
  const changes = useApp(({ changes }) => changes)
  const { status } = useReviewGitStatus(threadId, true)
  // Keeps one object until either source changes, which memoized rows depend on.
  return useMemo(() => ({ changed: byPath(changes?.files), git: byPath(status?.files) }), [changes, status])
}
