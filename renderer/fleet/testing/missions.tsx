/** For tests: an Engine with missions, and the board of one window on it. */
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { SessionFleetBoard } from '#renderer/fleet/board/SessionFleetBoard.tsx'
import type { RequestResult } from '#core/records/requests.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import '#renderer/shell/register.ts'

type Fields = Record<string, unknown>

/**
 * What is in `more` wins, but only at the top level: passing `labels` replaces the whole object,
 * and the goal with it.
 */
export const run = (id: string, lifecycle_status: string, more: Fields = {}) => ({
  ...{ id, name: `Mission ${id}`, lifecycle_status, labels: { goal: `Reach ${id}` } },
  workflow: { id: `mission-${id}`, kind: 'parallel' },
  ...more,
})

export const worker = (worker_id: string, status: string, more: Fields = {}) => ({
  ...{ worker_id, status, task_id: `task ${worker_id}`, role: worker_id },
  ...more,
})

/**
 * Builds the world and wires its `answer` to the returned object. Tests fill `runs`, `workers`,
 * `members` and `mail` at any time, since each request reads them anew.
 */
export function createFleetWorld() {
  const world = createWorld()
  const engine = {
    world,
    runs: [] as Fields[],
    workers: {} as Record<string, Fields[]>,
    members: [] as Fields[],
    mail: [] as Fields[],
    trusted: true,
    able: { fleet_run_create: true, fleet_local_target: true, fleet_mission_board: true } as Fields,
    /** Asked first; what it doesn't answer is answered as usual. */
    answer: (_line: string, _body: Fields): RequestResult | Promise<RequestResult> | undefined => undefined,
    /** What was to be changed, with what came with it. */
    changes: [] as { line: string; body: Fields }[],
  }
  world.answer = (line, { method, body }) => {
    const path = line.split(' ')[1]!.split('?')[0]!
    // `/v1/fleet/runs/a/board` gives `a` and `board`; `/v1/fleet/runs/a` leaves `below` undefined.
    // A path of another shape has no id, and goes unanswered unless a line before the check for
    // `id` takes it.
    const [, id = '', below] = /^\/v1\/fleet\/runs\/([^/]+)(?:\/(.+))?$/.exec(path) ?? []
    // Noted before `engine.answer` is asked, so a change that a test refuses is on the list too.
    if (method !== 'GET' && path.startsWith('/v1/fleet/')) {
      engine.changes.push({ line, body: (body ?? {}) as Fields })
    }
    const own = engine.answer(line, (body ?? {}) as Fields)
    if (own) return own
    if (path === '/v1/runtime/info') return ok({ capabilities: engine.able })
    if (path === '/v1/workspace/status') return ok({ workspace: world.folder, workspace_trusted: engine.trusted })
    // Has to come before the plain list, which has the same path and doesn't look at the method.
    // The new run goes to the front, and fields of the body replace the defaults.
    if (path === '/v1/fleet/runs' && method === 'POST') {
      const made = { ...run('made', 'pending'), ...(body as Fields) }
      engine.runs.unshift(made)
      return ok({ execution: 'awaiting_start', run: made }, 201)
    }
    if (path === '/v1/fleet/runs') return ok({ runs: engine.runs })
    if (path.startsWith('/v1/fleet/workers/')) return ok(worker('w', 'offline'))
    if (!id) return undefined
    if (below === 'workers') return ok({ workers: engine.workers[id] ?? [] })
    if (below === 'receipts') return ok({ receipts: [] })
    if (below === 'membership') return ok({ run_id: id, coordinator: null, workers: engine.members })
    if (below === 'board' && method === 'GET') {
      // Sequences count from 1, so the last one equals the number of events: two letters get 1 and
      // 2, and `next_after` is 2. The query was cut off above, so each read returns all the mail.
      const events = engine.mail.map((envelope, at) => ({ sequence: at + 1, envelope }))
      return ok({ run_id: id, events, next_after: events.length, has_more: false })
    }
    // Any other change to a run is answered with its id alone and alters nothing in `runs`. A test
    // that needs an effect has to bring it about itself.
    return ok(method === 'GET' ? engine.runs.find((one) => one['id'] === id) : { run_id: id })
  }
  return engine
}

export type FleetWorld = ReturnType<typeof createFleetWorld>

/**
 * Without a name, each call gets a folder of its own, so nothing kept by folder carries over. The
 * folder is set before `hostState`, so that the page's state and the Engine's status name the same
 * one. `board` is returned as well, for rendering the same element again.
 */
export function showBoard(engine: FleetWorld, folder: string = crypto.randomUUID()) {
  engine.world.folder = `/work/${folder}`
  const state = hostState({ workspace: engine.world.folder })
  const board = (
    <div className="sheet" style={{ display: 'grid', width: 320, height: 800 }}>
      <SessionFleetBoard />
    </div>
  )
  return { ...showInWindow(board, { world: engine.world, state }), board }
}
