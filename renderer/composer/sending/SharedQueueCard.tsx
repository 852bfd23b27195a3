/** The messages that the platform keeps behind the running turn of a shared conversation. */
import { type ReactNode, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { CommandOutcome, ThreadCommands, ThreadView } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { QueueSection, RowButton } from './QueueCard.tsx'
import styles from './queue.module.css'
import type { Rights } from './rights.ts'
import { firstLineOf } from './takeBack.ts'

interface SharedQueueCardProps {
  queue: ThreadView['queue']
  commands: Pick<ThreadCommands, 'steerQueued' | 'dropQueued'>
  rights: Rights
  /**
   * Null matches no author, so then only the owner can manage messages.
   */
  me: string | null
  /** A turn runs that takes words from this person. */
  canSteer: boolean
}

/**
 * Shows the queue as it is handed in and sends commands about it. A row isn't taken out here after
 * a command: it goes when the queue that comes in no longer has it.
 */
export function SharedQueueCard({ queue, commands, rights, me, canSteer }: SharedQueueCardProps): ReactNode {
  useLocale()
  const toasts = useToastManager()
  // One flag for the whole card: while a command runs, the buttons of all rows are disabled.
  const [isBusy, setBusy] = useState(false)
  // Without items a text may still be there, and is then shown in place of the card. An empty one
  // draws nothing.
  if (queue.items.length === 0) return queue.text && <p className={styles.note}>{queue.text}</p>

  async function run(command: () => Promise<CommandOutcome>) {
    setBusy(true)
    // A rejected command is turned into a message, so the next line is reached in that case too.
    // Otherwise the buttons would stay disabled.
    const { message } = await command().catch(() => ({ message: translate('actions.not_done') }))
    setBusy(false)
    // An outcome without a message ends silently.
    if (message) toasts.add({ title: message })
  }

  return (
    <div className={`card ${styles.card}`} data-shared-queue-card="">
      <QueueSection count={queue.items.length} data-shared-queue="">
        {queue.items.map(({ id, text, author }) => {
          // Sending rights are needed in each case, then ownership or authorship. With owner false
          // and me 'u1', the buttons show only on messages whose author has the id 'u1'; one
          // without an author is left to the owner.
          const mayManage = rights.canSend && (rights.owner || (me !== null && author?.id === me))
          return (
            <li key={id} className={styles.item} data-shared-queue-item={id}>
              <span className={`cut ${styles.text}`} dir="auto">
                {firstLineOf(text)}
              </span>
              {author && <span className={styles.note}>{author.name}</span>}
              {mayManage && (
                <RowButton
                  name="queue.remove"
                  Glyph={CloseIcon}
                  data-shared-queue-drop={id}
                  disabled={isBusy}
                  onClick={() => run(() => commands.dropQueued(id))}
                />
              )}
              {mayManage && canSteer && (
                <Button
                  variant="ghost"
                  data-size="compact"
                  data-shared-queue-steer={id}
                  disabled={isBusy}
                  onClick={() => run(() => commands.steerQueued(id))}
                >
                  {translate('queue.steer')}
                </Button>
              )}
            </li>
          )
        })}
      </QueueSection>
    </div>
  )
}
