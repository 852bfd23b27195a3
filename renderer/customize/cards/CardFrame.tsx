/*
 * Draws the shared frame of a card, a labelled section with its source line first and the body
 * below, and puts the kind in `data-vuzez-card` for tests to find.
 */
import type { ReactNode } from 'react'
import type { VuzezCardRecord } from '#renderer/transcript/cardRecords/cards.ts'
import styles from './cards.module.css'

interface CardFrameProps {
  kind: VuzezCardRecord['kind']
  name: string
  /** Where it comes from, above the rest. */
  source: ReactNode
  children: ReactNode
}

export const CardFrame = ({ kind, name, source, children }: CardFrameProps): ReactNode => (
  <section aria-label={name} data-vuzez-card={kind} className={`card ${styles.card}`}>
    <p className={styles.source}>{source}</p>
    {children}
  </section>
)
