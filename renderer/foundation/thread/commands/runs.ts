/** Agents that work beside the conversation: starting and stopping them, and reading what they found. */
import { MemberStartBody } from '#core/engine/agentRuns.ts'
import { bodyOf, look, requestTo } from '#renderer/foundation/failure/ask.ts'
import { codeOf } from '#renderer/foundation/failure/failure.ts'
import type { CommandOutcome, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { read } from '#core/records/open.ts'
import { RemoteOperationResult } from '#renderer/foundation/wire/remote.ts'
import { ending, type Frame } from './frame.ts'

const cancelLine = 'POST /v1/agent-runs/{run}/cancel'
const startLine = 'POST /v1/threads/{id}/members'

/**
 * Both limits apply to results read from the local Engine; what a shared conversation's computer
 * returns is passed on as it came, with its own truncation mark.
 */
const longestResult = 64_000
const longestError = 4000

/**
 * Every command picks its route by `isShared`: shared conversations wrap the request with
 * `frame.operate`, local ones ask the Engine directly. The store keeps the agents' state, and
 * `frame` handles keys, tries and outcomes.
 */
export function createRunCommands(frame: Frame) {
  const { host, store, isShared, threadId, mintKey, accountId } = frame

  async function outputOfComputer(runId: string) {
    const request = frame.operate({ kind: 'inspect', request: { resource: 'member-result', runId } })
    const { status, body } = await host.request(request)
    const answer = status === 200 ? read(RemoteOperationResult, body) : null
    const { member, thread_id } = answer?.result ?? {}
    // The answer must be for the open conversation, and its member must belong to the same runtime
    // thread. The middle test matters: without it, two missing ids would be equal and pass.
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
      // An agent that came without a run id is addressed by its agent id; with neither, nothing
      // can be stopped.
      const runId = agent?.runId ?? agent?.agentId
      if (!agent || !runId) return ending('unknown', 'outcome.unknown_run')
      if (agent.completed) return ending('stopped')

      const stopping = () => {
        store.dispatch({ type: 'agent.stopping', key: agentKey })
        return ending('stopping')
      }
      // The key belongs to the run, so pressing stop again repeats the same operation and doesn't
      // begin another.
      return frame.runKeyed(`stop:${runId}`, (key, retry) =>
        frame.carryOut({
          request: () =>
            isShared
              ? frame.operate({ kind: 'stop', request: { agentRunId: runId } }, key)
              : requestTo(cancelLine, { params: { run: runId }, operationKey: key }),
          retry,
          done(answer) {
            // Here the stop has been accepted but not confirmed, so the agent is shown as
            // stopping. This also holds for a shared 200, whose body isn't read.
            if (isShared || answer.status === 202) return stopping()
            // Undefined leaves the outcome to `carryOut`; a local 204, for example, ends as not
            // sent with a retry.
            if (answer.status !== 200) return undefined
            const run = bodyOf(cancelLine, answer)
            store.dispatch(run ? { type: 'agent.run', run } : { type: 'agent.stopping', key: agentKey })
            return ending('stopped')
          },
          refused(answer) {
            const { status } = answer
            // This must come before the general 409 below, or an agent that has already ended
            // would be reported as one to stop elsewhere.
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
      // Throws on a body the schema doesn't allow, such as an empty prompt. It runs before the
      // first dispatch, so a rejected start leaves no agent in the store.
      const body = MemberStartBody.parse({
        operation_key: operationKey,
        member_id: memberId,
        display_name: displayName,
        prompt,
        fleet,
      })
      // Serves as its own retry. Key and body are fixed outside it, so a second try is the same
      // operation, and the dispatch brings back an agent that a failed try had removed.
      const start = async (): Promise<CommandOutcome> => {
        store.dispatch({ type: 'agent.starting', operationKey, name: displayName, title })
        return frame.carryOut({
          request: () => requestTo(startLine, { params: { id: threadId }, body, operationKey }),
          retry: start,
          done(answer) {
            // Queued means there is no agent id yet, so the entry stays under its operation key.
            if (answer.status === 202) return ending('queued')
            const agentId = answer.status === 200 && bodyOf(startLine, answer)?.agent_id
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
      const run = await look(host, 'GET /v1/agent-runs/{run}', { params: { run: runId } })
      // Callers may pass the worker's id or the run's. A run that wasn't found fails the first
      // comparison, so `run.spec` isn't read on nothing.
      if (run?.owner_session_id !== threadId || ![run.spec.worker_id, run.spec.run_id].includes(runId)) return null
      // Anything but a string, such as a null error, becomes empty text, which is why the
      // assertions below hold.
      const [text, error] = [run.result_summary, run.error].map((value) => (typeof value === 'string' ? value : ''))
      // `truncated` speaks of the text alone; a shortened error isn't marked. With 64,001
      // characters, 64,000 are returned and the mark is true.
      return {
        text: text!.slice(0, longestResult),
        error: error!.slice(0, longestError),
        truncated: text!.length > longestResult,
      }
    },
  } satisfies Partial<ThreadCommands>
}
