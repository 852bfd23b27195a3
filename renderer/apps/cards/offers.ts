/** What a card says of its plugin, and the one thing that it offers to do next. */
import type { TextKey } from '#renderer/locales/en/index.ts'
import { hasPanel, type ResolvedPlugin } from './resolve.ts'

export interface Offer {
  status: TextKey
  tone: 'live' | 'accent' | 'attention' | 'muted'
  action: 'open' | 'enable' | 'review' | 'install' | 'browse' | 'unsupported'
  label: TextKey
  /** It brings the person closer to using the plugin. */
  isNext?: boolean
  /**
   * The button is shown but can't be pressed.
   */
  isOff?: boolean
}

/**
 * Shared by the two states that can be switched on. `as const` keeps the literal types that
 * `Offer` asks for.
 */
const enable = { action: 'enable', label: 'markdown.plugin_card.enable' } as const

/**
 * The usual offer for each state. The record type demands an entry for every kind, so a new kind
 * won't compile until it has one.
 */
const offers: Record<ResolvedPlugin['kind'], Offer> = {
  active: {
    ...{ status: 'markdown.plugin_card.active', tone: 'live' },
    ...{ action: 'open', label: 'markdown.plugin_card.open_panel' },
  },
  'installed-disabled': { status: 'markdown.plugin_card.disabled', tone: 'accent', ...enable, isNext: true },
  'installed-review': {
    ...{ status: 'markdown.plugin_card.needs_review', tone: 'attention' },
    ...{ action: 'review', label: 'markdown.plugin_card.review' },
  },
  'installed-unsupported': {
    ...{ status: 'markdown.plugin_card.unsupported', tone: 'muted' },
    ...{ action: 'unsupported', label: 'markdown.plugin_card.unsupported', isOff: true },
  },
  'catalog-enabled': {
    ...{ status: 'markdown.plugin_card.enabled', tone: 'live' },
    ...{ action: 'open', label: 'plugins.action.open' },
  },
  'catalog-disabled': { status: 'markdown.plugin_card.available', tone: 'accent', ...enable, isNext: true },
  marketplace: {
    ...{ status: 'markdown.plugin_card.marketplace', tone: 'accent' },
    ...{ action: 'install', label: 'markdown.plugin_card.install', isNext: true },
  },
  unknown: {
    ...{ status: 'markdown.plugin_card.not_installed', tone: 'muted' },
    ...{ action: 'browse', label: 'plugins.action.browse' },
  },
}

/**
 * Starts from the usual offer and changes what depends on the single plugin, always in a copy,
 * because the entries above are shared by all cards.
 */
export function offerFor(resolved: ResolvedPlugin): Offer {
  const offer = offers[resolved.kind]
  if (resolved.kind === 'active' && !hasPanel(resolved.plugin)) return { ...offer, label: 'plugins.open_installed' }
  // Compared with null and not tested for truth: an empty string means unavailable without a known
  // reason, and must turn the button off too.
  if (resolved.kind === 'catalog-disabled' && resolved.unavailable !== null) {
    return { ...offer, status: 'markdown.plugin_card.unavailable', tone: 'muted', isNext: false, isOff: true }
  }
  // Only a marketplace candidate can be barred from installing. It keeps its label and status and
  // just loses the press: `lint` with `installable: false` still says install.
  const isInstallable = resolved.kind !== 'marketplace' || resolved.candidate.install.installable
  return isInstallable ? offer : { ...offer, isOff: true }
}

/** Why the offer can't be taken. */
export function reasonAgainst(resolved: ResolvedPlugin): string | null {
  // Null where it is available; an empty string where it isn't but no reason is known, which the
  // card shows as no notice.
  if (resolved.kind === 'catalog-disabled') return resolved.unavailable
  const { install } = resolved.kind === 'marketplace' ? resolved.candidate : { install: null }
  // A candidate may be barred without giving a reason. The result is null then, though `offerFor`
  // still turns the button off.
  return install && !install.installable ? (install.reason ?? null) : null
}
