/** The document that shows a file's changes: made of what the list brought, or read now. */
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { readPatch } from '#renderer/foundation/thread/patch.ts'
import {
  type DiffDocument,
  diffDocumentFromPatches,
  wholeFileDiffDocument,
} from '#renderer/foundation/workspace/diffDocument.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { type FileDiff, type FilePlace, loadFileDiff, readReviewFileText } from '#renderer/review/changes/fileDiff.ts'
import type { ReviewFile } from '#renderer/review/changes/types.ts'

export interface ShownDiff {
  /** Null while it is loading, and where there is nothing to show. */
  docs: DiffDocument | null
  added: number | null
  removed: number | null
  loading: boolean
  truncated: boolean
  /** Why there is nothing to show. */
  reason: TextKey | null
  /** The lines around the changes can be shown too. */
  canShowWhole: boolean
}

/** Reads whenever `asked` is another text, and answers what was read last, and for which. */
function useRead<Value>(asked: string | null, read: () => Promise<Value>): { asked: string; value: Value } | null {
  const [answer, setAnswer] = useState<{ asked: string; value: Value } | null>(null)
  const begin = useEffectEvent(read)
  useEffect(() => {
    if (asked === null) return
    let isOver = false
    void begin().then((value) => {
      if (!isOver) setAnswer({ asked, value })
    })
    return () => {
      isOver = true
    }
  }, [asked])
  return answer
}

interface Wanted {
  /** Null: it isn't on this computer, and what the list brought is all there is. */
  place: FilePlace | null
  /** The changes are those of a conversation, which the folder no longer tells. */
  sessionScoped: boolean
  whole: boolean
}

export function useFileDiff(file: ReviewFile, { place, sessionScoped, whole }: Wanted): ShownDiff {
  const api = useHost(({ api }) => api)
  const { path, patches, truncated, revision } = file
  const isPart = !sessionScoped && (truncated || place?.ignoreWhitespace)
  const isAsked = place !== null && (patches === null || isPart)
  const asked = isAsked ? JSON.stringify([path, revision, patches?.[0]?.length, place]) : null
  const fresh = useRead(asked, () => loadFileDiff(api, path, place!))

  // While the file is read again, what was read last stays on the screen.
  const read = asked === null ? null : (fresh?.value ?? null)
  const shown = asked === null ? (patches ?? []) : read?.kind === 'patch' ? [read.patch] : []
  const isSingle = shown.length === 1
  const text = useWholeFileText(file, place, whole && isSingle)
  const key = shown.join('\0')
  const docs = useMemo(() => {
    const parts = key.split('\0')
    const all = text !== null && parts.length === 1 ? wholeFileDiffDocument(key, text) : null
    const made = all ?? diffDocumentFromPatches(parts)
    return made.hunks.length > 0 ? made : null
  }, [key, text])

  const counted = useMemo(() => (read?.kind === 'patch' ? readPatch(read.patch) : null), [read])
  return {
    docs,
    added: counted?.added ?? file.added,
    removed: counted?.removed ?? file.removed,
    loading: asked !== null && !read,
    truncated: read?.kind === 'patch' ? read.truncated : asked === null && truncated,
    reason: reasonFor(read, file),
    // Of a new or a deleted file all lines are there.
    canShowWhole: place !== null && isSingle && !!docs?.original && !!docs.modified,
  }
}

function reasonFor(read: FileDiff | null, { patches }: ReviewFile): TextKey {
  if (read?.kind === 'empty' && read.binary) return 'editor.binary'
  if (read?.kind === 'unavailable' || (!read && patches === null)) return 'review.diff_unavailable'
  return patches?.some((patch) => /^Binary files /m.test(patch)) ? 'editor.binary' : 'review.no_text'
}

function useWholeFileText({ path, revision }: ReviewFile, place: FilePlace | null, enabled: boolean): string | null {
  const api = useHost(({ api }) => api)
  const asked = enabled && place ? JSON.stringify([path, revision, place]) : null
  const read = useRead(asked, () => readReviewFileText(api, path, place!))
  return asked !== null && read?.asked === asked ? read.value : null
}
