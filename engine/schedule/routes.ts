/*
 * Answers the HTTP requests about automations, their runs, check-ins and tasks, straight from the
 * store. Reads and simple cancellations take a single read or write. Other changes go through act,
 * which prepares them outside the store, applies them in one write under the request's key, and
 * then asks the rounds to look at once. Automations are routines; their runs and the check-ins are
 * both tasks, told apart by whether a routine is named.
 */
import { type AutomationRun, automationLines, taskLines } from '#core/engine/automations.ts'
import type { Clock } from '#core/clock.ts'
import { answers, type Query } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route, type RouteRequest, text } from '#engine/http/route.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { findOperation, keyOf, once } from '#engine/threads/operations.ts'
import { loadThread, runningIn } from '#engine/threads/threads.ts'
import { requestStop } from '#engine/threads/stop.ts'
import { Refusal } from './check.ts'
import {
  addTask,
  allRoutines,
  latestTasks,
  loadRoutine,
  loadTask,
  removeRoutine,
  saveTask,
  type Task,
  tasksThat,
} from './kept.ts'
import type { createRoutines } from './routines.ts'
import { type createRounds, newTask } from './rounds.ts'
import { showRoutine, showRun, showTask, showTrigger } from './shown.ts'

export interface ScheduleRoutesNeeds {
  store: Store
  clock: Clock
  /** The folder of this Engine. */
  workspace: string
  routines: ReturnType<typeof createRoutines>
  rounds: ReturnType<typeof createRounds>
}

type Asked = Pick<RouteRequest, 'headers'> & { body: object }

/**
 * Null when the query names none; the routines get that as no expectation. "7" becomes 7.
 */
const revisionIn = (query: Query<'expected_revision'>) => {
  const given = query.get('expected_revision')
  return given === null ? null : Number(given)
}
/**
 * Keeps the number between 1 and 100: "250" gives 100, "-5" gives 1 and "2.6" gives 3. Zero and
 * what is no number fall back to the usual.
 */
const limitIn = (query: Query<'limit'>, usual: number) =>
  Math.min(100, Math.max(1, Math.round(Number(query.get('limit') ?? usual)) || usual))

/** Null clears it. */
const wordsOrNone = (value: unknown) => text(value)?.trim() || undefined
/**
 * All three keys are there even when undefined, so spreading this over a routine also clears a
 * provider that wasn't sent along.
 */
const modelIn = ({ model, model_provider, model_provider_id }: Record<string, unknown>) => ({
  model: wordsOrNone(model),
  model_provider: wordsOrNone(model_provider),
  model_provider_id: wordsOrNone(model_provider_id),
})

const noRoutine = () => problem(404, 'automation_not_found', 'This automation no longer exists.')
const noTask = () => problem(404, 'task_not_found', 'This task no longer exists.')
const noCheckIn = () => problem(404, 'trigger_not_found', 'This check-in no longer exists.')

