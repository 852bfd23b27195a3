/** What an organization has decided for its people's cloud work. Their own computers are none of its business. */
import { NAMED_CONNECTORS } from '#core/records/connectorCatalog.ts'

export interface ConnectorRule {
  /** Of the catalog. Null: all of them. */
  allowedCatalogIds: string[] | null
  allowArbitraryMcp: boolean
}

export interface InternetPhase {
  mode: 'open' | 'allowlist' | 'off'
  presets: string[]
  domains: string[]
}

export interface InternetRule {
  /** It binds everybody. Otherwise each person chooses. */
  locked: boolean
  setup: InternetPhase
  agent: InternetPhase
}

export const internetPresets = ['package_registries']

const open: InternetPhase = { mode: 'open', presets: [], domains: [] }

export const atFirst = {
  connectors: { allowedCatalogIds: null, allowArbitraryMcp: true } as ConnectorRule,
  internet: { locked: false, setup: open, agent: open } as InternetRule,
}

/** `id`: by which the platform lists it. Nobody else can give one. */
export function allowsConnector({ allowedCatalogIds, allowArbitraryMcp }: ConnectorRule, id: string): boolean {
  // A listed id passes before the catalog is asked, so one the catalog doesn't have passes too,
  // even when `allowArbitraryMcp` is false.
  if (allowedCatalogIds?.includes(id)) return true
  const isKnown = NAMED_CONNECTORS.some((entry) => entry.id === id)
  // With ['a'] allowed and arbitrary ones too, the catalog's 'b' is refused, while an id the
  // catalog doesn't have passes.
  return isKnown ? allowedCatalogIds === null : allowArbitraryMcp
}

/**
 * One bad entry refuses the whole list. The length is measured before duplicates are dropped, so
 * 21 equal presets are too many where 20 is the most.
 */
const listOf = (value: unknown, most: number, isOne: (text: string) => boolean): string[] | null =>
  Array.isArray(value) && value.length <= most && value.every((one) => typeof one === 'string' && isOne(one))
    ? [...new Set(value as string[])]
    : null

const isId = (text: string) => /^[\w.:@-]{1,200}$/.test(text)
/**
 * At least one dot must follow the optional '*.': '*.example.com' passes, '*.com' and 'localhost'
 * don't, nor do capitals.
 */
const isDomain = (text: string) => /^(\*\.)?[a-z0-9-]+(\.[a-z0-9-]+)+$/.test(text) && text.length <= 253

export function readConnectorRule({ allowedCatalogIds, allowArbitraryMcp }: Record<string, unknown>) {
  const ids = allowedCatalogIds === null ? null : listOf(allowedCatalogIds, 500, isId)
  // listOf answers null for a bad list, but in a rule null means all of them. So null counts only
  // if it came in as null; otherwise a broken list would open the whole catalog.
  const isMeant = typeof allowArbitraryMcp === 'boolean' && (ids !== null || allowedCatalogIds === null)
  return isMeant ? ({ allowedCatalogIds: ids, allowArbitraryMcp } satisfies ConnectorRule) : null
}

function readPhase(value: unknown): InternetPhase | null {
  const { mode, ...lists } = (value ?? {}) as Record<string, unknown>
  const presets = listOf(lists.presets, 20, (name) => internetPresets.includes(name))
  const domains = listOf(lists.domains, 200, isDomain)
  const isMode = mode === 'open' || mode === 'allowlist' || mode === 'off'
  // Empty lists are truthy and pass, whatever the mode. A missing list is null and refuses the
  // phase.
  return isMode && presets && domains ? { mode, presets, domains } : null
}

export function readInternetRule({ locked, ...phases }: Record<string, unknown>): InternetRule | null {
  const setup = readPhase(phases.setup)
  const agent = readPhase(phases.agent)
  return typeof locked === 'boolean' && setup && agent ? { locked, setup, agent } : null
}
