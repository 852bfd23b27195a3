import type { ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import styles from './choice.module.css'
import { SwitchRoot, type SwitchRootProps, SwitchThumb } from './choiceParts.tsx'

export interface SwitchProps extends Omit<SwitchRootProps, 'onCheckedChange' | 'children' | 'className'> {
  /** Neutral for what is no setting of the person's own work. */
  tone?: 'accent' | 'neutral'
  onCheckedChange?(checked: boolean): void
  className?: string
}

/** Takes effect at once. It needs a name: a field's label, or `aria-label`. */
export const Switch = ({ tone = 'accent', onCheckedChange, className, ...props }: SwitchProps): ReactNode => (
  <SwitchRoot
    {...props}
    data-tone={tone}
    className={joinClasses(styles.switch, className)}
    onCheckedChange={onCheckedChange && ((checked) => onCheckedChange(checked))}
  >
    <SwitchThumb className={styles.thumb} />
  </SwitchRoot>
)
