import type { ReactNode } from 'react'
import styles from './detail.module.css'

interface DetailHeadProps {
  name: string
  /** Where it comes from, what it is called by machines. */
  facts: readonly (ReactNode | null)[]
  /** Turns it on and off. */
  power?: ReactNode
  description?: string | null | undefined
}

/** What a sheet begins with. */
export const DetailHead = ({ name, facts, power, description }: DetailHeadProps): ReactNode => (
  <div className={styles.head}>
    <div>
      <h2>{name}</h2>
      {power}
    </div>
    <p className={styles.facts}>
      {facts.filter(Boolean).map((fact, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: facts have only their order
        <span key={at}>{fact}</span>
      ))}
    </p>
    {description && <p>{description}</p>}
  </div>
)
