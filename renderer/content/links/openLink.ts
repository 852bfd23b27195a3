/** The one way in which pages open an address. It never fails: what may not be opened is left alone. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { hasWorkPane } from '#renderer/content/slots.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { openInSideBrowser, type PaneSwitcher } from '#renderer/shell/stores/workPane.ts'
import { type OpenLinksPreference, type PreferenceSource, withOpenLinksPreference } from './preference.ts'

export interface LinkContext {
  api: Pick<HostApi, 'openExternal'> & { browserPrefs?: PreferenceSource }
  openPane?: PaneSwitcher | null
}

const sideBrowser = ({ openPane }: LinkContext) => (HOST_CAN.browser && hasWorkPane('browser') ? openPane : null)

/** By `openLinkOrLocal`. Only the side browser takes addresses without a safe connection. */
export function canOpenLink(url: string, context: LinkContext, preference: OpenLinksPreference): boolean {
  const opensBeside = Boolean(sideBrowser(context)) && (preference === 'builtin' || isLoopbackUrl(url))
  return /^(?:https|mailto):/i.test(url) || (opensBeside && /^http:/i.test(url))
}

export function openLink(url: string, context: LinkContext): void {
  const protocol = URL.parse(url)?.protocol
  const openOutside = () => void context.api.openExternal(url).catch(() => {})
  if (protocol === 'mailto:') openOutside()
  if (protocol !== 'http:' && protocol !== 'https:') return

  withOpenLinksPreference(context.api.browserPrefs, (preference) => {
    const openPane = sideBrowser(context)
    if (preference === 'builtin' && openPane) openInSideBrowser(openPane, url)
    else if (protocol === 'https:') openOutside()
  })
}

/** What runs on this computer is shown beside the conversation, whatever the person prefers for the web. */
export function openLinkOrLocal(url: string, context: LinkContext): void {
  const openPane = sideBrowser(context)
  if (openPane && isLoopbackUrl(url)) {
    const local = new URL(url)
    if (local.hostname === '0.0.0.0') local.hostname = '127.0.0.1'
    openInSideBrowser(openPane, local.href)
  } else openLink(url, context)
}

const loopbackHost = /^(?:(?:.*\.)?localhost|127\.0\.0\.1|\[::1\]|0\.0\.0\.0)$/

export function isLoopbackUrl(url: string): boolean {
  const parsed = URL.parse(url)
  return parsed !== null && /^https?:$/.test(parsed.protocol) && loopbackHost.test(parsed.hostname)
}

const issuePage = /^https:\/\/(?:github\.com\/[^/]+\/[^/]+\/issues\/|linear\.app\/[^/]+\/issue\/[A-Za-z]+-)\d/

export const isIssueUrl = (url: string): boolean => issuePage.test(url)
