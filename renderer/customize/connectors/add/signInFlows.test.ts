/*
 * Runs the flows against a fake Engine and a host whose sign-in answers each test sets. Time
 * passes only by the fake's wait, so the polls can be counted exactly. The commands sent to the
 * host are written down in order, which shows when polling starts and that it stops.
 */
import { expect, test } from 'vitest'
import type { SignInFlowState } from '#core/records/connectors.ts'
import { createConnectorEngine } from '#renderer/customize/connectors/testing/engine.ts'
import { createFakeHost, ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { CONNECTOR_CATALOG } from '#core/records/connectorCatalog.ts'
import { McpServer } from '#core/engine/connectors.ts'
import { catalogServer } from './catalog.ts'
import { createSignInFlows } from './signInFlows.ts'

const url = 'https://a.b/mcp'
type Servers = Parameters<typeof createConnectorEngine>[0]

function open(servers: Servers = []) {
  const engine = createConnectorEngine(servers)
  const fake = createFakeHost((request, line) => engine.answer(line, request) ?? ok())
  const said: string[] = []
  // May be a promise, so that a test can hold an answer back and settle it later.
  const state = { answer: { state: 'waiting', url: 'https://a.b/in' } as SignInFlowState | Promise<SignInFlowState> }
  const mcpSignIn = async ({ command }: { command: string }) => {
    said.push(command)
    // Read at the time of each call, so a changed answer counts from the next poll on.
    return state.answer
  }
  const flows = createSignInFlows({ ...fake.host, mcpSignIn }, () => {}, fake.clock)
  return { engine, flows, said, state, wait: fake.wait, flow: () => flows.store.getState().flows.get('a') ?? null }
}

test('a service that wants a sign-in is connected once the person has done it', async () => {
  const { engine, flows, said, state, wait, flow } = open()
  void flows.connect('a', url)
  await wait()
  // The fake lets everybody in at first.
  expect(flow()).toBeNull()
  // The connector exists by now with the same address, so connecting again skips the adding and
  // meets the refusal.
  engine.find('a')!.refuses = { auth_required: true }
  void flows.connect('a', url)
  await wait()
  expect(flow()).toMatchObject({ state: 'waiting', url: 'https://a.b/in' })
  // Two polls, at 1000 and 2000, both still waiting.
  await wait(2000)
  delete engine.find('a')!.refuses
  state.answer = { state: 'connected' }
  await wait(1000)
  // One start and three polls. The first connecting asked the host nothing.
  expect([flow(), said]).toEqual([null, ['start', 'status', 'status', 'status']])
  // Five more seconds would show a poll that was left running.
  await wait(5000)
  expect(said).toHaveLength(4)
})

test('what is heard after giving up counts for nothing', async () => {
  const { flows, said, state, wait, flow } = open([{ name: 'a', url, enabled: true, refuses: { auth_required: true } }])
  void flows.signIn('a', url)
  await wait()
  // Only a placeholder until the promise below hands over its own function.
  let answer: (state: SignInFlowState) => void = () => {}
  state.answer = new Promise((done) => (answer = done))
  // Lets one poll go out, which now hangs on the promise.
  await wait(1000)
  flows.cancel('a')
  answer({ state: 'connected' })
  // Long enough for three more polls, had giving up not ended them.
  await wait(3000)
  expect([flow(), said]).toEqual([null, ['start', 'status', 'cancel']])
})

// Each has the name but differs in one thing that the flow compares; for the address a single
// slash is enough.
test.each<[name: string, server: Servers[number]]>([
  ['off', { name: 'a', url, enabled: false }],
  ['elsewhere', { name: 'a', url: `${url}/`, enabled: true }],
  ['a command', { name: 'a', command: 'a', enabled: true }],
])('one that is now %s is left as it is', async (_, server) => {
  const { engine, flows, wait, flow } = open([server])
  void flows.connect('a', url)
  await wait()
  expect(flow()).toMatchObject({ state: 'failed', problem: expect.stringContaining('settings changed') })
  // Nothing was added, switched on or given another address.
  expect(engine.servers).toEqual([server])
})

test('a service finds its connector by the address, or a name that is free', () => {
  const [entry] = CONNECTOR_CATALOG
  const { id } = entry!
  const server = (name: string, more: object = {}) => McpServer.parse({ name, command: 'x', ...more })
  // Both are commands, so they take up names without counting as the service's connector.
  const taken = [server(id), server(`${id}-official`)]
  expect(catalogServer(entry!, taken)).toEqual({ server: null, name: `${id}-official-2` })
  // Its address is the entry's, so it is found although its name has nothing to do with the id.
  const own = server('mine', { command: null, url: entry!.url })
  expect(catalogServer(entry!, [...taken, own])).toMatchObject({ name: 'mine' })
})
