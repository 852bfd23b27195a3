/**
 * Engines reach the person's screen through a plugin. It is kept on in each Engine that this host has started, as long as
 * the person wants that, and always is the very one that came with the application: only then an Engine gives it the key.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { z } from '#core/schema.ts'
import { createAsk } from '#main/engine/ask.ts'
import type { EngineNeeds } from '#main/engine/needs.ts'
import type { EngineSupervisor } from '#main/engine/supervisor.ts'
import { findComputerUseRuntime, type RuntimeNeeds } from './runtime.ts'

export interface PluginSyncNeeds extends RuntimeNeeds, Pick<EngineNeeds, 'send'> {
  clock: Clock
  isEnabled(): boolean
  logError(context: string, error: unknown): void
}

const path = '/v1/apps/plugins/computer-use'
const limitMs = 10_000

const Installed = z.object({ content_hash: z.string() })
const Plugin = Installed.extend({
  enabled: z.boolean(),
  trust_status: z.string(),
  review: z.object({ token: z.string() }),
})

export function findComputerUsePluginSource(needs: RuntimeNeeds): string | null {
  const { resources } = needs.build
  const shipped = resources && join(resources, 'marketplace', 'plugins', 'computer-use')
  return shipped && existsSync(join(shipped, 'plugin.json')) ? shipped : findComputerUseRuntime(needs)
}

export function createPluginSync(needs: PluginSyncNeeds) {
  const { clock, send, isEnabled, logError } = needs
  const ask = createAsk(send, clock, { readsRefusals: true })
  const watched = new Set<WeakRef<EngineSupervisor>>()
  const known = new WeakSet<EngineSupervisor>()
  /** Of each Engine, what goes on there. */
  const chains = new WeakMap<EngineSupervisor, Promise<void>>()

  async function syncComputerUsePlugin(engine: EngineSupervisor) {
    const connection = engine.connection()
    if (!engine.launched || engine.view.state !== 'ready' || !connection) return
    /** Null when it says no, or nothing. */
    async function call(method: string, where: string, body?: object): Promise<unknown> {
      const headers = { authorization: `Bearer ${connection!.token}` }
      const question = { method, headers, limitMs, body }
      const answer = await ask(new URL(where, connection!.endpoint), question).catch(() => null)
      return answer?.ok ? (answer.body ?? {}) : null
    }
    const read = async () => Plugin.safeParse(await call('GET', path)).data ?? null

    if (!isEnabled()) {
      if ((await read())?.enabled) await call('POST', `${path}/disable`, {})
      return
    }
    const source = findComputerUsePluginSource(needs)
    if (source === null) return
    const install = () => call('POST', '/v1/apps/plugins/install', { source })
    let answer = await install()
    // One of its name from elsewhere has no business there.
    if (!answer && (await call('DELETE', path))) answer = await install()
    const installed = Installed.safeParse(answer).data
    if (!installed) return logError('Computer Use engine sync', new Error('The plugin could not be installed.'))
    const plugin = await read()
    // Whatever has been changed since is for the person to look at.
    if (plugin?.content_hash !== installed.content_hash) return
    if (plugin.trust_status !== 'trusted' && !(await call('POST', `${path}/trust`, { token: plugin.review.token })))
      return
    if (!plugin.enabled && isEnabled()) await call('POST', `${path}/enable`, {})
  }

  /** One after the other: each goes by the choice of its moment. */
  function queueComputerUsePluginSync(engine: EngineSupervisor): Promise<void> {
    const next = (chains.get(engine) ?? Promise.resolve())
      .then(() => syncComputerUsePlugin(engine))
      .catch((error) => logError('Computer Use engine sync', error))
    chains.set(engine, next)
    return next
  }

  return {
    watchEngineForComputerUse(engine: EngineSupervisor) {
      if (engine.mode.kind !== 'launch' || known.has(engine)) return
      known.add(engine)
      watched.add(new WeakRef(engine))
      let wasReady = false
      const look = () => {
        const isReady = engine.view.state === 'ready'
        if (isReady && !wasReady) void queueComputerUsePluginSync(engine)
        wasReady = isReady
      }
      engine.onChange(look)
      look()
    },
    async syncComputerUseOnAllEngines() {
      const engines = [...watched].flatMap((one) => {
        const engine = one.deref()
        if (!engine) watched.delete(one)
        return engine ?? []
      })
      await Promise.all(engines.map(queueComputerUsePluginSync))
    },
  }
}
