/** What a plugin is called, what it adds, and whether the person has to look at it first. */
import type { PluginCandidate, PluginDetail, PluginInventory, PluginRecord } from '#core/engine/plugins.ts'
import { isRecord } from '#core/records/open.ts'
import { ownLine, ownName, partNames } from '#renderer/foundation/texts/ownWords.ts'
import { humanizeIdentifier } from './identifier.ts'

/** The catalog that comes with the program. */
export const OUR_CATALOG = 'ridavuz'

type Named = Pick<PluginRecord, 'display_name' | 'name'> & Partial<Pick<PluginRecord, 'origin'>>

export const pluginDisplayName = ({ display_name, name, origin }: Named): string =>
  (origin === OUR_CATALOG && ownName('plugins', name)) || display_name?.trim() || humanizeIdentifier(name)

export const pluginLine = ({ description, name, origin }: Pick<PluginRecord, 'description' | 'name' | 'origin'>) =>
  (origin === OUR_CATALOG && ownLine('plugins', name)) || description?.trim() || null

/** An offer, with its words as the person reads them. */
export const candidateInWords = (candidate: PluginCandidate, catalog: string): PluginCandidate =>
  catalog === OUR_CATALOG
    ? {
        ...candidate,
        display_name: ownName('plugins', candidate.name) ?? candidate.display_name,
        description: ownLine('plugins', candidate.name) ?? candidate.description,
      }
    : candidate

export const pluginUnsupported = ({
  compatibility,
  diagnostics,
}: Pick<PluginRecord, 'compatibility' | 'diagnostics'>): boolean =>
  compatibility === 'unsupported' || diagnostics.some(({ level }) => level === 'error')

export type PluginReviewState = 'unstaged' | 'not_supported' | 'changed' | 'needs_review'

/** Null when it can simply be switched on. */
export function pluginReviewState(plugin: PluginRecord): PluginReviewState | null {
  if (plugin.state === 'unstaged') return 'unstaged'
  if (pluginUnsupported(plugin)) return 'not_supported'
  if (['content-changed', 'capabilities-changed'].includes(plugin.trust_status)) return 'changed'
  return plugin.trust_status === 'trusted' ? null : 'needs_review'
}

export const needsPluginReview = ({ scope, state, trust_status, review }: PluginDetail): boolean =>
  scope === 'workspace' || state === 'unstaged' || trust_status !== 'trusted' || !!review.host_services?.lines.length

export function pluginCanUseSettings(plugin: Pick<PluginRecord, 'host_services'> | null | undefined): boolean {
  if (!plugin?.host_services) return !!plugin
  return plugin.host_services.some(
    ({ service, state, withheld_by }) => service === 'settings' && state === 'can_use' && !withheld_by.length,
  )
}

const additions = [
  ['commands', 'commands'],
  ['connectors', 'mcp_servers'],
  ['skills', 'skills'],
  ['agents', 'agents'],
  ['hooks', 'hooks'],
  ['native', 'native'],
] as const

/** For `translatePlural`, one of each kind that there is. */
export const pluginAdditions = (inventory: PluginInventory) =>
  additions.flatMap(([kind, field]) =>
    inventory[field] > 0 ? { key: `plugins.adds.${kind}` as const, n: inventory[field] } : [],
  )

/** Several words for the same kind of part. */
const kindOfPart = (part: string) => (['mcp', 'mcp_servers'].includes(part) ? 'connectors' : part)

export function unsupportedPartsMessage(parts: readonly string[], inventory?: PluginInventory) {
  const kinds = parts.map((part) => `plugins.adds.${kindOfPart(part)}`)
  const isAll = inventory && pluginAdditions(inventory).every(({ key }) => kinds.includes(key))
  return {
    key: isAll ? 'plugins.only_part_wont_run' : 'plugins.part_wont_run',
    parts: partNames(parts).join(', '),
  } as const
}

/** A folder of this computer, not an address. */
export const isLocalPluginSource = (text: string): boolean => /^(bmh:|\/|\.\.?\/|~\/|[a-z]:[\\/])/i.test(text.trim())

const textIn = (body: unknown, key: string) =>
  isRecord(body) && typeof body[key] === 'string' ? (body[key] as string) : null

/** 'updated' is the one that the way of an update looks for. */
export const installOutcome = (body: unknown): string | null => textIn(body, 'outcome')
export const installedContentHash = (body: unknown): string | null => textIn(body, 'content_hash') || null
export const installedPluginName = (body: unknown): string | null => textIn(body, 'name')
