/** Where the conversation runs, and the way from there to the cloud or back. */
import { type ReactNode, useState } from 'react'
import type { Placement } from '#core/engine/placements.ts'
import { environmentRowState } from '#renderer/foundation/cloud/board.ts'
import { useCloudLaunchClosed, useComputers, usePlaces } from '#renderer/foundation/cloud/stores.ts'
import { heatWord } from '#renderer/foundation/cloud/words.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CloudIcon, MonitorIcon, FolderIcon } from '#renderer/kit/icons/icons.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { hasEnvironmentsSheet, openEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'
import { canTake, closeMoveSheet, openMoveSheet, useMoveSheet } from './moveSheet.ts'
import { PlacementSheet } from './PlacementSheet.tsx'
import styles from './placement.module.css'
import { useMoves } from './useMoves.ts'

/**
 * Takes the last part that is not empty, with either kind of slash: "/work/app/" gives "app". A
 * path of slashes alone has no such part and is returned whole.
 */
const nameOf = (path: string) => path.split(/[\\/]/).filter(Boolean).at(-1) ?? path

interface PlacementRowProps {
  threadId: string | null
  /** Others take part. */
  shared: boolean
  /** What is known of it besides, for one of the cloud. */
  children?: ReactNode
}

/**
 * Picks one of four results in order: the cloud row when the conversation is away, then the
 * children if there are any, nothing where the host has no computer of its own, and otherwise the
 * row for here. The button and the sheet are prepared once and handed to whichever row needs them.
 */
export function PlacementRow({ threadId, shared, children }: PlacementRowProps): ReactNode {
  const placement = useMoves(threadId)
  // Kept as state and not as a ref, because the sheet opens only once the button exists: setting
  // it draws the row again with an anchor.
  const [anchor, setAnchor] = useState<HTMLButtonElement | null>(null)
  const isAway = placement !== null && placement.state !== 'home'
  const to = isAway ? 'this-mac' : 'cloud'
  // A request counts only if its direction fits where the conversation is now. One for the cloud
  // that is still stored after the conversation has left does not open the sheet for the way back.
  const isOpen = useMoveSheet(threadId) === to
  // An unknown placement does not forbid the move; only one that is known to be shared does.
  const canMove = threadId !== null && !shared && placement?.shared !== true

  const open = () => void (threadId !== null && openMoveSheet(threadId, to))
  const sheet = {
    open: isOpen && anchor !== null,
    onOpenChange: (next: boolean) => (next ? open() : closeMoveSheet()),
    anchor,
  }
  const button = (kind: 'continue' | 'back', text: string, press = open) => (
    <Button
      ref={setAnchor}
      variant="ghost"
      data-size="compact"
      aria-haspopup="dialog"
      aria-expanded={isOpen}
      data-placement={kind}
      onClick={press}
    >
      {text}
    </Button>
  )

  // The button exists only in the state moved. In any other it is not drawn, its ref becomes null,
  // and with that the sheet is shut.
  if (isAway) {
    return (
      <>
        <CloudRow placement={placement}>
          {canMove && placement.state === 'moved' && button('back', translate('placement.bring_back'))}
        </CloudRow>
        {canMove && <PlacementSheet {...sheet} threadId={threadId} to="this-mac" choices={[]} />}
      </>
    )
  }
  if (children) return children
  if (!HOST_CAN.thisComputer) return null
  return <HereRow {...{ placement, canMove, threadId, sheet, button }} />
}

interface HereRowProps {
  placement: Placement | null
  canMove: boolean
  threadId: string | null
  sheet: Pick<Parameters<typeof PlacementSheet>[0], 'open' | 'onOpenChange' | 'anchor'>
  button(kind: 'continue', text: string, press?: () => void): ReactNode
}

function HereRow({ placement, canMove, threadId, sheet, button }: HereRowProps) {
  const isOffered = usePlaces(({ placement }) => placement)
  const environments = usePlaces(({ cloud }) => cloud)
  const isClosed = useCloudLaunchClosed()
  const choices = environments?.filter(canTake) ?? []
  const worktree = placement?.receipt?.worktree
  // With no environment that can take it, the button still shows if an environments sheet is
  // there, and then leads to a new environment instead of the move. A cloud launch that is not
  // known to be closed counts as open.
  const canGo = canMove && isOffered && isClosed !== true && (choices.length > 0 || hasEnvironmentsSheet())
  return (
    <>
      <div className={styles.row} data-placement-row="this-mac">
        <MonitorIcon />
        <span className="cut">{translate(isMac ? 'environment.this_mac' : 'settings.row.this_computer')}</span>
        {canGo &&
          button(
            'continue',
            translate('action.continue_on_cloud'),
            choices.length > 0 ? undefined : () => openEnvironmentsSheet('new'),
          )}
      </div>
      {worktree && (
        <div className={styles.row} title={worktree} data-placement-home="">
          <FolderIcon />
          <bdi className="cut">{nameOf(worktree)}</bdi>
          <small>{translate('placement.brought_back_short')}</small>
        </div>
      )}
      {canGo && threadId !== null && choices.length > 0 && (
        <PlacementSheet {...sheet} threadId={threadId} to="cloud" choices={choices} />
      )}
    </>
  )
}

function CloudRow({ placement, children }: { placement: Placement; children: ReactNode }) {
  const { to, state, receipt } = placement
  const environment = usePlaces(({ cloud }) => cloud?.find(({ id }) => id === to.environment_id) ?? null)
  const vms = usePlaces(({ vms }) => vms)
  const computers = useComputers((all) => all)
  const asked = receipt?.approvalsIssuedAgain ?? 0
  const about = [
    translate('placement.moved_from'),
    ...(asked > 0 ? [translatePlural('placement.asked_again_done', asked)] : []),
  ].join(' · ')

  // The move itself comes first, then what is known of the environment: with no row, or with
  // neither computers nor a lifecycle, it says just that the conversation moved. Being offline
  // takes precedence over the heat of the environment.
  function word() {
    if (state === 'moving') return translate('placement.moving')
    const row = environment && environmentRowState(environment, computers.computers ?? [], false, vms)
    if (!row || (row.computerIds.length === 0 && !environment.lifecycle)) return translate('placement.moved')
    if (computers.offline) return translate('state.reconnecting')
    return heatWord(row.state)
  }
  // The name stored with the placement wins over the one in the list, which may not have been
  // fetched yet or may lack the environment.
  const name =
    to.name ?? environment?.name ?? translate(to.kind === 'cloud' ? 'placement.moved' : 'settings.row.this_computer')
  return (
    <div className={styles.row} data-placement-row="cloud" data-placement-state={state}>
      <CloudIcon />
      <span className="cut">{name}</span>
      {state === 'moving' ? <StatusLine state="running" word={word()} /> : <small>{word()}</small>}
      {children}
      {state === 'moved' && receipt && (
        <small className={`${styles.more} cut`} title={about} data-placement-moved="">
          {about}
        </small>
      )}
    </div>
  )
}
