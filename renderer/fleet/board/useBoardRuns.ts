import { useState } from 'react'
import type { FleetRun } from '#core/engine/fleet.ts'
import { type FleetRunSummary, fleetRunSummary, isFleetRunActive } from '#renderer/foundation/fleet/runs.ts'

/** The one that was chosen, else one that is at work, else the newest. */
export const pickFleetRun = (runs: readonly FleetRunSummary[], chosen: string | null): FleetRunSummary | null =>
  runs.find(({ id }) => id === chosen) ?? runs.find(isFleetRunActive) ?? runs[0] ?? null

/** The missions that there are, and which of them the board shows. One that was just made needn't be listed yet. */
export function useBoardRuns(listed: readonly FleetRunSummary[]) {
  const [chosen, choose] = useState<string | null>(null)
  const [created, setCreated] = useState<FleetRunSummary | null>(null)
  const [notices, setNotices] = useState<Readonly<Record<string, string>>>({})
  const [warning, setWarning] = useState('')
  const isListed = listed.some(({ id }) => id === created?.id)
  if (isListed) setCreated(null)
  const shown = created && !isListed ? [created, ...listed] : listed
  return {
    ...{ shown, notices, warning },
    selected: pickFleetRun(shown, chosen),
    choose(id: string) {
      setWarning('')
      choose(id)
    },
    add(run: FleetRun, warnings: readonly string[]) {
      setCreated(fleetRunSummary(run))
      choose(run.id)
      setWarning(warnings.join(' '))
    },
    /** Its models aren't those that were chosen. */
    note: (id: string, message: string) => setNotices((others) => ({ ...others, [id]: message })),
  }
}

export type BoardRuns = ReturnType<typeof useBoardRuns>
