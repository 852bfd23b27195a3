/** Which pictures, sounds and films belong to a turn: what its tools have made, and files that its words name. */
import type { EngineItem } from '#core/engine/conversation.ts'
import { ATTACHMENT_LIMITS } from '#core/records/images.ts'
import { isRecord } from '#core/records/open.ts'
import { mediaTypeForPath } from '#renderer/foundation/attachments/mediaTypes.ts'
import { remembered } from '#renderer/foundation/thread/identity.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'

export interface MediaRef {
  /** The artifact's own; without an id, a file of the folder, from there. */
  path: string
  mime: string
  id?: string
  revision?: string
  size?: number
}

const mostOfItem = 1000
const longestPath = 4096

/** Null for a record of something else, or of nothing that a page may show. */
export function mediaRefOf(artifact: unknown): MediaRef | null {
  if (!isRecord(artifact) || artifact.change === 'deleted') return null
  const { id, path, revision, size } = artifact
  if (typeof id !== 'string' || typeof path !== 'string' || path.length > longestPath) return null
  if (typeof revision !== 'string' || !/^[0-9a-f]{64}$/.test(revision)) return null
  const mime = typeOf({ ...artifact, id, path })
  return mime ? { path, mime, id, revision, ...(typeof size === 'number' && { size }) } : null
}

function typeOf({ id, path, kind, source, content_type }: Record<string, unknown> & { id: string; path: string }) {
  if (kind === 'file') return /^file_[0-9a-f]{32}$/.test(id) ? mediaTypeForPath(path) : null
  const isOfTool = kind === 'media' && source === 'tool_media' && /^art_image_[0-9a-f]{64}$/.test(id)
  if (!isOfTool || path !== `artifacts/${id}.image`) return null
  return ATTACHMENT_LIMITS.mimes.find((mime) => mime === content_type) ?? null
}

const artifactsOf = (item: EngineItem): readonly unknown[] => {
  const { artifacts } = item as { artifacts?: unknown }
  return Array.isArray(artifacts) ? artifacts : []
}

/** What a call has made. */
export const itemMediaRefs = remembered((item: EngineItem): readonly MediaRef[] =>
  artifactsOf(item)
    .slice(0, mostOfItem)
    .flatMap((artifact) => (isRecord(artifact) && artifact.item_id === item.id && mediaRefOf(artifact)) || []),
)

/** The newest version of a file in a turn; else the file itself, as it is now. */
export function resolveTurnMedia({ turns, entries }: ThreadState, turn: string, path: string): MediaRef | null {
  const isIt = (artifact: unknown) => isRecord(artifact) && artifact.path === path
  const own = turns.get(turn)?.artifacts?.findLast(isIt)
  if (own) return mediaRefOf(own)
  for (let at = entries.all.length - 1; at >= 0; at--) {
    const entry = entries.all[at]
    if (entry?.kind !== 'tool' || entry.turnId !== turn) continue
    const made = artifactsOf(entry.item).findLast(isIt)
    if (made) return mediaRefOf(made)
  }
  const mime = mediaTypeForPath(path)
  return mime ? { path, mime } : null
}
