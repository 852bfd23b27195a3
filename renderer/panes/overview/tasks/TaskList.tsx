/** The tasks of a conversation, each with how far it is. */
import type { ReactNode } from 'react'
import { stepOf, type TaskItem, taskStatusLabel } from '#renderer/composer/status/taskRules.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { CheckIcon, CloseIcon, MinusIcon } from '#renderer/kit/icons/icons.ts'
import styles from './tasks.module.css'

const glyphs: Partial<Record<ReturnType<typeof stepOf>, ReactNode>> = {
  done: <CheckIcon size={14} />,
  skipped: <MinusIcon size={14} />,
  failed: <CloseIcon size={14} />,
}

/** A shape, and the word for who can't see it. */
export function StepMark({ status }: { status: string }): ReactNode {
  const step = stepOf({ status, content: '' })
  return (
    <>
      <span aria-hidden className={styles.mark} data-step={step}>
        {glyphs[step] ?? <i />}
      </span>
      <span className="unseen">{`${taskStatusLabel(step)}: `}</span>
    </>
  )
}

export function WorkPaneTaskList({ items }: { items: readonly TaskItem[] }): ReactNode {
  useLocale()
  return (
    <ul className={styles.list}>
      {items.map(({ content, status }, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a task is known by its place
        <li key={at} data-task-status={status}>
          <StepMark status={status} />
          <span dir="auto">{content}</span>
        </li>
      ))}
    </ul>
  )
}
