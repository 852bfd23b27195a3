/** One field for all that can be done, opened or found. */
import { type KeyboardEvent, type ReactNode, useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { formatCount } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { defaultAnnouncement } from '#renderer/kit/collection/announceResults.ts'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { useRootHandle } from '#renderer/kit/core/react/handle.ts'
import dialog from '#renderer/kit/dialog/dialog.module.css'
import { Dialog, DialogBackdrop, DialogContent, DialogTitle } from '#renderer/kit/dialog/dialogParts.tsx'
import { CloseIcon, SearchIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import {
  CommandGroup,
  CommandGroupLabel,
  CommandInput,
  CommandList,
  QueryCommand,
} from '#renderer/kit/pickers/command/Command.tsx'
import { command } from '#renderer/kit/pickers/command/commandDefinition.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { useCommandContext } from '#renderer/shell/actions/commandContext.ts'
import { findAction } from '#renderer/shell/actions/registry.ts'
import { useShortcutOverrides } from '#renderer/shell/actions/shortcuts/overrides.ts'
import { endTypingAhead, keepTypingUntilTold } from '#renderer/shell/keyboard/typingAhead.ts'
import { useAfterClosing } from '#renderer/shell/pieces/afterClosing.ts'
import { getPaletteOverlay, setPaletteOverlay, usePaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { paletteFocus } from './actionItems.ts'
import type { PaletteItem } from './items.ts'
import { PaletteRow } from './PaletteRow.tsx'
import styles from './palette.module.css'
import { pick } from './pick.ts'
import results from './results.module.css'
import { type Listed, usePalette } from './usePalette.ts'

/**
 * What the palette was for is reset in the same step, so the next plain opening begins with
 * everything. `useWhatItIsFor` keeps the old values on screen meanwhile.
 */
const close = () => setPaletteOverlay({ palette: false, mode: 'all', picker: null })

export function CommandPalette(): ReactNode {
  const open = usePaletteOverlay(({ palette }) => palette)
  const { afterClosing, onOpenChangeComplete } = useAfterClosing(open)
  // Opened again while it is still on its way out, it begins anew.
  const [opening, setOpening] = useState({ open, times: 0 })
  // Set during rendering, so no frame is shown with the old key. Only opening counts up: from 0,
  // opening gives 1, closing leaves 1, opening again gives 2. The key thus stays the same on the
  // way out, and the content keeps its state until then.
  if (open !== opening.open) setOpening({ open, times: opening.times + Number(open) })
  return (
    <Dialog open={open} onOpenChange={(next) => next || close()} onOpenChangeComplete={onOpenChangeComplete}>
      <DialogBackdrop className={dialog.backdrop} />
      <DialogContent className={joinClasses(classes.overlay, dialog.dialog, styles.dialog)} data-palette="">
        <OpenPalette key={opening.times} afterClosing={afterClosing} />
      </DialogContent>
    </Dialog>
  )
}

/**
 * Holds all that belongs to one opening: the query, the picked focus, the hurried Enter. A new
 * `key` throws it away, so nothing here needs resetting by hand.
 */
function OpenPalette({ afterClosing }: { afterClosing(effect: () => unknown): void }) {
  useLocale()
  useShortcutOverrides()
  const context = useCommandContext()
  const host = useHost()
  const registry = useRegistry()
  // Taken once as the palette opens. Later changes of the context don't alter what this opening is
  // focused on.
  const [focus] = useState(() => paletteFocus(context))
  // Whoever opens the palette can leave a query in the store. It is read for the first render and
  // emptied right after by the effect below, so that the next opening doesn't inherit it.
  const [query, setQuery] = useState(() => getPaletteOverlay().query)
  useEffect(() => setPaletteOverlay({ query: '' }), [])
  const field = useRef<HTMLInputElement>(null)
  // When the open palette is asked for something else, the text typed for the former purpose is
  // dropped.
  const { mode, picker } = useWhatItIsFor(() => setQuery(''))
  const { showMore, ...listed } = usePalette({ query, mode, picker, context, focus })

  const now = { context, host, registry, picker, showMore }
  // Lets `onPick` read the values of the last render without depending on them. Its identity then
  // stays the same, and the memoized rows don't all render again with each render of the palette.
  // The effect that follows has no dependency list on purpose: it must run after every render.
  const latest = useRef(now)
  useEffect(() => {
    latest.current = now
  })
  const onPick = useCallback(
    (item: PaletteItem) => {
      // There are four outcomes. Nothing leaves the palette as it is, an effect closes it,
      // `showMore` lengthens the list in place, and `askFor` keeps it open to choose a
      // conversation for that action.
      const picked = pick(item, latest.current)
      if (!picked) return
      if ('effect' in picked) {
        // Handed over before closing is asked for, so that the effect is already waiting when the
        // dialog has gone.
        afterClosing(picked.effect)
        close()
      } else if ('showMore' in picked) latest.current.showMore(picked.showMore)
      else setPaletteOverlay({ picker: { action: picked.askFor } })
    },
    [afterClosing],
  )

  const hurry = usePickFirst(query, listed, onPick)

  function clear() {
    setQuery('')
    // The buttons that call this are shown only while there is a query, so they vanish with it.
    // Focus has to go back to the field, or typing would lead nowhere.
    field.current?.focus()
  }
  function hearKey(event: KeyboardEvent) {
    // While an input method composes, Enter and Backspace belong to the composition and must
    // neither pick a row nor leave the mode.
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'Enter') hurry()
    // `query` is still the text from before this key. With one letter left, the first Backspace
    // empties the field, and only the next one takes the chip away.
    if (event.key !== 'Backspace' || query !== '') return
    if (picker || mode === 'files') setPaletteOverlay({ mode: 'all', picker: null })
  }

  const asksFor = picker && findAction(picker.action)
  const isFiles = mode === 'files'
  const name = translate(isFiles ? 'palette.files' : 'palette.title')
  // File mode comes first: its placeholder wins even if a picker is set.
  const asked = isFiles ? 'palette.files_placeholder' : picker ? 'palette.choose_conversation' : 'palette.placeholder'
  return (
    <QueryCommand
      className={styles.palette}
      query={query}
      onQueryChange={setQuery}
      status={listed.searching ? 'loading' : 'idle'}
      announcement={(event) =>
        event.type === 'results' && event.loading ? translate('palette.searching') : defaultAnnouncement(event)
      }
    >
      <DialogTitle className="unseen">{name}</DialogTitle>
      <div className={styles.find}>
        <SearchIcon />
        {(asksFor || isFiles) && (
          <Chip>{asksFor ? translate(asksFor.title ?? asksFor.label, { name: context.app.vuzez.name }) : name}</Chip>
        )}
        <CommandInput
          ref={field}
          aria-label={translate(asked)}
          placeholder={translate(asked)}
          onKeyDown={hearKey}
          data-palette-search=""
        />
        {query !== '' && (
          <IconButton
            data-size="compact"
            label={translate('ui.search.clear')}
            icon={<CloseIcon size={14} />}
            tabIndex={-1}
            onMouseDown={(event) => event.preventDefault()}
            onClick={clear}
            data-palette-clear=""
          />
        )}
      </div>
      <Results listed={listed} query={query} isFiles={isFiles} onPick={onPick} onClear={clear} />
      <div aria-hidden className={styles.foot} data-palette-footer="">
        {['↑↓', '↵', 'Esc'].map((key) => (
          <kbd key={key} className="key" data-cap="">
            {key}
          </kbd>
        ))}
      </div>
    </QueryCommand>
  )
}

/** Enter counts also before the first row has come: whoever knows a file's name doesn't wait to see it. */
function usePickFirst(query: string, { sections, searching }: Omit<Listed, 'failed'>, onPick: ResultsProps['onPick']) {
  // The query for which Enter was pressed too early, or null. Keeping the text and not just a flag
  // shows whether the wish still fits what is in the field.
  const [hurried, hurry] = useState<string | null>(null)
  // They are looking for something else by now.
  if (hurried !== null && hurried !== query) hurry(null)
  const first = sections[0]?.items[0]
  // Only an empty list that is still being searched is waited for. As soon as there is a row,
  // Enter is left to the list itself.
  const isWaiting = !first && searching
  // Reads the newest `first` and `onPick` when it runs, so the effect below needs to watch only
  // the wish and the waiting.
  const take = useEffectEvent(() => {
    hurry(null)
    if (first) onPick(first)
    else endTypingAhead()
  })
  // Say Enter is pressed on "read" with no rows yet: `hurried` becomes "read". The first row to
  // come ends the waiting and is picked. If the search ends without one, only the typing ahead is
  // ended.
  useEffect(() => {
    if (hurried !== null && !isWaiting) take()
  }, [hurried, isWaiting])
  return () => {
    // An empty query names nothing, so Enter on it is not remembered.
    if (!isWaiting || query === '') return
    hurry(query)
    keepTypingUntilTold()
  }
}

/** As it was while the palette was open: on its way out it shows nothing else. Asked for something else, it begins anew. */
function useWhatItIsFor(onChange: () => void) {
  const { palette, mode, picker } = usePaletteOverlay()
  const [shown, show] = useState({ mode, picker })
  // Compared only while open: closing resets the store to "all", and a palette for files would
  // otherwise turn into the general one while it fades. Setting state here, during rendering,
  // spares a frame with the new purpose and the old query.
  if (palette && (shown.mode !== mode || shown.picker !== picker)) {
    show({ mode, picker })
    onChange()
  }
  return palette ? { mode, picker } : shown
}

interface ResultsProps {
  listed: Listed
  query: string
  /**
   * With files, an empty list is explained even before anything is typed. Otherwise there must be
   * a query that isn't just spaces.
   */
  isFiles: boolean
  onPick(item: PaletteItem): void
  onClear(): void
}

function Results({ listed: { sections, searching, failed }, query, isFiles, onPick, onClear }: ResultsProps) {
  const isEmpty = sections.length === 0
  // A search that failed may have missed a match, so "no match" is not claimed beside its notice.
  const hasFailed = failed.conversations || failed.files
  return (
    <div className={styles.body}>
      {failed.conversations && !searching && (
        <Notice tone="warning" announce={false} className={styles.notice}>
          <span data-palette-search-failed="">{translate('palette.search_failed')}</span>
        </Notice>
      )}
      {failed.files && (
        <Notice tone="warning" announce={false} className={styles.notice}>
          <span data-file-search-failed="">{translate('files.search_failed')}</span>
        </Notice>
      )}
      {isEmpty && searching && (
        <div aria-busy className={styles.coming} data-palette-searching="">
          {['38%', '52%', '30%'].map((width) => (
            <Skeleton key={width} width={width} height={12} delay={150} />
          ))}
        </div>
      )}
      {isEmpty && !searching && !hasFailed && (query.trim() !== '' || isFiles) && (
        <p className={styles.said}>
          {translate('palette.no_match')}
          {query !== '' && (
            <Button variant="ghost" data-size="compact" onClick={onClear} data-palette-empty-clear="">
              {translate('ui.search.clear')}
            </Button>
          )}
        </p>
      )}
      <CommandList className={`scroll ${results.results}`} hidden={isEmpty}>
        {sections.map(({ value, label, items }) => (
          <CommandGroup key={value} data-section={value}>
            {label && (
              <CommandGroupLabel className={results.heading}>
                {label}
                <span aria-hidden className={results.count}>
                  {formatCount(items.filter(({ kind }) => kind !== 'more').length, 999)}
                </span>
              </CommandGroupLabel>
            )}
            {items.map((item) => (
              <PaletteRow key={item.value} item={item} query={query} onPick={onPick} />
            ))}
          </CommandGroup>
        ))}
      </CommandList>
      <FirstOfMore sections={sections} query={query} />
    </div>
  )
}

/** Once more of the same has come, the person goes on where they asked for it. */
function FirstOfMore({ sections, query }: { sections: Listed['sections']; query: string }) {
  const { api } = useRootHandle(command)
  const items = sections.find(({ value }) => value === 'conversations')?.items ?? []
  // The query and the length of the list as of the last run of the effect, counting the row that
  // asks for more.
  const before = useRef({ query, count: items.length })
  useEffect(() => {
    const { query: asked, count } = before.current
    before.current = { query, count: items.length }
    // With five conversations and the "more" row the count is 6. When eleven items have come,
    // `items[5]` is the first new one, standing where "more" stood. A longer list for another
    // query is no continuation, and a person who has moved off "more" is left where they are.
    if (asked === query && items.length > count && api.getValue() === 'more') api.setValue(items[count - 1]!.value)
  })
  return null
}
