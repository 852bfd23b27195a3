/** Pages may send the Engine and the platform only what stands in their lists. */
import { engineLines, type LineName } from '#core/engine/table.ts'
import { engineRoutes } from './engine.ts'
import { platformRoutes } from './platform.ts'

type PathOf<Name> = Name extends `${string} ${infer Path}` ? Path : never

/** For who names one in the code: a misspelt one is an error. */
export type AllowedPath = PathOf<LineName> | keyof typeof engineRoutes | keyof typeof platformRoutes

/** What a name in braces stands for: one segment of a path. */
const segment = '[A-Za-z0-9_.:@~-]+'

/** Each a path with its methods. */
const compile = (routes: readonly (readonly [path: string, methods: string])[]) =>
  routes.map(([path, methods]) => ({
    methods: methods.split(' '),
    path: new RegExp(`^${path.replaceAll(/\{\w+\}/g, segment)}$`),
  }))

const lines = Object.keys(engineLines).map((name) => name.split(' ') as [method: string, path: string])

const allowed = {
  engine: compile([...lines.map(([method, path]) => [path, method] as const), ...Object.entries(engineRoutes)]),
  platform: compile(Object.entries(platformRoutes)),
}

export function isRouteAllowed(target: 'engine' | 'platform', method: string, path: string) {
  // The query can't lead elsewhere, but a second path in it, or a break, could still confuse whoever reads it next.
  if (path.length > 2048 || path.includes('//') || /[\s#\\]/.test(path)) return false
  const place = path.split('?', 1)[0]!
  if (place.includes('..') || place.split('/').includes('.')) return false
  return allowed[target].some((route) => route.methods.includes(method) && route.path.test(place))
}

/** An id as one segment of a path. Colon and at sign stay readable, because the lists know them. */
export const encodePathSegment = (id: string) => encodeURIComponent(id).replaceAll('%3A', ':').replaceAll('%40', '@')
