/** Where the agent may take the browser: patterns such as "*.example.com", "localhost:*" or "https://example.com/docs/*". */
import { parseUrl } from '#core/web.ts'

export interface UrlPattern {
  /** As the person wrote it. */
  raw: string
  scheme: string | null
  host: string
  /** It means the domains below `host`, never `host` itself. */
  below: boolean
  /** Null is any. */
  port: string | null
  /** The texts between its stars; null is every path. */
  path: string[] | null
  hasQuery: boolean
}

/** Null when it can't be a pattern. */
export function compileUrlPattern(text: string): UrlPattern | null {
  const raw = text.trim()
  if (!raw || raw.length > 256 || /[\0-\x20\x7f#]/.test(raw)) return null
  const named = /^([a-z][a-z0-9+.-]*):\/\//i.exec(raw)
  if (named && !/^https?$/i.test(named[1]!)) return null
  const rest = raw.slice(named?.[0].length ?? 0)
  const cut = rest.search(/[/?]/)
  const authority = cut === -1 ? rest : rest.slice(0, cut)
  const place = readAuthority(authority)
  if (!place) return null
  const path = cut === -1 ? '' : rest.slice(cut)
  if (path.includes('\\')) return null
  return {
    raw,
    scheme: named ? `${named[1]!.toLowerCase()}:` : null,
    ...place,
    path: path === '' || path === '/' ? null : (path.startsWith('?') ? `/${path}` : path).split(/\*+/),
    hasQuery: path.includes('?'),
  }
}

function readAuthority(authority: string): Pick<UrlPattern, 'host' | 'below' | 'port'> | null {
  const [, host = '', port] = /^(\[[^\]]*\]|[^:]*)(?::(\*|\d{1,5}))?$/.exec(authority) ?? []
  if (!host || /[@\\]/.test(host)) return null
  if (port && port !== '*' && (Number(port) < 1 || Number(port) > 65_535)) return null
  const below = host.startsWith('*.')
  const name = below ? host.slice(2) : host
  if (!name || /\*|\.\.|[%/\\?]|^\.|\.$/.test(name)) return null
  const url = parseUrl(`https://${name}/`)
  if (!url?.hostname || url.username || url.password || url.port || url.pathname !== '/') return null
  const plain = hostOf(url.hostname)
  if (below && (plain.startsWith('[') || /^\d+(\.\d+){3}$/.test(plain))) return null
  return { host: plain, below, port: !port || port === '*' ? null : String(Number(port)) }
}

const hostOf = (hostname: string) => hostname.toLowerCase().replace(/\.+$/, '')

/** An address as patterns see it; null when it is none of the web. */
export function readWebAddress(address: string) {
  const url = parseUrl(address)
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return null
  const host = hostOf(url.hostname)
  if (!host) return null
  const { protocol: scheme, pathname, search: query } = url
  return { scheme, host, port: url.port || (scheme === 'https:' ? '443' : '80'), path: pathname || '/', query }
}

export type WebAddress = NonNullable<ReturnType<typeof readWebAddress>>

export function matchUrlPattern(pattern: UrlPattern, address: WebAddress): boolean {
  const { scheme, host, below, port, path, hasQuery } = pattern
  return (
    (scheme === null || scheme === address.scheme) &&
    (below ? address.host.endsWith(`.${host}`) : address.host === host) &&
    (port === null || port === address.port) &&
    (path === null || matchParts(path, hasQuery ? address.path + address.query : address.path))
  )
}

/** Each text as far left as it can stand: no pattern takes longer than one walk through the path. */
function matchParts(parts: string[], text: string): boolean {
  const [first = '', ...rest] = parts
  const last = rest.pop()
  if (last === undefined) return text === first
  if (!text.startsWith(first)) return false
  let from = first.length
  for (const part of rest) {
    const at = text.indexOf(part, from)
    if (at === -1) return false
    from = at + part.length
  }
  return text.length - last.length >= from && text.endsWith(last)
}

/** The same path in its plainest spelling: servers take both for one. */
export function plainPath(path: string): string {
  let plain = path
  try {
    plain = decodeURIComponent(path)
  } catch {
    plain = path.replace(/%([0-9a-f]{2})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
  }
  return `/${plain}`.replace(/\/+/g, '/')
}
