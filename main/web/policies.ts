/** The content security policy of every document that the application serves, chosen by its path. */
import { parsePluginUiBase } from '#core/plugins/urls.ts'

export const APP_PAGE_POLICY =
  "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; worker-src 'self'; font-src 'self'; " +
  "img-src 'self' data:; connect-src 'self'; media-src blob:; object-src 'none'; base-uri 'none'; form-action 'none'; " +
  "frame-src 'self'; frame-ancestors 'none'"

/** For documents that show what others made: they can run, and reach nothing. */
const framePagePolicy = (media: string) =>
  [
    "default-src 'none'",
    "script-src 'self' 'unsafe-inline'",
    "style-src 'self' 'unsafe-inline'",
    `img-src ${media}`,
    'font-src data:',
    `media-src ${media}`,
    "connect-src 'none'",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-src 'none'",
    "frame-ancestors 'self'",
  ].join('; ')

export const widgetHostPolicy = framePagePolicy('data:')
export const mcpAppHostPolicy = `${framePagePolicy('data: blob:')}; sandbox allow-scripts`

/** A plugin's frame may load its own files, from the one Engine address that its `base` names. */
export function pluginHostPolicy(url: string) {
  const origin = pluginHostBaseOrigin(url)
  const own = origin ? ` ${origin}` : ''
  return [
    "default-src 'none'",
    `script-src 'self'${own}`,
    `style-src 'self' 'unsafe-inline'${own}`,
    `img-src 'self' data: blob:${own}`,
    `font-src 'self' data:${own}`,
    "connect-src 'none'",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-src 'none'",
    "frame-ancestors 'self'",
  ].join('; ')
}

export function pluginHostBaseOrigin(url: string): string | null {
  const page = URL.parse(url)
  if (page?.pathname !== '/plugin-host.html') return null
  const base = parsePluginUiBase(page.searchParams.get('base') ?? '')
  return base && ['127.0.0.1', 'localhost'].includes(base.hostname) ? base.origin : null
}

export function contentSecurityPolicyFor(url: string) {
  const path = URL.parse(url)?.pathname
  if (path === '/plugin-host.html') return pluginHostPolicy(url)
  if (path === '/widget-host.html') return widgetHostPolicy
  if (path === '/mcp-app-host.html') return mcpAppHostPolicy
  return APP_PAGE_POLICY
}
