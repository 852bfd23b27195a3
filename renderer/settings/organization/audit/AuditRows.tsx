import { memo, type ReactNode } from 'react'
import { formatDayTime } from '#renderer/foundation/texts/formats.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import styles from '#renderer/settings/organization/organization.module.css'
import type { AuditEvent } from '#renderer/settings/organization/records.ts'
import { auditActorName, describeAuditEvent, type MembersById } from './describe.ts'

export const AuditRows = ({ events, members }: { events: readonly AuditEvent[]; members: MembersById }): ReactNode => (
  <ul className={styles.trail}>
    {events.map((event) => (
      <AuditRow key={event.id} event={event} members={members} />
    ))}
  </ul>
)

const AuditRow = memo(function AuditRow({ event, members }: { event: AuditEvent; members: MembersById }) {
  useLocale()
  return (
    <li data-org-audit={event.action}>
      <time dateTime={event.createdAt}>{formatDayTime(event.createdAt)}</time>
      <span>
        <b>{auditActorName(event, members)}</b> {describeAuditEvent(event, members)}
      </span>
    </li>
  )
})
