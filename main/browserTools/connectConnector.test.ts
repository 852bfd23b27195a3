/*
 * Tests connectConnector against a fake Engine that answers two kinds of request, the list of
 * servers and the tools of one. The tests change the shared state between looks and advance the
 * clock, so a service can appear or connect in the middle of the wait. What the page was asked to
 * show is kept in asked, which tells whether the person was needed.
 */
import { expect, test } from 'vitest'
import { sendByFetch } from '#main/engine/send.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import { connectConnector } from './connectConnector.ts'

const url = 'https://mcp.context7.com/mcp'

async function createWorld() {
  const asked: unknown[] = []
  // Stands for the page: it notes which connector the person was asked for and does nothing more.
  const world = createTestWindows({ script: (page) => page.listen('vl:ask-connect', (id) => void asked.push(id)) })
  const project = world.folder('project')
  const window = await world.open(project)
  world.engines.of(project).becomes({ state: 'ready' })
  const state = { servers: [] as { name: string; url: string; enabled?: boolean; connected?: boolean }[], tools: 2 }
  const send = sendByFetch(async (input) => {
    const { pathname, searchParams } = new URL(String(input))
    if (pathname.endsWith('servers')) return Response.json({ revision: '1', servers: state.servers })
    const server = state.servers.find(({ name }) => name === searchParams.get('server'))
    // One that rests wakes up when it is asked for.
    if (server && searchParams.get('connect') && server.name === 'resting') server.connected = true
    // Makes t0, t1 and so on, all belonging to the server asked about.
    const tools = Array.from({ length: state.tools }, (_, at) => ({ server: server?.name, name: `t${at}` }))
    return Response.json({ tools, connections: [{ server: server?.name, connected: server?.connected ?? false }] })
  })
  let said: string | null = null
  let isThere = true
  return {
    ...{ asked, state, clock: world.clock, leave: () => void (isThere = false) },
    // A failure's message is kept like an answer, so after() gives back either one.
    begin(id: string) {
      const say = (text: string) => void (said = text)
      void connectConnector({ send, clock: world.clock }, window, id, () => isThere).then(say, ({ message }) =>
        say(message),
      )
    },
    async after(ms: number) {
      await world.clock.advance(ms)
      return said
    },
  }
}

test('the agent hears that a service is connected once its tools are there', async () => {
  const { asked, state, begin, after } = await createWorld()
  // Neither counts, though both say they are connected: one address ends in a slash, the other
  // server is switched off.
  state.servers = [
    { name: 'slash', url: `${url}/`, connected: true },
    { name: 'off', url, enabled: false, connected: true },
  ]
  begin('context7')
  expect(await after(2_000)).toBeNull()
  expect(asked).toEqual(['context7'])
  state.servers.push({ name: 'mine', url })
  expect(await after(2_000)).toBeNull()
  state.servers.at(-1)!.connected = true
  expect(await after(2_000)).toMatch(/^Context7 is connected with 2 tools\./)
})

test('one that only rests needs no person', async () => {
  const { asked, state, begin, after } = await createWorld()
  state.servers = [{ name: 'resting', url }]
  begin('context7')
  // 100 ms is less than the first pause of a second, so the answer comes from the look that wakes.
  expect(await after(100)).toMatch(/^Context7 is connected/)
  expect(asked).toEqual([])
})

test('it waits for five minutes, or until the window is gone', async () => {
  const first = await createWorld()
  first.begin('context7')
  // One second short of the five minutes; the three that follow go past the end.
  expect(await first.after(299_000)).toBeNull()
  expect(await first.after(3_000)).toMatch(/^Context7 is not connected: the person did not finish/)
  const second = await createWorld()
  second.begin('context7')
  await second.after(1_500)
  // Left at 1.5 seconds, in the middle of a pause, so the wait ends after the look at 2.
  second.leave()
  expect(await second.after(1_500)).toMatch(/did not finish/)
  const third = await createWorld()
  third.begin('nobody')
  expect(await third.after(100)).toMatch(/^Unknown connector\. Valid ids: stripe, /)
})
