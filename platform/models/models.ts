/** The models that cloud computers can think with: what an Engine says that was started like theirs, and has no keys. */
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import type { EngineModel } from '#core/engine/models.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import { ask } from '#platform/computers/ask.ts'
import type { Launch, Machine } from '#platform/computers/machine.ts'
import { ok, problem, type Route } from '#platform/http/route.ts'

export interface ModelsNeeds {
  launch: Launch | null
  folder: string | null
  clock: Clock
  log(line: string): void
}

const freshMs = 60_000
const idleMs = 600_000
const mostModels = 1000

export function createModels({ launch, folder, clock, log }: ModelsNeeds) {
  let machine: Promise<Machine> | null = null
  let told: { at: number; list: Promise<object | null> } | null = null
  let endIdle = () => {}

  function theMachine() {
    const own = join(folder!, 'models')
    const disk = { home: join(own, 'home'), engine: join(own, 'engine'), files: join(own, 'files') }
    machine ??= launch!(disk).then((made) => {
      void made.ended.then(end)
      return made
    })
    machine.catch(end)
    endIdle()
    endIdle = clock.after(idleMs, () => void stop())
    return machine
  }

  function end() {
    machine = null
  }

  async function stop() {
    endIdle()
    const own = machine
    machine = null
    await own?.then((one) => one.stop()).catch(() => {})
  }

  async function look() {
    try {
      const engine = await theMachine()
      const list = await ask(engine, 'GET', '/v1/providers')
      const all: EngineProvider[] = list?.status === 200 ? list.body.providers : []
      const rows = await Promise.all(all.filter((one) => one.has_model_catalog).map((one) => rowOf(engine, one)))
      const usable = rows.filter(({ models }) => models.length > 0)
      // The one that its settings name comes first.
      usable.sort((a, b) => Number(b.id === list?.body.current) - Number(a.id === list?.body.current))
      const needsKey = (row: (typeof rows)[number]) => row.credentialKind === 'api_key'
      return { providers: usable.filter(needsKey), runtimeProviders: usable.filter((row) => !needsKey(row)) }
    } catch (error) {
      log(`Nobody can say which models there are: ${error instanceof Error ? error.message : error}`)
      return null
    }
  }

  async function rowOf(engine: Machine, { id, display_name, default_model, credentialState }: EngineProvider) {
    const answer = await ask(
      engine,
      'GET',
      `/v1/providers/${encodeURIComponent(id)}/models?limit=${mostModels}&published=true`,
    )
    const models: EngineModel[] = answer?.status === 200 ? answer.body.models : []
    return {
      ...{
        id,
        label: display_name || id,
        models: models.map((model) => model.id),
        defaultModel: default_model ?? null,
      },
      credentialKind: credentialState === 'missing' ? 'api_key' : 'none',
      modelCapabilities: Object.fromEntries(models.map((model) => [model.id, abilitiesOf(model)])),
    }
  }

  const routes: Route[] = [
    {
      method: 'GET',
      path: '/api/model-providers',
      async handle() {
        if (!launch || !folder) return ok({ providers: [] })
        if (!told || clock.elapsed() - told.at > freshMs) told = { at: clock.elapsed(), list: look() }
        const list = await told.list
        if (!list) told = null
        return list ? ok(list) : problem(503, 'model_providers_unavailable')
      },
    },
  ]
  return { routes, stop }
}

const abilitiesOf = ({ facts, image_input, reasoning_effort_levels, capabilities }: EngineModel) => ({
  ...(facts?.name && { name: facts.name }),
  ...(image_input && { image_input }),
  ...(facts?.effective_context?.tokens && { context: facts.effective_context.tokens }),
  reasoning_effort_levels,
  tools: capabilities?.tools?.supported !== false,
})
