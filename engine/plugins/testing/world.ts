/** For tests: plugins in a home folder of their own, asked as pages and the application ask. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { systemClock } from '#core/clock.ts'
import { createMatcher } from '#core/routes/match.ts'
import { createWorld as createConnectorsWorld } from '#engine/connectors/testing/world.ts'
import type { ToolServer } from '#engine/connectors/toolServer.ts'
import { createPlugins } from '#engine/plugins/plugins.ts'
import { pluginRoutes } from '#engine/plugins/routes.ts'
import { createSettings } from '#engine/settings/settings.ts'

export type World = ReturnType<typeof createWorld>

/** `fetch` stands for the network. */
export function createWorld(given: { fetch?: typeof fetch; environment?: Record<string, string> } = {}) {
  // The callback names plugins before it is declared below. That works as long as it is called
  // only after this function has got that far; the order can't be turned round, as plugins needs
  // the folders made here.
  const { at, connectors, turn, end } = createConnectorsWorld({ plugins: () => plugins.active() })
  const folder = join(at.runtime, 'plugins')
  const gone: string[] = []
  const plugins = createPlugins({
    ...{ folder, workspace: at.folder, workspaces: at.workspaces, clock: systemClock },
    // Listing active plugins turns a failure into a log line and an empty list. Throwing here
    // makes it fail the test, where an expected empty list would otherwise hide it.
    log: (line) => {
      throw new Error(line)
    },
  })
  const find = createMatcher(
    pluginRoutes({
      ...{ plugins, connectors, workspace: at.folder, run: at.workspaces.run, environment: {}, ...given },
      skills: { list: async () => ({ skills: [], problems: [] }) },
      hooks: { list: async () => ({ enabled: true, hooks: [], problems: [] }) },
      browser: { server: () => ({}) as ToolServer },
      settings: createSettings(join(at.runtime, 'settings')),
      gone: (name) => void gone.push(name),
    }),
  )

  // Calls the handler directly, without a server. The address is relative to /v1/apps/, so “GET
  // plugins/tidy” asks for /v1/apps/plugins/tidy.
  async function ask(line: string, body: unknown = {}, headers: Record<string, string> = {}) {
    const [method = '', address = ''] = line.split(' ')
    const url = new URL(address, 'http://engine/v1/apps/')
    const match = find(method, url.pathname)
    // Thrown rather than answered with 404, so that a mistyped address can't pass for a 404 that a
    // test expects.
    if (!match) throw new Error(`Nobody answers ${line}`)
    const { signal } = new AbortController()
    const answer = await match.route.handle({
      ...{ params: match.params, query: url.searchParams, body, signal },
      headers: { host: '127.0.0.1:4000', ...headers },
    })
    // biome-ignore lint/suspicious/noExplicitAny: tests look into it as they like
    return { status: answer.status, body: answer.body as any, file: answer.file }
  }

  /** A folder with a plugin in it. */
  function write(name: string, files: Record<string, string | object> = {}, place = join(at.home, 'plugins')) {
    // Files that are given replace the usual plugin.json, and those from an earlier call stay
    // unless they are named again.
    const all = { 'plugin.json': { name, version: '1.0.0' }, ...files }
    for (const [path, content] of Object.entries(all)) {
      const file = join(place, name, path)
      mkdirSync(dirname(file), { recursive: true })
      // Text is written as it is, which lets a test write a plugin.json that isn't JSON.
      writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
    }
    return join(place, name)
  }

  return {
    ...{ at, folder, plugins, gone, turn, ask, write, end },
    /** Says yes to what there is. */
    async turnOn(name: string) {
      // The token is fetched just now, so this accepts every change made to the installed files
      // until here. When trusting is refused, that answer is returned and nothing is switched on.
      const { review } = (await ask(`GET plugins/${name}`)).body
      const said = await ask(`POST plugins/${name}/trust`, { token: review.token })
      return said.status === 200 ? ask(`POST plugins/${name}/enable`) : said
    },
  }
}
