/** Work that a project has planned. Nothing runs it here: it shows what there is. */
import type { Store } from '#platform/store/store.ts'

export interface Program {
  id: string
  name: string
  status: 'draft' | 'enabled' | 'paused'
  reviewRequired: boolean
  prompt: string
  /** On these days of the week, Sunday being 0, at this hour of the world's time. */
  days: number[]
  hour: number
}

type Row = { json: string }

function nextRun({ days, hour }: Program, now: number): string {
  const at = new Date(now)
  at.setUTCHours(hour, 0, 0, 0)
  while (at.getTime() <= now || !days.includes(at.getUTCDay())) at.setUTCDate(at.getUTCDate() + 1)
  return at.toISOString()
}

export const addProgram = (store: Store, project: string, program: Program) =>
  store.run(
    'insert into project_programs (id, project, json) values (?, ?, ?)',
    ...[program.id, project, JSON.stringify(program)],
  )

export const programsOf = (store: Store, project: string, now: number) =>
  store.all<Row>('select json from project_programs where project = ? order by n', project).map(({ json }) => {
    const program = JSON.parse(json) as Program
    const { id, name, status, reviewRequired, prompt, days, hour } = program
    return {
      ...{ id, projectId: project, kind: 'automation', name, status, reviewRequired, definition: { prompt } },
      execution: {
        trigger: 'schedule',
        schedule: { cron: `0 ${hour} * * ${days.join(',')}`, timezone: 'UTC' },
        nextRunAt: status === 'enabled' ? nextRun(program, now) : null,
      },
    }
  })

/** A person who turns it on has looked at it. */
export function setProgramState(store: Store, project: string, id: string, status: 'enabled' | 'paused'): boolean {
  const isThere = 'id = ? and project = ?'
  if (!store.get(`select 1 as some from project_programs where ${isThere}`, id, project)) return false
  store.run(
    `update project_programs set json = json_set(json, '$.status', ?, '$.reviewRequired', json('false')) where ${isThere}`,
    ...[status, id, project],
  )
  return true
}
