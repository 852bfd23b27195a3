/*
 * Checks the connector modules against a fake host. Pure functions run through tables of cases,
 * requests are judged by what the host recorded as sent, and the view runs on `open`, whose
 * servers connect only when a test lets them. Time passes only as far as a test moves the fake
 * clock. View tests have to wait after each step, because readings and probes go on in the
 * background. The failure log remembers its reasons for the whole module, so tests that use the
 * same server name share them.
 */
import { expect, test } from 'vitest'
import { McpConnection, McpServer } from '#core/engine/connectors.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { callMcpTool } from './calls.ts'
import { noteConnectorFailure } from './failures.ts'
import { CONNECTOR_NO_ANSWER, connectorProbeDeadline, connectorProblemText } from './problems.ts'
import { reconnectWithDeadline } from './reconnect.ts'
import { connectorStatus } from './status.ts'
import { mcpToolPolicy, setMcpToolPolicy } from './toolPolicy.ts'
import { createConnectorsView } from './view.ts'

const server = (name: string, more: object = {}) => McpServer.parse({ name, command: name, writable: true, ...more })

// `/opt/bin/uvx` counts as a package runner because a slash may stand before the name; `npxtool`
// doesn't, because white space or the end must follow it.
test.each([
  ['npx -y thing', 120],
  ['/opt/bin/uvx', 120],
  ['npxtool run', 30],
  [null, 30],
])('%s has %s seconds to start', (command, seconds) => {
  // The deadline is five seconds longer than the time the sentence names: 120 seconds give 125,000
  // ms, 30 give 35,000.
  expect(connectorProbeDeadline({ command })).toBe((seconds + 5) * 1000)
  expect(connectorProblemText('The request timed out', { command })).toContain(`within ${seconds} seconds`)
})

// What follows `server stderr:` wins over the first line, and only up to its line break.
// Credentials are redacted before the cut to 200 characters.
test.each([
  ['MCP SDK: closed', 'It stopped before it answered. Check how it starts, then reconnect.'],
  ['It ended\nserver stderr:\n  spawn ENOENT\nmore', 'spawn ENOENT'],
  ['server stderr: --token=abc123xyz refused', '--token=[redacted] refused'],
  ['\n  First line \nsecond', 'First line'],
  ['x'.repeat(300), 'x'.repeat(200)],
])('%j is told as %j', (text, told) => {
  expect(connectorProblemText(text)).toBe(told)
})

// Most rows set two signals against each other, so they pin the order of the checks in
// `connectorStatus`.
test.each<[name: string, server: object, connection: object | null, state: string | null]>([
  ['one that is off', { enabled: false, last_error: 'x' }, { error: 'x' }, null],
  ['a sign-in goes before an error', {}, { auth_required: true, error: 'x' }, 'needs-you'],
  ['a new error goes before an old connection', { connected: true }, { error: 'x' }, 'blocked'],
  ['a connection goes before an old error', { last_error: 'x' }, { connected: true }, 'ready'],
  ['one that rests after failures', { has_connection_backoff: true }, null, 'blocked'],
  ['one that nobody has needed', {}, {}, 'resting'],
])('%s', (_, more, connection, state) => {
  const live = { connection: connection && McpConnection.parse({ server: 'a', ...connection }) }
  expect(connectorStatus(server('a', more), { ...live, seenAt: null, checking: false })?.state ?? null).toBe(state)
})

