import type { Clock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import { endJobsOf } from '#engine/jobs/kept.ts'
import type { Store } from '#engine/store/store.ts'
import { endTurns } from './endings.ts'

/**
 * Ends turns whose Engine has died; every Engine watches over all. Only the dead one's lock tells, so a stopped or slow
 * Engine keeps its turns.
 */
export function createTakeover({ store, clock, log }: { store: Store; clock: Clock; log(line: string): void }) {
  /** `everyone`: also Engines without a turn, whose entries and lock files only lie about. Answers whether there were any. */
  async function look(everyone: boolean) {
    const engines = store.read((sql) =>
      everyone
        ? sql.all<{ id: string }>('select id from engines')
        : sql.all<{ id: string }>('select distinct runner as id from threads where runner is not null'),
    )
    for (const { id } of engines) {
      if (id === store.alive.id || !store.alive.isDead(id)) continue
      await store.write((sql) => {
        endTurns(sql, id, { status: 'interrupted', at: new Date(clock.now()).toISOString() })
        endJobsOf(sql, id, clock.now())
        sql.run('delete from engines where id = ?', id)
      })
      store.alive.bury(id)
    }
    return engines.some(({ id }) => id !== store.alive.id)
  }

  let trouble = ''
  const tryLook = (everyone: boolean) =>
    look(everyone).catch((error) => {
      // Every second the same, as long as the disk is full.
      if (String(error) !== trouble) log(`Could not look after the turns of others: ${error}`)
      trouble = String(error)
      return true
    })

  let planned: Off | null = null
  let stopped = false

  function plan() {
    if (stopped) return
    planned ??= clock.after(1000, async () => {
      planned = null
      if (await tryLook(false)) plan()
    })
  }

  return {
    /** Looks after everyone once, then once a second for as long as others are at work. */
    async start() {
      await tryLook(true)
      // Nobody begins a turn without writing that down.
      store.changes.onOthersWrite(plan)
      plan()
    },
    stop() {
      stopped = true
      planned?.()
    },
  }
}
