/** A short way from one conversation to the next: what waits, has failed, is done or runs, and below it the rest. */
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { markFinishedSeen, useUnseenFinished } from '#renderer/foundation/notices/desktop.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import dialog from '#renderer/kit/dialog/dialog.module.css'
import { Dialog, DialogBackdrop, DialogContent, DialogTitle } from '#renderer/kit/dialog/dialogParts.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { CircleIcon } from '#renderer/kit/icons/icons.ts'
import { formatCount } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { useCommandContext } from '#renderer/shell/actions/commandContext.ts'
import { usePendingDeletes } from '#renderer/shell/actions/pendingDeletes.ts'
import { useShortcutLabel } from '#renderer/shell/actions/shortcuts/bindings.ts'
import { isEditableTarget } from '#renderer/shell/keyboard/editable.ts'
import results from '#renderer/shell/palette/results.module.css'
import { endTypingAhead, keepTypingThere } from '#renderer/shell/keyboard/typingAhead.ts'
import { useAfterClosing } from '#renderer/shell/pieces/afterClosing.ts'
import { setPaletteOverlay, usePaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { switcherKeyCommand } from './keys.ts'
import { buckets, type SwitcherRow, filterSwitcherRows, switcherRows } from './rows.ts'
import styles from './switcher.module.css'

/**
 * The flag in the store is what `open` is read from, so leaving by key, by choice or through the
 * dialog itself all comes down to this call.
 */
const close = () => setPaletteOverlay({ switcher: false })

/**
 * The store alone opens the dialog: `onOpenChange` acts on a wish to close and ignores one to
 * open. `onOpenChangeComplete` has to reach the dialog, because useAfterClosing hands it out
 * together with the `afterClosing` that `pick` relies on.
 */
export function ThreadSwitcher(): ReactNode {
  const open = usePaletteOverlay(({ switcher }) => switcher)
  const { afterClosing, onOpenChangeComplete } = useAfterClosing(open)
  return (
    <Dialog open={open} onOpenChange={(next) => next || close()} onOpenChangeComplete={onOpenChangeComplete}>
      <DialogBackdrop className={dialog.backdrop} />
      <DialogContent className={joinClasses(classes.overlay, dialog.dialog, styles.dialog)} data-thread-switcher="">
        <OpenSwitcher open={open} afterClosing={afterClosing} />
      </DialogContent>
    </Dialog>
  )
}

interface OpenSwitcherProps {
  open: boolean
  afterClosing(effect: () => unknown): void
}

/**
 * Focus is the real cursor here. Keys move the focus, a focused row reports its id, and the
 * highlight follows from that id; `pick` is where keys and clicks both end.
 */
function OpenSwitcher({ open, afterClosing }: OpenSwitcherProps) {
  const locale = useLocale()
  const { app, s } = useCommandContext()
  const all = useApp(({ conversations }) => conversations)
  const activeId = useApp(({ activeId }) => activeId)
  const homeId = useApp(({ homeId }) => homeId)
  const vuzezName = useApp(({ vuzez }) => vuzez.name)
  const unseen = useUnseenFinished()
  const deleted = usePendingDeletes()
  const chord = useShortcutLabel('app.switcher')
  const [filter, setFilter] = useState('')
  // An id and not an index, so that the highlight stays with its conversation when rows change
  // places.
  const [focusedId, setFocusedId] = useState<string | null>(null)
  const field = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLDivElement>(null)
  // Letters filter as soon as it is there, also right after somebody has chosen a session in it.
  useLayoutEffect(() => {
    if (open) endTypingAhead()
  }, [open])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another language has other words
  const rows = useMemo(() => {
    // A conversation whose deletion is still pending is already left out, of the list and of the
    // count.
    const conversations = all.filter(({ id }) => !deleted.has(id))
    return switcherRows({ conversations, unseen, activeId, vuzezName, homeId })
  }, [all, deleted, unseen, activeId, vuzezName, homeId, locale])
  const { main, idle } = filterSwitcherRows(rows, filter)
  // findIndex gives -1 when nothing has had the focus yet or the filter has removed that row; the
  // highlight then falls back to row 0.
  const highlighted = Math.max(
    0,
    main.findIndex(({ id }) => id === focusedId),
  )
  const total = main.length + idle.length

  // Without a row it merely closes. Otherwise the way to the conversation is prepared now and
  // walked in `afterClosing`, so that the composer isn't given the focus while the dialog still
  // stands.
  function pick(row: SwitcherRow | undefined) {
    if (row) {
      const needsYou = row.bucket === 'needs_you'
      // What waits for an answer takes the keys itself.
      const arrive = row.active || needsYou ? null : keepTypingThere()
      // Handed over before `close()` below, so that the effect is known by the time the closing
      // begins.
      afterClosing(() => {
        arrive?.()
        markFinishedSeen(row.id)
        app.reveal(row.id)
        // A conversation that needs an answer doesn't get its composer focused, which would draw
        // the keys away from the question.
        if (!needsYou) s.focusComposer()
      })
    }
    close()
  }
  // Focusing a row runs its `onFocus`, which sets `focusedId` and so moves the highlight. An index
  // with no row, such as -1 in an empty list, does nothing.
  const focusRow = (index: number) => list.current?.querySelectorAll<HTMLElement>('[role="option"]')[index]?.focus()

  // Keys while one types in the filter; true means that the key is used up. Home and End go to the
  // rows only while the field is empty, since in a text they move the caret. Enter takes the first
  // row, whatever was highlighted before; `total > 0` is enough for that, because
  // filterSwitcherRows moves the idle rows into `main` when nothing else fits.
  function hearFieldKey({ key }: KeyboardEvent): boolean {
    const isEmpty = filter === ''
    // With a filter of "login" the first Escape empties it and the second one closes.
    if (key === 'Escape') isEmpty ? close() : setFilter('')
    else if (key === 'ArrowDown' || (key === 'Home' && isEmpty)) focusRow(0)
    else if (key === 'ArrowUp' || (key === 'End' && isEmpty)) focusRow(main.length - 1)
    else if (key === 'Enter' && total > 0) pick(main[0])
    else return false
    return true
  }

  // Keys while the focus is outside a text field; true means that the key is used up.
  function hearListKey(event: KeyboardEvent): boolean {
    // Shift is let through, because some keyboard layouts need it to type a slash.
    if (event.key === '/' && !event.metaKey && !event.ctrlKey && !event.altKey) {
      field.current?.focus()
      // There is no field when there are no rows at all; the key is then left to others.
      return field.current !== null
    }
    // A row that isn't in the list is pressed like any button.
    if (event.key === 'Enter' && !list.current?.contains(document.activeElement)) return false
    const command = switcherKeyCommand(event, highlighted, main.length)
    if (command?.kind === 'close') close()
    else if (command?.kind === 'move') focusRow(command.index)
    else if (command) pick(main[command.index])
    return command !== null
  }

  // An effect event sees the filter and the highlight of the latest render, so the listener below
  // needn't be added anew whenever they change.
  const hear = useEffectEvent((event: KeyboardEvent) => {
    // Enter and the arrows belong to the input method while it composes a character.
    if (isComposing(event)) return
    if (!(isEditableTarget(event.target) ? hearFieldKey(event) : hearListKey(event))) return
    // Without this the slash that moves the focus to the field would also be typed there, and
    // Enter on a row would press its button a second time.
    event.preventDefault()
    event.stopImmediatePropagation()
  })
  useEffect(() => {
    if (!open) return
    const listen = (event: KeyboardEvent) => hear(event)
    // Capturing on the window comes before handlers inside the dialog. Otherwise the dialog could
    // close on the Escape that should only empty the filter.
    addEventListener('keydown', listen, { capture: true })
    // The listener is found again only by the same function and the same `capture`.
    return () => removeEventListener('keydown', listen, { capture: true })
  }, [open])

  // Only the highlighted option has tabIndex 0, so Tab enters the list at one place and the arrows
  // do the rest. Idle rows in their own section are plain buttons outside the listbox: arrows and
  // numbers pass them by, Tab and clicks reach them. The field depends on `rows` and not on
  // `total`, or a filter that fits nothing would remove the very field in which to change it.
  return (
    <>
      <div className={styles.head}>
        <DialogTitle className={styles.title}>
          {translate('switcher.title')}
          <span className={results.count}>{formatCount(total)}</span>
        </DialogTitle>
        {chord && (
          <kbd className="key" data-cap="">
            {chord}
          </kbd>
        )}
      </div>
      {rows.length > 0 && (
        <SearchField
          ref={field}
          className={styles.field}
          size="small"
          label={translate('nav.search')}
          placeholder={translate('switcher.filter_placeholder')}
          marker="switcher-filter"
          value={filter}
          onValueChange={setFilter}
        />
      )}
      <div className={`scroll ${results.results}`}>
        {total === 0 && <Notice>{translate(filter.trim() ? 'switcher.no_matches' : 'switcher.empty')}</Notice>}
        {main.length > 0 && (
          <div ref={list} role="listbox" aria-label={translate('switcher.title')}>
            {main.map((row, at) => (
              <button
                key={row.id}
                type="button"
                role="option"
                aria-selected={at === highlighted}
                tabIndex={at === highlighted ? 0 : -1}
                className={results.result}
                data-autofocus={at === 0 ? '' : undefined}
                data-selected={at === highlighted}
                data-switcher-row={row.id}
                onFocus={() => setFocusedId(row.id)}
                onClick={() => pick(row)}
              >
                <RowWords row={row} />
                {at < 9 && (
                  <span className={results.end}>
                    <kbd data-switcher-index="">{at + 1}</kbd>
                  </span>
                )}
              </button>
            ))}
          </div>
        )}
        {idle.length > 0 && (
          <section data-switcher-idle-section="" aria-label={translate('state.idle')}>
            <h3 className={results.heading}>{translate('state.idle')}</h3>
            {idle.map((row) => (
              <button
                key={row.id}
                type="button"
                className={results.result}
                data-ring="inside"
                data-switcher-idle={row.id}
                onClick={() => pick(row)}
              >
                <RowWords row={row} />
              </button>
            ))}
          </section>
        )}
      </div>
    </>
  )
}

/** The sign tells the state down the gutter; of an idle one the heading has said all. */
const RowWords = ({ row: { bucket, title, detail } }: { row: SwitcherRow }) => (
  <>
    <span aria-hidden className={results.mark}>
      {bucket === 'idle' ? <CircleIcon size={12} /> : <StateGlyph state={buckets[bucket].state} size={13} />}
    </span>
    <span className="cut" dir="auto">
      {title}
    </span>
    {bucket !== 'idle' && <small className="cut">{detail}</small>}
  </>
)
