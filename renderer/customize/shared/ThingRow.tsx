import { type ComponentPropsWithRef, type ReactNode, type Ref, useId } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import styles from './thing.module.css'

export interface ThingRowProps extends ComponentPropsWithRef<'li'> {
  mark?: ReactNode
  /** In place of a mark: what can be pressed by itself. */
  lead?: ReactNode
  name: string
  /** Beside the name, fainter. */
  facts?: ReactNode
  /** What there is to say about it, below the name. */
  line?: ReactNode
  /** A state that the person should see. */
  status?: ReactNode
  /** A word for what opening it leads to. */
  onward?: string
  /** It is shown beside the list. */
  current?: boolean
  /** Without it the row only tells. */
  onOpen?(): void
  openRef?: Ref<HTMLButtonElement>
}

/** One of the things that the agent can use, in a list. The row opens as a whole; its children lie on top of it. */
export function ThingRow({
  mark,
  lead,
  name,
  facts,
  line,
  status,
  onward,
  current,
  onOpen,
  openRef,
  className,
  children,
  ...props
}: ThingRowProps): ReactNode {
  const id = useId()
  const inside = (
    <>
      {mark}
      <span className={styles.words}>
        <span className={styles.name}>
          <span className="cut" id={id}>
            {name}
          </span>
          {facts && (
            <small className="cut" id={`${id}-facts`}>
              {facts}
            </small>
          )}
        </span>
        {line && (
          <small className="cut" id={`${id}-line`}>
            {line}
          </small>
        )}
      </span>
      {status && (
        <span className={styles.status} id={`${id}-status`}>
          {status}
        </span>
      )}
      {onOpen && onward && (
        <span className={styles.onward} id={`${id}-onward`}>
          {onward}
          <ChevronRightIcon size={12} />
        </span>
      )}
    </>
  )
  return (
    <li {...props} className={joinClasses(styles.thing, className)}>
      {lead}
      {onOpen ? (
        <button
          ref={openRef}
          type="button"
          className={styles.open}
          aria-labelledby={id}
          aria-describedby={
            joinClasses(
              facts ? `${id}-facts` : null,
              status ? `${id}-status` : null,
              line ? `${id}-line` : null,
              onward ? `${id}-onward` : null,
            ) || undefined
          }
          aria-current={current || undefined}
          onClick={onOpen}
        >
          {inside}
        </button>
      ) : (
        <div className={styles.open}>{inside}</div>
      )}
      {children}
    </li>
  )
}
