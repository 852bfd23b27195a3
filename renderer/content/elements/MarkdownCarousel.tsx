/*
 * Shows one slide at a time, with arrow buttons, dots, a spoken count and keys to turn them.
 * Buttons, dots and keys all go through one function, which clamps the number and rescues the
 * focus before the slide is replaced. The chosen number is state, but what is drawn comes from an
 * index that is limited again on each render, because the slides can change underneath it.
 */
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react'
import type { MarkdownNodes } from '#renderer/content/markdown/nodes.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ChevronLeftIcon, ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import styles from './elements.module.css'

export interface MarkdownCarouselProps {
  slides: readonly MarkdownNodes[]
  /** Draws the one that is shown. */
  drawSlide(nodes: MarkdownNodes): ReactNode
}

export function MarkdownCarousel({ slides, drawSlide }: MarkdownCarouselProps): ReactNode {
  useLocale()
  const region = useRef<HTMLElement>(null)
  const slide = useRef<HTMLDivElement>(null)
  const [chosen, choose] = useState(0)
  // At least one, so that without slides the index stays 0 and the count reads "1 / 1" over an
  // empty slide.
  const count = Math.max(1, slides.length)
  // If five slides become three while the last is chosen, 4 is cut to 2 and the new last one
  // shows. The choice itself is kept, so slide five returns if the slides do.
  const index = Math.min(chosen, count - 1)

  function show(wanted: number) {
    // Callers may ask for one too few or too many: -1 becomes 0, and count becomes count - 1. An
    // unchanged index leaves the focus alone, since that slide stays mounted.
    const next = Math.max(0, Math.min(wanted, count - 1))
    // The slide goes, with whatever has the focus in it.
    if (next !== index && slide.current?.contains(document.activeElement)) region.current?.focus()
    choose(next)
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const target = event.target as HTMLElement
    // In a field, the arrows, Home and End move the caret and mustn't turn the slide.
    const isTyping = target.isContentEditable || target.matches('input, textarea, select')
    // React also hands on the keys of menus that were opened from here, and those that an inner carousel has taken.
    if (isTyping || event.defaultPrevented || !event.currentTarget.contains(target)) return
    const wanted = { ArrowLeft: index - 1, ArrowRight: index + 1, Home: 0, End: count - 1 }[event.key]
    // Compared with undefined, because 0 is a valid slide and would fail a plain truth test.
    if (wanted === undefined) return
    // Keeps the page from scrolling and also marks the key as taken, which is how a carousel
    // around this one knows to leave it alone.
    event.preventDefault()
    show(wanted)
  }

  return (
    <section
      ref={region}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys turn its slides
      tabIndex={0}
      aria-roledescription={translate('markdown.carousel.role')}
      aria-label={translate('markdown.carousel.label')}
      className={joinClasses('card', styles.carousel)}
      data-markdown-carousel=""
      onKeyDown={onKeyDown}
    >
      <div key={index} ref={slide} className={styles.slide} data-blocks="" data-carousel-slide={index}>
        {drawSlide(slides[index] ?? [])}
      </div>
      <div className={styles.bar}>
        <IconButton
          label={translate('markdown.carousel.prev')}
          icon={<ChevronLeftIcon size={14} />}
          disabled={index === 0}
          focusableWhenDisabled
          data-size="compact"
          data-carousel-prev=""
          onClick={() => show(index - 1)}
        />
        <IconButton
          label={translate('markdown.carousel.next')}
          icon={<ChevronRightIcon size={14} />}
          disabled={index === count - 1}
          focusableWhenDisabled
          data-size="compact"
          data-carousel-next=""
          onClick={() => show(index + 1)}
        />
        <fieldset aria-label={translate('markdown.carousel.slides')} className={styles.dots}>
          {[...Array(count).keys()].map((at) => (
            <button
              key={at}
              type="button"
              aria-label={translate('markdown.carousel.goto', { n: at + 1, total: count })}
              aria-current={at === index ? 'true' : undefined}
              data-ring="inside"
              data-carousel-dot={at}
              onClick={() => show(at)}
            />
          ))}
        </fieldset>
        <span aria-live="polite" className={styles.count} data-carousel-count="">
          {`${index + 1} / ${count}`}
        </span>
      </div>
    </section>
  )
}
