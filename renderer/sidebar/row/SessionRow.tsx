/*
 * Draws one conversation of the list: either the field for its new title, or a button that opens
 * it, with the same menu under the second mouse button and behind the "more" button. Texts and
 * status come ready from `buildSessionRowView`, while the row adds focus, keys and dragging. It is
 * memoized with `isSame`, so a new prop has to be a plain value or a stable reference, or be
 * compared by its contents there. Otherwise the row is drawn again with every drawing of the list.
 */
import { type CSSProperties, type FocusEvent, type KeyboardEvent, memo, useRef, useState } from 'react'
import { shallow } from 'zustand/shallow'
import { hasRunningCommand } from '#renderer/foundation/state/list/running.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { PreferredStopButton } from '#renderer/kit/button/StyledToolbar.tsx'
import { MoreIcon } from '#renderer/kit/icons/icons.ts'
import { ContextMenu, Menu } from '#renderer/kit/menu/Menu.tsx'
import { useSessionActions } from '#renderer/sidebar/actions/useSessionActions.ts'
import { findRow } from '#renderer/sidebar/list/useRowFocus.ts'
import { sessionListStyles as list, sessionRowStyles as styles } from '#renderer/sidebar/styles.ts'
import { DeleteConfirmation } from './DeleteConfirmation.tsx'
import { RenameField } from './RenameField.tsx'
import { RowMenu } from './RowMenu.tsx'
import type { SessionRowProps } from './rowProps.ts'
import { buildSessionRowView } from './rowView.tsx'

/** Deeper ones would have no room left for their titles. */
const deepest = 3

/**
 * For attributes that count by being there. React writes a `false` on a data attribute out as
 * text, so `undefined` is needed to leave it away.
 */
const flag = (on: boolean | undefined) => (on ? '' : undefined)

/** `state` and `seat` are made anew each time the list is drawn. */
const isSame = (before: SessionRowProps, after: SessionRowProps) =>
  (Object.keys(after) as (keyof SessionRowProps)[]).every((name) =>
    name === 'state' || name === 'seat' ? shallow(before[name], after[name]) : before[name] === after[name],
  )

export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { id, title, archived, current, editing, order, focus } = props
  // Called without using its result, so that the row follows a change of language: no prop changes
  // then, and `isSame` would keep the old texts.
  useLocale()
  const item = useRef<HTMLLIElement>(null)
  const [hasFocus, setHasFocus] = useState(false)
  const { open } = useSessionActions()
  // Only a busy row that isn't archived passes its id. The others pass `null`, and a missing
  // answer counts as no command.
  const runsCommand = useConversationPart(({ state }) => hasRunningCommand(state), props.busy && !archived ? id : null)
  const { body, shape, description, quiet, fresh } = buildSessionRowView(props, runsCommand ?? false)

  function hearKey(event: KeyboardEvent) {
    const { key, altKey, metaKey, ctrlKey, shiftKey } = event
    // Moves the row with Alt and an arrow key alone; with any further modifier the key is left to
    // others. Alt+ArrowUp gives a step of -1, Alt+ArrowDown one of 1. Without `order` the row
    // can't be moved and the key passes through.
    if (!order || !altKey || metaKey || ctrlKey || shiftKey || (key !== 'ArrowUp' && key !== 'ArrowDown')) return
    event.preventDefault()
    order.step(id, key === 'ArrowUp' ? -1 : 1)
  }

  // React's focus events bubble, so this hears the row's button, the "more" button and the title
  // field alike.
  function hearFocus({ currentTarget }: FocusEvent<HTMLElement>) {
    setHasFocus(true)
    focus?.entered(id, currentTarget)
  }

  // A move between the row's own buttons comes through here too, and `hearFocus` follows at once.
  // Without a `relatedTarget`, as when the whole window loses the focus, the list isn't told that
  // the focus has left it.
  function hearBlur({ relatedTarget }: FocusEvent) {
    setHasFocus(false)
    if (relatedTarget) focus?.left()
  }

  const menu = <RowMenu {...props} />
  const more = (
    <IconButton
      className={styles.aside}
      label={translate('action.more_for', { name: title })}
      icon={<MoreIcon />}
      // Tab finds the button of the row that one is on, and no other.
      tabIndex={hasFocus ? 0 : -1}
      data-size="compact"
      data-ring="inside"
    />
  )
  // While the title is edited, the item is not draggable and has no drag handlers, so that
  // dragging in the field selects text. The depth is capped only for the drawing: a depth of 5 is
  // indented like 3.
  return (
    <li
      ref={item}
      className={`${styles.item} ${list.session}`}
      style={{ '--depth': Math.min(props.depth, deepest) } as CSSProperties}
      draggable={order && !editing}
      {...(editing ? undefined : order?.handlersOf(id))}
      onFocus={hearFocus}
      onBlur={hearBlur}
      data-session-id={id}
      data-flip-id={archived ? undefined : id}
      data-density={props.density}
      data-drop={props.dropPosition}
      data-arrived={flag(props.arrived)}
      data-exiting={flag(props.exiting)}
      data-quiet={flag(quiet)}
    >
      {editing ? (
        <RenameField id={id} title={title} />
      ) : (
        <>
          <ContextMenu menu={menu}>
            <PreferredStopButton
              className={shape}
              initialFocus={current}
              aria-current={current ? 'page' : undefined}
              aria-description={description}
              title={description ? `${title} · ${description}` : title}
              onClick={() => open(id)}
              onKeyDown={hearKey}
              data-row-id={id}
              data-asking={flag(props.confirming)}
              data-fresh={flag(fresh)}
              data-ring="inside"
            >
              {body}
            </PreferredStopButton>
          </ContextMenu>
          <Menu align="end" finalFocus={() => findRow(id) ?? 'none'} trigger={more}>
            {menu}
          </Menu>
        </>
      )}
      {props.confirming && <DeleteConfirmation id={id} title={title} anchor={item} />}
    </li>
  )
}, isSame)
