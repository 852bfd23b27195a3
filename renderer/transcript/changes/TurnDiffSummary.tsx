/** A turn that ended without a reply has no other place to say what it has written. */
import { type ReactNode, useMemo } from 'react'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { ToolRow } from '#renderer/foundation/thread/types.ts'
import { ChangesCard } from './ChangesCard.tsx'
import { summarizeTurnWrites } from './writes.ts'

export function TurnDiffSummary({ rows, folder }: { rows: readonly ToolRow[]; folder: string | null }): ReactNode {
  useLocale()
  const files = useMemo(
    () =>
      summarizeTurnWrites(
        rows.map(({ item }) => item),
        folder,
      ),
    [rows, folder],
  )
  return files.length > 0 ? <ChangesCard marker="turn-diff" files={files} /> : null
}
