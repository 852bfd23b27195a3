/** Work that runs by itself: routines, and messages that are sent later. */
import type { Turn } from '#engine/agent/provider.ts'
import { type BeginNeeds, createBeginnings } from './begin.ts'
import type { CheckNeeds } from './check.ts'
import { isLost, lookAt, scheduleVersion, type Task, tasksThat } from './kept.ts'
import { type OverviewNeeds, overviewTools } from './overview.ts'
import { createRounds } from './rounds.ts'
import { scheduleRoutes } from './routes.ts'
import { createRoutines, type NewRoutine } from './routines.ts'

export interface ScheduleNeeds extends Omit<BeginNeeds, 'catalog'> {
  catalog: BeginNeeds['catalog'] & CheckNeeds['catalog']
  /** The folder of this Engine, as a real path. */
  workspace: string
  git: OverviewNeeds['git']
  fenceFor: OverviewNeeds['fenceFor']
  log(line: string): void
}

export type Schedule = ReturnType<typeof createSchedule>

export function createSchedule(needs: ScheduleNeeds) {
  const { store, clock, git, fenceFor } = needs
  const rounds = createRounds({ ...needs, beginnings: createBeginnings(needs) })
  const routines = createRoutines(needs)

  /** What a turn is a run of. */
  const runOf = ({ turnId }: Pick<Turn, 'turnId'>): Task | null =>
    store.read((sql) => tasksThat(sql, 'running').find(({ turn_id }) => turn_id === turnId)) ?? null

  return {
    routes: scheduleRoutes({ ...needs, routines, rounds }),
    stop: rounds.stop,
    /** What a run can look up. */
    overview: overviewTools({ git, fenceFor, store, now: clock.now, lastRun: (turn) => runOf(turn)?.last_done_at }),
    /** Another text after each change that pages would show. */
    version: () =>
      store.read((sql) => {
        const open = (['queued', 'running'] as const).flatMap((are) => tasksThat(sql, are))
        const lost = tasksThat(sql, 'pending').filter((task) => isLost(sql, task)).length
        return [
          scheduleVersion(sql),
          lost,
          ...open.map((task) => lookAt(sql, task)).map((task) => task.status + (task.needs_person ? '?' : '')),
        ].join(' ')
      }),
    /** Throws in words when it could never run. It is there only once it was added. */
    async propose(given: NewRoutine) {
      const routine = await routines.prepare(given)
      /** Answers it as it was added: while the person was thinking, its time may have come, and its session gone. */
      const add = async () => {
        const now = await routines.prepare(routine)
        await store.write((sql) => routines.add(sql, now))
        await rounds.now()
        return now
      }
      return { routine, add }
    },
    runOf,
  }
}
