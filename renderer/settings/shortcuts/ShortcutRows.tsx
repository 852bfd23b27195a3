/** Names, keys and what can be done with them each have a line of their own. */
import { Fragment, type ReactNode, useLayoutEffect, useRef } from 'react'
import { chordBinding, formatKeyBinding, type KeyBinding } from '#core/keys/chords.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ArrowRightIcon, CloseIcon, PlusIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { MAX_SHORTCUTS } from '#renderer/shell/actions/shortcuts/overrides.ts'
import { settingsKitStyles as kit } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { keyCaps } from '#renderer/shell/sheet/keyRows.ts'
import type { ActionShortcuts, FixedShortcut } from './groups.ts'
import styles from './shortcuts.module.css'
import type { Conflict, Outcome, ShortcutEdits } from './useShortcutEdits.ts'

/**
 * Draws one cap for each part that keyCaps gives on this platform, with an arrow before each but
 * the first: two caps have one arrow between them, a single cap has none.
 */
export const KeyCaps = ({ keys }: { keys: KeyBinding }) =>
  keyCaps(keys, isMac).map((cap, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the same key can come twice
    <Fragment key={at}>
      {at > 0 && <ArrowRightIcon size={14} />}
      <kbd className={joinClasses('key', styles.cap)} data-cap="">
        {cap}
      </kbd>
    </Fragment>
  ))

/**
 * It has no button, so unlike the other rows it needs neither edits nor useKeptFocus.
 */
export const FixedRow = ({ row: { id, label, keys } }: { row: FixedShortcut }): ReactNode => (
  <div className={joinClasses(kit.row, styles.row)} data-shortcut={id}>
    <div className={joinClasses(kit.label, styles.name)}>{translate(label)}</div>
    <div className={styles.keys}>
      <span className={styles.combo}>
        <KeyCaps keys={keys} />
      </span>
    </div>
  </div>
)

/** Where the focus goes, the likeliest first. */
const NEXT = ['[data-conflict] button', '[data-add-shortcut]', 'button']

/** A button that was pressed may be gone then: the focus stays in its row. */
export function useKeptFocus() {
  // The result must be spread on the row's outermost element: the search for the next button looks
  // only inside the element that holds this ref.
  const row = useRef<HTMLDivElement>(null)
  // A ref and not state, so that moving the focus doesn't render the row again. It stays true when
  // the focused button is removed by a render, as React reports no blur for that, and this is how
  // the effect knows that the focus was lost from here.
  const isWithin = useRef(false)
  // There is no dependency list because any render of the row can take away the focused button. As
  // a layout effect it moves the focus before the browser paints.
  useLayoutEffect(() => {
    // Leaves the focus alone if it wasn't in this row, so that a row which merely renders again
    // can't take it from another, or if it is still inside.
    if (!isWithin.current || row.current?.contains(document.activeElement)) return
    // The order of NEXT decides. With a conflict on show, the first button in it is Cancel, so a
    // further Enter doesn't replace anything. A row that is full has no add button, and its first
    // button of any sort is taken.
    const next = NEXT.map((selector) => row.current?.querySelector<HTMLElement>(selector)).find(Boolean)
    next?.focus()
  })
  return {
    ref: row,
    // Focus and blur bubble in React, so the buttons inside are heard here. Going from one to
    // another gives a blur and then a focus, and the flag ends as true.
    onFocus: () => void (isWithin.current = true),
    onBlur: () => void (isWithin.current = false),
  }
}

/**
 * All rows get the same edits, and each compares its own id with recording and last.at. So the
 * recording button and the outcome appear only in the row they belong to. The position given to
 * edits.remove counts within the bindings shown here, which are the readable ones.
 */
