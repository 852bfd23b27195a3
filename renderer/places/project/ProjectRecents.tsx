import type { ReactNode } from 'react'
import type { ProjectThread } from '#renderer/foundation/cloud/projects.ts'
import { formatClockTime, formatRelativeTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import { ChatIcon } from '#renderer/kit/icons/icons.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import styles from './project.module.css'

interface ProjectRecentsProps {
  threads: readonly ProjectThread[]
  isOwner: boolean
  canStart: boolean
  onOpen(id: string): void
}

export function ProjectRecents({ threads, isOwner, canStart, onOpen }: ProjectRecentsProps): ReactNode {
  const none = isOwner ? (canStart ? 'projects.recents.empty' : 'projects.recents.none') : 'projects.recents.member'
  return (
    <section data-project-recents="">
      <h2>{translate('projects.recents')}</h2>
      {threads.length === 0 ? (
        <p className={styles.quiet}>{translate(none)}</p>
      ) : (
        <ul>
          {threads.map((thread) => (
            <li key={thread.id} className={styles.row}>
              <ChatIcon />
              <button type="button" className={`cut ${styles.open}`} onClick={() => onOpen(thread.id)}>
                <bdi>{conversationTitle(null, thread)}</bdi>
              </button>
              {thread.at && (
                <Tooltip label={formatClockTime(thread.at)}>
                  <time dateTime={thread.at}>{formatRelativeTime(thread.at)}</time>
                </Tooltip>
              )}
            </li>
          ))}
        </ul>
      )}
    </section>
  )
}
