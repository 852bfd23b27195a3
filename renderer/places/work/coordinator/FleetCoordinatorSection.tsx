/** Leading work that several agents do at once: their missions, a word to one of them, and the notes that they share. */
import { type ReactNode, useId, useState } from 'react'
import { ScopedFleetBoard } from '#renderer/fleet/board/ScopedFleetBoard.tsx'
import { summarizeWorkerRows } from '#renderer/foundation/state/workers/boards.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PlusIcon } from '#renderer/kit/icons/icons.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import type { Work } from '#renderer/places/work/useWork.ts'
import styles from './coordinator.module.css'
import { DelegateForm } from './DelegateForm.tsx'
import { SharedContextPanel } from './SharedContextPanel.tsx'

interface SectionProps {
  work: Pick<Work, 'rows' | 'agentRuns' | 'fleetRuns'>
  refreshes: number
  onOpenSession(id: string): void
  onRefresh(): void
  /** Where work can begin here. */
  onStartLocalWorker: (() => void) | undefined
}

export function FleetCoordinatorSection(props: SectionProps): ReactNode {
  const { work, refreshes, onOpenSession, onRefresh, onStartLocalWorker } = props
  const { rows, agentRuns, fleetRuns } = work
  const heading = useId()
  const [shownWorker, setShownWorker] = useState<string | null>(null)
  const { workers } = summarizeWorkerRows(rows)
  return (
    <section className={`card ${styles.coordinator}`} aria-labelledby={heading} data-work-coordinator="">
      <header>
        <h2 id={heading}>{translate('customize.fleets')}</h2>
        <Chip tone="muted">{translate('work.coordinator.local_badge')}</Chip>
        <span>{translatePlural('work.coordinator.sessions', workers.length)}</span>
        <span>{translatePlural('work.coordinator.missions', fleetRuns.length)}</span>
        {onStartLocalWorker && (
          <Button variant="ghost" icon={<PlusIcon />} onClick={onStartLocalWorker}>
            {translate('nav.new_session')}
          </Button>
        )}
      </header>
      <div className={styles.both}>
        <ScopedFleetBoard
          {...{ fleetRuns, rows, agentRuns, onOpenSession, onRefresh }}
          {...(onStartLocalWorker && { onStartLocalWorker })}
          activeThreadId={null}
          coordinatorThreadId={null}
          refreshSeq={refreshes}
          onWorkerShown={setShownWorker}
        />
        <div className={styles.side}>
          {workers.length > 0 && <DelegateForm workers={workers} />}
          <SharedContextPanel refreshes={refreshes} worker={shownWorker} />
        </div>
      </div>
    </section>
  )
}
