/*
 * Draws an alert as an aside whose icon and title follow from its kind, with its content beneath.
 * A kind that the icon table lacks looks like a note, though data-alert keeps the word as it was
 * given.
 */
import type { ReactNode } from 'react'
import type { Direction } from '#renderer/content/markdown/direction.ts'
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

/**
 * Asks for own keys only, so an inherited name such as "constructor" becomes "note" instead of
 * passing as a kind. Case counts: "TIP" is a note as well.
 */
export const alertKindOf = (word = ''): AlertKind => (Object.hasOwn(icons, word) ? (word as AlertKind) : 'note')

interface MarkdownAlertProps {
  kind: string
  /** Of its words. The title, which comes first, is in the language of the page. */
  dir: Direction | undefined
  children?: ReactNode
}

export function MarkdownAlert({ kind, dir, children }: MarkdownAlertProps): ReactNode {
  useLocale()
  const known = alertKindOf(kind)
  const Icon = icons[known]
  const title = translate(`markdown.alert.${known}`)
  return (
    <aside role="note" aria-label={title} dir={dir} className={styles.alert} data-alert={kind}>
      <div className={styles.alertTitle}>
        <Icon size={14} />
        {title}
      </div>
      <div data-blocks="">{children}</div>
    </aside>
  )
}
