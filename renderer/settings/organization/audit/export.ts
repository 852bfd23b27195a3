/** The log as a file. */
import type { AuditEvent } from '#renderer/settings/organization/records.ts'
import { auditActorName, describeAuditEvent, type MembersById } from './describe.ts'

/** A spreadsheet would take some beginnings for a formula. */
export const csvCell = (text: string): string =>
  `"${(/^[=+\-@\t\r]/.test(text) ? `'${text}` : text).replaceAll('"', '""')}"`

/**
 * It gives the header and the order of the cells alike, so a name added here must also be a key of
 * `rowOf`. `metadata` is left out: only the JSON has it.
 */
const columns = ['id', 'createdAt', 'actor', 'actorUserId', 'action', 'description', 'targetType', 'targetId'] as const

/**
 * Both exports build on this. The null defaults matter for the JSON, where `JSON.stringify` would
 * drop a key whose value is undefined.
 */
function rowOf(event: AuditEvent, members: MembersById) {
  const { id, createdAt, actorUserId = null, action, targetType, targetId, metadata = null } = event
  return {
    ...{ id, createdAt, actor: auditActorName(event, members), actorUserId, action },
    ...{ description: describeAuditEvent(event, members), targetType, targetId, metadata },
  }
}

export function auditCsv(events: readonly AuditEvent[], members: MembersById): string {
  const lines = events.map((event) => {
    const row = rowOf(event, members)
    // Null becomes an empty quoted cell, so the later columns keep their places.
    return columns.map((column) => csvCell(row[column] ?? '')).join(',')
  })
  // Without events the header line still stands alone.
  return [columns.join(','), ...lines].join('\n')
}

export const auditJson = (events: readonly AuditEvent[], members: MembersById): string =>
  JSON.stringify(
    events.map((event) => rowOf(event, members)),
    null,
    2,
  )
