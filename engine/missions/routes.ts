/*
 * Serves the HTTP routes that create missions, start and stop them, steer their workers and report
 * on both. Lookups load the mission and shape the answer inside one store read. Running work is
 * changed through `missions`, and the answer is then built from a fresh read. Creating a mission
 * saves it as pending and starts nothing, so a call to the start route has to follow. The same
 * data is told in two forms: as fleet runs with tasks and workers, and as agent runs, where a
 * mission and the attempts at its tasks are entries of one list.
 */
import { agentRunLines } from '#core/engine/agentRuns.ts'
import {
  fleetRunLines,
  type FleetWorker,
  fleetWorkerLines,
  NewFleetRun,
  savedSessionLines,
} from '#core/engine/fleet.ts'
import type { Clock } from '#core/clock.ts'
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route } from '#engine/http/route.ts'
import type { ThreadSummary } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { newId } from '#engine/threads/ids.ts'
import { leaderOf } from '#engine/threads/helpers.ts'
import { findFolder } from '#engine/threads/routes/turns.ts'
import { loadThread } from '#engine/threads/threads.ts'
import {
  findWorker,
  lastAttempt,
  loadMission,
  type Mission,
  missionsIn,
  missionsOf,
  missionsSince,
  saveMission,
} from './kept.ts'
import { type Missions, specialistFor } from './missions.ts'
import type { Manner, Profiles } from './profiles.ts'
import { countsOf, showEvidence, showMembers, showMission, showReceipts, showWorker, showWorkers } from './shown.ts'
import { agentRuns } from './tell.ts'

export interface MissionRoutesNeeds {
  store: Store
  clock: Clock
  /** The folder of this Engine, as a real path. */
  workspace: string
  missions: Missions
  profiles?: Pick<Profiles, 'find'> | undefined
}

/**
 * Caps the list of fleet runs and the list of recent agent runs. Agent runs asked for by
 * `thread_id` are read without this limit.
 */
const mostListed = 50
const mostTasks = 64
const aDay = 24 * 3_600_000

const noMission = () => problem(404, 'fleet_run_not_found', 'This mission no longer exists.')
const noWorker = () => problem(404, 'fleet_worker_not_found', 'This worker no longer exists.')
const refused = (message: string) => problem(400, 'fleet_run_refused', message)

/** Inside the folder, without a way out. */
const isWithin = (path: string) => !/^(?:[/\\]|[A-Za-z]:)|\0/.test(path) && !path.split(/[/\\]/).includes('..')

/**
 * Picks the four fields a task keeps and drops empty optional ones. The result is stored in the
 * mission, so a worker's manner is what the profile said when the mission was created.
 */
const mannerOf = ({ instructions, model, provider, reasoning_effort }: Manner): Manner => ({
  instructions,
  ...(model && { model }),
  ...(provider && { provider }),
  ...(reasoning_effort && { reasoning_effort }),
})

