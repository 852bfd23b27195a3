/**
 * The interfaces of plugins that are on: which script draws in a place, and the files that it loads. All come from the copy
 * that the person has looked at. Whoever asks names the revision that they were shown, so that a frame never mixes two.
 */
import { extname, join } from 'node:path'
import { isPluginSlot } from '#core/plugins/slots.ts'
import { isPluginRelativePath } from '#core/plugins/urls.ts'
import { type Answer, ok, problem, type Route, type RouteRequest } from '#engine/http/route.ts'
import { readOrdinary } from '#engine/run/ordinary.ts'
import type { Plugin, Plugins } from './plugins.ts'
import { largestPlugin } from './tree.ts'

const types: Record<string, string> = {
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
}

const revisionOf = ({ contents }: Plugin) => `"${contents.hash}"`

export function interfaceRoutes({ list }: Pick<Plugins, 'list'>): Route[] {
  const find = async (id = '') => (await list()).find((plugin) => plugin.id === id)

  /** Only what is on, and still is what the caller was shown. */
  async function shown({ params, headers }: RouteRequest): Promise<Plugin | Answer<never>> {
    const plugin = await find(params.id)
    return plugin?.isActive && headers['if-match'] === revisionOf(plugin) ? plugin : changed
  }

  async function describe({ params, query, headers }: RouteRequest): Promise<Answer> {
    const slot = query.get('slot')
    if (!isPluginSlot(slot)) return problem(400, 'plugin_ui_seat_unknown', 'This version of Ridavuz has no such place.')
    const plugin = await find(params.id)
    if (!plugin) return problem(404, 'plugin_not_found', 'There is no such plugin.')
    if (!plugin.isActive) return problem(409, 'plugin_inactive', 'This plugin is switched off.')
    const ui = plugin.contents.manifest?.ui ?? {}
    if (!Object.keys(ui).length) return problem(404, 'plugin_ui_not_declared', 'This plugin has no interface.')
    const entry = ui[slot]
    // Names of other programs' places stand for nothing here.
    if (!entry || query.has('bmh_slot')) {
      return problem(404, 'plugin_ui_seat_not_admitted', 'This plugin shows nothing here.')
    }
    const base = `http://${headers.host}/v1/apps/plugins/${encodeURIComponent(plugin.id)}/ui/`
    return ok({ slot, base, entry, revision: revisionOf(plugin) })
  }

  async function file(asked: RouteRequest): Promise<Answer> {
    const plugin = await shown(asked)
    if ('status' in plugin) return plugin
    const { path = '' } = asked.params
    const type = types[extname(path).toLowerCase()]
    if (!type || !isPluginRelativePath(path)) return missing
    try {
      return {
        status: 200,
        file: { type, bytes: await readOrdinary(join(plugin.reviewed!, 'ui', path), largestPlugin) },
      }
    } catch {
      return missing
    }
  }

  /** What has become of an interface that doesn't answer any more. */
  async function service({ params, headers }: RouteRequest): Promise<Answer> {
    const plugin = await find(params.id)
    const revision = headers['if-match']
    if (!plugin || revision !== revisionOf(plugin)) return changed
    if (plugin.isActive) return problem(404, 'no_service', 'This plugin has no service of its own.')
    return ok({ revision, state: plugin.trust === 'trusted' ? 'disabled' : 'revoked' })
  }

  /** Plugins bring tool servers, and no service for their interfaces alone. */
  async function route(asked: RouteRequest): Promise<Answer> {
    const plugin = await shown(asked)
    return 'status' in plugin ? plugin : problem(404, 'no_service', 'This plugin has no service of its own.')
  }

  const place = '/v1/apps/plugins/{id}'
  const methods = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'] as const
  return [
    { method: 'GET', path: `${place}/ui`, handle: describe },
    { method: 'GET', path: `${place}/ui/{path...}`, handle: file },
    { method: 'GET', path: `${place}/service`, handle: service },
    ...methods.map((method): Route => ({ method, path: `${place}/route/{path...}`, handle: route })),
  ]
}

const changed = problem(412, 'plugin_changed', 'This plugin isn’t what it was.')
const missing = problem(404, 'not_found', 'This plugin has no such file.')
