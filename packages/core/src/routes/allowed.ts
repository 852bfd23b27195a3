/** Pages may send the Engine and the platform only what stands in the two lists. */
import { engineRoutes } from './engine.ts'
import { platformRoutes } from './platform.ts'

/** What `{id}` stands for: one segment of a path. */
const segment = '[A-Za-z0-9_.:@~-]+'

const compile = (routes: Readonly<Record<string, string>>) =>
  Object.entries(routes).map(([path, methods]) => ({
    methods: methods.split(' '),
    path: new RegExp(`^${path.replaceAll('{id}', segment)}$`),
  }))

const allowed = { engine: compile(engineRoutes), platform: compile(platformRoutes) }

export function isRouteAllowed(target: 'engine' | 'platform', method: string, path: string) {
  // The query can't lead elsewhere, but a second path in it, or a break, could still confuse whoever reads it next.
  if (path.length > 2048 || path.includes('//') || /[\s#\\]/.test(path)) return false
  const place = path.split('?', 1)[0]!
  if (place.includes('..') || place.split('/').includes('.')) return false
  return allowed[target].some((route) => route.methods.includes(method) && route.path.test(place))
}

/** An id as one segment of a path. Colon and at sign stay readable, because the lists know them. */
export const encodePathSegment = (id: string) => encodeURIComponent(id).replaceAll('%3A', ':').replaceAll('%40', '@')
