/** All places where a session can run. */
import { type ReactNode, useRef, useState } from 'react'
import { useEnvironmentsBoard } from '#renderer/foundation/cloud/board.ts'
import { heatWord } from '#renderer/foundation/cloud/words.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { shortPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { CloudIcon, CopyIcon, FlaskIcon, MonitorIcon, PencilIcon, PlusIcon } from '#renderer/kit/icons/icons.ts'
import { ContextMenu, MenuDivider, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { thisComputerName } from '#renderer/places/where/startPlace.ts'
import { SignInAskPopover } from '#renderer/shell/signIn/signInAsk.ts'
import type { EnvironmentsSelection } from '#renderer/shell/stores/environmentsSheet.ts'
import { requestMove, testSetupOf } from './moves.ts'
import styles from './sheet.module.css'

/**
 * One row of the rail. This computer leaves the two optional marks out, so it shows no failure and
 * offers no test.
 */
interface RailItem {
  /**
   * The same value that the sheet's store holds as its selection: 'this-mac', or 'cloud:' and the
   * environment's id. Rows are compared with the selection by it.
   */
  id: EnvironmentsSelection
  name: string
  line: string
  hasFailed?: boolean
  canTest?: boolean
}

/**
 * Used by the sheet to check the selection and by the rail to draw it, so both go by the same
 * list.
 */
export function useRailItems(): RailItem[] {
  const { rows, offline, gate } = useEnvironmentsBoard()
  const folder = useHost(({ state }) => state.workspace)
  // A closed gate hides cloud rows even if they are loaded. Rows that haven't come count as none.
  const cloud = gate === 'closed' ? [] : (rows ?? [])
  const here: RailItem = {
    id: 'this-mac',
    name: thisComputerName(),
    line: folder ? shortPath(folder) : translate('environments.no_folder'),
  }
  // This computer comes first where the host has it. The order matters: the sheet falls back to
  // the first item when its selection is gone. Offline, each cloud row says that it is
  // reconnecting in place of its last known state, while the mark of a failure still follows that
  // state.
  return [
    ...(HOST_CAN.thisComputer ? [here] : []),
    ...cloud.map(({ env, state }) => ({
      ...{ id: `cloud:${env.id}` as const, name: env.name, hasFailed: state === 'failed', canTest: env.canTest },
      line: translate('common.pair', {
        a: translate('environments.kind.cloud'),
        b: offline ? translate('state.reconnecting') : heatWord(state),
      }),
    })),
  ]
}

interface RailProps {
  items: readonly RailItem[]
  current: EnvironmentsSelection | null
}

export function Rail({ items, current }: RailProps): ReactNode {
  const { offline, gate } = useEnvironmentsBoard()
  // Being offline goes before the gate. A gate picks its text by its own name, so 'closed' reads
  // 'environments.gate.closed'. Online and without a gate there is nothing to say, and the
  // paragraph is left out.
  const note = offline ? translate('state.reconnecting') : gate && translate(`environments.gate.${gate}`)
  return (
    <nav className={styles.rail} aria-label={translate('environments.title')}>
      <div className={`scroll ${styles.places}`}>
        {items.map((item) => (
          <RailRow key={item.id} item={item} isCurrent={item.id === current} />
        ))}
      </div>
      <footer>
        <NewEnvironment isCurrent={current === 'new'} />
        {note && (
          <p role="status" className={styles.note} data-environment-gate={gate ?? ''}>
            {note}
          </p>
        )}
      </footer>
    </nav>
  )
}

/**
 * A click on the row and the first entry of its menu do the same. The test goes through
 * testSetupOf: for the current row it calls the open editor's own test, for another it asks to
 * move there with the test to follow, which can first raise the question about unsaved changes.
 */
function RailRow({ item, isCurrent }: { item: RailItem; isCurrent: boolean }) {
  const toasts = useToastManager()
  const { id, name, line, hasFailed, canTest } = item
  // The current row is already open. Without this check a click on it would ask about unsaved
  // changes though nobody is leaving.
  const open = () => isCurrent || requestMove({ to: id })
  const Icon = id === 'this-mac' ? MonitorIcon : CloudIcon
  const menu = (
    <>
      <MenuItem label={translate('environments.open')} icon={<PencilIcon />} onClick={open} />
      {canTest && (
        <MenuItem
          label={translate('environments.test_setup')}
          icon={<FlaskIcon />}
          onClick={() => testSetupOf(id, isCurrent)}
        />
      )}
      <MenuDivider />
      <MenuItem
        label={translate('cloud.copy_name')}
        icon={<CopyIcon />}
        onClick={() => copyText(name) && toasts.add({ title: translateLive('action.copied') })}
      />
    </>
  )
  // For other rows aria-current has to be undefined, not false: React would write "false" into the
  // page, and the sheet's lookup of [aria-current] would match such a row too.
  return (
    <ContextMenu menu={menu}>
      <button
        type="button"
        className={joinClasses(classes.action, styles.place)}
        aria-current={isCurrent || undefined}
        data-environment-row={id}
        data-ring="inside"
        onClick={open}
      >
        <Icon />
        <span className={styles.words}>
          <span className="cut">{name}</span>
          <small className="cut">
            {hasFailed && (
              <span className={styles.failed}>
                <StateGlyph state="blocked" size={12} />
              </span>
            )}
            {line}
          </small>
        </span>
      </button>
    </ContextMenu>
  )
}

/** Signed out it asks the person to sign in first. */
function NewEnvironment({ isCurrent }: { isCurrent: boolean }) {
  // Signed out, a click opens the popover. Signed in, it creates if that is allowed. Where it
  // isn't, and a gate other than 'closed' gives the reason, the button stays in view with
  // aria-disabled, can still be focused, and a click does nothing.
  const { signedIn, gate, canCreate } = useEnvironmentsBoard()
  const button = useRef<HTMLButtonElement>(null)
  // While this is true the button and its popover stay mounted. Otherwise the moment after signing
  // in, when canCreate isn't true yet, would remove the popover along with its onSignedIn.
  const [isAsking, setAsking] = useState(false)
  // Also runs as onSignedIn, without a look at canCreate. The sheet itself decides whether 'new'
  // can be shown.
  const create = () => isCurrent || requestMove({ to: 'new' })
  // Just signed in, one doesn't know yet. Whoever was asked for that goes on from there.
  if (!isAsking && signedIn && !canCreate && (!gate || gate === 'closed')) return null
  return (
    <>
      <button
        ref={button}
        type="button"
        className={joinClasses(classes.action, styles.place)}
        aria-current={isCurrent || undefined}
        // Why there is none is said below.
        aria-disabled={(signedIn && !canCreate) || undefined}
        // In a narrow window only its icon shows.
        aria-label={translate('environments.new')}
        data-environment-new=""
        data-ring="inside"
        onClick={() => (signedIn ? canCreate && create() : setAsking(true))}
      >
        <PlusIcon />
        <span className="cut">{translate('environments.new')}</span>
      </button>
      {isAsking && (
        <SignInAskPopover
          open
          onOpenChange={setAsking}
          anchor={button.current}
          title={translate('placement.signin_title')}
          body={translate('placement.signin_body')}
          onSignedIn={create}
        />
      )}
    </>
  )
}