test('a tool’s level changes only the lists that have to', async () => {
  const { host, sent } = createFakeHost()
  // `e` stands in no list, yet it is off: an `enabled_tools` that isn't empty shuts out whatever
  // it doesn't name.
  const one = server('a', { enabled_tools: ['b', 'a'], disabled_tools: ['c', 'd'] })
  expect([mcpToolPolicy(one, 'a'), mcpToolPolicy(one, 'c'), mcpToolPolicy(one, 'e')]).toEqual(['ask', 'off', 'off'])
  // Taking `c` off the disabled list isn't enough. It must also join `enabled_tools`, or it would
  // stay off as left out.
  await setMcpToolPolicy(host, one, 'r', 'c', 'ask')
  expect(sent[0]).toMatchObject({ ifMatch: 'r', body: { disabled_tools: ['d'], enabled_tools: ['a', 'b', 'c'] } })
  expect(sent[0]!.body).not.toHaveProperty('always_allow_tools')
  // This Engine keeps no such list.
  expect(await setMcpToolPolicy(host, one, 'r', 'a', 'always')).toBeNull()
  expect(sent).toHaveLength(1)
  // Switching `a` off leaves `enabled_tools` unsent, since being disabled is enough.
  await setMcpToolPolicy(host, { ...one, always_allow_tools: ['a', 'd'] }, 'r', 'a', 'off')
  expect(sent[1]!.body).toEqual({ disabled_tools: ['a', 'c', 'd'], always_allow_tools: ['d'] })
})

test('the log hears each reason once until the connector has connected', () => {
  const said: string[] = []
  const api = { noteFailure: async (_: unknown, detail: string) => void said.push(detail) }
  for (const text of ['x', 'x', CONNECTOR_NO_ANSWER, 'y'.repeat(5000)]) noteConnectorFailure(api, 'log', text, false)
  // The prefix `log: ` takes 5 of the 1000 characters, which leaves 995 for the reason.
  expect(said).toEqual(['log: x', 'log: no answer', `log: ${'y'.repeat(995)}`])
  // Being connected clears the known reasons, and without a text nothing is logged. So the next
  // `x` is new again and makes the fourth line.
  noteConnectorFailure(api, 'log', null, true)
  noteConnectorFailure(api, 'log', 'x', false)
  expect(said).toHaveLength(4)
})

test.each<[RequestResult | null, number | null]>([
  [refusal(400), -32602],
  [refusal(404), -32601],
  [refusal(500), -32603],
  [null, -32603],
  [ok([]), -32603],
  [ok({ content: [] }), null],
])('a call answered by %j has the code %s', async (answer, code) => {
  // The null row makes the request reject; the call must still resolve, with -32603.
  const request = async () => answer ?? Promise.reject(new Error('closed'))
  const result = await callMcpTool({ request }, 'a', 'tool', {}, null)
  expect(result.ok ? null : result.code).toBe(code)
})

test('reconnecting ends for the page when it takes too long', async () => {
  // The host never answers, so only the deadline can end the race: 30 + 5 seconds, as `slow` is no
  // package runner.
  const { host, clock } = createFakeHost(() => new Promise(() => {}))
  const waiting = reconnectWithDeadline(host, { name: 'slow', command: 'slow' }, clock)
  await clock.advance(35_000)
  expect(await waiting).toMatchObject({ ok: false, connection: { error: CONNECTOR_NO_ANSWER } })
})

test('a refusal that names no connection leaves a reason all the same', async () => {
  const one = server('shop')
  for (const [answer, told, words] of [
    [refusal(503, 'busy', 'The Engine is busy.'), 'The Engine is busy.', 'The Engine is busy.'],
    // Whoever asked may know better ones.
    [refusal(503), 'That didn’t work. Try again.', null],
  ] as const) {
    const { connection, problem } = await reconnectWithDeadline(createFakeHost(() => answer).host, one)
    expect(problem).toBe(words)
    // The connection is made up from the refusal and carries an error; with null in its place the
    // server would look as if it rested.
    const mark = connectorStatus(one, { connection, seenAt: null, checking: false })
    expect(mark).toMatchObject({ state: 'blocked', detail: told })
  }
})

