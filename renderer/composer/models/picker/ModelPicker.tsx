/** The dialog in which a person chooses a model, or an agent program in place of one. */
import type { KeyboardEvent, ReactNode } from 'react'
import { chordBinding, keyBindingKeyNames } from '#core/keys/chords.ts'
import { keyEventMatches } from '#core/keys/press.ts'
import type { ModelPickerSection } from '#renderer/composer/models/list/rows.ts'
import { MODEL_PICKER_SHORTCUTS } from '#renderer/foundation/engine/modelPicker.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import dialog from '#renderer/kit/dialog/dialog.module.css'
import { Dialog, DialogBackdrop, DialogContent, DialogTitle } from '#renderer/kit/dialog/dialogParts.tsx'
import { defaultAnnouncement } from '#renderer/kit/collection/announceResults.ts'
import { CloseIcon, PlusIcon, RetryIcon, SearchIcon } from '#renderer/kit/icons/icons.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { CommandInput, CommandItem, CommandList, QueryCommand } from '#renderer/kit/pickers/command/Command.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { PickerFoot } from './PickerFoot.tsx'
import { PickerRail } from './PickerRail.tsx'
import { PickerSection } from './PickerRows.tsx'
import styles from './picker.module.css'
import type { ModelPickerProps } from './types.ts'
import { type Picker, usedRows, usePicker } from './usePicker.ts'
import { emptyText, statusText } from './view.ts'

/**
 * The pin chord is fixed here, while the one for the default comes from the shared shortcuts,
 * which the foot shows as well.
 */
const pinKey = chordBinding('Shift+Mod+P')

/**
 * Only the frame. The picker's hook runs in OpenPicker, inside the dialog's content, so this
 * component holds none of its state.
 */
export function ModelPicker(props: ModelPickerProps): ReactNode {
  // The result isn't needed. The call ties the component to the language, as translate is a plain
  // function and can't cause a render.
  useLocale()
  return (
    <Dialog open={props.open} onOpenChange={(open) => props.onOpenChange(open)}>
      <DialogBackdrop className={dialog.backdrop} />
      <DialogContent className={joinClasses(classes.overlay, dialog.dialog, styles.dialog)} data-model-picker="">
        <DialogTitle className="unseen">{translate('model.title')}</DialogTitle>
        <OpenPicker {...props} />
      </DialogContent>
    </Dialog>
  )
}

/**
 * Calls usePicker once and hands the result to all parts, so field, rail, list and foot work on
 * the same state.
 */
function OpenPicker(props: ModelPickerProps) {
  const picker = usePicker(props)
  const { view, wishes, news } = picker
  const status = statusText(props, view, picker.hasAskedRefresh)
  // News comes before the status. With neither, the line below stays in place but empty.
  const word = news?.text ?? (status && translate(status))
  // The highlight goes to a store and not into state here, so moving through the list redraws
  // those who subscribe, such as the foot, and not the whole picker. The announced number of
  // results is replaced by picker.rowCount, because the list draws only its first rows until more
  // are asked for.
  return (
    <QueryCommand
      className={styles.picker}
      query={wishes.query}
      onQueryChange={picker.search}
      onHighlightChange={(key) => picker.highlight.setState({ key })}
      onLoadMore={picker.drawMore}
      announcement={(event) =>
        defaultAnnouncement(event.type === 'results' ? { ...event, count: picker.rowCount } : event)
      }
    >
      <Search props={props} picker={picker} />
      <PickerRail
        view={view}
        hasAgents={Boolean(props.agents?.length)}
        includeHidden={wishes.includeHidden}
        onScope={picker.goTo}
        onIncludeHidden={picker.toggleHidden}
        onConnect={props.onConnect && (() => picker.connect())}
      />
      <Models props={props} picker={picker} />
      <p role="status" className={styles.word} data-problem={news?.isProblem || status === 'model.refresh_failed'}>
        {word}
      </p>
      <PickerFoot props={props} picker={picker} />
    </QueryCommand>
  )
}

/**
 * What each part gets: the props as the caller gave them, and the one picker made from them.
 */
interface PartProps {
  props: ModelPickerProps
  picker: Picker
}

function Search({ props: { loading, onTogglePin, onSetDefault }, picker }: PartProps) {
  const { setDefault } = MODEL_PICKER_SHORTCUTS

  // Listens on the field, where the focus is while one types. Keys that match neither chord go on
  // untouched.
  function onKeyDown(event: KeyboardEvent) {
    const isKey = (binding: typeof pinKey) => keyEventMatches(binding, event.nativeEvent, isMac)
    // Read at the moment of the press, so the field needs no subscription to the highlight.
    const row = picker.highlighted()
    // Without a handler for pinning the chord isn't taken. With one it is kept from the browser
    // even if the row is an agent or the "more" row, where nothing is pinned.
    if (onTogglePin && isKey(pinKey)) {
      event.preventDefault()
      if (row?.kind === 'model') picker.togglePin(row.model)
    } else if (onSetDefault && isKey(setDefault)) {
      event.preventDefault()
      // Not awaited: an event handler has nobody to give the promise to.
      if (row) void picker.makeDefault(row)
    }
  }

  // The clear button suppresses the mouse press so that the focus stays in the field, and it is
  // left out of the tab order. Refresh is marked busy while loading but can still be pressed.
  return (
    <div className={styles.find}>
      <SearchIcon size={14} />
      <CommandInput
        ref={picker.field}
        aria-label={translate('model.search')}
        placeholder={translate('model.search')}
        aria-keyshortcuts={onSetDefault && keyBindingKeyNames(setDefault, isMac)}
        onKeyDown={onKeyDown}
        data-model-search=""
      />
      {picker.wishes.query && (
        <IconButton
          label={translate('ui.search.clear')}
          icon={<CloseIcon size={14} />}
          tabIndex={-1}
          onMouseDown={(event) => event.preventDefault()}
          onClick={picker.clear}
          data-model-search-clear=""
        />
      )}
      <IconButton
        label={translate('model.refresh')}
        icon={loading ? <span className={classes.spinner} /> : <RetryIcon size={14} />}
        aria-busy={loading}
        onClick={picker.refresh}
        data-model-refresh=""
      />
    </div>
  )
}

