/** What a `ridavuz:` link asks for. Anybody can write one, so only these forms are taken and every other is none. */
import { isAbsolute } from 'node:path'
import { parseVuzezTemplateLink } from '#core/templates/link.ts'

/**
 * What `openDeepLink` acts on. An `open` path is absolute but hasn't been looked up on the disk,
 * so it may not exist.
 */
export type DeepLink =
  | { kind: 'focus' }
  | { kind: 'open'; path: string }
  /** A page of the main window, by its hash. */
  | { kind: 'route'; hash: string }
  | { kind: 'vuzez_template'; hash: '#/customize/ossels'; token: string }

/**
 * Keeps its `#`, because it is compared with `url.hash`, which has one too.
 */
const templateMark = '#vuzez-template='
const most = { link: 2048, template: 14_336, path: 4096 }
const panes = ['overview', 'review', 'terminal', 'browser', 'files']

/**
 * Lets no slash, dot, percent sign or space through, so an id can't add parts to the hash it is
 * put in.
 */
const isId = (text: string) => /^[\w-]{1,128}$/.test(text)

export function parseDeepLink(text: string): DeepLink | null {
  if (text.length > (text.includes(templateMark) ? most.template : most.link)) return null
  const url = URL.parse(text)
  // `someone@c` and `c:80` would otherwise pass as the host `c`.
  if (url?.protocol !== 'ridavuz:' || url.username || url.password || url.port) return null
  let parts: string[]
  try {
    parts = [url.host, ...url.pathname.split('/')].filter(Boolean).map(decodeURIComponent)
  } catch {
    return null
  }
  const [verb, ...rest] = parts
  const query = [...url.searchParams]
  if (url.hash) return verb === 'vuzez' && !rest.length && !query.length ? parseTemplate(url.hash) : null
  if (verb === 'open') return rest.length === 0 ? parseOpen(query) : null
  if (query.length > 0) return null
  if (verb === undefined) return { kind: 'focus' }
  const hash = routeOf(verb, rest)
  return hash === null ? null : { kind: 'route', hash }
}

function parseTemplate(hash: string): DeepLink | null {
  // Without the mark the token is empty and fails the minimum of four below.
  const token = hash.startsWith(templateMark) ? hash.slice(templateMark.length) : ''
  if (!/^[\w.-]{4,12288}$/.test(token) || !parseVuzezTemplateLink(hash)) return null
  return { kind: 'vuzez_template', hash: '#/customize/ossels', token }
}

function parseOpen(query: [string, string][]): DeepLink | null {
  // The defaults let an empty query through to the check below, where the undefined `key` refuses
  // it.
  const [[key, path = ''] = []] = query
  if (query.length !== 1 || key !== 'path' || path.length > most.path || path.includes('\0')) return null
  // A path like \\host\share makes Windows introduce the person to that host as soon as anybody looks at it.
  return isAbsolute(path) && !/^[/\\]{2}/.test(path) ? { kind: 'open', path } : null
}

function routeOf(verb: string, rest: string[]): string | null {
  const [name = '', pane] = rest
  switch (verb) {
    case 'c':
    case 'session':
      // `c/abc/review` gives `#/c/abc/review`; `logs` is no known pane, and a third part is
      // refused.
      if (!isId(name) || rest.length > 2 || (pane !== undefined && !panes.includes(pane))) return null
      return pane === undefined ? `#/c/${name}` : `#/c/${name}/${pane}`
    case 'invite':
    case 'join':
      return rest.length === 1 && isId(name) && name.length >= 4 ? `#/invite/${name}` : null
    case 'settings':
      if (rest.length === 0) return '#/settings'
      return rest.length === 1 && isId(name) ? `#/settings/${name}` : null
    case 'signin':
      // What follows `signin` is dropped and never reaches the page.
      return rest.length <= 1 ? '#/settings/account' : null
    default:
      return null
  }
}
