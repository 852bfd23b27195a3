export interface Match<Route> {
  route: Route
  params: Record<string, string>
}

/**
 * Finds the route of a request. A written-out segment goes before a name in braces, whatever the order of the list. A last
 * name that ends in dots, as in "{path...}", takes all that follows.
 */
export function createMatcher<Route extends { method: string; path: string }>(
  routes: readonly Route[],
): (method: string, path: string) => Match<Route> | null {
  const known = routes.map((route) => ({ route, parts: route.path.split('/') }))
  // Compared part by part, "running" is a better fit than "{id}".
  known.sort((a, b) => (rank(a.parts) < rank(b.parts) ? -1 : 1))
  return (method, path) => {
    const asked = path.split('/')
    for (const { route, parts } of known) {
      if (route.method !== method) continue
      const given = parts.at(-1)!.endsWith('...}') ? withRest(asked, parts.length) : asked
      const params = parts.length === given.length ? paramsOf(parts, given) : null
      if (params) return { route, params }
    }
    return null
  }
}

const withRest = (asked: string[], length: number) => [
  ...asked.slice(0, length - 1),
  ...(asked.length < length ? [] : [asked.slice(length - 1).join('/')]),
]

const rank = (parts: string[]) => parts.map((part) => (part.startsWith('{') ? '1' : '0')).join('')

function paramsOf(parts: string[], asked: string[]): Record<string, string> | null {
  const params: Record<string, string> = {}
  for (const [at, part] of parts.entries()) {
    const given = asked[at] ?? ''
    if (!part.startsWith('{')) {
      if (part !== given) return null
      continue
    }
    try {
      params[part.replace(/^\{|(\.\.\.)?\}$/g, '')] = decodeURIComponent(given)
    } catch {
      return null
    }
    if (!given) return null
  }
  return params
}
