/*
 * Draws the search bar of the transcript and turns typing, keys and buttons into calls on the find
 * object it is given. It keeps no state: query, position, count and the ref of the input all come
 * from that object, and nothing is drawn while the search is closed.
 */
import type { KeyboardEvent, ReactNode } from 'react'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { ChevronDownIcon, ChevronUpIcon, CloseIcon, SearchIcon } from '#renderer/kit/icons/icons.ts'
import styles from './find.module.css'
import type { Find } from './useFind.ts'

/** Over the top of the transcript, while one searches in it. */
export function TranscriptFindBar({ find }: { find: Find }): ReactNode {
  if (!find.open) return null
  const { query, field, at, count, ask, step, close } = find
  const label = translate('transcript.find_placeholder')

  // Sits on the whole bar, so it hears keys from the field and from the buttons.
  function hearKey(event: KeyboardEvent) {
    // During composition Enter and Escape belong to the input method.
    if (isComposing(event.nativeEvent)) return
    // Escape closes from anywhere in the bar, but Enter steps only from the field; on a button it
    // has to press that button.
    if (event.key === 'Escape') close()
    else if (event.key === 'Enter' && event.target === field.current) step(event.shiftKey ? -1 : 1)
    else return
    // Reached only by keys used here; others returned above and keep their normal effect.
    event.preventDefault()
    event.stopPropagation()
  }

  // In the counter, position 0 of 2 reads "1 / 2", and no match reads "0 / 0" because a count of 0
  // short-circuits. A blank query shows no counter.
  return (
    <search className={`glass ${styles.bar}`} aria-label={label} data-transcript-find="" onKeyDown={hearKey}>
      <SearchIcon size={14} />
      <input
        ref={field}
        type="search"
        aria-label={label}
        placeholder={label}
        autoComplete="off"
        spellCheck={false}
        value={query}
        onChange={(event) => ask(event.target.value)}
        data-transcript-find-input=""
      />
      <span className={styles.count} aria-live="polite" data-transcript-find-count="">
        {query.trim() && `${formatNumber(count && at + 1)} / ${formatNumber(count)}`}
      </span>
      <IconButton
        data-size="compact"
        label={translate('terminal.find_previous')}
        icon={<ChevronUpIcon size={14} />}
        disabled={count === 0}
        focusableWhenDisabled
        onClick={() => step(-1)}
        data-transcript-find-prev=""
      />
      <IconButton
        data-size="compact"
        label={translate('terminal.find_next')}
        icon={<ChevronDownIcon size={14} />}
        disabled={count === 0}
        focusableWhenDisabled
        onClick={() => step(1)}
        data-transcript-find-next=""
      />
      <IconButton
        data-size="compact"
        label={translate('action.close')}
        icon={<CloseIcon size={14} />}
        onClick={close}
        data-transcript-find-close=""
      />
    </search>
  )
}
