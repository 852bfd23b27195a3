import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { CautionIcon, ImportantIcon, InfoIcon, LightbulbIcon, WarningIcon } from '#renderer/kit/icons/icons.ts'
import styles from './elements.module.css'

const icons = {
  note: InfoIcon,
  tip: LightbulbIcon,
  important: ImportantIcon,
  warning: WarningIcon,
  caution: CautionIcon,
}

export type AlertKind = keyof typeof icons

export const alertKindOf = (word = ''): AlertKind => (Object.hasOwn(icons, word) ? (word as AlertKind) : 'note')

export function MarkdownAlert({ kind, children }: { kind: string; children?: ReactNode }): ReactNode {
  useLocale()
  const known = alertKindOf(kind)
  const Icon = icons[known]
  const title = translate(`markdown.alert.${known}`)
  return (
    <aside role="note" aria-label={title} dir="auto" className={styles.alert} data-alert={kind}>
      <div className={styles.alertTitle}>
        <Icon size={14} />
        {title}
      </div>
      <div data-blocks="">{children}</div>
    </aside>
  )
}