/** An Engine whose servers connect when a test lets them. */
function open(servers: McpServer[]) {
  // The pending probe of each server, by name, until `connect` answers it.
  const connecting = new Map<string, (answer: RequestResult) => void>()
  const known = new Map<string, object>()
  const asked: string[] = []
  const fake = createFakeHost((_, line) => {
    // `state` is declared further down, which works because nothing is requested before `start`.
    if (line.startsWith('GET /v1/apps/mcp/servers')) return state.list()
    const name = /connect=true&server=(\w+)/.exec(line)?.[1]
    // A plain reading is answered at once from what is known; only a probe, which names its
    // server, has to wait.
    if (!name)
      return ok({ tools: [], connections: state.servers.map((one) => known.get(one.name) ?? { server: one.name }) })
    asked.push(name)
    return new Promise((answer) => connecting.set(name, answer))
  })
  const state = {
    servers,
    list: (): RequestResult | Promise<RequestResult> => ok({ revision: 'r', servers: state.servers }),
  }
  const view = createConnectorsView(fake.host, null, fake.clock)
  function connect(name: string, more: object = { connected: true }) {
    const connection = { server: name, ...more }
    // It forgets why one hasn't connected.
    if ('connected' in more) known.set(name, connection)
    connecting.get(name)!(ok({ tools: [{ server: name, name: 'tool' }], connections: [connection] }))
  }
  const states = () =>
    view.store.getState().value?.servers.map((one) => {
      const mark = connectorStatus(one, view.store.getState().value!.live[one.name])
      return mark?.detail ?? mark?.state ?? 'off'
    })
  return { view, asked, connect, states, state, wait: fake.wait, stop: view.start() }
}

test('a server that hangs holds up no other, and is told so in time though the list is read all the while', async () => {
  // The name `constructor` would find an inherited function in an ordinary object, so it tests
  // that the view's records have no prototype.
  const { view, asked, connect, states, wait } = open([
    server('constructor'),
    server('b'),
    server('c', { enabled: false }),
  ])
  await wait()
  expect(states()).toEqual(['running', 'running', 'off'])
  connect('b')
  // Seven steps of 5 seconds reach the deadline of 35, with a poll after each.
  for (let second = 0; second < 35; second += 5) {
    await wait(5000)
    void view.poll()
  }
  await wait()
  expect(states()).toEqual(['Didn’t answer within 30 seconds. Check how it starts, then reconnect.', 'ready', 'off'])
  expect(view.store.getState().value?.tools.constructor).toBeUndefined()
  const { value } = view.store.getState()
  await view.poll()
  await wait()
  // What says the same draws nothing anew, and who has failed isn’t asked again by itself.
  expect(view.store.getState().value).toBe(value)
  expect(asked).toEqual(['constructor', 'b'])
  // An answer after the deadline still counts, because no newer probe has taken this one's place.
  connect('constructor')
  await wait()
  expect(states()?.[0]).toBe('ready')
})

test('whoever is to connect does, also when another reading overtakes that wish, and with the next Engine', async () => {
  const { view, asked, connect, states, wait } = open([server('a')])
  await wait()
  connect('a', { error: 'broken' })
  await wait()
  // The second refresh outdates the first before its list is in. The name stays in `wanted`, so
  // the second reading starts the probe, although a server with an error isn't asked again by
  // itself.
  void view.refresh('a')
  void view.refresh(false)
  await wait()
  expect(asked).toEqual(['a', 'a'])
  connect('a', { error: 'broken' })
  await wait()
  // `renew` drops the kept error, which makes the server due for a third probe.
  void view.renew()
  await wait()
  expect([asked.length, states()]).toEqual([3, ['running']])
})

test('an older list never replaces a newer one, and none takes away what is known', async () => {
  const { view, states, state, stop, wait } = open([server('a', { connected: true })])
  await wait()
  const { list } = state
  let answerLate: (answer: RequestResult) => void = () => {}
  state.list = () => new Promise((answer) => (answerLate = answer))
  void view.refresh(false)
  state.list = list
  await view.refresh(false)
  // This empty list would take the server away if the outdated reading were still allowed to store
  // it.
  answerLate(ok({ revision: 'old', servers: [] }))
  await wait()
  expect(states()).toEqual(['ready'])

  state.list = () => refusal(503)
  // Without a list only `blocked` changes; the servers and their revision stay.
  await view.refresh(false)
  expect(view.store.getState()).toMatchObject({ blocked: true, value: { revision: 'r' } })
  stop()
  state.list = () => ok({ revision: 'later', servers: [] })
  await view.refresh(false)
})
