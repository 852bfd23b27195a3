import { useState } from 'react'
import { useEditorScope } from '#renderer/panes/panel/useEditorScope.ts'
import { paneKey } from '#renderer/shell/stores/workPane.ts'
import { useEditorPlace } from './place.ts'

/**
 * Whose files a pane shows, and where they lie. A conversation that begins beside it has the same key: until it is known
 * where that works, the place is still the one before.
 */
export function useFilesInView() {
  const scope = useEditorScope()
  const now = useEditorPlace()
  const key = paneKey(scope)
  const [known, setKnown] = useState({ key, place: now })
  if (now && (known.place !== now || known.key !== key)) setKnown({ key, place: now })
  return { key, scope, place: now ?? (known.key === key ? known.place : null) }
}
