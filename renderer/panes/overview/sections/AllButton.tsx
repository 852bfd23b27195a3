/*
 * A ghost button that opens the work pane on the given detail under a translated label, and that
 * renders nothing where the host of the page doesn't offer that pane.
 */
import type { ReactNode } from 'react'
import { isPaneAvailable } from '#renderer/foundation/page/host.ts'
import { useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { openWorkPane, type WorkPaneDetail } from '#renderer/shell/stores/workPane.ts'
import styles from './sections.module.css'

/** Leads from the few that a section shows to all of them. */
export function AllButton({ detail, label }: { detail: WorkPaneDetail; label: TextKey }): ReactNode {
  const openPane = useOpenPane()
  // It stands after the hook, since React needs the same hooks in the same order at each render.
  if (!isPaneAvailable(detail)) return null
  return (
    <Button variant="ghost" className={styles.more} onClick={() => openWorkPane(openPane, detail)}>
      {translate(label)}
    </Button>
  )
}