export function missionRoutes({ store, clock, workspace, missions, profiles }: MissionRoutesNeeds): Route[] {
  // Loads the mission and tells about it within the same read. `tell` never sees a missing
  // mission: that ends here as a 404.
  const show = <Body>(id: string, tell: (sql: Sql, mission: Mission) => Answer<Body>): Answer<Body> =>
    store.read((sql) => {
      const mission = loadMission(sql, id)
      return mission ? tell(sql, mission) : noMission()
    })

  /** Where a conversation has a worktree of its own, its workers go there too: its review shows what they change. */
  function placeFor(leader: ThreadSummary | null): string {
    // Takes what `findFolder` makes of the leader's workspace, or else the raw value. That place
    // counts when it has the same repository root as this Engine's folder. Without a leader, or
    // with a folder of another repository, the mission works in `workspace`.
    const theirs = findFolder(leader?.workspace) || leader?.workspace
    return theirs && worktreeRepoRoot(theirs) === worktreeRepoRoot(workspace) ? theirs : workspace
  }

  // Shared by interrupt, stop and restart. The method arrives detached from `missions` and is
  // called without a receiver, so these three must not rely on `this`.
  async function act(worker: string, how: Missions['restart']): Promise<Answer<FleetWorker>> {
    const did = await how(worker)
    if (did === 'gone') return noWorker()
    if (did === 'busy')
      return problem(409, 'fleet_worker_busy', 'This worker is answering you. Wait until it has ended.')
    // Reads again after the wait, because the worker may have changed or gone while `how` was at
    // work.
    return store.read((sql) => {
      const found = findWorker(sql, worker)
      if (!found) return noWorker()
      const { mission, task, attempt } = found
      // Tells of the newest attempt, not necessarily the one asked for. If a restart added an
      // attempt, the answer carries the new worker id, and a client has to go on with that one.
      return ok<FleetWorker>(showWorker(sql, mission, task, lastAttempt(task) ?? attempt))
    })
  }

  /** One agent of a conversation: a mission, or one of its workers. */
  const findRun = (sql: Sql, id: string) => {
    // The id may be that of a mission or of an attempt. An attempt leads to its mission, whose
    // full list of agents is then searched for the entry.
    const mission = loadMission(sql, id) ?? findWorker(sql, id)?.mission
    const run = mission && agentRuns(sql, mission).find(({ spec }) => spec.run_id === id || spec.worker_id === id)
    return run && mission ? { mission, run } : null
  }
  const noRun = () => problem(404, 'agent_run_not_found', 'This agent no longer exists.')

  return answers(
    { ...agentRunLines, ...fleetRunLines, ...fleetWorkerLines, ...savedSessionLines },
    {
      'GET /v1/agent-runs': ({ query }) =>
        store.read((sql) => {
          const thread = query.get('thread_id')
          // The start of the window is an ISO string like the mission's own times. It matters only
          // when no `thread_id` is given.
          const since = new Date(clock.now() - aDay).toISOString()
          const found = thread ? missionsOf(sql, thread) : missionsSince(sql, since, mostListed)
          // A mission that was created but never started has no `started_at` and is left out, so
          // it doesn't appear as an agent yet.
          return ok({ runs: found.flatMap((mission) => (mission.started_at ? agentRuns(sql, mission) : [])) })
        }),
      'GET /v1/agent-runs/{run}': ({ params: { run } }) =>
        store.read((sql) => {
          const found = findRun(sql, run)
          return found ? ok(found.run) : noRun()
        }),
      async 'POST /v1/agent-runs/{run}/cancel'({ params: { run } }) {
        const found = store.read((sql) => findRun(sql, run))
        if (!found) return noRun()
        // The mission's own entry has the mission's id as its `run_id`, while a worker's entry has
        // the id of its attempt. Cancelling the first stops the whole mission, the second just
        // that worker.
        const isMission = found.run.spec.run_id === found.mission.id
        await (isMission ? missions.stop(found.mission.id) : missions.stopWorker(found.run.spec.worker_id))
        // `found` is a picture from before the stop, so the status has to come from a new read.
        // With `completed_at_ms` set the answer is 200, otherwise 202.
        const now = store.read((sql) => findRun(sql, run))
        // Who is at work needs a moment to end.
        return now ? { ...ok(now.run), status: now.run.completed_at_ms ? 200 : 202 } : noRun()
      },

      'GET /v1/fleet/runs': ({ query }) =>
        store.read((sql) => {
          const found = missionsIn(sql, { folder: workspace, thread: query.get('thread_id') }, mostListed)
          return ok({ runs: found.map(showMission) })
        }),
      async 'POST /v1/fleet/runs'({ body }) {
        const read = NewFleetRun.safeParse(body)
        if (!read.success) return refused('The mission can’t be read.')
        const { name, labels, roles, max_workers, workflow, coordinator_thread_id: given } = read.data
        // Tasks are kept beside the workflow, where they gain a status and attempts. What is
        // stored as `workflow` therefore has no tasks in it.
        const { tasks, ...flow } = workflow
        if (!tasks.length || tasks.length > mostTasks) return refused(`A mission has 1 to ${mostTasks} tasks.`)
        // Tasks are looked up by id later on, for instance for evidence, so ids must be unique.
        // The ids a, b, a make a set of 2 for 3 tasks and are refused.
        if (new Set(tasks.map(({ id }) => id)).size < tasks.length) return refused('Two tasks have the same id.')
        const unclear = tasks.find((task) => !task.instructions.trim())
        if (unclear) return refused(`${unclear.name} has nothing to do.`)
        // A task without a `workspace` passes, as the part after `&&` is then undefined. An empty
        // list of paths passes too. `src/a` is accepted; `/etc`, `C:\x` and `a/../b` are refused,
        // the last one because any `..` segment counts, even where the path would end up inside.
        const astray = tasks.find((task) => !task.workspace?.writable_paths.every(isWithin) && task.workspace)
        if (astray) return refused(`The paths of ${astray.name} lie outside the folder.`)
        const manners = new Map<string, Manner>()
        for (const { name, worker } of tasks) {
          // `member:abc` gives the id `abc`. Other profiles give undefined, need no lookup here
          // and are left to `specialistFor` below. When the Engine has no `profiles` at all, a
          // `member:` profile is refused as missing.
          const id = /^member:(.+)$/.exec(worker.agent_profile ?? '')?.[1]
          const profile = id && (await profiles?.find(id))
          if (id && !profile) return refused(`The profile of ${name} is no longer there.`)
          // The key is the whole `agent_profile` with its prefix, since the tasks are matched by
          // that same string when the mission is built. Tasks with the same profile share one
          // entry.
          if (profile) manners.set(worker.agent_profile!, mannerOf(profile))
        }
        const at = new Date(clock.now()).toISOString()
        // Profiles were awaited before this point because the callback here runs without waiting.
        // The specialists and the conversation are checked in the same write that saves the
        // mission.
        return store.write((sql) => {
          const lost = tasks.find(({ worker }) => specialistFor(sql, worker.agent_profile) === undefined)
          if (lost) return refused(`The Vuzez of ${lost.name} is no longer there, or works through an agent program.`)
          // Who works for another one has nobody of their own.
          const thread = given === undefined ? null : leaderOf(sql, given)
          // Without a `coordinator_thread_id` the mission belongs to no conversation and `thread`
          // stays null. A conversation that was named but can't be loaded is an error.
          const leader = thread === null ? null : loadThread(sql, thread)
          if (thread !== null && !leader) return refused('The conversation no longer exists.')
          // Starts out as pending, with every task enqueued and without attempts. `started_at` is
          // left unset until the mission is started.
          const mission: Mission = {
            ...{ id: newId('mission'), thread, folder: workspace, workspace: placeFor(leader) },
            ...{ status: 'pending', runner: null, updated_at: at },
            ...{ name: name.trim() || 'Mission', labels, workflow: flow, roles: roles.map((role) => role.name) },
            ...{ max_workers, agent_id: newId('agent'), created_at: at },
            tasks: tasks.map(({ worker, workspace: reach, ...task }) => ({
              ...task,
              ...worker,
              manner: manners.get(worker.agent_profile ?? ''),
              writable_paths: reach?.writable_paths,
              status: 'enqueued',
              attempts: [],
            })),
          }
          saveMission(sql, mission)
          return { ...ok({ execution: 'awaiting_start', run: showMission(mission), warnings: [] }), status: 201 }
        })
      },
      'GET /v1/fleet/runs/{id}': ({ params: { id } }) => show(id, (_, mission) => ok(showMission(mission))),
      async 'POST /v1/fleet/runs/{id}/start'({ params: { id } }) {
        const isNew = await missions.start(id)
        return show(id, (_, mission) => {
          // Starting a mission that is already running is answered like a fresh start, so a client
          // may repeat the call. When nothing was started and the mission isn't running, the
          // answer is 409.
          if (!isNew && mission.status !== 'running') {
            return problem(409, 'fleet_run_over', 'This mission is over. Restart the workers that are to go on.')
          }
          const { running, queued } = countsOf(mission)
          // Relies on a rule of the records: a leased task has at least one attempt, and its last
          // one is the worker at work.
          const workers = mission.tasks.flatMap((task) => (task.status === 'leased' ? lastAttempt(task)!.id : []))
          return ok({
            ...{ run_id: id, action: 'start', execution: 'scheduled', target: 'this_computer' },
            ...{ leased: running, queued, worker_ids: workers },
          })
        })
      },
      async 'POST /v1/fleet/runs/{id}/stop'({ params: { id } }) {
        // An unknown mission may have nothing to stop. The 0 is then not seen, as `show` answers
        // 404.
        const stopped = (await missions.stop(id)) ?? 0
        return show(id, (_, mission) => ok({ run_id: id, action: 'stop', stopped, status: countsOf(mission) }))
      },
      'GET /v1/fleet/runs/{id}/workers': ({ params: { id } }) =>
        show(id, (sql, mission) => ok({ workers: showWorkers(sql, mission) })),
      'GET /v1/fleet/runs/{id}/receipts': ({ params: { id } }) =>
        show(id, (sql, mission) => ok({ receipts: showReceipts(sql, mission) })),
      'GET /v1/fleet/runs/{id}/receipts/{task}/evidence': ({ params: { id, task } }) =>
        show(id, (_, mission) => {
          const evidence = showEvidence(mission, task)
          return evidence ? ok(evidence) : problem(404, 'evidence_not_found', 'No command has checked this task.')
        }),
      'GET /v1/fleet/runs/{id}/membership': ({ params: { id } }) => show(id, (_, mission) => ok(showMembers(mission))),

      'POST /v1/fleet/workers/{id}/interrupt': ({ params: { id } }) => act(id, missions.interrupt),
      'POST /v1/fleet/workers/{id}/stop': ({ params: { id } }) => act(id, missions.stopWorker),
      'POST /v1/fleet/workers/{id}/restart': ({ params: { id } }) => act(id, missions.restart),

      /** A session is kept as its conversation. */
      'POST /v1/sessions/{id}/resume-thread': ({ params: { id } }) =>
        store.read((sql) => loadThread(sql, id))
          ? ok({ thread_id: id })
          : problem(404, 'session_not_found', 'This conversation no longer exists.'),
    },
  )
}
