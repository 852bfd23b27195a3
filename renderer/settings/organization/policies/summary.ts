/** What an organization has decided, each in one line. */
import { NAMED_CONNECTORS } from '#core/records/connectorCatalog.ts'
import { getLocale, translate } from '#renderer/foundation/texts/texts.ts'
import { loadConnectorPolicy, loadInternetPolicy, loadUsageCap } from '#renderer/settings/organization/client.ts'
import { useOrganization, useOrgLoad } from '#renderer/settings/organization/context.ts'
import type { ConnectorPolicy, InternetPhase, InternetPolicy } from '#renderer/settings/organization/records.ts'

/** Each load asks anew after a change; the three are independent. */
export function usePolicySummary() {
  // Compared with true because it is undefined outside an organization.
  const mayReadLimit = useOrganization()?.can('org.billing.read') === true
  const connectors = useOrgLoad(loadConnectorPolicy)
  const internet = useOrgLoad(loadInternetPolicy)
  // Null asks for nothing. The hook is called all the same, as the order of hooks has to stay the
  // same on each render.
  const cap = useOrgLoad(mayReadLimit ? loadUsageCap : null)
  return { connectors, internet, cap }
}

/** Names of what the catalog doesn't have, or calls otherwise. */
const names: Readonly<Record<string, string>> = {
  github: 'GitHub',
  gitee: 'Gitee',
  cnb: 'CNB',
  slack: 'Slack',
  jira: 'Jira',
  confluence: 'Confluence',
  vercel: 'Vercel',
  asana: 'Asana',
  'google-workspace': 'Google Workspace',
  'microsoft-365': 'Microsoft 365',
  feishu: 'Feishu',
  lark: 'Lark',
  dingtalk: 'DingTalk',
  wecom: 'WeCom',
  discord: 'Discord',
  telegram: 'Telegram',
  'hugging-face': 'Hugging Face',
}

/**
 * The names above come first and win over the catalog's; an id that neither knows gets a name made
 * from itself. `Object.hasOwn` keeps an id such as 'constructor' from finding something inherited.
 */
export function connectorLabel(id: string): string {
  const known = Object.hasOwn(names, id) ? names[id] : NAMED_CONNECTORS.find((entry) => entry.id === id)?.name
  if (known) return known
  // 'acme-issue_tracker' becomes 'acme issue tracker' here and 'Acme Issue Tracker' in the next
  // line.
  const words = id.replace(/[-_.:]+/g, ' ').trim()
  // Only lower-case letters at the start of a word are changed, so capitals within it survive. An
  // id made of separators alone, such as '--', leaves an empty text, and then the id itself is
  // shown.
  return words.replace(/(^|\s)\p{Ll}/gu, (start) => start.toUpperCase()) || id
}

/**
 * An empty list counts as a restriction, since it isn't null.
 */
export const isRestrictiveConnectorPolicy = ({ allowedCatalogIds, allowArbitraryMcp }: ConnectorPolicy): boolean =>
  allowedCatalogIds !== null || !allowArbitraryMcp

/**
 * Null, an empty list and a filled list are three different answers: any, none, and only these.
 * With ['github', 'slack'] and other servers forbidden, the line names GitHub and Slack and adds
 * that no others are allowed.
 */
export function connectorPolicySummary({ allowedCatalogIds: ids, allowArbitraryMcp }: ConnectorPolicy): string {
  // A function, so that the list is only formatted in the one case that shows it. The joining word
  // follows the person's language.
  const list = () => new Intl.ListFormat(getLocale(), { type: 'conjunction' }).format((ids ?? []).map(connectorLabel))
  const which =
    ids === null
      ? translate('org.policy.connectors.any')
      : ids.length > 0
        ? translate('org.policy.connectors.only', { list: list() })
        : translate('org.policy.connectors.none')
  if (allowArbitraryMcp) return which
  return translate('common.pair', { a: which, b: translate('org.policy.connectors.no_other_mcp') })
}

/**
 * Has to match the 'registries' preset below exactly. One domain or a second preset more, and the
 * phase counts as custom.
 */
const hasOnlyRegistries = ({ domains, presets }: InternetPhase) =>
  domains.length === 0 && presets.length === 1 && presets[0] === 'package_registries'

/**
 * What is written to a phase when a choice is picked. `internetPhaseChoice` has to lead each of
 * them back to its own key, or the menu would show something else after saving.
 */
export const INTERNET_PRESETS = {
  open: { mode: 'open', presets: [], domains: [] },
  registries: { mode: 'allowlist', presets: ['package_registries'], domains: [] },
  off: { mode: 'off', presets: [], domains: [] },
} as const satisfies Record<string, InternetPhase | object>

export type InternetChoice = keyof typeof INTERNET_PRESETS | 'custom'

/**
 * For 'open' and 'off' the mode alone decides, whatever presets or domains are still listed. An
 * allowlist with the registries and one domain is 'custom'.
 */
export function internetPhaseChoice(phase: InternetPhase): InternetChoice {
  if (phase.mode !== 'allowlist') return phase.mode
  return hasOnlyRegistries(phase) ? 'registries' : 'custom'
}

const choiceTexts = {
  open: 'org.policy.internet.open',
  registries: 'org.policy.internet.registries',
  off: 'org.policy.internet.off',
  custom: 'org.policy.internet.approved',
} as const

export const internetChoiceText = (choice: InternetChoice): string => translate(choiceTexts[choice])

/**
 * The phases are compared by their texts: both open gives one text, while setup open and agent off
 * gives a line that names both.
 */
export function internetPolicySummary({ setup, agent }: InternetPolicy): string {
  const [first, then] = [setup, agent].map((phase) => internetChoiceText(internetPhaseChoice(phase)))
  return first === then ? first! : translate('org.policy.internet.split', { setup: first!, agent: then! })
}
