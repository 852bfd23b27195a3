import { providerLines } from '#core/engine/providers.ts'
import type { Provider } from '#engine/agent/provider.ts'
import { answers } from './answers.ts'
import { ok, problem, type Route } from './route.ts'

const noProvider = () => problem(404, 'unknown_provider', 'There is no such provider.')

/** Who thinks here, and with which models, as pages list them before they send anything. */
export function modelRoutes(provider: Provider): Route[] {
  const model = provider.models[0]?.id
  return answers(providerLines, {
    'GET /v1/providers': () =>
      ok({
        current: provider.id,
        providers: [
          {
            id: provider.id,
            display_name: provider.name,
            ...(model ? { default_model: model } : {}),
            has_model_catalog: true,
            credentialState: provider.credentials,
            credentialWritable: false,
          },
        ],
      }),
    'GET /v1/providers/{kind}/models'({ params, query }) {
      if (params.kind !== provider.id) return noProvider()
      const wanted = (query.get('filter') ?? '').toLowerCase()
      const models = provider.models
        .filter(({ id, name }) => `${id}\n${name}`.toLowerCase().includes(wanted))
        .map(({ id, name, contextTokens }) => ({
          id,
          type: 'chat',
          capabilities: { tools: { supported: true } },
          facts: {
            name,
            capabilities: { native_tool_calls: 'supported' },
            ...(contextTokens ? { effective_context: { tokens: contextTokens, source: 'provider' } } : {}),
          },
        }))
      return ok({ provider: provider.id, models })
    },
    'POST /v1/providers/{kind}/models/refresh': ({ params }) =>
      params.kind === provider.id ? ok({ outcome: 'cached', model_count: provider.models.length }) : noProvider(),
  })
}