/**
 * Shows placeholders, or the list with the offers to connect a provider, and under it the text for
 * an empty list.
 */
function Models({ props, picker }: PartProps) {
  const { view, wishes } = picker
  // Null means there is nothing to say. Any text hides the list and brings up Nothing in its
  // stead.
  const empty = emptyText(props, view)
  // Only while there is no catalog at all. A refresh with one at hand leaves its rows standing.
  const isWaiting = !props.catalog && props.loading
  const offers = view.offers.map(({ key, kind, routeId, name }) => ({
    key,
    label: translate('cloud_key.title', { provider: name }),
    // The route is the more exact name of what to connect; the kind serves where there is none.
    onClick: () => picker.connect(routeId ?? kind),
  }))
  // Decides how the offers are drawn. Beside rows they are plain buttons outside the list, so the
  // highlight can't land on them. Without rows they become items of the list, and the keys reach
  // them like any row.
  const hasRows = view.sections.length > 0
  return (
    <div className={styles.models}>
      {/* Enter takes the first row: a model that fits comes before a provider that one would have to connect. */}
      {hasRows &&
        offers.map(({ key, label, onClick }) => (
          <button
            key={key}
            type="button"
            className={styles.offer}
            data-ring="inside"
            data-model-missing-key={key}
            onClick={onClick}
          >
            <PlusIcon size={14} />
            {label}
          </button>
        ))}
      {isWaiting ? (
        <Placeholders />
      ) : (
        <CommandList className={`scroll ${styles.list}`} hidden={empty !== null}>
          {!hasRows &&
            offers.map(({ key, label, onClick }) => (
              <CommandItem
                key={key}
                value={`offer ${key}`}
                className={styles.offer}
                data-model-missing-key={key}
                onClick={onClick}
              >
                <PlusIcon size={14} />
                {label}
              </CommandItem>
            ))}
          {drawnSections(view.sections, picker.most).map(({ section, rows }) => (
            <PickerSection
              key={section.value}
              section={section}
              rows={rows}
              query={wishes.query}
              used={usedRows(props)}
              defaultKey={props.defaultKey}
              pinned={props.onTogglePin ? props.pinned : null}
              onPick={picker.pick}
            />
          ))}
        </CommandList>
      )}
      {empty && <Nothing text={translate(empty)} props={props} picker={picker} />}
    </div>
  )
}

/** The first so many rows of all. */
function drawnSections(sections: readonly ModelPickerSection[], most: number) {
  // Rows that may still be drawn, counted down across sections. With 10 allowed and sections of 6,
  // 8 and 3 rows, the first gives 6, the second 4, and the third is dropped.
  let left = most
  return sections.flatMap((section) => {
    // Never below 0, since slice would take a negative end as counting from the back.
    const rows = section.items.slice(0, Math.max(0, left))
    left -= rows.length
    // The whole section goes along with its drawn rows, so the heading can count all of them.
    return rows.length > 0 ? [{ section, rows }] : []
  })
}

/**
 * The text and at most one button. While something is typed the way out is to clear it. Connecting
 * is offered only once a catalog is there and has no providers; before that the comparison with 0
 * fails.
 */
function Nothing({ text, props: { catalog, onConnect }, picker }: PartProps & { text: string }) {
  const { query } = picker.wishes
  return (
    <div className={styles.empty}>
      <p>{text}</p>
      {query && (
        <Button onClick={picker.clear} data-model-empty-clear="">
          {translate('ui.search.clear')}
        </Button>
      )}
      {!query && onConnect && catalog?.providers.length === 0 && (
        <Button variant="primary" onClick={() => picker.connect()}>
          {translate('action.connect_model')}
        </Button>
      )}
    </div>
  )
}

/**
 * The widths double as React keys, so they must differ from each other.
 */
const Placeholders = () => (
  <div role="status" aria-busy className={styles.list} data-model-loading="">
    <span className="unseen">{translate('model.refreshing')}</span>
    {['52%', '44%', '58%', '40%', '48%'].map((width) => (
      <span key={width} className={styles.row}>
        <span />
        <Skeleton width={width} height={12} delay={150} />
      </span>
    ))}
  </div>
)
