/*
 * Shows a foldable list of reply notifications, each leading to the thread it is about. Unfolding
 * the section mounts the inner component, whose effect loads the list; folding it unmounts that
 * component and drops the list, so every unfolding reads anew. The refresh button changes a
 * counter that the effect depends on. Project names come from the `projects` prop, as the
 * notifications carry only ids.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { latest } from '#renderer/foundation/latest.ts'
import type { AccountProject } from '#renderer/foundation/projects/accountProjects.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatClockTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { BellIcon } from '#renderer/kit/icons/icons.ts'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import styles from '#renderer/places/project/project.module.css'
import { openPlace } from '#renderer/shell/stores/place.ts'
import type { Account } from '#renderer/foundation/cloud/call.ts'
import { loadRoomNotifications, type RoomNotification } from './client.ts'

interface RoomNotificationsProps {
  account: Account
  projects: readonly AccountProject[]
}

/** The replies that the person has waited for. Nobody asks for them before they are wanted. */
export function RoomNotifications(props: RoomNotificationsProps): ReactNode {
  useLocale()
  // Starts folded on each mount, and the inner component exists only while this is true.
  const [isOpen, setOpen] = useState(false)
  return (
    <div data-room-notifications="" className={styles.notifications}>
      <CollapsibleSection title={translate('projects.room.notifications')} open={isOpen} onOpenChange={setOpen}>
        {isOpen && <Notifications {...props} />}
      </CollapsibleSection>
    </div>
  )
}

/**
 * The account is taken apart here so that the effect depends on two plain values. An equal account
 * in a new object then causes no new read.
 */
function Notifications({ account: { accountId, accountIncarnation }, projects }: RoomNotificationsProps) {
  const api = useHost(({ api }) => api)
  /** Null until they are known, and when nobody says. */
  const [list, setList] = useState<RoomNotification[] | null>(null)
  // Needed beside `list`, since null there stands both for an answer that is still to come and for
  // one that failed. Only this flag brings up the alert.
  const [hasFailed, setFailed] = useState(false)
  const [refreshes, setRefreshes] = useState(0)
  // Passing the function itself makes React call it once, so one `begin` serves this component for
  // as long as it is mounted.
  const [begin] = useState(latest)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another number is the reason to read again
  useEffect(() => {
    // Each read gets its own check. Two quick refreshes start two reads, and the answer to the
    // first is dropped even if it arrives last.
    const isLatest = begin()
    void loadRoomNotifications(api, { accountId, accountIncarnation }).then((answer) => {
      if (!isLatest()) return
      // The earlier list stays on screen during a refresh and is replaced here. A failed answer
      // clears it, so old entries don't stand under the alert.
      setList(answer.ok ? answer.value : null)
      setFailed(!answer.ok)
    })
    // Calling `begin` again outdates the running read, so an answer that comes after unmounting or
    // after a change of account sets nothing.
    return () => void begin()
  }, [api, accountId, accountIncarnation, refreshes, begin])
  // Stands in for the project's name when the notification is about a project that isn't in
  // `projects`.
  const room = translate('projects.room.title')

  return (
    <>
      {hasFailed && (
        <p role="alert" className={styles.problem}>
          {translate('projects.room.unavailable')}
        </p>
      )}
      {list?.length === 0 && <p className={styles.quiet}>{translate('projects.room.no_notifications')}</p>}
      {list && list.length > 0 && (
        <ul>
          {list.map(({ id, createdAt, metadata: { projectId, threadRootId } }) => (
            <li key={id} className={styles.row}>
              <BellIcon />
              <button
                type="button"
                className={`cut ${styles.open}`}
                onClick={() => openPlace({ kind: 'project', id: projectId, roomThread: threadRootId })}
              >
                {translate('projects.room.reply_notice', {
                  project: projects.find((one) => one.id === projectId)?.name ?? room,
                })}
              </button>
              <time dateTime={createdAt}>{formatClockTime(createdAt)}</time>
            </li>
          ))}
        </ul>
      )}
      <Button variant="ghost" data-size="compact" className={styles.flush} onClick={() => setRefreshes(refreshes + 1)}>
        {translate('command.refresh')}
      </Button>
    </>
  )
}
