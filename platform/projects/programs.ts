/** Work that projects have planned: what it is, when it is due, and why it didn't work the last time. */
import { randomUUID } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import type { Store } from '#platform/store/store.ts'

export interface ProgramFields {
  name: string
  prompt: string
  /** On these days of the week, Sunday being 0, at this hour of the world's time. */
  days: readonly number[]
  hour: number
}

export interface Program extends ProgramFields {
  id: string
  project: string
  status: 'draft' | 'enabled' | 'paused'
  /** What was due until then has begun, or nobody wanted it. */
  since: string
  trouble?: string
}

export type Programs = ReturnType<typeof createPrograms>

function nextRun({ days, hour }: ProgramFields, after: number): number {
  const at = new Date(after)
  at.setUTCHours(hour, 0, 0, 0)
  while (at.getTime() <= after || !days.includes(at.getUTCDay())) at.setUTCDate(at.getUTCDate() + 1)
  return at.getTime()
}

export function createPrograms({ store, clock }: { store: Store; clock: Clock }) {
  const changed = createSignal()
  const now = () => new Date(clock.now()).toISOString()
  const all = (which = '', ...values: string[]): Program[] =>
    store
      .all<{ json: string; project: string }>(
        `select json, project from project_programs ${which} order by n`,
        ...values,
      )
      .map(({ json, project }) => ({ ...JSON.parse(json), project }))
  const load = (id: string) => all('where id = ?', id)[0] ?? null
  const isActive = ({ status }: Program) => status === 'enabled'

  /** Null takes a field away. */
  const change = (id: string, fields: { [Name in keyof Program]?: Program[Name] | null }) =>
    store.run('update project_programs set json = json_patch(json, ?) where id = ?', JSON.stringify(fields), id)

  /** Also one that fell due while the platform was away: once, however long that was. */
  const dueAt = (program: Program) => nextRun(program, Math.min(Date.parse(program.since), clock.now()))

  return {
    onChanged: changed.on,
    load,
    change,
    add(project: string, fields: ProgramFields, status: Program['status']): string {
      const id = randomUUID()
      const json = JSON.stringify({ id, ...fields, status, since: now() })
      store.run('insert into project_programs (id, project, json) values (?, ?, ?)', id, project, json)
      store.afterwards(changed.tell)
      return id
    },
    setState(project: string, id: string, status: 'enabled' | 'paused'): boolean {
      if (load(id)?.project !== project) return false
      change(id, { status, since: now() })
      store.afterwards(changed.tell)
      return true
    },
    /** What is turned on, and when it has to begin. */
    planned: () =>
      all()
        .filter(isActive)
        .map((program) => ({ program, at: dueAt(program) })),
    of: (project: string) => all('where project = ?', project),
    /** As pages read it. */
    shown(program: Program) {
      const { id, project, name, status, prompt, days, hour, trouble = '' } = program
      return {
        ...{ id, projectId: project, kind: 'automation', name, definition: { prompt } },
        ...{ status, reviewRequired: status === 'draft' },
        execution: {
          trigger: 'schedule',
          schedule: { cron: `0 ${hour} * * ${days.length === 7 ? '*' : days.join(',')}`, timezone: 'UTC' },
          nextRunAt: isActive(program) ? new Date(nextRun(program, clock.now())).toISOString() : null,
          reason: trouble,
        },
      }
    },
  }
}
