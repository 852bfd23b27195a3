/** What the sections of the page are made of. */
import { type ReactNode, useId } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import styles from './command.module.css'

interface SectionProps {
  title: string
  /** Below the title. What is true of all rows is said here, once. */
  line: ReactNode
  /**
   * Drawn beside the title; the element around it is there even when this is left out.
   */
  actions?: ReactNode
  children: ReactNode
}

export function CommandSection({ title, line, actions, children }: SectionProps): ReactNode {
  // Several sections stand on one page, so each heading needs an id of its own for aria-labelledby
  // to name the right section.
  const heading = useId()
  return (
    <section className={styles.section} aria-labelledby={heading}>
      <header>
        <h2 id={heading}>{title}</h2>
        <div className={styles.actions}>{actions}</div>
        <p>{line}</p>
      </header>
      {children}
    </section>
  )
}

/**
 * The label gives the list its name for screen readers; nothing of it is visible.
 */
export const CommandRowList = ({ label, children }: { label: string; children: ReactNode }): ReactNode => (
  <ul aria-label={label} className={styles.list}>
    {children}
  </ul>
)

/**
 * The figure at the side of a row. A null `more` draws no second line.
 */
export interface Meter {
  value: string
  /** Fainter, below it. */
  more?: string | null
  /** There is nothing to count. */
  isQuiet?: boolean
}

interface RowProps {
  mark: ReactNode
  name: ReactNode
  chip?: string | null
  line?: ReactNode
  /** One that is ready has no mark. */
  state?: 'ready' | 'needs-you' | 'blocked'
  meter?: Meter | null
  /** Only for screen readers: the page says it once for all rows. */
  receipt?: string | null
  levers?: ReactNode
  /** Below the row. */
  children?: ReactNode
}

/**
 * There is no word for 'ready'. CommandRow looks here only after ruling that state out, and the
 * compiler relies on this order.
 */
const stateWords = { 'needs-you': 'state.needs_you', blocked: 'state.blocked' } as const

/**
 * A ready row shows its line as plain text, and an empty line draws no paragraph. In the other two
 * states the line becomes the detail of a StatusLine, so the state's word is shown even without a
 * line. The children come last within the list item, which is where a plugin's frame goes.
 */
export function CommandRow(props: RowProps): ReactNode {
  // A row without a state counts as ready, so callers name one only when something may be wrong.
  const { mark, name, chip, line, state = 'ready', meter, receipt, levers, children } = props
  return (
    <li className={styles.row}>
      {mark}
      <div className={styles.words}>
        <h3>
          <span className="cut">{name}</span>
          {chip && <small>{chip}</small>}
        </h3>
        {state === 'ready' ? (
          line && <p className={`cut ${styles.line}`}>{line}</p>
        ) : (
          <p className={styles.line}>
            <StatusLine {...{ state }} size={12} word={translate(stateWords[state])} detail={line} />
          </p>
        )}
        {receipt && <span className={classes.unseen}>{receipt}</span>}
      </div>
      {meter && (
        <div className={styles.meter} data-quiet={meter.isQuiet ? '' : undefined}>
          <span>{meter.value}</span>
          {meter.more && <small>{meter.more}</small>}
        </div>
      )}
      {levers}
      {children}
    </li>
  )
}

/** In place of rows. */
export function CommandNotice({ failed, children }: { failed?: boolean; children: ReactNode }): ReactNode {
  // An alert is read out at once, whereas a status waits for its turn; just a failure should
  // interrupt.
  return (
    <div role={failed ? 'alert' : 'status'} className={styles.notice}>
      {children}
    </div>
  )
}

/**
 * Text and retry button share one alert, so the failure is announced along with what can be done
 * about it.
 */
export const CommandFailure = ({ text, onRetry }: { text: string; onRetry(): void }): ReactNode => (
  <CommandNotice failed>
    {text}
    <Button variant="ghost" onClick={onRetry}>
      {translate('action.try_again')}
    </Button>
  </CommandNotice>
)

/**
 * The label and aria-busy put into words what the two grey bars only show to the eye.
 */
export const CommandComing = (): ReactNode => (
  <div role="status" aria-busy aria-label={translate('composer.menu_loading')} className={styles.coming}>
    <Skeleton height={28} />
    <Skeleton height={28} />
  </div>
)
