/** Who could think here, with which models and keys, as pages list and connect them. */
import type { EngineModel } from '#core/engine/models.ts'
import { connectLines, type EngineProvider, providerLines } from '#core/engine/providers.ts'
import type { Provider } from '#engine/agent/provider.ts'
import type { CatalogModel, Connection, FullCatalog } from '#engine/models/catalog.ts'
import { answers, type Query } from './answers.ts'
import { type Answer, ok, problem, type Route, text } from './route.ts'

const noProvider = () => problem(404, 'unknown_provider', 'There is no such provider.')
const rejected = (name: string) => problem(422, 'key_rejected', `${name} doesn’t take this key.`)
const noKeyWanted = (name: string) => problem(409, 'no_key_wanted', `${name} needs no key.`)

/** It goes into a header as it is. */
const isKey = (key: string | undefined): key is string => key !== undefined && /^[\x21-\x7e]{1,4096}$/.test(key)

type Guide = Pick<Provider, 'id' | 'name' | 'models'>

export function modelRoutes(catalog: FullCatalog, guide: Guide): Route[] {
  const asked = ({ params, query }: { params: { kind: string }; query: Query<'model_provider_id'> }) =>
    catalog.connection(query.get('model_provider_id') || params.kind)

  const guideEntry = (current: string | undefined) => ({
    id: guide.id,
    display_name: guide.name,
    ...(guide.models[0] && { default_model: guide.models[0].id }),
    // Pages lead to whoever has a list, and nobody shall end here who hasn't asked for it.
    has_model_catalog: current === guide.id,
    credentialState: 'no_auth',
    credentialSource: 'no_auth',
    credentialWritable: false,
  })

  return answers(
    { ...providerLines, ...connectLines },
    {
      async 'GET /v1/providers'() {
        await catalog.lookAround()
        const current = catalog.current()?.provider
        return ok({
          ...(current && { current, current_provider_id: current }),
          providers: [...catalog.connections().map(entryOf), guideEntry(current)],
          public_catalog: { freshness: 'bundled', outcome: 'cached' },
        })
      },

      async 'GET /v1/providers/{kind}/models'({ params, query }) {
        const provider = asked({ params, query })
        if (!provider && params.kind !== guide.id) return noProvider()
        const listed = provider ? await catalog.models(provider) : []
        const isUnlisted = provider && listed.length === 0 && query.get('published') === 'true'
        const known = isUnlisted ? await catalog.published(provider) : listed
        const all = provider ? known.map(modelRow) : guide.models.map(guideRow)
        const wanted = (query.get('filter') ?? '').toLowerCase()
        const fitting = all.filter(({ id, facts }) => `${id}\n${facts?.name ?? ''}`.toLowerCase().includes(wanted))
        const from = Number(query.get('cursor') ?? 0) || 0
        const until = from + Math.min(Number(query.get('limit')) || 250, 1000)
        const page = fitting.slice(from, until)
        // Whoever names the very entry wants to be sure of it.
        const entry = query.get('model_provider_id') && asked({ params, query })
        return ok({
          provider: params.kind,
          ...(entry ? exactly(entry, page) : { models: page }),
          ...(until < fitting.length && { nextCursor: String(until) }),
        })
      },

      async 'POST /v1/providers/{kind}/models/refresh'({ params, query }) {
        const provider = asked({ params, query })
        if (!provider) {
          return params.kind === guide.id ? ok({ outcome: 'cached', model_count: guide.models.length }) : noProvider()
        }
        if (!provider.connected) return ok({ outcome: 'failed', error: `There is no key for ${provider.name}.` })
        const { kind } = await catalog.refresh(provider)
        const wrong = { refused: 'doesn’t take the key', forbidden: 'doesn’t let this key in', away: 'doesn’t answer' }
        if (kind !== 'read' && kind !== 'none') {
          return ok({ outcome: 'failed', error: `${provider.name} ${wrong[kind]}.` })
        }
        return ok({ outcome: 'updated', model_count: (await catalog.models(provider)).length })
      },

      async 'POST /v1/providers/{kind}/key/check'({ params, query, body }) {
        const provider = asked({ params, query })
        if (!provider) return noProvider()
        if (provider.own) return noKeyWanted(provider.name)
        return (await refusalOf(provider, text(body.key)?.trim())) ?? ok({ ok: true })
      },

      async 'PUT /v1/providers/{kind}/key'({ params, query, body }) {
        const provider = asked({ params, query })
        if (!provider) return noProvider()
        if (provider.own) return noKeyWanted(provider.name)
        const key = text(body.key)?.trim()
        const refusal = await refusalOf(provider, key)
        // It may be away for a moment: the key is tried with the first message.
        if (refusal && refusal.status !== 503) return refusal
        const scope = body.scope === 'session' ? 'session' : 'durable'
        try {
          await catalog.keepKey(provider, key!, scope)
        } catch {
          // Pages look for "session", and send it again with that scope.
          return problem(
            409,
            'session_only',
            'There is no keyring to keep the key in. It can be kept for this session, until Ridavuz ends.',
          )
        }
        const backend = scope === 'session' ? 'memory' : 'keyring'
        return ok({ provider: provider.id, scope, backend, stored: scope === 'durable' })
      },

      async 'DELETE /v1/providers/{kind}/key'({ params, query }) {
        const provider = asked({ params, query })
        if (!provider) return noProvider()
        await catalog.forgetKey(provider)
        return ok({ provider: provider.id })
      },

      async 'POST /v1/providers/{kind}/switch'({ params, body }) {
        const id = text(body.model_provider_id) || params.kind
        const model = text(body.model)?.trim() || null
        const provider = catalog.connection(id)
        if (!provider && id !== guide.id) return noProvider()
        if (provider && !provider.connected) {
          return problem(409, 'not_connected', `There is no key for ${provider.name} yet.`)
        }
        const known = provider ? await catalog.models(provider) : guide.models
        if (model && known.length && !known.some((one) => one.id === model)) {
          return problem(422, 'unknown_model', `${provider?.name ?? guide.name} has no model called “${model}”.`)
        }
        catalog.choose({ provider: id, model })
        return ok({ provider: id, model })
      },
    },
  )

  async function refusalOf(provider: Connection, key: string | undefined): Promise<Answer<never> | null> {
    if (!isKey(key)) return rejected(provider.name)
    switch (await catalog.tryKey(provider, key)) {
      case 'refused':
        return rejected(provider.name)
      case 'forbidden':
        return problem(403, 'key_forbidden', `${provider.name} doesn’t let this key in.`)
      case 'away':
        return problem(503, 'provider_away', `${provider.name} doesn’t answer.`)
      default:
        return null
    }
  }
}

