/** The messages that wait on this computer for the running turn to end. */
import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import type { QueueItem } from '#renderer/foundation/kept/queues.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton, type IconButtonProps } from '#renderer/kit/button/Buttons.tsx'
import { ArrowDownIcon, ArrowUpIcon, CloseIcon, type Icon, PencilIcon, RetryIcon } from '#renderer/kit/icons/icons.ts'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { isSteerable } from './drain.ts'
import type { Outbox } from './outbox.ts'
import styles from './queue.module.css'
import { queuedLabel } from './takeBack.ts'

interface QueueCardProps {
  outbox: Outbox
  /** 'never': this conversation takes no words in mid-turn. */
  steering: 'now' | 'later' | 'never'
  /** The button that was pressed is gone. */
  onFocusLost(): void
}

/**
 * Draws one row for each waiting message from two stores of the outbox, and hands every press back
 * to the outbox. It keeps no state of its own: a row moves or goes when the stores change.
 */
export function QueueCard({ outbox, steering, onFocusLost }: QueueCardProps): ReactNode {
  useLocale()
  const { items, paused } = useStore(outbox.queue)
  // Selects the list of ids alone, so a change of the status that keeps this list doesn't draw the
  // card again.
  const leaving = useStore(outbox.status, ({ leaving }) => leaving)
  // Stands after the hooks, because React needs the same hooks in each render and the queue may
  // run empty between two.
  if (items.length === 0) return null

  // For buttons that may vanish through their own press, as with a removed row. The act runs first
  // and onFocusLost right after it, without waiting for a promise that the act may return.
  const andWriteOn = (act: () => unknown) => () => {
    act()
    onFocusLost()
  }

  // The index decides which moves are possible: with three messages, 0 can't go up and 2 can't go
  // down, and a single message can do neither. For steering, 'never' leaves the button out, while
  // 'later' shows it disabled.
  function row(item: QueueItem, at: number) {
    const { id } = item
    const label = queuedLabel(item)
    // Blocks editing and removing for this row only. Steering looks at the whole list instead: one
    // message on its way blocks it in all rows.
    const isLeaving = leaving.includes(id)
    return (
      <li key={id} className={styles.item} aria-label={translate('queue.item', { text: label })} aria-busy={isLeaving}>
        <span className={`cut ${styles.text}`} dir="auto">
          {label}
        </span>
        {item.afterAnswer && (
          <span className={styles.note} data-queue-after-answer="">
            {translate('queue.after_answer')}
          </span>
        )}
        <span className={styles.actions}>
          <RowButton
            name="queue.move_up"
            Glyph={ArrowUpIcon}
            data-queue-up=""
            disabled={at === 0}
            onClick={() => outbox.move(id, -1)}
          />
          <RowButton
            name="queue.move_down"
            Glyph={ArrowDownIcon}
            data-queue-down=""
            disabled={at === items.length - 1}
            onClick={() => outbox.move(id, 1)}
          />
          <RowButton
            name="queue.edit"
            Glyph={PencilIcon}
            data-queue-edit=""
            disabled={isLeaving}
            onClick={() => outbox.edit(id)}
          />
          <RowButton
            name="queue.remove"
            Glyph={CloseIcon}
            data-queue-remove=""
            disabled={isLeaving}
            onClick={andWriteOn(() => outbox.remove(id))}
          />
        </span>
        {steering !== 'never' && (
          <Button
            variant="ghost"
            data-size="compact"
            data-queue-steer=""
            disabled={steering !== 'now' || paused || leaving.length > 0 || !isSteerable(item)}
            onClick={andWriteOn(() => outbox.steerQueued([item]))}
          >
            {translate('queue.steer')}
          </Button>
        )}
      </li>
    )
  }

  // The function is passed without its object and receives the click event, so it must not rely on
  // being called as a method or without arguments.
  const stash = (
    <Button variant="ghost" data-size="compact" data-queue-stash="" onClick={outbox.stash}>
      {translate('queue.stash')}
    </Button>
  )
  // The button for another try stands outside the collapsible section, so it stays in reach while
  // the list is folded.
  return (
    <div className={`card ${styles.card}`} data-queue-card="">
      <QueueSection count={items.length} aside={stash} data-queue="">
        {items.map(row)}
      </QueueSection>
      {paused && (
        <Button
          variant="ghost"
          data-size="compact"
          className={styles.again}
          icon={<RetryIcon size={14} />}
          data-queue-retry=""
          onClick={andWriteOn(outbox.tryAgain)}
        >
          {translate('action.try_again')}
        </Button>
      )}
    </div>
  )
}

interface QueueSectionProps {
  /**
   * Goes into the heading and the list's accessible name. It isn't derived from the children, so
   * the caller has to keep the two in step.
   */
  count: number
  aside?: ReactNode
  children: ReactNode
}

/**
 * The rest carries the children and also attributes such as data-queue, which TypeScript accepts
 * in JSX undeclared because of the hyphen. They land on the list itself. The class and label come
 * after the spread, so the rest can't replace them.
 */
export const QueueSection = ({ count, aside, ...list }: QueueSectionProps): ReactNode => (
  <CollapsibleSection title={translate('queue.header', { count })} aside={aside} headingLevel={2} defaultOpen flush>
    <ol {...list} className={`scroll ${styles.list}`} aria-label={translate('queue.waiting', { count })} />
  </CollapsibleSection>
)

/**
 * Label and icon are left out because RowButton makes them from the text key and the glyph.
 */
type RowButtonProps = Omit<IconButtonProps, 'label' | 'icon'> & { name: TextKey; Glyph: Icon }

/** Keeps the focus when its row reaches the end of the list. */
export const RowButton = ({ name, Glyph, ...props }: RowButtonProps): ReactNode => (
  <IconButton {...props} label={translate(name)} icon={<Glyph size={14} />} data-size="compact" focusableWhenDisabled />
)
