/*
 * Turns the scroll area definition into React components and puts them together as the ready-made
 * ScrollArea. Most parts come from createParts with a fixed element. Bars and thumbs are rendered
 * by hand, because one area can hold a pair of each, told apart by orientation.
 */
import type { ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { createParts } from '#renderer/kit/core/react/createParts.ts'
import type { ElementProps } from '#renderer/kit/core/react/elementProps.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { scrollArea } from './definition.ts'
import styles from './scroll.module.css'

export const {
  Root: ScrollAreaRoot,
  Viewport: ScrollAreaViewport,
  Content: ScrollAreaContent,
  Corner: ScrollAreaCorner,
  ScrollToEnd: ScrollAreaScrollToEnd,
} = createParts(scrollArea, {
  root: 'div',
  viewport: 'div',
  content: 'div',
  corner: 'div',
  'scroll-to-end': 'button',
})

interface BarPartProps extends ElementProps {
  orientation?: 'horizontal' | 'vertical'
}

/**
 * The orientation serves twice: as the id that keeps the two bars of an area apart, and as the
 * prop from which the definition picks the axis. The thumb must be given the same one as its bar.
 */
export const ScrollAreaScrollbar = ({ orientation = 'vertical', ...props }: BarPartProps): ReactNode =>
  renderPart(scrollArea, 'scrollbar', { id: orientation, orientation }, props, 'div')

export const ScrollAreaThumb = ({ orientation = 'vertical', ...props }: BarPartProps): ReactNode =>
  renderPart(scrollArea, 'thumb', { id: orientation, orientation }, props, 'div')

/** A bar with its thumb, as the pages show it. */
export const ScrollBar = ({ orientation }: Pick<BarPartProps, 'orientation'>): ReactNode => (
  <ScrollAreaScrollbar orientation={orientation} className={styles.scrollbar}>
    <ScrollAreaThumb orientation={orientation} className={styles.thumb} />
  </ScrollAreaScrollbar>
)

export interface ScrollAreaProps {
  children?: ReactNode
  /** Wide content keeps its width, and gets a bar below. */
  horizontal?: boolean
  className?: string
  /** Makes it a region that a screen reader finds by this name. */
  viewportLabel?: string
}

/**
 * Vertical scrolling has its bar in any case, the horizontal one only on request. The corner and
 * the button to the end are not included; whoever wants them composes the parts. Without a label
 * the viewport gets no role, since a region needs a name to be found by.
 */
export const ScrollArea = ({ children, horizontal = false, className, viewportLabel }: ScrollAreaProps): ReactNode => (
  <ScrollAreaRoot className={joinClasses(styles.root, className)}>
    <ScrollAreaViewport
      className={styles.viewport}
      data-ring="inside"
      aria-label={viewportLabel}
      role={viewportLabel ? 'region' : undefined}
    >
      <ScrollAreaContent>{children}</ScrollAreaContent>
    </ScrollAreaViewport>
    <ScrollBar orientation="vertical" />
    {horizontal ? <ScrollBar orientation="horizontal" /> : null}
  </ScrollAreaRoot>
)
