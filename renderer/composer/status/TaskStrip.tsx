/** The agent's list of tasks in one line, which opens into the whole list. */
import { type ReactNode, useId, useState } from 'react'
import { useCalmLive } from '#renderer/foundation/kept/appearance.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon, ChevronUpIcon, CloseIcon, MinusIcon, TasksIcon } from '#renderer/kit/icons/icons.ts'
import { RightPanelSlot } from '#renderer/shell/slots.ts'
import { handsFocusOn } from '#renderer/shell/stores/focus.ts'
import { useThreadResourceKey, useThreadTodo } from '#renderer/shell/stores/threadResources.ts'
import { openWorkPane } from '#renderer/shell/stores/workPane.ts'
import { type Step, stepOf, type TaskItem, taskProgress, taskStatusLabel } from './taskRules.ts'
import styles from './tasks.module.css'
import { useHasLingered } from './useHasLingered.ts'

export function TaskStripHost(): ReactNode {
  const resources = useThreadResourceKey({ followSeq: false })
  const { data } = useThreadTodo(resources)
  const openPane = useOpenPane()
  const onOpenTasks = isFilled(RightPanelSlot) ? () => openWorkPane(openPane, 'tasks') : null
  return <TaskStrip key={resources?.threadId ?? 'none'} items={data?.items ?? []} onOpenTasks={onOpenTasks} />
}

interface TaskStripProps {
  items: readonly TaskItem[]
  onOpenTasks?: (() => void) | null
  defaultOpen?: boolean
}

const mostBeads = 8

export function TaskStrip({ items, onOpenTasks, defaultOpen = false }: TaskStripProps): ReactNode {
  useLocale()
  const listId = useId()
  const politeness = useCalmLive()
  const [isOpen, setOpen] = useState(defaultOpen)
  const { done, current, finished } = taskProgress(items)
  const total = items.length
  const isSettled = useHasLingered(finished ? total : null)
  if (total === 0 || (isSettled && !isOpen)) return null

  const count = `${formatNumber(done)}/${formatNumber(total)}`
  const step = items[current ?? -1]?.content ?? translate('tasks.strip.done', { done, total })
  const sentence = translatePlural('tasks.strip.progress', total, { done: formatNumber(done) })
  const marks = (item: TaskItem, at: number) => ({
    'data-step-status': stepOf(item),
    'data-task-status': item.status,
    'data-step-index': at,
    'data-current': at === current ? '' : undefined,
  })
  return (
    <div
      ref={handsFocusOn}
      className={`card ${styles.strip}`}
      data-task-strip=""
      data-settled={isSettled ? '' : undefined}
    >
      <span className="unseen" aria-live={politeness}>{`${count}: ${step}`}</span>
      <div className={styles.head}>
        <button
          type="button"
          className={styles.toggle}
          aria-expanded={isOpen}
          aria-controls={isOpen ? listId : undefined}
          aria-description={sentence}
          data-ring="inside"
          data-task-strip-toggle=""
          onClick={() => setOpen(!isOpen)}
        >
          <span className={styles.count} data-task-strip-count="" data-finished={finished ? '' : undefined}>
            {count}
          </span>
          <span className={`cut ${styles.step}`} dir="auto">
            {step}
          </span>
          {total <= mostBeads && (
            <span aria-hidden className={styles.beads}>
              {items.map((item, at) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a task is known by its place
                <i key={at} {...marks(item, at)} />
              ))}
            </span>
          )}
          <ChevronUpIcon size={14} className={styles.chevron} />
        </button>
        {onOpenTasks && (
          <IconButton
            label={translate('work.show_tasks')}
            icon={<TasksIcon size={14} />}
            data-size="compact"
            data-task-strip-pane=""
            onClick={onOpenTasks}
          />
        )}
      </div>
      {isOpen && (
        <div id={listId} className={styles.panel} data-task-checklist-panel="">
          <p className={styles.sentence}>{sentence}</p>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is scrolled by keys too */}
          <ol className={`scroll ${styles.list}`} aria-label={sentence} tabIndex={0} data-task-checklist="">
            {items.map((item, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a task is known by its place
              <li key={at} {...marks(item, at)}>
                <TaskRow step={stepOf(item)} number={at + 1} content={item.content} />
              </li>
            ))}
          </ol>
        </div>
      )}
      <span aria-hidden className={styles.track}>
        <i className={styles.progress} data-step-progress="" style={{ scale: `${done / total} 1` }} />
      </span>
    </div>
  )
}

const glyphs: Partial<Record<Step, ReactNode>> = {
  done: <CheckIcon size={14} />,
  skipped: <MinusIcon size={14} />,
  failed: <CloseIcon size={14} />,
}

const TaskRow = ({ step, number, content }: { step: Step; number: number; content: string }): ReactNode => (
  <>
    <span aria-hidden className={styles.glyph}>
      {glyphs[step] ?? <i />}
    </span>
    <span className="unseen">{`${taskStatusLabel(step)}: `}</span>
    <span className={styles.number}>{formatNumber(number)}</span>
    <span className={styles.content} dir="auto">
      {content}
    </span>
    {step !== 'done' && step !== 'pending' && (
      <span aria-hidden className={styles.tag}>
        {taskStatusLabel(step)}
      </span>
    )}
  </>
)
