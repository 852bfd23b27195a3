/*
 * Draws the mark for a state: two shapes made by the style sheet and two drawn as lines. Callers
 * ask `hasStateGlyph` first, because a state without a shape would leave an empty span.
 */
import type { CSSProperties, ReactNode } from 'react'
import styles from './status.module.css'

/** Each state has a shape of its own; the colour only confirms it. */
const shapes: Record<string, ReactNode> = {
  running: <i className={styles.running} />,
  'needs-you': <i className={styles.lantern} />,
  ready: <Lines path="M5 12.5l4.5 4.5L19 7" />,
  blocked: <Lines path="M6.5 6.5l11 11M17.5 6.5l-11 11" />,
}

function Lines({ path }: { path: string }) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" className={styles.lines}>
      <path d={path} />
    </svg>
  )
}

/**
 * Looks at the table's own keys, so that a word like "constructor", which every object inherits,
 * isn't taken for a state.
 */
export const hasStateGlyph = (state: string) => Object.hasOwn(shapes, state)

interface StateGlyphProps {
  state: string
  /** In px. */
  size: number
}

/**
 * The size reaches the style sheet as the custom property `--mark`.
 */
export const StateGlyph = ({ state, size }: StateGlyphProps): ReactNode => (
  <span aria-hidden className={styles.glyph} style={{ '--mark': `${size}px` } as CSSProperties}>
    {shapes[state]}
  </span>
)
