/** Which connectors somebody is choosing. It outlives the page, and knows to which version of the policy it belongs. */
import { useMemo } from 'react'
import { z } from '#core/schema.ts'
import { parseJson, read } from '#core/records/open.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'

const Selection = z.object({ revision: z.string(), ids: z.array(z.string()) })

export function useSelection(organization: string, etag: string | null, saved: readonly string[] | null) {
  const { text, write } = useKeptText(`connectors ${organization}`)
  const selection = useMemo(() => read(Selection, parseJson(text || null)), [text])
  return {
    selection,
    /** Null, or what is saved already: there is none any more. */
    select(ids: readonly string[] | null) {
      const revision = selection?.revision ?? etag
      write(revision && !sameIdSet(ids ?? saved, saved) ? JSON.stringify({ revision, ids }) : '')
    },
  }
}

/** In any order. */
export const sameIdSet = (a: readonly string[] | null, b: readonly string[] | null): boolean =>
  a === b || (a !== null && b !== null && a.length === b.length && b.every((id) => a.includes(id)))

/** An empty list would forbid all of them; nobody means that by having chosen nothing yet. */
export const isSavableIdList = (ids: readonly string[] | null): boolean => ids === null || ids.length > 0