export function scheduleRoutes({ store, clock, workspace, routines, rounds }: ScheduleRoutesNeeds): Route[] {
  /** Does it once for each key, tells why not, and begins at once what is due by it. */
  async function act<Body>(asked: Asked, prepare: () => Promise<(sql: Sql) => Body>): Promise<Answer<Body>> {
    // Looked up before prepare, which checks the present state and could refuse a repeated request
    // for what the first one did.
    const key = keyOf(asked)
    // What it has changed would now stand in its own way.
    const known = key && store.read((sql) => findOperation(sql, 'schedule', key))
    // A repeat gets the first answer as it was, and neither prepares nor starts a round.
    if (known) return known.answer as Answer<Body>
    try {
      // Checks may have to wait, for instance for trust in a folder, so they run before the write.
      // What they return is applied without waiting inside it.
      const change = await prepare()
      // The key counts again in here, as another request with the same one may have passed the
      // look above while this one was preparing. The answer is kept together with the change.
      const answer = await store.write((sql) => once(sql, 'schedule', key, '', () => ok<Body>(change(sql) as never)))
      // Waits two seconds at most. A beginning that takes longer goes on without holding up the
      // answer.
      await rounds.now()
      return answer
    } catch (error) {
      // A refusal is meant for the person and goes out with its words. Other errors are passed on
      // to the caller.
      if (error instanceof Refusal) return problem(422, 'routine_refused', error.message)
      throw error
    }
  }

  /** Answers how it stands by now. */
  async function begin(
    asked: Asked & { params: { id: string } },
    run: (sql: Sql, routine: string) => AutomationRun,
  ): Promise<Answer<AutomationRun>> {
    const { id } = asked.params
    const answer = await act(asked, async () => {
      // Rejects, for instance, once the folder is no longer trusted, before a task has been
      // written.
      await routines.mayRun(id)
      return (sql) => run(sql, id)
    })
    // The answer of act dates from before the round. Read again, the task may already be running
    // instead of queued, also when a repeated key brought back an old answer.
    const task = answer.status === 200 && store.read((sql) => loadTask(sql, answer.body!.id))
    return task ? list((sql) => showRun(sql, task)) : answer
  }

  // Not only for lists: it wraps whatever one read finds in a successful answer.
  const list = <Item>(find: (sql: Sql) => Item) => ok<Item>(store.read(find) as never)
  // A check-in is a task without a routine. The runs of automations have ids too, and must not be
  // shown or canceled as check-ins.
  const isOneOf = (task: Task | null): task is Task => task !== null && task.routine === null

  return answers(
    { ...automationLines, ...taskLines },
    {
      'GET /v1/automations': () => list((sql) => allRoutines(sql).map((one) => showRoutine(sql, one))),
      'POST /v1/automations': (asked) =>
        act(asked, async () => {
          const { body } = asked
          // Refused instead of ignored, so nobody believes that an automation was created with
          // these rights.
          if (body.allow_shell || body.trust_mode || body.auto_approve) {
            throw new Refusal('An automation runs no commands and approves nothing by itself.')
          }
          const destination = wordsOrNone(body.destination_thread_id)
          const thread = destination ? store.read((sql) => loadThread(sql, destination)) : null
          // Only the first folder counts. Without one it is that of the destination thread, and
          // without a thread that of this Engine.
          const [folder] = Array.isArray(body.cwds) ? body.cwds : []
          const routine = await routines.prepare({
            ...{ name: text(body.name) ?? '', prompt: text(body.prompt) ?? '', rrule: text(body.rrule) ?? '' },
            folder: text(folder) ?? thread?.workspace ?? workspace,
            ...(destination && { destination_thread_id: destination }),
            ...modelIn(body),
          })
          // Adds and shows within the same write, so the answer already sees the routine in the
          // store.
          return (sql) => {
            routines.add(sql, routine)
            return showRoutine(sql, routine)
          }
        }),
      'GET /v1/automations/missed': () =>
        list((sql) =>
          allRoutines(sql).flatMap(({ id, name, owed }) => (owed ? [{ automation_id: id, name, owed }] : [])),
        ),
      'GET /v1/automations/{id}': ({ params: { id } }) =>
        store.read((sql) => {
          const routine = loadRoutine(sql, id)
          return routine ? ok(showRoutine(sql, routine)) : noRoutine()
        }),
      'PATCH /v1/automations/{id}': (asked) =>
        act(asked, async () => {
          const { body } = asked
          // What isn't sent stays as it was, and so does a blank rule. For the destination and the
          // model the key itself decides: null clears them, a missing key leaves them alone. A
          // model replaces the providers with it.
          const change = await routines.edit(asked.params.id, revisionIn(asked.query), (before) => ({
            name: text(body.name) ?? before.name,
            prompt: text(body.prompt) ?? before.prompt,
            rrule: text(body.rrule)?.trim() || before.rrule,
            ...('destination_thread_id' in body && { destination_thread_id: wordsOrNone(body.destination_thread_id) }),
            ...('model' in body && modelIn(body)),
          }))
          return (sql) => showRoutine(sql, change(sql))
        }),
      'DELETE /v1/automations/{id}': ({ params: { id } }) =>
        store.write((sql) => {
          // Needs no key: a repeat finds nothing to remove and is answered with 404.
          if (!loadRoutine(sql, id)) return noRoutine()
          removeRoutine(sql, id)
          return ok({ deleted: true, id })
        }),
      'POST /v1/automations/{id}/pause': (asked) =>
        act(asked, async () => {
          const change = await routines.pause(asked.params.id, revisionIn(asked.query))
          return (sql) => showRoutine(sql, change(sql))
        }),
      'POST /v1/automations/{id}/resume': (asked) =>
        act(asked, async () => {
          const change = await routines.resume(asked.params.id, revisionIn(asked.query))
          return (sql) => showRoutine(sql, change(sql))
        }),
      'POST /v1/automations/{id}/run': (asked) => begin(asked, routines.run),
      'GET /v1/automations/{id}/runs': ({ params: { id }, query }) =>
        list((sql) => latestTasks(sql, id, limitIn(query, 20)).map((task) => showRun(sql, task))),
      'POST /v1/automations/{id}/missed/run': (asked) => begin(asked, routines.runMissed),
      'POST /v1/automations/{id}/missed/skip': (asked) =>
        act(asked, async () => (sql) => {
          // There is nothing to check beforehand, so all of it happens in the write.
          routines.skipMissed(sql, asked.params.id)
          return { skipped: true }
        }),

      'GET /v1/triggers': ({ query }) =>
        list((sql) => latestTasks(sql, null, limitIn(query, 50)).map((task) => showTrigger(sql, task))),
      'POST /v1/triggers': (asked) =>
        act(asked, async () => {
          const { body } = asked
          const prompt = text(body.message) ?? ''
          // What can't be read as a time becomes NaN here and is refused below, after the thread
          // and the message were looked at.
          const at = Date.parse(text(body.fire_at) ?? '')
          const thread = store.read((sql) => loadThread(sql, text(body.thread_id) ?? ''))
          if (!thread) throw new Refusal('This conversation no longer exists.')
          if (!prompt.trim()) throw new Refusal('A check-in needs a message.')
          if (Number.isNaN(at)) throw new Refusal('A check-in needs a time.')
          await routines.checkTarget(thread)
          const { id, workspace } = thread
          // Pending until a round finds its time reached. Rounds compare times as text, so any
          // offset must go: 09:00+01:00 is stored as 08:00 with a Z. A time already past is taken
          // too, and begins with the round that follows.
          const task = newTask(
            {
              ...{ routine: null, due: new Date(at).toISOString(), status: 'pending', prompt },
              ...{ workspace, destination_thread_id: id },
            },
            clock.now(),
          )
          return (sql) => {
            addTask(sql, task)
            return showTrigger(sql, task)
          }
        }),
      'GET /v1/triggers/{id}': ({ params: { id } }) =>
        store.read((sql) => {
          const task = loadTask(sql, id)
          return isOneOf(task) ? ok(showTrigger(sql, task)) : noCheckIn()
        }),
      /** One that was sent goes on: its task is what can be stopped. */
      'DELETE /v1/triggers/{id}': ({ params: { id } }) =>
        store.write((sql) => {
          const task = loadTask(sql, id)
          if (!isOneOf(task)) return noCheckIn()
          // Comes before the look at the status: once there is a turn, the message is in the
          // conversation, whether or not that turn has ended.
          if (task.turn_id) return problem(409, 'trigger_fired', 'This check-in was sent already.')
          // Already over without having been sent, so it is shown unchanged. Deleting twice is no
          // error.
          if (task.status !== 'pending' && task.status !== 'queued') return ok(showTrigger(sql, task))
          return ok(showTrigger(sql, cancel(sql, task)))
        }),

      'GET /v1/tasks': ({ query }) =>
        list((sql) => {
          // Running tasks come first, then queued ones, then the latest others. With a limit of 50
          // and 3 open tasks, at most 47 others follow.
          const limit = limitIn(query, 50)
          // A check-in may have been set long before.
          const open = (['running', 'queued'] as const).flatMap((are) => tasksThat(sql, are))
          const ids = new Set(open.map(({ id }) => id))
          // Undefined asks for the tasks of all, where null above means check-ins alone. Those
          // without a turn never began, and open ones are listed already.
          const others = latestTasks(sql, undefined, limit).filter(({ id, turn_id }) => turn_id && !ids.has(id))
          return { tasks: [...open, ...others].slice(0, limit).map((task) => showTask(sql, task)) }
        }),
      'GET /v1/tasks/{id}': ({ params: { id } }) =>
        store.read((sql) => {
          const task = loadTask(sql, id)
          return task && task.status !== 'pending' ? ok(showTask(sql, task)) : noTask()
        }),
      'POST /v1/tasks/{id}/cancel': ({ params: { id } }) =>
        store.write((sql) => {
          const task = loadTask(sql, id)
          // A check-in whose time hasn't come is no task to the person yet, so it is canceled
          // through its own route.
          if (!task || task.status === 'pending') return noTask()
          if (task.status === 'queued') return ok(showTask(sql, cancel(sql, task)))
          const { thread_id: thread = '', turn_id: turn = '' } = task
          // The thread is at work on another turn or on none, so there is nothing of this task to
          // stop. Without this a stop could hit somebody else's turn.
          if (runningIn(sql, thread)?.turn !== turn) return ok(showTask(sql, task))
          // This only asks for the stop. The task keeps its status for now and is marked as
          // stopped in the same write.
          requestStop(sql, thread, turn, new Date(clock.now()).toISOString())
          const stopped = { ...task, is_stopped: true }
          saveTask(sql, stopped)
          return ok(showTask(sql, stopped))
        }),
    },
  )

  // Expects a task that has not begun, which the callers check, and has to run inside their write
  // so that none can begin in between.
  function cancel(sql: Sql, task: Task): Task {
    const canceled: Task = { ...task, status: 'canceled', ended_at: new Date(clock.now()).toISOString() }
    saveTask(sql, canceled)
    return canceled
  }
}
