/*
 * Shows the signed-in person's environments as a list, with a button for making a new one and a
 * dialog for deleting one. The button and the board both read `useEnvironmentsBoard`, so they go
 * by the same sign-in, gate, rows and offline state. The board first settles the cases without a
 * list, then renders the rows. A row asks for its deletion through `onRemove`, and the dialog
 * stays mounted for as long as that row is held in state.
 */
import { type ReactNode, useRef, useState } from 'react'
import { type EnvironmentRowState, useEnvironmentsBoard } from '#renderer/foundation/cloud/board.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { usePlacesPolling } from '#renderer/foundation/cloud/stores.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import { openEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'
import styles from './board.module.css'
import { DeleteEnvironmentDialog } from './DeleteEnvironmentDialog.tsx'
import { EnvironmentRow } from './EnvironmentRow.tsx'

/** Where a new one can be made. */
export function NewEnvironmentButton({ variant }: { variant: 'primary' | 'glass' }): ReactNode {
  const { signedIn, gate, rows, canCreate, offline } = useEnvironmentsBoard()
  // An empty list still gets the button, since only missing rows hide it. Being offline leaves it
  // in sight but disabled.
  if (!signedIn || gate || !rows || !canCreate) return null
  return (
    <Button {...{ variant }} disabled={offline} onClick={() => openEnvironmentsSheet('new')} data-environment-new="">
      {translate('environments.new')}
    </Button>
  )
}

const Unreachable = () => <Notice tone="warning">{translate('env.unreachable')}</Notice>

/** The person's environments, and what can be done with each. Nobody finds there what somebody else has begun. */
export function EnvironmentsBoard(): ReactNode {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  // The key gives each account a fresh Board, so a delete dialog left open for one person doesn't
  // carry over to the next.
  return <Board key={person} />
}

function Board() {
  useLocale()
  usePlacesPolling()
  const { signedIn, offline, gate, rows } = useEnvironmentsBoard()
  const list = useRef<HTMLUListElement>(null)
  // The row as it was when its deletion was asked for. The dialog falls back on it once a refresh
  // has dropped that environment from `rows`.
  const [going, setGoing] = useState<EnvironmentRowState | null>(null)

  if (!signedIn) return <p className={styles.nothing}>{translate('settings.cloud.signed_out')}</p>
  if (gate) return <Notice>{translate(`environments.gate.${gate}`)}</Notice>
  if (!rows) {
    return offline ? (
      <Unreachable />
    ) : (
      <div role="status" aria-busy aria-label={translate('composer.menu_loading')} className={styles.coming}>
        <Skeleton height={28} />
        <Skeleton height={28} />
      </div>
    )
  }
  function leave() {
    setGoing(null)
    // What has led there may be gone.
    requestAnimationFrame(() => {
      if (!focusedElement()) giveFocus(list.current?.querySelector<HTMLElement>('[data-environment-edit]'))
    })
  }
  // The first row that is neither the one going nor waiting for deletion itself. With A (default),
  // B (pending) and C, deleting A gives C. The dialog receives it only when the one going is the
  // default, and null otherwise.
  const next = rows.find((row) => row !== going && row.env.id !== going?.env.id && !row.deletionPending)
  return (
    <div data-environments-board="">
      {offline && <Unreachable />}
      {rows.length === 0 && <p className={styles.nothing}>{translate('settings.cloud.empty')}</p>}
      <ul ref={list} className={styles.rows} aria-label={translate('environments.cloud_heading')}>
        {rows.map((row) => (
          <EnvironmentRow key={row.env.id} row={row} offline={offline} onRemove={setGoing} />
        ))}
      </ul>
      {going && (
        <DeleteEnvironmentDialog
          key={going.env.id}
          row={rows.find(({ env }) => env.id === going.env.id) ?? going}
          next={(going.isDefault && next) || null}
          onClose={leave}
        />
      )}
    </div>
  )
}
