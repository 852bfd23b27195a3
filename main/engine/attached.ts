/** Watches an Engine that somebody else runs. It is never started and never stopped, and always waited for. */
import type { Desk } from './desk.ts'
import { EngineHandshakeError } from './handshake.ts'
import type { EngineMode } from './view.ts'

export async function watchAttached(
  { kind, endpoint, token }: Exclude<EngineMode, { kind: 'launch' }>,
  { held, needs, probes, rest, stopping, view, set }: Desk,
) {
  const { clock, texts } = needs
  held.endpoint = endpoint
  held.token = token
  const strict = kind === 'attach'
  const startedAt = clock.elapsed()
  let misses = 0
  set({ state: 'starting', source: strict ? 'attached' : 'replay' })
  while (!stopping.aborted) {
    try {
      const identity = await probes.checkEngineHandshake(endpoint, token, { strict })
      if (strict && (await probes.probeEngineToken(endpoint, token)) === 'rejected') {
        set({ state: 'unavailable', message: texts.hostTranslate('engine.ridavuz_rejected_the_connection_http') })
      } else {
        misses = 0
        set({ ...identity, state: 'ready', message: null })
      }
    } catch (error) {
      if (view().state === 'ready' && ++misses >= 2) set({ state: 'reconnecting', message: null })
      if (view().state === 'starting' && clock.elapsed() - startedAt > 12_000) {
        const known = error instanceof EngineHandshakeError
        set({
          state: 'unavailable',
          message: known ? error.message : texts.hostTranslate('engine.ridavuz_is_not_responding'),
        })
      }
    }
    if (stopping.aborted) return
    const starting = view().state === 'starting'
    if (rest.paused && !starting) await rest.waitWhilePaused(() => stopping.aborted)
    else await rest.sleep(starting ? 250 : 1000)
  }
}
