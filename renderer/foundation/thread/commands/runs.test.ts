/*
 * Runs the agent commands against a fake host and checks three things: the outcome a person would
 * see, the agents left in the store, and the requests sent. `tell` feeds Engine events into the
 * store, `fake.answers` sets what the host replies, and `ends` lets the pauses between tries pass.
 * `short` flattens an outcome to one line, so each table row can name it as a string.
 */
import { expect, test } from 'vitest'
import type { RequestResult } from '#core/records/requests.ts'
import { lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { converse, notSent, short } from './testing/converse.ts'

const run = { spec: { worker_id: 'w1', run_id: 'run1' }, status: 'cancelled', owner_session_id: 'thr_1' }

test.each<[number | undefined, RequestResult, string]>([
  [undefined, ok(run), 'stopped'],
  [undefined, ok({}, 204), `${notSent} | again`],
  [undefined, refusal(409), 'elsewhere | Stop it from the session that started it.'],
  [undefined, refusal(404), 'unknown | This agent is no longer running here.'],
  [1, ok(), 'stopping'],
  [1, refusal(409, 'stop_target_not_running'), 'stopped'],
  [1, refusal(422), 'unknown | This agent is no longer running here.'],
])('stopping an agent (people: %s) that meets %j', async (shared, answer, expected) => {
  // `shared` undefined makes a local conversation and 1 a shared one, where a bare 200 means no
  // more than "stopping".
  const { fake, commands, ends, tell, sent } = converse({ shared })
  expect(short(await commands.stopRun('w1'))).toBe('unknown | This agent is no longer running here.')
  tell('agent.spawned', { agent_id: 'w1', run_id: 'run1' })
  fake.answers = () => answer
  expect(short(await ends(commands.stopRun('w1')))).toBe(expected)
  // Emptied in place, so the count below covers just the press after the agent completed: it must
  // end as "stopped" without a request.
  sent.length = 0
  tell('agent.completed', { agent_id: 'w1', worker_status: 'completed' })
  expect([short(await commands.stopRun('w1')), sent.length]).toEqual(['stopped', 0])
})

test.each<[RequestResult, string, string[]]>([
  [ok({ agent_id: 'w7' }), 'started | w7', ['w7']],
  [ok({}, 202), 'queued', ['start:vl-key-1']],
  [lost, `${notSent} | again`, ['start:vl-key-1']],
  [refusal(404), 'not_available | Update Ridavuz to do this.', []],
])('an agent that is started and meets %j', async (answer, expected, agents) => {
  const { fake, commands, ends, store } = converse()
  fake.answers = () => answer
  const member = { memberId: 'm', displayName: 'Scout', prompt: 'Go', fleet: {} }
  expect(short(await ends(commands.startMember(member)))).toBe(expected)
  // Until an agent id is known, the row is kept under `start:` and the operation key; a lost
  // answer leaves it there.
  expect([...store.getState().agents.keys()]).toEqual(agents)
  await expect(commands.startMember({ ...member, prompt: '' })).rejects.toThrow()
})

test('what an agent found is given when it is this conversation’s, and not without end', async () => {
  const local = converse()
  // One character over the limit of 64,000, so the text is cut and marked.
  local.fake.answers = () => ok({ ...run, result_summary: 'x'.repeat(64_001), error: null })
  expect(await local.commands.memberOutput('run1')).toEqual({ text: 'x'.repeat(64_000), error: '', truncated: true })
  expect(await local.commands.memberOutput('other')).toBeNull()
  const shared = converse({ shared: 1, accountId: 'ann' })
  const member = { id: 'w1', runId: 'run1', result: 'Found', resultTruncated: false, error: '' }
  const answer = { threadId: 'c1', runtimeThreadId: 'thr_9', result: { thread_id: 'thr_9', member } }
  shared.fake.answers = () => ok(answer)
  expect(await shared.commands.memberOutput('w1')).toEqual({ text: 'Found', error: '', truncated: false })
  // The answer now names `thr_8` inside and `thr_9` outside, and such a mismatch must give
  // nothing.
  answer.result.thread_id = 'thr_8'
  expect(await shared.commands.memberOutput('w1')).toBeNull()
})
