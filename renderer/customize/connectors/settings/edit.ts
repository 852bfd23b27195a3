/** What saving an edited connector would do, and what keeps it from being saved. */
import type { McpServerDetail } from '#core/engine/connectors.ts'
import {
  type ConnectorKind,
  canWriteTarget,
  connectorKind,
  connectorTargetText,
  type Destination,
  destinationFromTarget,
  isTargetValid,
  sameDestination,
} from './destination.ts'
import { isPendingPair, mergePairRows, type PairIssue, type PairRow, pairRowsIssue, savedPairRows } from './pairs.ts'

export interface ConnectorEdit {
  /** As it was read last. */
  detail: McpServerDetail
  kind: ConnectorKind
  target: string
  /** The person has changed where it is. */
  touched: boolean
  env: readonly PairRow[]
  headers: readonly PairRow[]
}

export interface EditPlan {
  next: Destination
  retarget: boolean
  sendsEnv: boolean
  sendsHeaders: boolean
  issue: PairIssue | null
}

const targetOf = (detail: McpServerDetail) => ({ kind: connectorKind(detail), target: connectorTargetText(detail) })

export const beginEdit = (detail: McpServerDetail): ConnectorEdit => ({
  ...{ detail, ...targetOf(detail), touched: false },
  env: savedPairRows(detail.env_keys),
  headers: savedPairRows(detail.env_header_keys),
})

/** The same edit of a connector that is another one now. `env` and `headers` are the rows that are to stay. */
export const renewEdit = (edit: ConnectorEdit, detail: McpServerDetail): ConnectorEdit => ({
  ...edit,
  ...(!edit.touched && targetOf(detail)),
  detail,
  env: mergePairRows(edit.env, detail.env_keys),
  headers: mergePairRows(edit.headers, detail.env_header_keys),
})

/** Its command can only be replaced as a whole. */
export const isTargetFixed = ({ detail, kind, touched }: ConnectorEdit): boolean =>
  kind === 'command' && !touched && !canWriteTarget(detail)

const isChanged = (rows: readonly PairRow[], names: readonly string[]) =>
  rows.some(isPendingPair) || names.some((name) => !rows.some((row) => row.saved && row.name === name))

export function planEdit(edit: ConnectorEdit): EditPlan {
  const { detail, kind, target, touched, env, headers } = edit
  const next = destinationFromTarget(kind, target, detail)
  const retarget = touched && !sameDestination(detail, next)
  const sendsEnv = isChanged(env, detail.env_keys) || (retarget && detail.env_keys.length > 0)
  const sendsHeaders = isChanged(headers, detail.env_header_keys) || (retarget && detail.env_header_keys.length > 0)
  const plan = { next, retarget, sendsEnv, sendsHeaders }
  return { ...plan, issue: issueOf(edit, plan) }
}

export const isNothing = ({ retarget, sendsEnv, sendsHeaders }: EditPlan): boolean =>
  !retarget && !sendsEnv && !sendsHeaders

function issueOf(edit: ConnectorEdit, { retarget, sendsEnv, sendsHeaders }: Omit<EditPlan, 'issue'>): PairIssue | null {
  const { detail, kind, target, env, headers } = edit
  if (!isTargetFixed(edit) && !isTargetValid(kind, target)) {
    return { key: kind === 'command' ? 'connectors.edit.need_command' : 'connectors.edit.need_url' }
  }
  if (retarget && detail.has_bearer_token_env_var) return { key: 'connectors.edit.retarget_token' }
  const wrong = pairRowsIssue(env, 'env') ?? pairRowsIssue(headers, 'header')
  if (wrong) return wrong
  // Values are only ever replaced together, and what is saved can't be read to send it along.
  const kept = [...(sendsEnv ? env : []), ...(sendsHeaders ? headers : [])].find((row) => !isPendingPair(row))
  if (!kept) return null
  const key = retarget ? 'connectors.edit.retarget' : 'connectors.env.replace_all'
  return { key, vars: { name: kept.name }, row: kept.key }
}
