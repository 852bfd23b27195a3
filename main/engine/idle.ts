/** Stops Engines that no window shows any more, once they have nothing left to do. */
import type { EngineNeeds } from './needs.ts'
import type { EngineSupervisor } from './supervisor.ts'

const idleMs = 60_000

export interface IdleNeeds extends Pick<EngineNeeds, 'clock' | 'services'> {
  /** Whether the Engine is one to be stopped, and nobody uses it. Asked again after every wait. */
  mayStop(engine: EngineSupervisor): boolean
  stop(engine: EngineSupervisor): Promise<void>
}

export function createIdleStops({ clock, services, mayStop, stop }: IdleNeeds) {
  const waiting = new Map<EngineSupervisor, () => void>()

  function schedule(engine: EngineSupervisor | null) {
    if (!engine || waiting.has(engine) || !mayStop(engine)) return
    const look = () => {
      waiting.delete(engine)
      stopWhenIdle(engine).catch((error) => services.logError('idle engine', error))
    }
    waiting.set(engine, clock.after(idleMs, look))
  }

  async function stopWhenIdle(engine: EngineSupervisor) {
    if (!mayStop(engine)) return
    const { state } = engine.view
    if (state === 'reconnecting') {
      // It may be at work. Its health isn't watched while no window shows it; now it must answer or be replaced.
      engine.setHealthPaused(false)
      return schedule(engine)
    }
    if (state === 'ready') {
      const asked = [engine.runningWork(), engine.runningJobs(), engine.hasSchedule()] as const
      const [works, jobs, hasSchedule] = await Promise.all(asked)
      if (!mayStop(engine)) return
      if (works || jobs.length > 0 || hasSchedule) return schedule(engine)
    }
    await stop(engine)
  }

  function cancel(engine: EngineSupervisor | null) {
    if (!engine) return
    waiting.get(engine)?.()
    waiting.delete(engine)
  }

  return {
    schedule,
    cancel,
    clear: () => {
      for (const engine of [...waiting.keys()]) cancel(engine)
    },
  }
}
