/** For tests: an Engine that is connected to a few providers and their models. */
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'

type Fields = Record<string, unknown>

/**
 * What is passed in more comes last and wins: for Walrus the "missing" state replaces
 * "configured".
 */
export const provider = (id: string, display_name: string, more: Fields = {}): Fields => ({
  ...{ id, display_name, has_model_catalog: true, credentialState: 'configured', credentialSource: 'secret_store' },
  ...more,
})

/**
 * The merge is shallow, so a test that passes its own facts replaces the name and the capabilities
 * together.
 */
export const model = (id: string, name = id, more: Fields = {}): Fields => ({
  ...{ id, type: 'chat', image_input: 'supported', reasoning_effort_levels: [] },
  facts: { name, capabilities: { native_tool_calls: 'supported' } },
  ...more,
})

/**
 * Each call builds its own state, so that a switch in one test doesn't reach the next. The answer
 * function uses the engine variable and not "this", and can therefore be handed over on its own.
 */
export function createModelEngine() {
  const engine = {
    providers: [
      provider('otter', 'Otter', { default_model: 'otter-3' }),
      provider('seal', 'Seal', { default_model: 'seal-1' }),
      provider('walrus', 'Walrus', { credentialState: 'missing', credentialWritable: true }),
    ],
    models: {
      otter: [
        model('otter-3', 'Otter 3', { reasoning_effort_levels: ['low', 'high'] }),
        model('otter-2', 'Otter 2', { reasoning_effort_levels: ['low'] }),
      ],
      seal: [model('seal-1', 'Seal 1', { image_input: 'unsupported' }), model('seal-2', 'Seal 2')],
    } as Record<string, Fields[]>,
    current: 'otter' as string | null,
    config: { model: 'otter-3', reasoning_effort: 'auto' } as Fields,

    answer(line: string, { body }: RequestEnvelope): RequestResult | undefined {
      // Read anew for each request, so that fields a test has replaced in the meantime count.
      const { providers, models, current, config } = engine
      if (line === 'GET /v1/config') return ok(config)
      if (line === 'GET /v1/providers') return ok({ current, current_provider_id: current, providers })
      // "GET /v1/providers/seal/models?x=1" gives kind "seal" and act "models". The second group
      // may contain a slash, which lets "models/refresh" through whole. Without a match act is
      // undefined, and the checks on it fail.
      const [, kind = '', act] = /\/v1\/providers\/([^/]+)\/([^?]+)/.exec(line) ?? []
      if (act === 'models') return ok({ provider: kind, models: models[kind] ?? [] })
      if (act === 'models/refresh') return ok({ outcome: 'updated' })
      const sent = body as Fields
      if (act === 'switch') {
        // Written through engine, as the local current is just a copy; config is the shared object
        // and can be changed in place.
        engine.current = kind
        Object.assign(config, { model: sent['model'], model_available: true })
        return ok({})
      }
      // Undefined marks a line that this engine has no answer for.
      if (line !== 'POST /v1/config') return undefined
      config[String(sent['key'])] = sent['value']
      return ok({ persisted: true, requires_reload: false })
    },
  }
  return engine
}
