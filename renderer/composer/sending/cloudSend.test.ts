import { expect, it, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { CloudRoute } from '#renderer/composer/models/platformProviders.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { fill } from '#renderer/foundation/slots.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { createThreadStore } from '#renderer/foundation/thread/store.ts'
import { sendShared } from './cloudSend.ts'
import { ensureModelKey, rememberRoute, routeOf } from './slots.ts'
import type { OutboxParts } from './types.ts'

const model = { model: 'm', model_provider: 'p' }

it.each([
  ['sends without an effort that is not offered', 'm', 'ready', null],
  ['refuses when the models can not be read', null, 'ready', 'cloud_key.check_failed'],
  ['refuses a model that is gone', 'other', 'ready', 'settings.choose_model'],
  ['refuses without a key', 'm', 'cancelled', 'cloud_key.cancelled'],
  ['refuses when somebody else has signed in meanwhile', 'm', 'ben', 'outcome.not_sent'],
] as const)('alone in a shared conversation it %s', async (_, offered, key, problem) => {
  const providers = { providers: [], runtimeProviders: [{ id: 'p', models: [offered] }] }
  const fake = createFakeHost(({ path }) =>
    offered ? ok(path === '/api/me' ? { user: {} } : providers) : refusal(500),
  )
  const host = createStore<HostView>(() => ({ state: hostState({}, 'ann'), api: fake.host as unknown as HostApi }))
  const chosen: CloudRoute = { ...model, reasoning_effort: 'auto' }
  const remember = vi.fn()
  fill(routeOf, () => chosen)
  fill(rememberRoute, remember)
  fill(ensureModelKey, async () => {
    if (key !== 'ben') return key
    host.setState({ state: hostState({}, 'ben') })
    return 'ready'
  })
  const sendMessage = vi.fn(async (..._all: unknown[]) => ({ kind: 'queued', message: null }))
  const session = { store: createThreadStore({ threadId: 't', conversationId: 'c' }), commands: { sendMessage } }
  const parts = { id: 'c', person: 'ann', scope: 'scope', host, session, rights: () => ({ solo: true }) }

  const result = await sendShared(parts as unknown as OutboxParts, 'hi', { text: 'hi', items: [], operationKey: 'k' })
  expect(result).toEqual(problem ? { kind: 'error', message: translate(problem) } : { kind: 'ok' })
  expect(sendMessage.mock.calls.map((call) => call.slice(0, 3))).toEqual(problem ? [] : [['hi', undefined, model]])
  if (!problem) expect(remember).toHaveBeenCalledWith('scope', model)
})
