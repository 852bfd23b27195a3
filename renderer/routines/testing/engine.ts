/** For tests: an Engine that knows routines, check-ins and tasks, and notes what it is asked to change. */
import { createWorld, type World } from '#renderer/foundation/state/testing/world.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'

type Fields = Record<string, unknown>

const hourMs = 3_600_000
/**
 * Counted from the moment of the call; a negative number lies in the past, so `inHours(-1)` is an
 * hour ago.
 */
export const inHours = (hours: number) => new Date(Date.now() + hours * hourMs).toISOString()

export const weekdays = 'FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;BYHOUR=8;BYMINUTE=0'

/**
 * `more` is spread last and wins over each default, `next_run_at` included. The id serves as the
 * name too unless `more` gives another.
 */
export const routine = (id: string, more: Fields = {}) => ({
  ...{ id, name: id, prompt: `Do ${id}`, rrule: weekdays, status: 'active', revision: 1, cwds: ['/work'] },
  next_run_at: inHours(5),
  ...more,
})

/**
 * Takes the id of the routine, not of the run: `runOf('a', 'failed')` has the id 'run a', the task
 * 'task a' and the `automation_id` 'a'.
 */
export const runOf = (id: string, status: string, more: Fields = {}) => ({
  ...{ id: `run ${id}`, automation_id: id, status, task_id: `task ${id}`, scheduled_for: inHours(-1) },
  ...more,
})

export function createRoutineWorld() {
  const world: World = createWorld()
  const engine = {
    routines: [] as Fields[],
    missed: [] as Fields[],
    checkIns: [] as Fields[],
    tasks: [] as Fields[],
    runs: [] as Fields[],
    /** What a change is answered with. */
    answer: (_line: string, _body: unknown): RequestResult | undefined => undefined,
    /** What the platform answers. */
    platform: (_request: RequestEnvelope): RequestResult | undefined => undefined,
    /** "METHOD path" with the body. */
    changes: [] as { line: string; body: Fields; key: string | undefined }[],
  }
  // Reads the fields of `engine` at each request, so a test can swap a list or an answer at any
  // time, also after the window is shown.
  world.answer = (line, request) => {
    const { target, method, body, operationKey } = request
    if (target === 'platform') return engine.platform(request)
    // Drops the method and the query: 'GET /v1/tasks?limit=5' becomes '/v1/tasks'.
    const path = line.split(' ')[1]!.split('?')[0]!
    if (!/^\/v1\/(automations|triggers|tasks)/.test(path)) return undefined
    // A change is noted before it is answered, so refused ones are in `changes` too. The lists
    // stay as they are; a test that wants to see the effect alters them itself.
    if (method !== 'GET') {
      engine.changes.push({ line, body: (body ?? {}) as Fields, key: operationKey })
      return engine.answer(line, body) ?? ok({ id: 'x', trigger_id: 'x', automation_id: 'x', fire_at: '' })
    }
    if (path === '/v1/automations') return ok(engine.routines)
    if (path === '/v1/automations/missed') return ok(engine.missed)
    if (path === '/v1/triggers') return ok(engine.checkIns)
    if (path === '/v1/tasks') return ok({ tasks: engine.tasks })
    // The same runs for whichever routine is asked about.
    if (path.endsWith('/runs')) return ok(engine.runs)
    // Comes last, as what is left is taken for a single routine, found by the id at the end of the
    // path. An unknown id gets an empty object and no failure.
    return ok(engine.routines.find(({ id }) => path.endsWith(`/${id}`)) ?? {})
  }
  // Adds `world` to the same object that the answers read from. A copy would cut a test's later
  // changes off from them.
  return Object.assign(engine, { world })
}
