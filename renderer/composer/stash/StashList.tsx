import type { MouseEvent, ReactNode } from 'react'
import { focusNextRow } from '#renderer/composer/focus/focusNextRow.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { TrashIcon } from '#renderer/kit/icons/icons.ts'
import type { PromptStashEntry } from './stash.ts'
import styles from './stash.module.css'
import { attachedText, firstLine, type StashWays } from './usePromptStash.ts'

interface StashListProps {
  stash: StashWays
  /** Null while there is no draft that could be set aside. */
  onStash: (() => void) | null
  onRestored(): void
}

export function StashList({ stash, onStash, onRestored }: StashListProps): ReactNode {
  const { entries, removed, takeOut, insert, remove } = stash
  const then = (act: (entry: PromptStashEntry) => unknown, entry: PromptStashEntry) => () => {
    onRestored()
    void act(entry)
  }

  return (
    <>
      <header className={styles.head}>
        <h3>{translate('composer.stash_title', { n: formatNumber(entries.length) })}</h3>
        {onStash && (
          <Button variant="ghost" data-size="compact" data-stash-current="" onClick={onStash}>
            {translate('composer.stash')}
          </Button>
        )}
      </header>
      {removed && (
        <div role="status" className={styles.note} data-stash-undo="">
          <span className="cut">{translate('queue.removed', { text: firstLine(removed.entry) })}</span>
          <Button
            variant="ghost"
            data-size="compact"
            data-stash-undo-action=""
            onClick={({ currentTarget }: MouseEvent<HTMLElement>) => {
              // The button goes with what it says. Without the focus the list would close.
              currentTarget.closest<HTMLElement>('[role="dialog"]')?.focus()
              removed.undo()
            }}
          >
            {translate('action.undo')}
          </Button>
        </div>
      )}
      <ul>
        {entries.map((entry) => (
          <li key={entry.key} className={styles.entry} data-stash-item="">
            <span className="cut" dir="auto" title={entry.text || undefined}>
              {firstLine(entry)}
            </span>
            {entry.text.trim() && entry.attached > 0 && <small data-stash-attachments="">{attachedText(entry)}</small>}
            <span className={styles.ways}>
              <Button variant="ghost" data-size="compact" data-stash-pop="" onClick={then(takeOut, entry)}>
                {translate('composer.stash_pop')}
              </Button>
              <Button variant="ghost" data-size="compact" data-stash-insert="" onClick={then(insert, entry)}>
                {translate('composer.stash_insert')}
              </Button>
              <IconButton
                data-size="compact"
                data-stash-delete=""
                label={translate('action.delete')}
                icon={<TrashIcon size={14} />}
                onClick={({ currentTarget }: MouseEvent<HTMLElement>) => {
                  focusNextRow(currentTarget.closest('li')!)
                  remove(entry)
                }}
              />
            </span>
          </li>
        ))}
      </ul>
    </>
  )
}
