/** Going through pull requests by single keys. */
import { type RefObject, useEffect } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { announce } from '#renderer/kit/core/page/announce.ts'
import { isComposing, listen } from '#renderer/kit/core/page/dom.ts'
import { isEditableTarget } from '#renderer/shell/keyboard/editable.ts'
import { hasCommandModifier, pressedLetter } from '#renderer/shell/keyboard/keyTests.ts'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import { canBegin, type PullsPage, unsifted } from './pageState.ts'
import type { PullRow, ShownPulls } from './shown.ts'
import { checksWord, reviewWord } from './words.ts'

/** These have an Enter and a Space of their own. */
const controls =
  'button, a, summary, select, [role="button"], [role="link"], [role="checkbox"], [role="switch"], [role="tab"], [role="menuitem"]'

/**
 * What a key press may act on, as of the latest render.
 */
interface Triage {
  page: PullsPage
  shown: ShownPulls
  search: RefObject<HTMLInputElement | null>
  list: RefObject<HTMLElement | null>
}

/**
 * What a screen reader hears for a row. Without a review state reviewWord gives null, which is
 * filtered out so that no empty piece stands between the commas.
 */
const spoken = ({ pull }: PullRow) =>
  [
    `${translate('pulls.number', { number: String(pull.number) })} ${pull.title}`,
    reviewWord(pull),
    checksWord(pull.checks),
  ]
    .filter(Boolean)
    .join(', ')

/** What the key does; null leaves it to others. */
function effectOf(event: KeyboardEvent, { page, shown, search, list }: Triage): (() => void) | null {
  const { key, target } = event
  if (key === '/') {
    return () => {
      search.current?.focus()
      search.current?.select()
    }
  }
  const { rows } = shown
  // Is -1 if nothing is selected or if the selected row has been sifted out; row is then
  // undefined.
  const at = rows.findIndex((row) => row.key === page.store.getState().selected)
  const row = rows[at]
  if (key === 'Escape') {
    // One step at a time: the first Escape drops the selection, the next one the filters.
    if (row) return () => page.select(null)
    return shown.isFiltered ? () => page.store.setState(unsifted) : null
  }

  const letter = pressedLetter(event)
  const step = letter === 'J' || key === 'ArrowDown' ? 1 : letter === 'K' || key === 'ArrowUp' ? -1 : 0
  // Held within the list. With nothing selected, down goes from -1 to 0, and up from -2 to 0 as
  // well, so either key starts at the top. On the last of three rows, down stays at 2. An empty
  // list gives -1 and thus no row.
  const next = rows[Math.min(Math.max(at + step, 0), rows.length - 1)]
  if (step !== 0) {
    if (!next) return null
    return () => {
      page.select(next.key)
      announce(spoken(next))
      // A button that one has left behind would take the next Enter.
      list.current?.focus({ preventScroll: true })
    }
  }
  // From here on the keys act on the selected row, so without one they are left alone.
  if (!row) return null
  // Looks upwards from the target, as the event may come from an icon inside a button.
  const isOnControl = target instanceof Element && target.closest(controls) !== null
  if (key === 'Enter') return isOnControl ? null : () => page.open(row)
  if (key === ' ') return isOnControl ? null : () => page.toggleDetails(row.key)
  // If no review can begin, the key falls through to the last line and gives null, so the event
  // isn't held back.
  if (letter === 'R' && canBegin(row)) return () => void page.begin(row, 'review')
  if (letter === 'F' && canBegin(row)) return () => void page.begin(row, 'fix')
  if (letter === 'O' && row.pull.url) return () => page.openAddress(row.pull.url)
  return letter === 'C' ? () => page.copyLink(row.pull) : null
}

/**
 * The effect has no dependency list, so the listener is renewed after each render and works with
 * the rows and selection on screen.
 */
export function useTriageKeys(triage: Triage): void {
  useEffect(() =>
    listen(window, 'keydown', (event) => {
      if (event.defaultPrevented || isComposing(event) || hasCommandModifier(event)) return
      // Letters belong to a text field while one types there, and to an overlay while it is open.
      if (isEditableTarget(event.target) || isOverlayOpen()) return
      const effect = effectOf(event, triage)
      if (!effect) return
      // Only for keys that do something here. For '/' it also keeps the slash out of the search
      // field that is about to get the focus, and for the arrows it stops the page from scrolling.
      event.preventDefault()
      effect()
    }),
  )
}
