/**
 * All that is worked on. Nothing here is asked for at rest: the lists are read when the page opens, when a conversation
 * begins, ends or asks, when the person comes back, and again and again only while somebody is at work.
 */
import { useEffect, useState } from 'react'
import type { AgentRun } from '#core/engine/agentRuns.ts'
import { useFleetRuns } from '#renderer/foundation/fleet/runs.ts'
import { pendingApprovals, subagentGroup, subagentRunOf } from '#renderer/foundation/fleet/work.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { useWorkRows } from './useWorkRows.ts'

const none: readonly never[] = []
const gap = 1500

const readAgents = ({ runs }: { runs: AgentRun[] }) => runs.map(subagentRunOf)

export type Work = ReturnType<typeof useWork>

export function useWork(refreshes: number) {
  const standing = useApp(({ conversations }) =>
    conversations.map(({ id, row, needId, ended }) => `${id} ${row.state} ${needId} ${ended?.token}`).join(),
  )
  const seq = `${refreshes} ${standing}`
  const [isBusy, setBusy] = useState(false)
  const here = useWorkRows(refreshes)
  const agents = usePolledEngineResource(
    'GET /v1/agent-runs',
    {},
    {
      ...{ view: readAgents, seq, gap, poll: isBusy ? 5000 : null },
    },
  ).data
  const approvals = usePolledEngineResource(
    'GET /v1/approvals',
    {},
    {
      ...{ view: pendingApprovals, seq, gap, poll: isBusy ? 3000 : null },
    },
  ).data
  const fleetRuns = useFleetRuns(seq).runs

  const isAtWork =
    here.rows.some(({ state }) => state === 'running' || state === 'stopping') ||
    (agents ?? none).some((run) => subagentGroup(run) === 'working')
  useEffect(() => setBusy(isAtWork), [isAtWork])
  return { ...here, agentRuns: agents ?? none, approvals: approvals ?? none, fleetRuns: fleetRuns ?? none }
}
