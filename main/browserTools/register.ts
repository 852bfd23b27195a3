/** Tells each Engine that this host has started where the browser tools are, as often as it becomes ready. */
import type { Clock } from '#core/clock.ts'
import { createAsk } from '#main/engine/ask.ts'
import type { EngineNeeds } from '#main/engine/needs.ts'
import type { EngineSupervisor } from '#main/engine/supervisor.ts'

/**
 * Gathers what registration needs from the host; of the Engine's own needs it takes only the means
 * to send.
 */
export interface RegisterNeeds extends Pick<EngineNeeds, 'send'> {
  clock: Clock
  replay(): boolean
  port(): Promise<number>
  logError(context: string, error: unknown): void
}

const limitMs = 10_000

export function createRegistering({ clock, send, replay, port, logError }: RegisterNeeds) {
  // Weak, so having been watched is no reason for an Engine to stay in memory.
  const watched = new WeakSet<EngineSupervisor>()
  const ask = createAsk(send, clock, { readsRefusals: true })

  async function registerBrowserTools(engine: EngineSupervisor) {
    // Taken once, before the wait for the port, so both posts below use the same connection.
    const connection = engine.connection()
    if (!connection) return
    const registration = engine.browserRegistration(`http://127.0.0.1:${await port()}`)
    if (!registration) return
    const post = (path: string, body: object) =>
      ask(new URL(path, connection.endpoint), {
        method: 'POST',
        headers: { authorization: `Bearer ${connection.token}` },
        body,
        limitMs,
      })
    const answer = await post('/v1/apps/mcp/desktop-browser', registration)
    // A refusal ends the work here: the Engine is told, and no reconnect is asked for. With status
    // 503 and no message the log says "register 503", without a colon.
    if (!answer.ok) {
      const message = messageOf(answer.body)
      engine.browserUnavailable(answer.status, message)
      return logError('browser tools', `register ${answer.status}${message && `: ${message}`}`)
    }
    const { ok, status } = await post('/v1/apps/mcp/servers/ridavuz-browser/reconnect', {})
    if (!ok) logError('browser tools', `connect ${status}`)
  }

  return {
    registerBrowserTools,
    watchEngineForBrowserTools(engine: EngineSupervisor) {
      if (replay() || engine.mode.kind !== 'launch' || watched.has(engine)) return
      watched.add(engine)
      // Remembers the last look, so that only the step into ready registers. The states starting,
      // ready, ready, stopped, ready lead to two registrations, not three.
      let wasReady = false
      const look = () => {
        const isReady = engine.view.state === 'ready'
        if (isReady && !wasReady) registerBrowserTools(engine).catch((error) => logError('browser tools', error))
        wasReady = isReady
      }
      engine.onChange(look)
      // An Engine that is ready already may have no change to tell, so it is looked at once right
      // away.
      look()
    },
  }
}

/**
 * Gives an empty text when the body is null, has no error, or has a message that is no string.
 */
function messageOf(body: unknown): string {
  const { error } = (body ?? {}) as { error?: { message?: unknown } }
  return typeof error?.message === 'string' ? error.message.slice(0, 300) : ''
}
