/** For tests: connectors on a store of their own, in a home folder with a project in it. */
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { systemClock } from '#core/clock.ts'
import { createFakeTurn, type FakeTurnNeeds } from '#engine/agent/fakeTurn.ts'
import type { Route } from '#engine/http/route.ts'
import type { ActivePlugin } from '#engine/plugins/active.ts'
import { createFixture } from '#engine/workspace/fixture.ts'
import { type ConnectorsNeeds, createConnectors } from '#engine/connectors/connectors.ts'
import { createModelTools } from '#engine/connectors/modelTools.ts'
import { connectorRoutes } from '#engine/connectors/routes.ts'

export const toolProgram = fileURLToPath(new URL('./toolProgram.mjs', import.meta.url))

/** It can be seen that something lies in it, and not what. */
export const testBox = {
  seal: async (text: string) => `sealed:${Buffer.from(text).toString('base64')}`,
  open: async (sealed: string) => Buffer.from(sealed.slice(7), 'base64').toString(),
}

export function createWorld(more: Partial<ConnectorsNeeds> = {}) {
  const at = createFixture()
  const plugins: ActivePlugin[] = []
  const connectors = createConnectors({
    ...{ workspaces: at.workspaces, workspace: at.folder, folder: join(at.runtime, 'connectors') },
    ...{ clock: systemClock, box: testBox, environment: {}, keys: {}, plugins: async () => plugins, log() {} },
    ...more,
  })
  const routes = connectorRoutes({ connectors, browser: { server: () => null }, box: testBox })
  const modelTools = createModelTools({ connectors, workspaces: at.workspaces })

  /** Asks as a page does, by the newest revision unless another one is given. */
  async function ask(line: string, body: unknown = {}, revision = connectors.file.read().revision) {
    const [method, address = ''] = line.split(' ')
    const { pathname, searchParams: query } = new URL(address, 'http://engine/v1/apps/mcp/')
    for (const route of routes) {
      const found = matchPath(route, method!, pathname)
      if (!found) continue
      const headers = { 'if-match': `"${revision}"` }
      const answer = await route.handle({ params: found, query, headers, body, signal: new AbortController().signal })
      // biome-ignore lint/suspicious/noExplicitAny: tests look into it as they like
      return { status: answer.status, body: answer.body as any }
    }
    throw new Error(`Nobody answers ${line}`)
  }

  return {
    ...{ at, connectors, plugins, ask },
    add: (name: string, definition: object) => ask('POST servers', { name, enabled: true, ...definition }),
    /** One of the test's own, which behaves as told. */
    addProgram: (name: string, way = 'well', count = 0, definition = {}) =>
      ask('POST servers', {
        ...{ name, enabled: true, command: process.execPath, args: [toolProgram, way, `${count}`] },
        ...definition,
      }),
    turn(needs: Partial<FakeTurnNeeds> = {}) {
      const fake = createFakeTurn({ workspace: at.folder, prompt: '', ...needs })
      const { turn } = fake
      return Object.assign(fake, {
        tools: () => modelTools.toolsFor(turn),
        about: () => modelTools.about(turn),
        async call(name: string, input: unknown = {}) {
          const tool = (await modelTools.toolsFor(turn)).find((one) => one.name === name)
          if (!tool) throw new Error(`There is no tool ${name}`)
          return tool.run({ id: 'call', input, turn })
        },
      })
    },
    async end() {
      connectors.pool.keepOnly([])
      at.remove()
    },
  }
}

function matchPath({ method, path }: Route, wanted: string, pathname: string): Record<string, string> | null {
  const [own, given] = [path.split('/'), pathname.split('/')]
  if (method !== wanted || own.length !== given.length) return null
  const params: Record<string, string> = {}
  for (const [at, part] of own.entries()) {
    if (part.startsWith('{')) params[part.slice(1, -1)] = given[at]!
    else if (part !== given[at]) return null
  }
  return params
}
