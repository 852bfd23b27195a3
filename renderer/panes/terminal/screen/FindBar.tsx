/*
 * Searches the text of one terminal through the xterm search addon. Typing searches at once, while
 * buttons and keys step to the next or previous match; both paths update the mark for a text that
 * isn't found. The owner decides whether the bar is there and raises a count to bring the person
 * back to the field.
 */
import type { SearchAddon } from '@xterm/addon-search'
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { chordBinding } from '#core/keys/chords.ts'
import { keyEventMatches } from '#core/keys/press.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { ChevronDownIcon, ChevronUpIcon, CloseIcon } from '#renderer/kit/icons/icons.ts'
import styles from './screen.module.css'

/**
 * Parsed once for all bars. The order of the names must match the order of the chords.
 */
const [findKey, nextKey, previousKey] = ['Mod+F', 'Mod+G', 'Shift+Mod+G'].map(chordBinding)

interface FindBarProps {
  search: SearchAddon
  /** Counts how often it was asked for. */
  asked: number
  onClose(): void
}

export function FindBar({ search, asked, onClose }: FindBarProps): ReactNode {
  const field = useRef<HTMLInputElement>(null)
  const [query, setQuery] = useState('')
  const [isMissing, setMissing] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again, it takes the focus again
  useEffect(() => {
    // Waits a frame before selecting the text, so that typing replaces the old query. Cleanup
    // cancels it if the bar closes or is asked for again first.
    const frame = requestAnimationFrame(() => field.current?.select())
    return () => cancelAnimationFrame(frame)
  }, [asked])

  function ask(text: string) {
    setQuery(text)
    // An empty text is never missing and isn't searched for. The incremental option lets a match
    // grow while typing: going from "ab" to "abc" stays on the same place if it still fits.
    setMissing(text !== '' && !search.findNext(text, { incremental: true }))
  }
  function step(back: boolean) {
    // Not incremental, so it moves on from the current match. An empty query does nothing.
    if (query) setMissing(!(back ? search.findPrevious(query) : search.findNext(query)))
  }
  function clear() {
    // Resets the query and the missing mark without a search, which leaves the old highlights for
    // the next line to remove. The clear button vanishes with the query, so the focus is put back
    // in the field.
    ask('')
    search.clearDecorations()
    field.current?.focus()
  }
  function hearKey(event: KeyboardEvent) {
    const press = event.nativeEvent
    const is = (chord: typeof findKey) => keyEventMatches(chord!, press, isMac)
    // While an input method composes, Enter and Escape belong to it and must neither search nor
    // close the bar.
    if (isComposing(press)) return
    // Enter steps only from the field, because on a button it has to press that button. With Shift
    // it goes backwards.
    if (event.key === 'Escape') onClose()
    else if (is(findKey)) field.current?.select()
    else if (is(nextKey)) step(false)
    else if (is(previousKey)) step(true)
    else if (event.key === 'Enter' && event.target === field.current) step(event.shiftKey)
    else return
    // Reached only by keys handled above, so they trigger neither the browser's own action nor
    // handlers further up. Other keys pass through untouched.
    event.preventDefault()
    event.stopPropagation()
  }

  const label = translate('terminal.find')
  // Disabled without a query but still focusable, so the focus isn't lost when the field is
  // emptied.
  const button = (key: 'terminal.find_previous' | 'terminal.find_next', icon: ReactNode, press: () => void) => (
    <IconButton
      data-size="compact"
      label={translate(key)}
      icon={icon}
      disabled={query === ''}
      focusableWhenDisabled
      onClick={press}
    />
  )
  return (
    <search
      className={`glass ${styles.find}`}
      aria-label={label}
      data-missing={isMissing ? '' : undefined}
      onKeyDown={hearKey}
    >
      <input
        ref={field}
        type="search"
        aria-label={label}
        aria-invalid={isMissing}
        placeholder={label}
        autoComplete="off"
        spellCheck={false}
        value={query}
        onChange={(event) => ask(event.target.value)}
      />
      {query !== '' && (
        <IconButton
          data-size="compact"
          label={translate('ui.search.clear')}
          icon={<CloseIcon size={12} />}
          onClick={clear}
        />
      )}
      {button('terminal.find_previous', <ChevronUpIcon size={14} />, () => step(true))}
      {button('terminal.find_next', <ChevronDownIcon size={14} />, () => step(false))}
      <IconButton
        data-size="compact"
        label={translate('action.close')}
        icon={<CloseIcon size={14} />}
        onClick={onClose}
      />
    </search>
  )
}
