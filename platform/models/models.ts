/** The models that cloud computers can think with: what an Engine says that was started like theirs, and has no keys. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import type { EngineModel } from '#core/engine/models.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import { parseJson } from '#core/records/open.ts'
import { ask } from '#platform/computers/ask.ts'
import type { Launch, Machine } from '#platform/computers/machine.ts'
import { ok, problem, type Route } from '#platform/http/route.ts'

/**
 * With `launch` or `folder` null the route answers with no providers and no machine is ever
 * started.
 */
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
  // The last question and its answer, which may still be on its way. Those who ask meanwhile share
  // the promise; null makes the next one ask again.
  let asked: { at: number; list: Promise<object | null> } | null = null
  let endIdle = () => {}
  /** What was said last, perhaps to an earlier platform: an Engine that has just started takes seconds to say it. */
  const note = folder && join(folder, 'models', 'list.json')
  let known = note && existsSync(note) ? parseJson(readFileSync(note, 'utf8')) : null

  function theMachine() {
    const own = join(folder!, 'models')
    const disk = { home: join(own, 'home'), engine: join(own, 'engine'), files: join(own, 'files') }
    // The promise is kept and not the machine, so that two who ask while it starts share one
    // launch. When the machine ends by itself, `end` forgets it and the next question launches
    // another.
    machine ??= launch!(disk).then((made) => {
      void made.ended.then(end)
      return made
    })
    // A failed launch has to be forgotten, or its rejection would be handed to everybody after.
    // Whoever waits for the returned promise still gets the error.
    machine.catch(end)
    // The old timer is taken back before a new one is set; otherwise the first would stop the
    // machine while later questions still need it.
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
    // Forgotten before the wait, so that a question that comes meanwhile isn't given a machine
    // that is being stopped.
    machine = null
    await own?.then((one) => one.stop()).catch(() => {})
  }

  async function look() {
    try {
      const engine = await theMachine()
      const [list, config] = await Promise.all(['providers', 'config'].map((name) => ask(engine, 'GET', `/v1/${name}`)))
      const chosen = config?.status === 200 ? config.body : {}
      const all: EngineProvider[] = list?.status === 200 ? list.body.providers : []
      // Of a server of one's own nobody knows it before the first question.
      const listing = all.filter((one) => one.has_model_catalog !== false)
      const modelOf = ({ id }: EngineProvider): string | undefined =>
        id === chosen.provider ? chosen.model : undefined
      const rows = await Promise.all(listing.map((one) => rowOf(engine, one, modelOf(one))))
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

  /** `named`: the model that its settings name. A server of one's own lists none before it has a key. */
  async function rowOf(
    engine: Machine,
    { id, display_name, default_model, credentialState }: EngineProvider,
    named?: string,
  ) {
    const answer = await ask(
      engine,
      'GET',
      `/v1/providers/${encodeURIComponent(id)}/models?limit=${mostModels}&published=true`,
    )
    const listed: EngineModel[] = answer?.status === 200 ? answer.body.models : []
    // A provider that lists nothing keeps a row when the settings name a model of it: with `named`
    // as 'm' the models are [{ id: 'm' }]. Without that, `look` would drop it as empty.
    const models = listed.length === 0 && named ? [{ id: named }] : listed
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

  function keep(news: object) {
    // Memory comes first: when the write fails, this platform still has the news, and they are
    // missing only after a restart.
    known = news
    try {
      writeFileSync(note!, JSON.stringify(news), { mode: 0o600 })
    } catch (error) {
      log(`The list of models could not be kept: ${error instanceof Error ? error.message : error}`)
    }
  }

  /** Nobody waits for news when there is something to say. */
  function list() {
    // The minute runs from the question, not from its answer: asked at 0, a call at 60000 asks
    // nobody and one at 60001 does.
    if (asked && clock.elapsed() - asked.at <= freshMs) return known ?? asked.list
    const list = look().then((news) => {
      if (news) keep(news)
      else asked = null
      return news
    })
    asked = { at: clock.elapsed(), list }
    return known ?? list
  }

  const routes: Route[] = [
    {
      method: 'GET',
      path: '/api/model-providers',
      async handle() {
        if (!launch || !folder) return ok({ providers: [] })
        const all = await list()
        // There is null only when nothing was known from before and the question failed.
        return all ? ok(all) : problem(503, 'model_providers_unavailable')
      },
    },
  ]
  return { routes, stop }
}

/**
 * What the Engine leaves out is left out here too, except for tools: they count as there unless it
 * says false. A model of which just the id is known gets `tools: true`.
 */
const abilitiesOf = ({ facts, image_input, reasoning_effort_levels, capabilities }: Partial<EngineModel>) => ({
  ...(facts?.name && { name: facts.name }),
  ...(image_input && { image_input }),
  ...(facts?.effective_context?.tokens && { context: facts.effective_context.tokens }),
  reasoning_effort_levels,
  tools: capabilities?.tools?.supported !== false,
})
