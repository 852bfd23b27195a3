/*
 * Decides which mail is shown: what the members of the selected mission write to each other, or
 * the inbox of a conversation. Without a mission, or in the mode `legacy`, there is only the inbox
 * and no menu to switch. Otherwise the menu is built once and handed as `head` to whichever view
 * is shown. The choices are kept here by the id of the mission, because the panel below is made
 * anew for each one.
 */
import { type ReactNode, useState } from 'react'
import { useMissionBoardMode } from '#renderer/foundation/fleet/missionMail.ts'
import type { SubagentRun } from '#renderer/foundation/fleet/work.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { BoardPage } from '#renderer/fleet/board/BoardPage.tsx'
import board from '#renderer/fleet/board/board.module.css'
import type { BoardRuns } from '#renderer/fleet/board/useBoardRuns.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ChevronsUpDownIcon } from '#renderer/kit/icons/icons.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import { type MissionMailEnds, MissionMailPanel } from './MissionMailPanel.tsx'
import { SessionMail } from './SessionMail.tsx'

interface MailTabProps {
  runs: BoardRuns
  activeThreadId: string | null
  rows: readonly WorkerRow[]
  agentRuns: readonly SubagentRun[]
  seq: number
  /** How many messages of the inbox wait to be read. */
  onCount(messages: number): void
}

/**
 * The keys are the values of the menu, in this order; the texts are looked up at each render.
 */
const views = { mission: 'fleet.mail.mission', session: 'fleet.mail.inbox' } as const
type View = keyof typeof views

/** The messages of the mission, or those of one conversation. */
export function MailTab({ runs, activeThreadId, rows, agentRuns, seq, onCount }: MailTabProps): ReactNode {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const run = runs.selected?.id ?? null
  // Counting up is what makes the mode be asked for again after an error.
  const [retries, setRetries] = useState(0)
  // An id and not a flag: with the inbox chosen for mission a, selecting b shows the mail of b,
  // and going back to a shows the inbox again.
  const [inboxFor, setInboxFor] = useState<string | null>(null)
  // From whom to whom, for each mission visited. It has to live above the panel, whose own state
  // is lost when its `key` changes.
  const [ends, setEnds] = useState<Readonly<Record<string, MissionMailEnds>>>({})
  const inbox = { activeThreadId, rows, agentRuns, seq, onCount }
  // Only worth asking with a mission selected and the engine ready.
  const mode = useMissionBoardMode(api, folder, run !== null && isReady, retries)
  // Has to stay below all the hooks: returning earlier would change their number between renders.
  if (run === null || mode === 'legacy') return <SessionMail {...inbox} head={null} />

  const view: View = inboxFor === run ? 'session' : 'mission'
  const head = (
    <OptionMenu
      label={translate('fleet.board.tab_mail')}
      align="start"
      trigger={
        <button
          type="button"
          className={board.which}
          aria-label={`${translate('fleet.board.tab_mail')}: ${translate(views[view])}`}
        >
          {translate(views[view])}
          <ChevronsUpDownIcon size={12} />
        </button>
      }
      groups={[
        {
          value: view,
          options: (Object.keys(views) as View[]).map((value) => ({ value, label: translate(views[value]) })),
          onChange: (next) => setInboxFor(next === 'session' ? run : null),
        },
      ]}
    />
  )
  // Comes before the mode is looked at, so the inbox can be read even while the mission's mail is
  // loading or can't be had.
  if (view === 'session') return <SessionMail {...inbox} head={head} />
  if (mode === 'mission') {
    return (
      <MissionMailPanel
        key={run}
        runId={run}
        activeThreadId={activeThreadId}
        ends={ends[run] ?? {}}
        onEnds={(next) => setEnds((others) => ({ ...others, [run]: next }))}
        head={head}
      />
    )
  }
  // Neither known nor usable yet. The menu is shown here too, as the way to the inbox.
  return (
    <BoardPage>
      <div className={board.begin}>{head}</div>
      {mode === 'error' ? (
        <>
          <p role="alert">{translate('fleet.mail.unavailable')}</p>
          <Button onClick={() => setRetries((count) => count + 1)}>{translate('action.try_again')}</Button>
        </>
      ) : (
        <Skeleton shape="text" lines={2} />
      )}
    </BoardPage>
  )
}
