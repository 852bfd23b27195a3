/** An agent, or a session that an agent has started, as one row of a list. */
import type { ComponentPropsWithRef, ReactNode } from 'react'
import { useId } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { StatusLine, type StatusLineProps } from '#renderer/kit/styled/status/StatusLine.tsx'
import styles from './rows.module.css'

interface AgentRowProps extends Omit<ComponentPropsWithRef<'div'>, 'title'> {
  icon: ReactNode
  title: ReactNode
  state: StatusLineProps['state']
  word: string
  /** The mark doesn't say it: the word shows beside it. */
  saysWord?: boolean
  /** Below, what it does. */
  detail?: string | null
  /** Takes the place of the mark while the pointer or the focus is on the row. */
  more?: ReactNode
  onOpen?: (() => void) | undefined
}

export function AgentRow(props: AgentRowProps): ReactNode {
  const { icon, title, state, word, saysWord, detail, more, onOpen, children, className, ...row } = props
  const [stateId, detailId] = [useId(), useId()]
  const isPlain = (state === 'running' || state === 'ready') && !saysWord
  const name = (
    <>
      <span className={styles.face}>{icon}</span>
      <span dir="auto" className="cut">
        {title}
      </span>
    </>
  )
  return (
    <div {...row} className={joinClasses(styles.agent, className)} data-more={more ? '' : undefined}>
      {onOpen ? (
        <button
          type="button"
          className={styles.open}
          aria-describedby={detail ? `${stateId} ${detailId}` : stateId}
          onClick={onOpen}
        >
          {name}
        </button>
      ) : (
        <span className={styles.open}>{name}</span>
      )}
      <span id={stateId} className={styles.end}>
        <StatusLine state={state} word={word} markOnly={isPlain || state === 'needs-you'} size={12} />
      </span>
      {more && <span className={styles.further}>{more}</span>}
      {detail && (
        <small id={detailId} dir="auto">
          {detail}
        </small>
      )}
      {children}
    </div>
  )
}
