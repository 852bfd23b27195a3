/** Finishing the work of a conversation: from what is changed to the branch that the repository lives by. */
import { type ReactNode, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { ownerOf } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IntegrateDialog } from './dialogs/IntegrateDialog.tsx'
import styles from './integrate.module.css'
import { Recovery } from './Recovery.tsx'
import { Standing } from './Standing.tsx'
import { Tools } from './Tools.tsx'
import { useHome } from './useHome.ts'
import { useSteps } from './useSteps.ts'
import { Way } from './Way.tsx'

/** Nothing is kept from another conversation, folder or Engine. */
export function IntegratePanelHost({ threadId }: { threadId: string | null }): ReactNode {
  const owner = useHost(({ state }) => ownerOf(state))
  return threadId !== null && <IntegratePanel key={`${owner} ${threadId}`} threadId={threadId} />
}

function IntegratePanel({ threadId }: { threadId: string }): ReactNode {
  useLocale()
  const [isBusy, setBusy] = useState(false)
  const home = useHome(threadId, isBusy)
  const steps = useSteps(home, { isBusy, setBusy })
  const { data, work } = home
  const hasPanel = data !== null && work !== null && (work.hasWay || data.scripts?.run != null)
  return (
    <>
      {hasPanel ? (
        <section className={`card ${styles.finish}`} aria-label={translate('integrate.title')} aria-busy={isBusy}>
          <Tools {...{ home, steps, data, work }} />
          {work.hasWay && <Way {...{ home, steps, data, work }} />}
          <Standing {...{ home, steps, data }} />
        </section>
      ) : (
        home.isRead && <Recovery home={home} steps={steps} />
      )}
      {/* Somebody reads it, whether or not git answers at the moment. */}
      <IntegrateDialog {...{ home, steps }} />
    </>
  )
}
