/** Files that a person saves, and the search in the texts of a folder. */
import { z } from '#core/schema.ts'
import { count, NamedPath, SafeId, Sha256 } from './fields.ts'
import { ExecutionBinding } from './requests.ts'

export const KeptArtifactRef = z.strictObject({
  runId: SafeId,
  artifactId: z.string().regex(/^artifact_[0-9a-f]{24}$/),
  executionBinding: ExecutionBinding,
})
export type KeptArtifactRef = z.infer<typeof KeptArtifactRef>

export const CloudFile = z.strictObject({
  path: NamedPath,
  content: z.string().max(67_108_864),
  encoding: z.enum(['utf-8', 'base64']),
  /** SHA-256 of the bytes. */
  revision: Sha256.nullable(),
  /** How many bytes. */
  size: z.int().min(0).nullable(),
})
export type CloudFile = z.infer<typeof CloudFile>

export type SaveOutcome = 'saved' | 'cancelled' | 'failed'

export interface SavedFiles {
  /** The last part of the chosen folder's path. */
  folder: string
  saved: number
  /** Left alone, because a file of that name was there. */
  kept: number
  failed: number
}

export const TextSearchOptions = z.strictObject({
  caseSensitive: z.boolean().optional(),
  maxMatches: count(1, 200).optional(),
  /** The window's folder when it is left out. */
  folder: NamedPath.nullable().optional(),
})
export type TextSearchOptions = z.infer<typeof TextSearchOptions>

export interface SearchMatch {
  /** Below the searched folder, with "/" between its parts. */
  path: string
  /** Both count from 1. */
  line: number
  column: number
  text: string
}

export interface TextSearchResult {
  matches: SearchMatch[]
  /** A limit ended the search before its end. */
  truncated: boolean
}
