/** An ending counts as new for a moment, even where the person sees it happen: else nobody would see the Vuzez cheer. */
import type { Clock } from '#core/clock.ts'
import { createSignal, type Off } from '#core/signal.ts'
import type { VuzezJob } from '#core/vuzez/job.ts'

export interface OutcomeFlash {
  id: string
  token: string
}

export type OutcomeFlashStore = ReturnType<typeof createOutcomeFlashStore>

export function createOutcomeFlashStore(clock: Clock, holdMs = 900) {
  const changed = createSignal()
  /** The last ending of each conversation; null until there were any to compare with. */
  let tokens: Map<string, string | null> | null = null
  let flash: OutcomeFlash | null = null
  let cancel: Off = () => {}

  function set(next: OutcomeFlash | null) {
    cancel()
    if (next === flash) return
    flash = next
    if (next) cancel = clock.after(holdMs, () => set(null))
    changed.tell()
  }

  return {
    get: () => flash,
    subscribe: changed.on,
    push(jobs: readonly VuzezJob[]) {
      const known = tokens
      tokens = new Map([...(known ?? []), ...jobs.map(({ id, outcome }) => [id, outcome?.token ?? null] as const)])
      if (!known) return
      const fresh = jobs.findLast(({ id, outcome }) => outcome?.kind === 'ready' && known.get(id) !== outcome.token)
      if (fresh?.outcome) set({ id: fresh.id, token: fresh.outcome.token })
    },
    reset() {
      tokens = null
      set(null)
    },
    dispose: () => cancel(),
  }
}
