/** What is said of a program that listens on a port, and what has become of it. */
import type { PortListener, PortsAnswer } from '#core/records/terminals.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/**
 * No entry for unknown: listenerPlaceLabel handles that source before it looks here.
 */
const sources = { terminal: 'ports.source_terminal', engine: 'ports.source_agent' } as const

/**
 * Empty and undefined texts drop out with their separator: "site", "" and "local" give "site ·
 * local".
 */
export const joined = (...texts: (string | undefined)[]): string => texts.filter(Boolean).join(' · ')

/** In which folder it was started, and by whom. */
export function listenerPlaceLabel({ place, source }: Pick<PortListener, 'place' | 'source'>): string {
  // The last part that is not empty, so "/work/site/" gives "site".
  const folder = place.split(/[\\/]/).findLast(Boolean)
  return joined(folder, source === 'unknown' ? '' : translate(sources[source]))
}

export function listenerReachText({ reach, addresses }: Pick<PortListener, 'reach' | 'addresses'>): string {
  if (reach === 'local') return translate('ports.host_local')
  return reach === 'all' ? translate('ports.host_all') : addresses.join(', ')
}

export const portsAmbiguousText = (): string => translate('ports.ambiguous')

export const portChangedText = (port: number): string => translate('ports.changed', { port })

export function listenerTitle(listener: PortListener, extra?: string): string {
  const { url, name, pid, ambiguous } = listener
  const shared = ambiguous ? portsAmbiguousText() : ''
  return joined(`${url} · ${name} (${pid})`, extra, listenerPlaceLabel(listener), shared)
}

export type ListenerStatus = { kind: 'open'; listener: PortListener } | { kind: 'changed' | 'gone' }

/** `before`: as the person has seen it. */
export function listenerStatus(answer: PortsAnswer, before: PortListener): ListenerStatus {
  // An answer of unavailable counts as an empty port, which gives gone.
  const onPort = answer.kind === 'listening' ? answer.listeners.filter(({ port }) => port === before.port) : []
  const same = onPort.find(({ pid }) => pid === before.pid)
  // Process and url both have to be as before. On port 3000, another pid gives changed, and so
  // does the same pid with another url.
  if (same?.url === before.url) return { kind: 'open', listener: same }
  return { kind: onPort.length > 0 ? 'changed' : 'gone' }
}

/**
 * The names by which a computer calls itself, subdomains of localhost included. The brackets are
 * optional because URL keeps them around an IPv6 hostname.
 */
const localHost = /^(?:(?:.*\.)?localhost|127\.0\.0\.1|\[?::1\]?|0\.0\.0\.0)$/i

/** Whether a page comes from there. */
export function urlMatchesListener(url: string | null, listener: Pick<PortListener, 'port' | 'url'>): boolean {
  const page = url === null ? null : URL.parse(url)
  if (!page || !/^https?:$/.test(page.protocol)) return false
  // URL leaves the port empty when it is the default, so Number gives 0 and the scheme decides: an
  // http page without a port counts as 80.
  const port = Number(page.port) || (page.protocol === 'https:' ? 443 : 80)
  if (port !== listener.port) return false
  const own = URL.parse(listener.url)
  const isSame = page.hostname === own?.hostname
  return isSame || (own !== null && localHost.test(page.hostname) && localHost.test(own.hostname))
}
