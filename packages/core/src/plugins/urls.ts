/**
 * Which addresses belong to a plugin's interface. The Engine serves its files below a base and its routes beside them;
 * the host lets a frame load nothing else, and the page builds the same addresses by the same rules.
 */
import { parseUrl, type Url } from '#core/web.ts'

const scheme = /^[a-z][a-z0-9+.-]*:/i
const loopback = /^(?:localhost|\[::1\]|127(?:\.\d{1,3}){3})$/

/** The base of a plugin's files: `http://127.0.0.1:PORT/v1/apps/plugins/…/ui/`. */
export function parsePluginUiBase(base: string): Url | null {
  const url = parseUrl(base)
  const fits =
    url?.protocol === 'http:' &&
    loopback.test(url.hostname) &&
    url.port !== '' &&
    !/[?#]/.test(url.href) &&
    !url.username &&
    !url.password &&
    url.pathname.startsWith('/v1/apps/plugins/') &&
    url.pathname.endsWith('/ui/')
  return fits ? url : null
}

/** A file below the base, written in one way only: no dots, no escapes, no query. */
export const isPluginRelativePath = (path: string) =>
  path.length <= 512 && !/[\\#?%\s]/.test(path) && !scheme.test(path) && hasPlainSegments(path)

/** The document that a plugin's frame starts with, or any other file of it. */
export function resolvePluginEntryUrl(base: string, entry: string): Url | null {
  const root = parsePluginUiBase(base)
  return root && isPluginRelativePath(entry) ? resolveBelow(root, entry) : null
}

/** A file that another one loads later, named from where the first one lies: "./parts/list.js". */
export function resolvePluginModuleUrl(
  base: string,
  entry: string,
  specifier: string,
): { relative: string; url: Url } | null {
  const from = resolvePluginEntryUrl(base, entry)
  if (!from || !/^\.\.?\/[^\\#?%\s]*$/.test(specifier) || specifier.length > 512) return null
  const root = parsePluginUiBase(base)!
  const { pathname } = parseUrl(specifier, from)!
  const relative = pathname.startsWith(root.pathname) ? pathname.slice(root.pathname.length) : ''
  const url = resolvePluginEntryUrl(base, relative)
  return url && { relative, url }
}

/** The routes of a plugin's service lie beside its files. */
export function pluginRouteBase(base: string): Url | null {
  const root = parsePluginUiBase(base)
  return root && parseUrl(root.href.replace(/\/ui\/$/, '/route/'))
}

/** A route that the interface asks for. It may carry a query; a fragment is dropped. */
export function resolvePluginRouteUrl(base: string, path: string): Url | null {
  const root = pluginRouteBase(base)
  if (!root || path === '' || path.length > 2048) return null
  if (/[\r\n\0\\]/.test(path) || path.startsWith('//') || scheme.test(path)) return null
  const [, route = '', query = ''] = /^\/*([^?#]*)(\?[^#]*)?/.exec(path) ?? []
  return !/%2[ef]/i.test(route) && hasPlainSegments(route) ? resolveBelow(root, route + query) : null
}

/** The host finds the frame of a grant by its name. */
export const pluginFrameName = (grant: string) => `vl-plugin-${grant}`

/** The page that holds a plugin's frame. Host and page both compute it; the frame is known by it. */
export function pluginHostUrl({ base, entry }: { base: string; entry: string }, pageUrl: string) {
  const url = parseUrl('plugin-host.html', pageUrl)!
  url.search = ''
  url.hash = ''
  url.searchParams.set('base', base)
  url.searchParams.set('entry', entry)
  return url.href
}

const hasPlainSegments = (path: string) =>
  path.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..')

function resolveBelow(root: Url, path: string): Url | null {
  const url = parseUrl(path, root)
  return url && url.origin === root.origin && url.pathname.startsWith(root.pathname) && !url.hash ? url : null
}
