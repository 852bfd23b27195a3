/** Shows popups above everything else on the page. */
import { afterFirstPaint } from '#renderer/kit/core/page/timing.ts'
import { activeElementDeep, HAS_DOM, supportsPopover } from '#renderer/kit/core/page/dom.ts'
import { injectHiddenStyle, injectStyleSheet } from '#renderer/kit/core/page/styleSheets.ts'

/** For browsers without a top layer. */
const HIGHEST = '2147483000'

export function showInTopLayer(el: HTMLElement): void {
  el.popover = 'manual'
  try {
    el.showPopover()
  } catch {
    // It is shown already, or not on the page.
  }
  if (!supportsPopover && !el.style.zIndex) el.style.zIndex = HIGHEST
}

export function hideFromTopLayer(el: HTMLElement): void {
  try {
    el.hidePopover()
  } catch {
    // It isn't shown.
  }
}

/** Takes a popover to the top of the top layer. */
export function showAgain(el: HTMLElement): void {
  try {
    el.hidePopover()
    el.showPopover()
  } catch {
    // It can't be shown just now; whoever shows it next puts it on top anyway.
  }
}

/** Hiding a popover takes the focus from what is in it. */
export function keepingFocus(doc: Document, move: () => void): void {
  const focused = activeElementDeep(doc)
  move()
  if (focused instanceof HTMLElement && activeElementDeep(doc) !== focused) focused.focus({ preventScroll: true })
}

// The browser's own look of popovers -----------------------------------------------------------------------------------

const resetSelectors = new WeakMap<Document, Set<string>>()

/** Takes the browser's frame, ground and place from popovers of the kit. */
export function installPopoverReset(doc: Document, selectors: readonly string[]): void {
  let known = resetSelectors.get(doc)
  if (!known) resetSelectors.set(doc, (known = new Set()))
  const count = known.size
  for (const selector of selectors) known.add(selector)
  if (known.size === count) return
  const group = [...known].map((selector) => `${selector}[popover]`).join(', ')
  injectStyleSheet(
    doc,
    'ui-sdk-popover-reset',
    `@layer ui-sdk { :where(${group}) { inset: auto; width: auto; height: auto; max-width: none; max-height: none; ` +
      'margin: 0; padding: 0; border: 0; overflow: visible; color: inherit; background: none } }',
  )
}

const prepared = new Set<string>()

/** The same for the page, at leisure: no popup is open when it is first drawn. */
export function preparePopoverReset(selectors: readonly string[]): void {
  const list = selectors.join()
  if (!HAS_DOM || prepared.has(list)) return
  prepared.add(list)
  afterFirstPaint(() => {
    installPopoverReset(document, selectors)
    injectHiddenStyle(document)
  })
}
