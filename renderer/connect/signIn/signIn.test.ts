import { beforeEach, expect, it, vi } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { EngineProvider } from '#core/engine/providers.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { createConnectFlow } from '#renderer/connect/dialog/flow.ts'
import { createFakeHost, lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'

beforeEach(() => localStorage.clear())

const orca = EngineProvider.parse({ id: 'orcarouter', display_name: 'OrcaRouter', browserConnect: true })
const chat = EngineProvider.parse({ id: 'openai-codex', display_name: 'Codex' })
const url = 'https://orcarouter.invalid/auth?state=1'
const waiting = ok({ status: 'waiting' })

interface Play {
  /** What the provider's own polls are answered, one by one; the last for ever. */
  polls?: RequestResult[]
  url?: string
  /** What taking the sign-in back is answered. */
  taken?: RequestResult
  host?: Partial<HostApi>
}

function begin({ polls = [waiting], url: address = url, taken = ok({ status: 'cancelled' }), host }: Play = {}) {
  let attempts = 0
  const fake = createFakeHost((_, line) => {
    if (line === 'POST /v1/providers/orcarouter/connect') {
      return ok({ attemptId: `a${++attempts}`, authorizeUrl: address })
    }
    if (line.startsWith('DELETE')) return taken
    return (polls.length > 1 ? polls.shift() : polls[0])!
  })
  const openExternal = vi.fn(async () => {})
  const said: unknown[] = []
  const flow = createConnectFlow({
    api: { ...fake.host, openExternal, ...host } as unknown as HostApi,
    workspace: '/work',
    clock: fake.clock,
    toasts: { add: (notice) => `${said.push(notice)}`, close() {} },
  })
  const step = () => {
    const now = flow.store.getState().step
    return now.kind === 'browser' ? `${now.kind} ${now.problem ?? (now.attempt ? 'waiting' : 'starting')}` : now.kind
  }
  return { flow, step, fake, said, openExternal, deleted: () => fake.asked('DELETE').length }
}

it('opens the provider’s page, waits, and goes on to its models', async () => {
  const { flow, step, fake, said, openExternal } = begin({ polls: [waiting, ok({ status: 'connected' })] })
  flow.startBrowserSignIn(orca)
  await fake.wait()
  expect([step(), openExternal.mock.calls]).toEqual(['browser waiting', [[url]]])
  await fake.wait(1200)
  expect(step()).toBe('browser waiting')
  await fake.wait(1200)
  expect([step(), said.length, localStorage.getItem('ridavuz.config-changed')]).toEqual([
    'models',
    1,
    expect.anything(),
  ])
  flow.leave()
  expect([fake.asked('DELETE').length, fake.clock.waiting]).toEqual([0, 0])
})

it('opens no page but the provider’s, and takes the sign-in back', async () => {
  const { flow, step, fake, openExternal, deleted } = begin({ url: 'https://evil.example/auth' })
  flow.startBrowserSignIn(orca)
  await fake.wait()
  expect([step(), deleted(), openExternal.mock.calls.length]).toEqual(['browser failed', 1, 0])
})

it.each([
  [
    'four lost answers, and four more after a word',
    [lost, lost, lost, lost, waiting, lost, lost, lost, lost, waiting],
    'waiting',
  ],
  ['five lost answers', [lost, lost, lost, lost, lost, waiting], 'failed'],
  ['a sign-in that is gone', [refusal(404)], 'expired'],
  ['a person who declined', [ok({ status: 'denied' })], 'failed'],
])('after %s it is %s', async (_, polls, problem) => {
  const { flow, step, fake } = begin({ polls })
  flow.startBrowserSignIn(orca)
  await fake.wait(10 * 1200)
  expect(step()).toBe(`browser ${problem}`)
})

it('takes back what is left: before the next sign-in, and when the dialog closes', async () => {
  const { flow, fake, deleted } = begin({ polls: [ok({ status: 'denied' })] })
  flow.startBrowserSignIn(orca)
  await fake.wait(1200)
  flow.startBrowserSignIn(orca)
  await fake.wait()
  expect(deleted()).toBe(1)
  flow.leave()
  await fake.wait()
  expect([deleted(), fake.clock.waiting]).toEqual([2, 0])
})

it('goes on with a person who was quicker than their way back, once', async () => {
  const { flow, step, fake, said } = begin({ taken: ok({ status: 'connected' }) })
  flow.startBrowserSignIn(orca)
  await fake.wait()
  flow.back()
  expect(step()).toBe('list')
  await fake.wait(5000)
  expect([step(), said.length]).toEqual(['models', 1])
})

it('hears nothing more of a provider that another one took the place of', async () => {
  const providerSignIn = vi.fn(async ({ command }) => ({ state: command === 'cancel' ? 'idle' : 'waiting', url: null }))
  const host = { providerSignIn } as unknown as Partial<HostApi>
  const { flow, fake, deleted } = begin({ host, polls: [ok({ status: 'connected' })] })
  flow.startBrowserSignIn(orca)
  await fake.wait()
  flow.startBrowserSignIn(chat)
  await fake.wait(1200)
  expect([flow.store.getState().step, deleted()]).toMatchObject([{ kind: 'browser', provider: chat }, 1])
  flow.leave()
  await fake.wait()
  const [start, , cancel] = providerSignIn.mock.calls.map(([sent]) => sent)
  expect(start).toMatchObject({ command: 'start', expectedWorkspace: '/work' })
  expect(cancel).toEqual({ ...start, command: 'cancel' })
})
