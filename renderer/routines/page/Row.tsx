/** One row for all that runs by itself: how it stands, what it is about, and at its far end when, or what one can do. */
import { type ReactNode, useContext, useId, useState, createContext } from 'react'
import { ExecutionList, type ExecutionProps, executionPlace } from '#renderer/content/execution/ExecutionFacts.tsx'
import { RunMark } from '#renderer/content/execution/RunMark.tsx'
import type { TextValues } from '#renderer/foundation/texts/createTexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import {
  ChevronDownIcon,
  ChevronUpIcon,
  MoreIcon,
  PauseIcon,
  RepositoryIcon,
  RoutinesIcon,
} from '#renderer/kit/icons/icons.ts'
import { Menu } from '#renderer/kit/menu/Menu.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { RowMark } from '#renderer/content/execution/runState.ts'
import { ActionContextMenu, ActionMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import type { ActionId } from '#renderer/shell/actions/order.ts'
import { actionAvailability, findAction } from '#renderer/shell/actions/registry.ts'
import type { ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import styles from './routines.module.css'

/** One for the whole page. Null: what it shows may be old, and can only be read. */
export const RowContext = createContext<CommandContext | null>(null)

interface InlineActionProps {
  id: ActionId
  target: ActionTarget
  label: TextKey
  values?: TextValues
  /** It stands beside the state, and always. */
  urgent?: boolean
}

/** What was pressed often goes with it: who has paused can only resume. */
const handsFocusInRow = handsFocusWithin('li')

/** An action of the row's menu. What can't be done now has no button. */
export function InlineAction({ id, target, label, values, urgent = false }: InlineActionProps): ReactNode {
  const context = useContext(RowContext)
  const action = findAction(id)
  if (!context || !action || actionAvailability(action, context, target) !== true) return null
  return (
    <Button
      ref={handsFocusInRow}
      variant={urgent ? 'glass' : 'ghost'}
      data-size="compact"
      data-action={id}
      onClick={() => void action.run?.(context, target)}
    >
      {translate(label, values)}
    </Button>
  )
}

const icons: Partial<Record<RowMark, ReactNode>> = {
  planned: <RoutinesIcon />,
  paused: <PauseIcon />,
  repository: <RepositoryIcon />,
}

export const Mark = ({ mark }: { mark: RowMark }): ReactNode => <RunMark mark={mark}>{icons[mark]}</RunMark>

/** A row can go while somebody is on it: its routine was deleted elsewhere, for instance. */
const handsFocusOn = handsFocusWithin('[data-routines]', '[data-routines-new]')

interface RowProps {
  mark: RowMark
  name: string
  line: string
  /** When, or how it has ended. */
  state: string
  target: ActionTarget<'routine' | 'check_in' | 'task' | 'repository' | 'ticket'>
  onOpen: (() => void) | null
  urgent?: ReactNode
  /** They take the state's place under the pointer. */
  children?: ReactNode
  execution?: ExecutionProps
  data: Readonly<Record<`data-${string}`, string>>
}

export function RoutineListRow(props: RowProps): ReactNode {
  const { mark, name, line, state, target, onOpen, urgent, children, execution, data } = props
  const isReadOnly = useContext(RowContext) === null
  const [isOpen, setOpen] = useState(false)
  const stateId = useId()
  const more = translate('action.more_for', { name })
  const words = (
    <>
      <Mark mark={mark} />
      <Words name={name} line={line} />
    </>
  )
  const row = (
    <li ref={handsFocusOn} className={styles.row} {...data}>
      {onOpen ? (
        <button type="button" className={styles.start} aria-describedby={stateId} onClick={onOpen}>
          {words}
        </button>
      ) : (
        <div className={styles.start}>{words}</div>
      )}
      {!isReadOnly && urgent}
      <div className={styles.fate}>
        <span id={stateId} className={styles.state}>
          {state}
        </span>
        {!isReadOnly && (
          <span className={styles.ways}>
            {children}
            {execution && (
              <IconButton
                label={`${translate('work.execution.where')}: ${executionPlace(execution.location)}`}
                icon={isOpen ? <ChevronUpIcon /> : <ChevronDownIcon />}
                data-size="compact"
                aria-expanded={isOpen}
                onClick={() => setOpen(!isOpen)}
              />
            )}
            <Menu align="end" trigger={<IconButton label={more} icon={<MoreIcon />} data-size="compact" />}>
              <ActionMenu target={target} name={name} />
            </Menu>
          </span>
        )}
      </div>
      {isOpen && execution && (
        <div className={styles.trace}>
          <ExecutionList {...execution} />
        </div>
      )}
    </li>
  )
  if (isReadOnly) return row
  return (
    <ActionContextMenu target={target} name={name}>
      {row}
    </ActionContextMenu>
  )
}

export const Words = ({ name, line }: { name: string; line: string }): ReactNode => (
  <span className={styles.words}>
    <span className="cut" dir="auto">
      {name}
    </span>
    <small className="cut" title={line}>
      {line}
    </small>
  </span>
)
