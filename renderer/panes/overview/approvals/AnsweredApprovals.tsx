/** What the agents have asked for, and what came of it; each opens into its details. */
import { type ReactNode, useId, useState } from 'react'
import type { ListedApproval } from '#core/engine/asks.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { formatShortDate } from '#renderer/content/display/labels.ts'
import { formatClockTime } from '#renderer/foundation/texts/formats.ts'
import { readableId } from '#renderer/foundation/texts/names.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { parseTime } from '#renderer/foundation/thread/agentView.ts'
import { toolEffect } from '#renderer/foundation/thread/approvalView.ts'
import { CheckIcon, CloseIcon, MinusIcon } from '#renderer/kit/icons/icons.ts'
import styles from './approvals.module.css'
import type { AnsweredApprovals } from './useAnsweredApprovals.ts'

const outcomes = {
  allowed_once: 'allowed',
  denied: 'denied',
  timeout: 'timeout',
  cancelled: 'cancelled',
  unavailable: 'unavailable',
  retry_with_policy: 'retry',
} as const

const deciders = ['user', 'session_rule', 'posture', 'host'] as const

const marks = { allowed: CheckIcon, denied: CloseIcon } as const

const valueIn = <Value,>(table: Readonly<Record<string, Value>>, name: string) =>
  Object.hasOwn(table, name) ? table[name] : undefined

const decidedAt = ({ decided_at, asked_at }: ListedApproval) => parseTime(decided_at ?? asked_at) ?? 0

export function AnsweredApprovalsList({ rows, loaded, failed }: AnsweredApprovals): ReactNode {
  if (!loaded) return null
  if (failed) {
    return (
      <p role="status" className={styles.quiet} data-answered-failed="">
        {translate('actions.not_done')}
      </p>
    )
  }
  if (rows.length === 0) {
    return (
      <p className={styles.quiet} data-answered-empty="">
        {translate('your_vuzez.approvals.none')}
      </p>
    )
  }
  return (
    <ul data-answered="">
      {rows
        .toSorted((a, b) => decidedAt(b) - decidedAt(a))
        .map((row) => (
          <AnsweredApprovalRow key={row.approval_id} row={row} />
        ))}
    </ul>
  )
}

const toolTitle = (name: string): string =>
  toolEffect(name) ?? (readableId(name) || translate('your_vuzez.approvals.tool'))

function AnsweredApprovalRow({ row }: { row: ListedApproval }) {
  const [isOpen, setOpen] = useState(false)
  const details = useId()
  const outcome = valueIn(outcomes, row.outcome) ?? 'unavailable'
  const Mark = valueIn(marks, outcome) ?? MinusIcon
  const word = translate(`your_vuzez.approvals.${outcome}`)
  const at = decidedAt(row)
  return (
    <li data-approval={row.approval_id} data-outcome={outcome}>
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={isOpen ? details : undefined}
        className={styles.row}
        onClick={() => setOpen(!isOpen)}
      >
        <Mark size={14} />
        <span>
          <span className="cut">{toolTitle(row.tool_name)}</span>
          {row.summary && <small className="cut">{redactCredentials(row.summary)}</small>}
          <small>
            {at ? translate('your_vuzez.approvals.line', { outcome: word, date: formatShortDate(at) }) : word}
          </small>
        </span>
      </button>
      {isOpen && <Details id={details} row={row} />}
    </li>
  )
}

function Details({ id, row: { tool_name, target, asked_at, decided_by } }: { id: string; row: ListedApproval }) {
  const asked = parseTime(asked_at)
  const decider = deciders.find((one) => one === decided_by)
  return (
    <dl id={id} className={styles.details}>
      <dt>{translate('your_vuzez.approvals.tool')}</dt>
      <dd>
        <code>{tool_name}</code>
      </dd>
      {target && (
        <>
          <dt>{translate('your_vuzez.approvals.target')}</dt>
          <dd>
            <code>{redactCredentials(target)}</code>
          </dd>
        </>
      )}
      {asked !== null && (
        <>
          <dt>{translate('your_vuzez.approvals.asked')}</dt>
          <dd>{`${formatShortDate(asked)}, ${formatClockTime(asked)}`}</dd>
        </>
      )}
      {decider && (
        <>
          <dt>{translate('your_vuzez.approvals.by')}</dt>
          <dd>{translate(`your_vuzez.approvals.by.${decider}`)}</dd>
        </>
      )}
    </dl>
  )
}
