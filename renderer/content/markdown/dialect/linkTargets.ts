/** Where a link may lead, and how much of that its reader is shown. */

export interface LinkTarget {
  /** Null for every address that isn't safe to open. */
  href: string | null
  destination: string
  pluginId?: string
}

export function percentDecoded(text: string): string | null {
  try {
    return decodeURIComponent(text)
  } catch {
    return null
  }
}

/** Letters of other scripts as they are read. All other signs stay encoded: some can't be seen, or turn the text around. */
const readable = (address: string): string =>
  address.replace(/(?:%[89a-f][\da-f])+/gi, (written) => {
    const decoded = percentDecoded(written)
    return decoded && /^[\p{L}\p{M}\p{N}]+$/u.test(decoded) ? decoded : written
  })

export const hasControlCharacter = (text: string): boolean => /[\u0000-\u001f\u007f]/.test(text)

const pluginPlace = /^([a-z0-9][a-z0-9._-]{0,63})(?:\/[\w./?=&%-]{0,120})?$/

export function parsePluginLink(text: string): { href: string; pluginId: string } | null {
  const [, scheme, rest = ''] = /^(plugin|sidecar):\/\/(.*)$/i.exec(text) ?? []
  const pluginId = pluginPlace.exec(rest)?.[1]
  if (!scheme || !pluginId || rest.includes('//')) return null
  const decoded = percentDecoded(rest)
  if (decoded === null || /\.\.|\\/.test(decoded) || hasControlCharacter(decoded)) return null
  return { href: `${scheme.toLowerCase()}://${rest}`, pluginId }
}

const isWeb = ({ protocol }: URL) => protocol === 'http:' || protocol === 'https:'

export function safeLinkTarget(written: unknown): LinkTarget {
  const destination = typeof written === 'string' ? written.trim() : ''
  const plugin = parsePluginLink(destination)
  if (plugin) return { ...plugin, destination: plugin.href }
  const url = URL.parse(destination)
  // A name before the host passes for the host with whoever reads it.
  // In a safe address the host is never encoded. In any other, a foreign letter might pass for one of a known host.
  if (url && isWeb(url) && !url.username && !url.password) return { href: url.href, destination: readable(url.href) }
  if (url?.protocol === 'mailto:') return { href: url.href, destination: url.href }
  return { href: null, destination: url || destination.startsWith('//') ? destination : readable(destination) }
}

const withoutLastSlashes = (text: string) => text.replace(/(?<!\/)\/+$/, '')

const normalised = (text: string) =>
  withoutLastSlashes(
    text
      .trim()
      .toLowerCase()
      .replace(/^(?:https?:\/\/|mailto:)?(?:www\.)?/, ''),
  )

/** What follows a link's words in parentheses, so that they can't hide where it leads. Empty where they tell it. */
export function linkLabelSuffix(linkText: string, destination: string): string {
  const text = normalised(linkText)
  if (!text) return destination
  const whole = normalised(destination)
  if (!destination || text === whole) return ''
  const url = URL.parse(destination)
  if (!url) return destination
  if (!isWeb(url)) return text === whole.split('?')[0] ? '' : destination

  const host = url.host.replace(/^www\./, '')
  if (text === host || text.startsWith(`${host}/`)) return ''
  const path = withoutLastSlashes((percentDecoded(url.pathname) ?? url.pathname).toLowerCase())
  return path.endsWith(`/${text.replace(/^\//, '')}`) ? host : destination
}
