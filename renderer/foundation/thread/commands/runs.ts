/** Agents that work beside the conversation: starting and stopping them, and reading what they found. */
import type { RequestEnvelope } from '#core/records/requests.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { codeOf, isDone } from '#renderer/foundation/failure/failure.ts'
import type { CommandOutcome, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { AgentRun } from '#renderer/foundation/wire/engine.ts'
import { read } from '#renderer/foundation/wire/fields.ts'
import { RemoteOperationResult } from '#renderer/foundation/wire/remote.ts'
import { MemberStartBody, MemberStarted } from '#renderer/foundation/wire/requests.ts'
import { ending, type Frame } from './frame.ts'

const longestResult = 64_000
const longestError = 4000

export function createRunCommands(frame: Frame) {
  const { host, store, isShared, threadId, mintKey, accountId } = frame
  const runPath = (runId: string) => `/v1/agent-runs/${encodePathSegment(runId)}`

  async function outputOfComputer(runId: string) {
    const request = frame.operate({ kind: 'inspect', request: { resource: 'member-result', runId } })
    const { status, body } = await host.request(request)
    const answer = status === 200 ? read(RemoteOperationResult, body) : null
    const { member, thread_id } = answer?.result ?? {}
    const isOurs =
      answer?.threadId === store.getState().conversationId &&
      answer?.runtimeThreadId &&
      thread_id === answer.runtimeThreadId
    if (!isOurs || !member || (member.id !== runId && member.runId !== runId)) return null
    return { text: member.result, error: member.error, truncated: member.resultTruncated }
  }

  return {
    async stopRun(agentKey) {
      const agent = store.getState().agents.get(agentKey)
      const runId = agent?.runId ?? agent?.agentId
      if (!agent || !runId) return ending('unknown', 'outcome.unknown_run')
      if (agent.completed) return ending('stopped')

      const stopping = () => {
        store.dispatch({ type: 'agent.stopping', key: agentKey })
        return ending('stopping')
      }
      return frame.runKeyed(`stop:${runId}`, (key, retry) =>
        frame.carryOut({
          request: () =>
            isShared
              ? frame.operate({ kind: 'stop', request: { agentRunId: runId } }, key)
              : { target: 'engine', method: 'POST', path: `${runPath(runId)}/cancel`, operationKey: key },
          retry,
          done({ status, body }) {
            if (isShared || status === 202) return stopping()
            if (status !== 200) return undefined
            const run = read(AgentRun, body)
            store.dispatch(run ? { type: 'agent.run', run } : { type: 'agent.stopping', key: agentKey })
            return ending('stopped')
          },
          refused(answer) {
            const { status } = answer
            if (isShared && status === 409 && codeOf(answer) === 'stop_target_not_running') return ending('stopped')
            if (status === 404 || (isShared && status === 422)) return ending('unknown', 'outcome.unknown_run')
            return status === 409 ? ending('elsewhere', 'outcome.stop_elsewhere') : undefined
          },
        }),
      )
    },

    async startMember({ memberId, displayName, prompt, fleet, title = null }) {
      if (isShared) return ending('not_available', 'outcome.not_allowed')
      const operationKey = mintKey()
      const body = MemberStartBody.parse({
        operation_key: operationKey,
        member_id: memberId,
        display_name: displayName,
        prompt,
        fleet,
      })
      const request = (): RequestEnvelope => ({
        target: 'engine',
        method: 'POST',
        path: frame.thread('members'),
        body,
        operationKey,
      })
      const start = async (): Promise<CommandOutcome> => {
        store.dispatch({ type: 'agent.starting', operationKey, name: displayName, title })
        return frame.carryOut({
          request,
          retry: start,
          done({ status, body }) {
            if (status === 202) return ending('queued')
            const agentId = status === 200 && read(MemberStarted, body)?.agent_id
            if (!agentId) return undefined
            store.dispatch({ type: 'agent.started', operationKey, agentId })
            return { kind: 'started', message: null, agentId }
          },
          // Without an answer it may have been started, so it stays.
          failed(answer) {
            if (answer) store.dispatch({ type: 'agent.start_failed', operationKey })
          },
          refused: ({ status }) =>
            status === 404 || status === 405 ? ending('not_available', 'outcome.needs_update') : undefined,
        })
      }
      return start()
    },

    async memberOutput(runId) {
      if (isShared) return accountId ? outputOfComputer(runId) : null
      const answer = await host.request({ target: 'engine', method: 'GET', path: runPath(runId) })
      const run = isDone(answer) ? read(AgentRun, answer.body) : null
      if (run?.owner_session_id !== threadId || ![run.spec.worker_id, run.spec.run_id].includes(runId)) return null
      const [text, error] = [run.result_summary, run.error].map((value) => (typeof value === 'string' ? value : ''))
      return {
        text: text!.slice(0, longestResult),
        error: error!.slice(0, longestError),
        truncated: text!.length > longestResult,
      }
    },
  } satisfies Partial<ThreadCommands>
}
