/*
 * Runs sendShared for somebody alone in a shared conversation, and checks its result together with
 * what reaches sendMessage. Each row sets the model that is offered and how the check of the key
 * goes. The last column is the text key of the expected refusal, or null when the message should
 * leave.
 */
import { expect, it, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { rememberRoute, routeOf } from '#renderer/composer/models/cloud/routes.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { createThreadStore } from '#renderer/foundation/thread/store.ts'
import { sendShared } from './cloudSend.ts'
import type { OutboxParts } from './types.ts'

const model = { model: 'm', model_provider: 'p' }
const scope = JSON.stringify(['ann', 'c'])

it.each([
  ['sends without an effort that is not offered', 'm', 'ready', null],
  ['refuses when the models can not be read', null, 'ready', 'cloud_key.check_failed'],
  ['refuses a model that is gone', 'other', 'ready', 'settings.choose_model'],
  ['refuses when the computer is gone', 'm', 'gone', 'cloud_key.computer_gone'],
  ['refuses when somebody else has signed in meanwhile', 'm', 'ben', 'outcome.not_sent'],
] as const)('alone in a shared conversation it %s', async (_, offered, key, problem) => {
  const providers = { providers: [], runtimeProviders: [{ id: 'p', models: [offered] }] }
  const fake = createFakeHost(({ path }) =>
    offered ? ok(path === '/api/me' ? { user: {} } : providers) : refusal(500),
  )
  const host = createStore<HostView>(() => ({ state: hostState({}, 'ann'), api: fake.host as unknown as HostApi }))
  // The effort matters: without one, sendShared skips loading the models and checking the route
  // against them.
  rememberRoute(scope, { ...model, reasoning_effort: 'auto' })
  async function cloudProviders() {
    if (key === 'gone') return key
    // The account changes during the key check, after sendShared has begun for 'ann'. Its
    // comparison after that check finds 'ben' and refuses.
    if (key === 'ben') host.setState({ state: hostState({}, 'ben') })
    return { current: null, providers: [{ id: 'p', routeId: null, name: 'P', credentialState: 'no_auth' }] }
  }
  const sendMessage = vi.fn(async (..._all: unknown[]) => ({ kind: 'queued', message: null }))
  const session = {
    store: createThreadStore({ threadId: 't', conversationId: 'c' }),
    commands: { sendMessage, cloudProviders },
  }
  // Being solo leads to the branch that sends a chosen model along, and only for an owner is the
  // key checked.
  const parts = { id: 'c', person: 'ann', scope, host, session, rights: () => ({ solo: true, owner: true }) }

  const result = await sendShared(parts as unknown as OutboxParts, 'hi', { text: 'hi', items: [], operationKey: 'k' })
  expect(result).toEqual(problem ? { kind: 'error', message: translate(problem) } : { kind: 'ok' })
  // The remembered 'auto' is not offered, so the effort arrives as undefined and the model without
  // it. A refusal must leave no call at all.
  expect(sendMessage.mock.calls.map((call) => call.slice(0, 3))).toEqual(problem ? [] : [['hi', undefined, model]])
  // The route without the effort is also remembered, since the choice hasn't changed meanwhile.
  if (!problem) expect(routeOf(scope)).toEqual(model)
})
