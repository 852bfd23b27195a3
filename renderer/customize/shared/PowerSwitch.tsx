import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import styles from './power.module.css'

interface PowerSwitchProps {
  /** What it turns on and off. */
  name: string
  on: boolean
  /** It waits for an answer, and keeps the focus. */
  busy?: boolean
  onChange(on: boolean): void
}

/** Turns one thing on and off, and says in a word which it is. */
export const PowerSwitch = ({ name, on, busy, onChange }: PowerSwitchProps): ReactNode => (
  <span className={styles.power}>
    <span aria-hidden>{translate(on ? 'plugins.on' : 'plugins.off')}</span>
    <Switch aria-label={name} checked={on} readOnly={busy} onCheckedChange={onChange} />
  </span>
)
