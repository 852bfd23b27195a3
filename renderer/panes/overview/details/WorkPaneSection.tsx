import { type ReactNode, useId } from 'react'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { useDelayedShow } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import styles from '#renderer/panes/overview/overview.module.css'
import { RestingPane } from '#renderer/panes/panel/RestingPane.tsx'

interface WorkPaneSectionProps {
  id: string
  title: TextKey
  aside?: ReactNode
  children: ReactNode
}

/** A detail of the overview, with the panel for itself. */
export function WorkPaneSection({ id, title, aside, children }: WorkPaneSectionProps): ReactNode {
  useLocale()
  const heading = useId()
  return (
    <section aria-labelledby={heading} data-pane={id} className={`scroll ${styles.pane} ${styles.detail}`}>
      <div className={styles.head}>
        <h2 id={heading}>{translate(title)}</h2>
        {aside && <span className={styles.aside}>{aside}</span>}
      </div>
      {children}
    </section>
  )
}

/** That there is nothing. It waits a moment: what there is may be on its way. */
export function Quiet({ text }: { text: TextKey }): ReactNode {
  return useDelayedShow(150) && <p className={styles.muted}>{translate(text)}</p>
}

/** A detail that rests while the panel is put away. */
export const restingDetail = (Detail: () => ReactNode) =>
  function RestingDetail({ visible }: { visible: boolean }): ReactNode {
    return (
      <RestingPane visible={visible}>
        <Detail />
      </RestingPane>
    )
  }
