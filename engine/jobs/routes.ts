/*
 * Answers requests for jobs: lists them and their operations, starts one and ends one. What runs
 * goes through `jobs`, what is kept is read from the store with the queries of kept.ts, and
 * records.ts gives both the shape that callers get. The agent's own commands stand in the same
 * list, so ending one by name tries the jobs first and these after. The lists and the look-up by
 * key wait for `settleDead` before they read the store.
 */
import { jobLines, JobPurpose, operationLines } from '#core/engine/jobs.ts'
import { answers } from '#engine/http/answers.ts'
import { fields, ok, problem, type Route, text } from '#engine/http/route.ts'
import type { Store } from '#engine/store/store.ts'
import { findFolder } from '#engine/threads/routes/turns.ts'
import { noThread, refuseWhenFull } from '#engine/threads/routes/needs.ts'
import { loadThread } from '#engine/threads/threads.ts'
import type { Clock } from '#core/clock.ts'
import { agentCommands } from './agentCommands.ts'
import type { Jobs } from './jobs.ts'
import { jobByKey, listJobs, listOperations } from './kept.ts'
import { jobOf, operationOf, startAnswerOf } from './records.ts'
import type { RunningCommands } from './runningCommands.ts'

export interface JobRoutesNeeds {
  jobs: Jobs
  store: Store
  clock: Clock
  /** Where conversations work that name no folder. */
  workspace: string
  isTrusted(folder: string): Promise<boolean>
  commands: Pick<RunningCommands, 'stop'>
}

const longestCommand = 1_000_000

export function jobRoutes(needs: JobRoutesNeeds): Route[] {
  const { jobs, store, clock } = needs

  async function list(thread: string | null) {
    await jobs.settleDead()
    // Taken once, so that every elapsed time in one answer is measured up to the same moment.
    const now = clock.now()
    return store.read((sql) => ({
      jobs: [
        ...listJobs(sql, thread).map((job) => jobOf(jobs.current(job), now, jobs.runsHere(job.id))),
        ...agentCommands(sql, thread, now, store.alive.id),
      ],
    }))
  }

  async function operations(thread: string | null) {
    await jobs.settleDead()
    const all = store.read((sql) => listOperations(sql, thread))
    // No `current` here: `listOperations` leaves the output empty, and an operation doesn't show
    // any.
    return { operations: all.map((job) => operationOf(job, jobs.place)) }
  }

  return answers(
    { ...jobLines, ...operationLines },
    {
      'GET /v1/jobs': async () => ok(await list(null)),
      'GET /v1/threads/{id}/jobs': async ({ params: { id } }) => ok(await list(id)),
      'GET /v1/job-operations': async () => ok(await operations(null)),
      'GET /v1/threads/{id}/job-operations': async ({ params: { id } }) => ok(await operations(id)),
      async 'GET /v1/threads/{id}/job-operations/{key}'({ params: { id, key } }) {
        await jobs.settleDead()
        const job = store.read((sql) => jobByKey(sql, key))
        // Keys are looked up across all conversations, so this makes one that belongs to another
        // conversation look like one that is unknown.
        if (job?.thread !== id) return problem(404, 'job_operation_not_found', 'Nothing was started under this key.')
        return ok(startAnswerOf(jobs.current(job), jobs.place))
      },

      async 'POST /v1/threads/{id}/jobs'({ params: { id }, body }) {
        const request = readRequest(body)
        if (typeof request === 'string') return problem(400, 'invalid_job', request)
        const thread = store.read((sql) => loadThread(sql, id))
        if (!thread) return noThread()
        const workspace = thread.workspace ?? needs.workspace
        // The caller says which store and folder it means. If either is another one, the two
        // refusals below are skipped and `start` is told by `fits` instead.
        const fits = request.place === jobs.place && request.workspace === workspace
        const folder = findFolder(workspace)
        if (fits && !folder) return problem(422, 'workspace_missing', `The folder ${workspace} is not there.`)
        // These come with the folder, and so from whoever made it.
        const isForeign = request.purpose !== 'command' && !(folder && (await needs.isTrusted(folder)))
        if (fits && isForeign) return problem(403, 'workspace_untrusted', 'Trust this folder before its scripts run.')
        try {
          const job = await jobs.start({ ...request, threadId: id, fits })
          // `start` may give back what the key already stands for, even from another conversation.
          if (job.thread !== id) return problem(409, 'job_operation_taken', 'This key belongs to another conversation.')
          return ok(startAnswerOf(job, jobs.place))
        } catch (error) {
          return refuseWhenFull(error)
        }
      },

      async 'POST /v1/threads/{id}/jobs/{job}/kill'({ params: { id, job: name } }) {
        const job = await jobs.kill(id, name)
        if (job) return ok({ job: jobOf(job, clock.now(), jobs.runsHere(job.id)) })
        const find = () => store.read((sql) => agentCommands(sql, id, clock.now(), store.alive.id))
        // Read before it is stopped: the answer is this record with 'Killed' put in, without
        // waiting for the command to end.
        const command = find().find(({ job_id }) => job_id === name)
        if (!command) return problem(404, 'job_not_found', 'This has ended already.')
        // `stop` knows only what runs in this Engine, so one that is listed but runs elsewhere
        // gives false.
        if (!needs.commands.stop(name)) return problem(409, 'job_elsewhere', 'Stop the conversation to end this.')
        return ok({ job: { ...command, status: 'Killed' } })
      },
    },
  )
}

/** Answers a text when it can't be run. */
function readRequest(body: Record<string, unknown>) {
  const { command, timeout_ms: timeoutMs, env, purpose, operation_key, expected_store_id, expected_workspace } = body
  const [key, place, workspace] = [operation_key, expected_store_id, expected_workspace].map(text)
  const variables = Object.entries(fields(env))
  const wanted = JobPurpose.safeParse(purpose)
  if (typeof command !== 'string' || !command.trim() || command.length > longestCommand) return 'Which command?'
  // This takes no text and no fraction: '5' and 1.5 are refused, so `Number` is there just for the
  // types.
  if (!Number.isSafeInteger(timeoutMs) || Number(timeoutMs) < 1) return 'How long may it take?'
  // A process gets each as name=value ended by a zero, so a name can hold neither sign and a value
  // no zero.
  if (!variables.every(([name, value]) => /^[^=\0]+$/.test(name) && typeof value === 'string' && !value.includes('\0')))
    return 'Its variables have to be texts.'
  if (!wanted.success || !key || key.length > 256 || !place || !workspace || command.includes('\0'))
    return 'This is no request for a job.'
  return {
    ...{ command, key, place, workspace, purpose: wanted.data, timeoutMs: Number(timeoutMs) },
    env: Object.fromEntries(variables) as Record<string, string>,
  }
}