/** Says of which entry the list is, how sure that is, and the way to each model. */
function exactly({ id, binding, listed, away, connected }: Connection, models: readonly EngineModel[]) {
  const selection = { route_id: id, binding_id: binding }
  const readiness = connected ? 'ready' : 'missing_key'
  return {
    ...{ model_provider_id: id, binding_id: binding, discovery_supported: true },
    inventory_revision: listed ?? 'none',
    inventory_status: { state: !listed ? 'unknown' : away ? 'stale' : 'fresh' } as const,
    models: models.map((model) => ({
      ...model,
      route: { selection, model: model.id, evidence: 'advertised' as const, readiness },
    })),
  }
}

function entryOf({ id, name, own, key, recommended, listed, away, trouble }: Connection): EngineProvider {
  return {
    id,
    display_name: name,
    ...(recommended && { default_model: recommended }),
    has_model_catalog: own ? listed && !away : true,
    credentialState: own ? 'local' : key ? 'configured' : 'missing',
    ...(own ? { credentialSource: 'local' } : key && { credentialSource: 'secret_store', credentialScope: key }),
    // One that needs no key isn't locked: pages let the person pick it.
    ...(!own && { credentialWritable: true }),
    ...(trouble && { lastCheck: { ok: false, ...trouble } }),
  } as EngineProvider
}

function modelRow({ id, facts }: CatalogModel): EngineModel {
  const { name, date, contextTokens, contextBundled, readsImages, callsTools, price, efforts } = facts
  const says = (can: boolean) => (can ? 'supported' : 'unsupported')
  return {
    id,
    type: 'chat',
    // It gets them unless it is known to be lost with them.
    capabilities: { tools: { supported: callsTools !== false } },
    // What isn't known is left out: readers take that for "perhaps".
    ...(readsImages !== undefined && { image_input: says(readsImages) }),
    reasoning_effort_levels: [...efforts],
    ...(!efforts.length && { reasoning_effort: 'unsupported' }),
    facts: {
      ...(name && { name }),
      ...(date && { upstream_last_updated: date }),
      ...(callsTools !== undefined && { capabilities: { native_tool_calls: says(callsTools) } }),
      ...(contextTokens && {
        effective_context: { tokens: contextTokens, source: contextBundled ? 'bundled' : 'provider' },
      }),
      ...(price && {
        pricing: {
          currency: 'USD',
          input_per_million: price.input,
          output_per_million: price.output,
          source: price.source,
        },
      }),
    },
  } as EngineModel
}

const guideRow = ({ id, name, contextTokens }: Provider['models'][number]): EngineModel =>
  modelRow({ id, facts: { name, efforts: [], callsTools: true, ...(contextTokens && { contextTokens }) } })
