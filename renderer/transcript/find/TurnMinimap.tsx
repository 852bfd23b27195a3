/** A narrow rail beside the transcript with a dot for each prompt: where one is, and the way to every other turn. */
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import { type KeyboardEvent, memo, type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { TranscriptModel } from '#renderer/transcript/cells/model.ts'
import { isBareKey } from '#renderer/transcript/list/keys.ts'
import type { JumpOptions } from '#renderer/transcript/list/types.ts'
import { activeTurnDot, clampPreviewTop, type TurnDot, turnDots, type TurnPreview, turnPreview } from './turns.ts'
import styles from './turnMinimap.module.css'

/**
 * With 5 turns or fewer no rail is drawn.
 */
const fewestTurns = 6
/** In px, as the style sheet has it. */
const dotSize = 24

interface TurnMinimapProps {
  model: TranscriptModel
  /** The cell in the middle of the view. */
  at: number
  /**
   * While true the last dot is the active one, whatever cell is in the middle.
   */
  following: boolean
  jumpToCell(index: number, how?: JumpOptions): void
}

/**
 * Turns the model into dots and picks the active one. It renders with each new model, while the
 * memoized Rail below gets only props that stay the same as a reply grows.
 */
export function TurnMinimap({ model, at, following, jumpToCell }: TurnMinimapProps): ReactNode {
  // biome-ignore lint/correctness/useExhaustiveDependencies: one more word of a reply makes no other turn
  const dots = useMemo(() => turnDots(model.cells), [model.order])
  // Lets describe read the newest cells without itself changing.
  const shown = useRef(model)
  useLayoutEffect(() => {
    shown.current = model
  })
  // Made once and kept. A new function on each render would defeat Rail's memo; the text of a
  // preview is read only when a card is drawn.
  const [describe] = useState(() => (dot: TurnDot) => turnPreview(shown.current.cells, dot))
  // Must stay below the hooks, which have to run in the same order on each render.
  if (dots.length < fewestTurns) return null
  return (
    <Rail dots={dots} active={following ? dots.length - 1 : activeTurnDot(dots, at)} {...{ describe, jumpToCell }} />
  )
}

interface RailProps extends Pick<TurnMinimapProps, 'jumpToCell'> {
  dots: readonly TurnDot[]
  active: number
  describe(dot: TurnDot): TurnPreview
}

/**
 * From the dot that has the focus to the next one, by key. The arrows wrap: with 30 dots, up from
 * 0 gives (0 - 1 + 30) % 30 = 29, and down from 29 gives 0. Adding count first keeps the remainder
 * from going negative.
 */
const steps: Readonly<Record<string, (at: number, count: number) => number>> = {
  ArrowUp: (at, count) => (at - 1 + count) % count,
  ArrowLeft: (at, count) => (at - 1 + count) % count,
  ArrowDown: (at, count) => (at + 1) % count,
  ArrowRight: (at, count) => (at + 1) % count,
  Home: () => 0,
  End: (_, count) => count - 1,
}

/**
 * State is by dot index, from 0; the data-turn-dot attribute counts from 1.
 */
const Rail = memo(function Rail({ dots, active, describe, jumpToCell }: RailProps) {
  useLocale()
  const rail = useRef<HTMLElement>(null)
  const [focused, setFocused] = useState<number | null>(null)
  const [hovered, setHovered] = useState<number | null>(null)
  // Set by Escape; the next hover, focus or step clears it.
  const [dismissed, dismiss] = useState(false)
  // The one dot that the Tab key reaches: the focused one, otherwise the active one.
  const stop = focused ?? active
  // The pointer goes before the focus, so hovering elsewhere shows that turn while the focused dot
  // keeps its place.
  const previewed = dismissed ? null : (hovered ?? focused)

  // Only dots near the visible part are drawn, so a long conversation does not fill the page with
  // buttons.
  const list = useVirtualizer({
    count: dots.length,
    getScrollElement: () => rail.current,
    estimateSize: () => dotSize,
    initialRect: { width: dotSize, height: 768 },
    overscan: 4,
    // The Tab stop is always drawn, even when scrolled far away; otherwise the rail could not be
    // tabbed into, or a focused dot would be removed with its focus. For visible dots 0 to 9 and
    // stop 29 this gives 0 to 9 and 29. The set drops a stop already in range, and sorting keeps
    // the buttons in turn order.
    rangeExtractor: (range) => [...new Set([...defaultRangeExtractor(range), stop])].sort((a, b) => a - b),
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: with more dots the same one stands elsewhere
  useLayoutEffect(() => list.scrollToIndex(active, { align: 'auto' }), [list, active, dots.length])

  // A dot that a key leads to may not be drawn yet when the key is pressed.
  const wanted = useRef<number | null>(null)
  // Runs after each render, on purpose without dependencies. The key handler makes the wanted dot
  // the stop, so the render that follows has drawn it. preventScroll leaves the scrolling to the
  // virtualizer.
  useLayoutEffect(() => {
    if (wanted.current === null) return
    rail.current?.querySelector<HTMLElement>(`[data-turn-dot="${wanted.current + 1}"]`)?.focus({ preventScroll: true })
    wanted.current = null
  })

  function hearKey(event: KeyboardEvent, at: number) {
    if (!isBareKey(event.nativeEvent)) return
    const step = steps[event.key]
    // Other keys go on untouched; Enter and Space still press the dot.
    if (!step && event.key !== 'Escape') return
    event.preventDefault()
    // Escape is the only key left without a step. It puts the card away but leaves the focus on
    // the dot.
    if (!step) {
      dismiss(true)
      return setHovered(null)
    }
    const next = step(at, dots.length)
    // Set before the state changes, for the layout effect of the render they cause.
    wanted.current = next
    setFocused(next)
    dismiss(false)
    list.scrollToIndex(next, { align: 'auto' })
  }

  // Pointing at a dot or focusing it also revives a card that Escape had dismissed.
  function preview(at: number, set: (at: number) => void) {
    set(at)
    dismiss(false)
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the pointer only leaves it; the dots are what one presses
    <div className={styles.frame} data-turn-minimap-wrap="" onMouseLeave={() => setHovered(null)}>
      <nav ref={rail} aria-label={translate('transcript.turn_minimap')} className={styles.rail} data-turn-minimap="">
        <div className={styles.dots} style={{ height: list.getTotalSize() }}>
          {list.getVirtualItems().map(({ index, start }) => {
            const { id, preview: words } = dots[index]!
            // The spoken name counts from 1, as in "Turn 1 of 30", with the prompt's words after
            // it if there are any.
            const name = translate('transcript.turn_of_sr', { current: index + 1, total: dots.length })
            return (
              <button
                key={id}
                type="button"
                className={styles.dot}
                style={{ top: start }}
                tabIndex={index === stop ? 0 : -1}
                aria-label={words ? `${name}: ${words}` : name}
                aria-current={index === active ? 'step' : undefined}
                aria-describedby={index === previewed ? 'turn-card' : undefined}
                data-turn-dot={index + 1}
                data-active={index === active ? '' : undefined}
                data-previewed={index === previewed ? '' : undefined}
                data-ring="inside"
                onClick={() => jumpToCell(dots[index]!.cellIndex, { smooth: true, highlight: true })}
                onMouseEnter={() => preview(index, setHovered)}
                onFocus={() => preview(index, setFocused)}
                onBlur={() => setFocused(null)}
                onKeyDown={(event) => hearKey(event, index)}
              />
            )
          })}
          <i
            aria-hidden
            className={styles.here}
            style={{ translate: `0 ${active * dotSize}px` }}
            data-turn-active-glide=""
          />
        </div>
      </nav>
      {previewed !== null && dots[previewed] && (
        <TurnCard at={previewed} total={dots.length} rail={rail} {...describe(dots[previewed])} />
      )}
    </div>
  )
})

interface TurnCardProps extends TurnPreview {
  at: number
  total: number
  /**
   * The scrolling nav; its parent is the frame that the card is placed in.
   */
  rail: { current: HTMLElement | null }
}

/**
 * Stands beside its dot and follows it while the rail scrolls. Its height depends on its text, so
 * it is drawn first and placed in a layout effect, before the browser paints.
 */
function TurnCard({ at, total, rail, prompt, reply, time }: TurnCardProps) {
  const card = useRef<HTMLElement>(null)
  // Where the card's centre goes, in px from the top of the frame; null until measured.
  const [middle, setMiddle] = useState<number | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: with more dots the same one stands elsewhere
  useLayoutEffect(() => {
    const view = rail.current!
    function place() {
      const frame = view.parentElement!.getBoundingClientRect()
      // A dot scrolled out of the drawn range is not found, and the card then keeps its last
      // place.
      const dot = view.querySelector(`[data-turn-dot="${at + 1}"]`)?.getBoundingClientRect()
      if (dot)
        setMiddle(clampPreviewTop(dot.top + dot.height / 2 - frame.top, card.current!.offsetHeight, frame.height))
    }
    place()
    // The dot moves with the rail while the card stands outside it, so each scroll measures again.
    view.addEventListener('scroll', place, { passive: true })
    return () => view.removeEventListener('scroll', place)
  }, [at, total, rail])

  return (
    <aside
      ref={card}
      id="turn-card"
      className={`glass ${styles.card}`}
      style={middle === null ? undefined : { top: middle }}
      data-turn-minimap-card=""
      data-turn-preview={at + 1}
    >
      <p dir="auto" data-turn-minimap-prompt="">
        {prompt || translate('transcript.turn_n', { n: at + 1 })}
      </p>
      {reply && (
        <p dir="auto" data-turn-minimap-reply="">
          {reply}
        </p>
      )}
      <footer data-turn-minimap-meta="">
        <span>{translate('transcript.turn_of', { current: at + 1, total })}</span>
        {time && <time>{time}</time>}
      </footer>
    </aside>
  )
}
