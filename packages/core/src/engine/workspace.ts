/** The folder of a window, or the one in which the conversation works that `thread_id` names. */
import {
  anything,
  count,
  countOrNone,
  lenient,
  orAbsent,
  orNull,
  record,
  someWords,
  words,
  wordsOrNone,
  wordsOrNull,
} from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const FolderFiles = record(() => ({
  entries: lenient(record(() => ({ path: someWords, kind: anything }))),
  truncated: anything,
}))
export type FolderFiles = z.infer<typeof FolderFiles>

export const FoundFiles = record(() => ({ paths: lenient(words) }))
export type FoundFiles = z.infer<typeof FoundFiles>

const scope = { thread_id: wordsOrNone }

export const workspaceLines = {
  'GET /v1/workspace/status': {
    /** `workspace`: any other folder. Of that one only the trust is told. */
    query: { workspace: wordsOrNone, ...scope },
    answer: record(() => ({
      workspace: orAbsent(someWords),
      workspace_trusted: z.boolean().optional(),
      branch: words.optional(),
      git_repo: z.boolean().optional(),
      staged: anything,
      unstaged: anything,
      untracked: anything,
      /** Nobody can tell how the repository stands: what it counts means nothing. */
      status_unavailable: z.boolean().optional(),
    })),
  },
  'POST /v1/workspace/trust': {
    query: scope,
    /** `workspace`: another folder, in which a branch of the same repository is checked out. */
    body: late(() => z.object({ trusted: z.boolean(), workspace: words.optional() })),
    answer: record(() => ({ workspace_trusted: z.boolean() })),
  },
  'GET /v1/workspace/diff': {
    query: { limit: countOrNone, base: wordsOrNone, ...scope },
    answer: record(() => ({
      git_repo: z.boolean().nullish(),
      truncated: z.boolean().nullish(),
      diff: wordsOrNone,
      files: z
        .array(
          record(() => ({
            path: someWords,
            added: orNull(count),
            deleted: orNull(count),
            /** Another one whenever the file's content is. */
            revision: wordsOrNull,
          })),
        )
        .default([]),
    })),
  },
  'GET /v1/changes': {
    query: scope,
    answer: record(() => ({ files: z.array(record(() => ({ path: someWords, status: words }))).default([]) })),
  },
  'GET /v1/workspace/files': { query: { path: wordsOrNone, limit: countOrNone, ...scope }, answer: FolderFiles },
  'GET /v1/workspace/files/search': { query: { query: words, limit: countOrNone, ...scope }, answer: FoundFiles },
  'GET /v1/workspace/files/read': {
    /** `made_in`: a folder in which the conversation has changed files. It may work in another one by now. */
    query: { path: words, offset: countOrNone, limit: countOrNone, made_in: wordsOrNone, ...scope },
    answer: record(() => ({
      path: words.optional(),
      /** Text, or Base64 where `encoding` says so. */
      content: words,
      /** More of it follows. */
      truncated: z.boolean().nullish(),
      encoding: wordsOrNone,
      /** SHA-256 of the whole file, and its size in bytes. */
      revision: orNull(z.string().regex(/^[0-9a-f]{64}$/)),
      size: orNull(count),
    })),
  },
  'PUT /v1/workspace/files': {
    query: scope,
    /** `expected_revision`: what whoever writes has seen; without one only a new file is made. */
    body: late(() =>
      z.object({
        path: words,
        content: words,
        encoding: z.literal('utf-8').optional(),
        expected_revision: wordsOrNone,
      }),
    ),
    answer: record(() => ({ path: words, revision: words })),
  },
} satisfies Lines
