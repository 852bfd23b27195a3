import type { ReactNode } from 'react'
import styles from './profile.module.css'

interface ProfileCardProps {
  kind: 'soul' | 'memory'
  title: string
  line: string
  /** How it begins, or how new it is. */
  foot: string
  count?: string | undefined
  onOpen(): void
}

/** A part of what it is made of. */
export const ProfileCard = ({ kind, title, line, foot, count, onOpen }: ProfileCardProps): ReactNode => (
  <button type="button" className={`card ${styles.aspect}`} data-card={kind} data-vuzez-card={kind} onClick={onOpen}>
    <b>{title}</b>
    {count && <small>{count}</small>}
    <span>{line}</span>
    <code className="cut" title={foot} dir="auto">
      {foot}
    </code>
  </button>
)
