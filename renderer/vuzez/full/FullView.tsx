/** Nothing but the creature, those who need the person, and below it the composer to speak to it. */
import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { playCue } from '#renderer/foundation/notices/sounds.ts'
import { useApp, useLayout } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { announce } from '#renderer/kit/core/page/announce.ts'
import { isComposing, listen } from '#renderer/kit/core/page/dom.ts'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { CollapsedSidebarRail } from '#renderer/shell/slots.ts'
import { TERMINAL } from '#renderer/shell/keyboard/editable.ts'
import { COMPOSER_FIELD, focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import { firstInReach, handsFocusTo, isInReach, isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import { closeVuzezFullView, fullViewOrigin } from '#renderer/shell/stores/vuzezView.ts'
import { lookOf, vuzezActivityForm } from '#renderer/vuzez/creature/activity.ts'
import { DotPet } from '#renderer/vuzez/creature/DotPet.tsx'
import { useVuzezSignal } from '#renderer/vuzez/creature/signal.ts'
import { VuzezCaption } from '#renderer/vuzez/row/VuzezCaption.tsx'
import { ESCAPE_KEY } from '#renderer/vuzez/sheets/escapeKey.ts'
import styles from './full.module.css'
import { useComposerClearance } from './useComposerClearance.ts'

const least = 120
/** Beside a list it steps aside. */
const mostBesideNeeds = 236

/** A need goes when it is answered elsewhere. */
const handsFocusToWay = handsFocusTo('[data-vuzez-full]', '[data-vuzez-full-close]')

/**
 * Three refs tie the parts together: the section's is used to keep clear of the composer, the
 * close button's is a place for the focus, and the stage's is measured for the creature's size.
 */
export function FullView(): ReactNode {
  useLocale()
  const { name, caption, label, mark, needs } = useApp(({ vuzez }) => vuzez)
  const openJob = useApp(({ openJob }) => openJob)
  // Both must hold: without medium, even an open left side leaves the rail in the bar.
  const hasSidebar = useLayout(({ medium, leftOpen }) => medium && leftOpen)
  const signal = useVuzezSignal()
  const view = useRef<HTMLElement>(null)
  const way = useRef<HTMLButtonElement>(null)
  const stage = useRef<HTMLDivElement>(null)
  const inset = useComposerClearance(view)
  // Null in the first render, so the creature is drawn only when its size is known and doesn't
  // jump.
  const size = useRoom(stage)

  useEffect(() => announce(translate('vuzez.full')), [])
  useFocus(way)

  // Listening on the window in the capture phase comes before the handlers of elements in the
  // page, and stopping the event keeps it from them. Otherwise one Escape could close the view and
  // also act on what lies under it. What listen returns is the effect's cleanup.
  useEffect(
    () =>
      listen(
        window,
        'keydown',
        (event) => {
          // While text is being composed, Escape belongs to the input method, and with an overlay
          // open it is left to that overlay.
          if (event.key !== 'Escape' || isComposing(event) || isOverlayOpen()) return
          // What lies beside it hears the key itself.
          if (focusedElement()?.closest(`[data-vuzez-about], ${TERMINAL}`)) return
          event.preventDefault()
          event.stopPropagation()
          closeVuzezFullView()
        },
        { capture: true },
      ),
    [],
  )

  // Beside needs the creature is at most 236 wide: a stage of 500 gives 500 alone and 236 with a
  // list, while one of 200 gives 200 both times. Each need's button carries the ref that hands its
  // focus to the close button when it goes.
  return (
    <section
      ref={view}
      className={`water ${styles.view}`}
      style={{ marginBlockEnd: inset }}
      aria-label={translate('vuzez.full')}
      data-vuzez-full=""
      data-family={signal ? lookOf(vuzezActivityForm(signal)).family : undefined}
      data-needs-you={needs.length > 0 ? '' : undefined}
    >
      <header className={styles.bar}>
        {!hasSidebar && <CollapsedSidebarRail />}
        <h1 className="cut">{name}</h1>
        <p aria-live="polite" data-vuzez-full-caption="">
          <VuzezCaption caption={caption} mark={mark} />
        </p>
        <kbd aria-hidden className="key" data-cap="">
          {ESCAPE_KEY}
        </kbd>
        <IconButton
          ref={way}
          label={translate('action.close')}
          icon={<CloseIcon />}
          onClick={closeVuzezFullView}
          data-vuzez-full-close=""
        />
      </header>
      <div ref={stage} className={styles.stage} data-vuzez-stage="">
        {size !== null && (
          <DotPet
            size={needs.length > 0 ? Math.min(size, mostBesideNeeds) : size}
            label={label}
            interactive
            onPet={() => playCue('pet')}
          />
        )}
        {needs.length > 0 && (
          <ul aria-label={translate('state.needs_you')} data-vuzez-full-needs="">
            {needs.map(({ id, label, detail }) => (
              <li key={id}>
                <button
                  ref={handsFocusToWay}
                  type="button"
                  className={styles.need}
                  onClick={() => openJob(id)}
                  data-vuzez-need={id}
                >
                  <StateGlyph state="needs-you" size={13} />
                  <span className="cut" dir="auto">
                    {label}
                  </span>
                  <small className="cut">{detail}</small>
                </button>
              </li>
            ))}
          </ul>
        )}
      </div>
    </section>
  )
}

/**
 * Whoever was in what it covers writes on below it. Over a page without a composer they are at its way out, and back where
 * they were once it has closed.
 */
function useFocus(way: RefObject<HTMLElement | null>) {
  useEffect(() => {
    // Kept from the opening on, so that the cleanup leads back to where this opening began.
    const origin = fullViewOrigin()
    // The result matters: a falsy one means that no composer field took the focus, and the next
    // choice is tried.
    const writeOn = () => giveFocus(firstInReach(COMPOSER_FIELD))
    // A focus that is still in reach stays where it is. Otherwise the composer comes first and the
    // close button second.
    if (!isInReach(focusedElement()) && !writeOn()) giveFocus(way.current)
    return () => {
      // Whoever has already put the focus elsewhere isn't pulled away. With none, the composer is
      // tried first, then the origin, if it can be reached again.
      if (!focusedElement() && !writeOn() && isInReach(origin)) giveFocus(origin)
    }
  }, [way])
}

/** The side of the square that a stage has room for; null until it was measured. */
function useRoom(stage: { current: HTMLElement | null }): number | null {
  const [size, setSize] = useState<number | null>(null)
  useLayoutEffect(() => {
    // Only one element is observed, so there is an entry in each report. The observer also reports
    // when it starts, which gives the first size without any resize.
    const sizes = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect
      // A stage of 640 by 480.7 gives 480. One of 300 by 90 gives 120, more than it has room for,
      // because the lower limit wins.
      setSize(Math.max(least, Math.floor(Math.min(width, height))))
    })
    // The stage is rendered in every case, so its ref is set by the time layout effects run.
    sizes.observe(stage.current!)
    return () => sizes.disconnect()
  }, [stage])
  return size
}
