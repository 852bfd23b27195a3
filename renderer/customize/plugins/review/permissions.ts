/** What a plugin may do once it is on, in sentences for the person who decides about it. */
import type { HostServiceLine, PluginReview, ReviewMcpServer } from '#core/engine/plugins.ts'
import { spelledOut } from '#renderer/content/display/unseenMarks.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import {
  AgentIcon,
  BlockedIcon,
  SlashIcon,
  FolderIcon,
  GlobeIcon,
  HookIcon,
  type Icon,
  KeyIcon,
  PluginsIcon,
  SkillIcon,
  TerminalIcon,
} from '#renderer/kit/icons/icons.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/**
 * One row of the list of permissions: a sentence, and where there is something exact to name, the
 * path, host or command beside it.
 */
export interface PermissionLine {
  icon: Icon
  text: string
  /** To what it applies, as machines write it. */
  code?: string
}

/**
 * Services that have their own label and explanation among the texts. A name added here needs both
 * a ".label" and a ".plain" text, because hostServiceLine builds those keys from it.
 */
const HOST_SERVICE_WORDS = [
  'workspace',
  'llm',
  'network',
  'settings',
  'catalog',
  'terminal',
  'remote',
  'attachments',
] as const
/**
 * Uses find and not includes because find gives back the literal type, which lets the built text
 * keys be checked. An unlisted name gives undefined.
 */
const knownService = (name: string) => HOST_SERVICE_WORDS.find((service) => service === name)

/**
 * Builds one sentence group for a service. An unknown service, such as "maps", is still shown:
 * under its own name and with the general explanation.
 */
export function hostServiceLine({ service, offered, shared_with, withheld_by }: HostServiceLine): string {
  const known = knownService(service)
  const label = known ? translate(`plugins.review.service.${known}.label`) : service
  // Ends here for a service that isn't offered, so who shares it or withholds it isn't mentioned
  // then.
  if (!offered) return translate('plugins.review.service.not_offered', { label })
  const plain = translate(known ? `plugins.review.service.${known}.plain` : 'plugins.review.service.fallback_plain')
  // Joins the names of the parties for either sentence. The callers below check for an empty list
  // first; their false entries are filtered out before the sentences are joined with spaces.
  const names = (parties: HostServiceLine['shared_with']) => ({ names: parties.map(({ name }) => name).join(', ') })
  return [
    translate('plugins.review.service.line', { label, plain }),
    shared_with.length > 0 && translate('plugins.review.service.shared_with', names(shared_with)),
    withheld_by.length > 0 && translate('plugins.review.service.withheld_by', names(withheld_by)),
  ]
    .filter(Boolean)
    .join(' ')
}

/**
 * Flattens the review into rows in a fixed order: native code first, then folders, hosts, servers,
 * hooks and lifecycle, then commands, skills and agents, and host services last. Absent parts add
 * no row, so an empty review gives an empty list.
 */
export function permissionsOf(review: PluginReview): PermissionLine[] {
  const { capabilities, filesystem_roots, network_hosts, mcp_servers, lifecycle_mutation } = review
  // Leaves the code property out altogether when there is none or it is empty. Whatever is given
  // goes through spelledOut before it is shown.
  const line = (icon: Icon, key: TextKey, code?: string): PermissionLine => ({
    ...{ icon, text: translate(key) },
    ...(code && { code: spelledOut(code) }),
  })
  // Gives a list of one row or none, so that callers can spread it. API_KEY and TOKEN become a
  // single row with "API_KEY, TOKEN".
  const together = (icon: Icon, key: TextKey, names: readonly string[], between = ', ') =>
    names.length > 0 ? [line(icon, key, names.join(between))] : []

  // A server gives at most two rows: where it reaches or what it runs, then its environment keys.
  // A remote one without a url falls through to its command, and without that only the keys
  // remain. The command "mcp-serve" with "--port" and "3" reads "mcp-serve --port 3".
  const ofServer = ({ kind, url, command, args, env_keys }: ReviewMcpServer) => [
    ...(kind === 'remote' && url
      ? [line(GlobeIcon, 'plugins.can.reach', url)]
      : command
        ? [line(TerminalIcon, 'plugins.can.run', [command, ...args].join(' '))]
        : []),
    ...together(KeyIcon, 'plugins.can.env', env_keys),
  ]

  return [
    ...(capabilities.includes('native') ? [line(PluginsIcon, 'plugins.can.native')] : []),
    ...filesystem_roots.map((root) => line(FolderIcon, 'plugins.can.files', root)),
    ...network_hosts.map((host) => line(GlobeIcon, 'plugins.can.reach', host)),
    ...mcp_servers.flatMap(ofServer),
    ...review.hooks.map((hook) => line(HookIcon, 'plugins.can.hooks', hook)),
    ...(lifecycle_mutation ? [line(HookIcon, 'plugins.can.lifecycle')] : []),
    ...together(
      SlashIcon,
      'plugins.can.commands',
      review.commands.map((name) => `/${name}`),
      ' ',
    ),
    ...together(
      SkillIcon,
      'plugins.can.skills',
      review.skills.map(({ name }) => name),
    ),
    ...together(AgentIcon, 'plugins.can.agents', review.agents),
    ...(review.host_services?.lines ?? []).map((service) => ({
      icon: service.offered ? PluginsIcon : BlockedIcon,
      text: hostServiceLine(service),
    })),
  ]
}

/** It brings only words: nothing of it runs, writes or goes online by itself. */
export const reviewNeedsNoAccess = (review: PluginReview): boolean =>
  !review.host_services?.lines.some(({ offered }) => offered) &&
  !review.capabilities.includes('native') &&
  !review.lifecycle_mutation &&
  [review.filesystem_roots, review.network_hosts, review.mcp_servers, review.hooks].every((list) => list.length === 0)