export function ActionRow({ row, edits }: { row: ActionShortcuts; edits: ShortcutEdits }): ReactNode {
  // An empty bindings list is a normal state and shows as unassigned. At MAX_SHORTCUTS the add
  // button goes, while an ongoing recording would still be shown.
  const { id, slash, bindings, customized } = row
  const { recording, last } = edits
  const name = useApp(({ vuzez }) => vuzez.name)
  const action = translate(row.label, { name })
  return (
    <div className={joinClasses(kit.row, styles.row)} data-shortcut={id} {...useKeptFocus()}>
      <div className={joinClasses(kit.label, styles.name)}>
        <span>{action}</span>
        {slash && <code className={styles.slash}>/{slash}</code>}
      </div>
      <div className={styles.keys}>
        {bindings.length === 0 && <span className={styles.none}>{translate('settings.shortcuts.unassigned')}</span>}
        {bindings.map((keys, at) => (
          <span key={keys.other} className={styles.combo}>
            <KeyCaps keys={keys} />
            <IconButton
              className={styles.remove}
              label={translate('settings.shortcuts.remove', { shortcut: formatKeyBinding(keys, isMac), action })}
              icon={<CloseIcon size={14} />}
              onClick={() => edits.remove(id, at)}
            />
          </span>
        ))}
        {recording === id ? (
          <Button
            autoFocus
            data-size="compact"
            data-add-shortcut=""
            onKeyDown={(event) => edits.hearKey(id, event)}
            onBlur={edits.endRecording}
          >
            {translate('settings.shortcuts.recording')}
          </Button>
        ) : (
          bindings.length < MAX_SHORTCUTS && (
            <IconButton
              className={styles.add}
              data-size="compact"
              data-add-shortcut=""
              label={translate('settings.shortcuts.add', { action })}
              icon={<PlusIcon size={14} />}
              // What came of the last key stands below.
              tooltipSide="top"
              onClick={() => edits.record(id)}
            />
          )
        )}
        {customized && (
          <Button variant="ghost" data-size="compact" className={styles.reset} onClick={() => edits.reset(id)}>
            {translate('settings.reset')}
          </Button>
        )}
      </div>
      {last?.at === id && (
        <div className={kit.below}>
          <OutcomeNotice
            outcome={last.outcome}
            onReplace={(conflict) => edits.replace(id, conflict)}
            onCancel={edits.dismiss}
          />
        </div>
      )}
    </div>
  )
}

interface OutcomeNoticeProps {
  outcome: Outcome
  /**
   * Optional, with onCancel, because the page also shows outcomes that belong to no row, and
   * passes no handlers for those.
   */
  onReplace?(conflict: Conflict): void
  onCancel?(): void
}

/**
 * Shows either a plain message or a question with two answers. It changes nothing itself: the
 * conflict is handed back whole to onReplace, and the caller knows which action wanted the key.
 */
export function OutcomeNotice({ outcome, onReplace, onCancel }: OutcomeNoticeProps): ReactNode {
  const name = useApp(({ vuzez }) => vuzez.name)
  // For these outcomes the kind is also the tone of the notice. The text serves as the key, so a
  // different message mounts a new notice instead of altering the old one.
  if (outcome.kind !== 'conflict') {
    return (
      <Notice key={outcome.text} tone={outcome.kind}>
        {translate(outcome.text, { max: MAX_SHORTCUTS, name })}
      </Notice>
    )
  }
  // The conflict holds a bare chord. It is made a binding first, so that it is written the same
  // way as in the labels of the rows.
  const shortcut = formatKeyBinding(chordBinding(outcome.chord), isMac)
  // The notice doesn't announce itself because the span inside is an alert. That way the sentence
  // is the alert, without the names of the buttons.
  return (
    <Notice tone="warning" announce={false}>
      <div className={styles.conflict} data-conflict="">
        <span role="alert">
          {translate('settings.shortcuts.conflict', { shortcut, action: translate(outcome.holderLabel, { name }) })}
        </span>
        <Button variant="ghost" data-size="compact" onClick={onCancel}>
          {translate('action.cancel')}
        </Button>
        <Button variant="primary" data-size="compact" onClick={() => onReplace?.(outcome)}>
          {translate('settings.shortcuts.replace')}
        </Button>
      </div>
    </Notice>
  )
}
