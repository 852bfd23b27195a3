/** Why a plugin's interface can't be shown, for the person. */
import type { PreparedPluginUi } from '#core/plugins/records.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

type Unavailable = Extract<PreparedPluginUi, { kind: 'unavailable' }>

export type PluginUiUnavailableReason = Unavailable['reason']

export interface PluginUiProblem {
  reason: PluginUiUnavailableReason
  /** More about it, in the plugin's or the Engine's words. */
  detail?: string
}

const keys = {
  upgrade: 'plugins.ui.upgrade',
  timeout: 'plugins.ui.timeout',
  retired: 'plugins.ui.retired',
  unsupported_endpoint: 'plugins.ui.unsupported_endpoint',
  not_converted: 'plugins.ui.not_converted',
} as const satisfies Partial<Record<PluginUiUnavailableReason, string>>

export const pluginUiProblemText = (reason: PluginUiUnavailableReason): string =>
  translate(reason in keys ? keys[reason as keyof typeof keys] : 'plugins.ui.failed')

/** Nothing that the person could do here would help the others. */
export const isRetryablePluginUiReason = (reason: PluginUiUnavailableReason): boolean => reason !== 'not_converted'

/** What the frame's page itself says. Everything else is the plugin's, and could say anything. */
const PLUGIN_HOST_ERRORS = [
  'the plugin host root is missing',
  'the plugin host timed out',
  'the plugin named an invalid theme source',
  'only one plugin entry may load here',
  'the plugin entry is invalid',
  'the plugin entry URL is invalid',
  'the plugin entry failed to load',
  'the plugin stylesheet failed to load',
  'the plugin entry did not register a module',
  'the plugin entry has no apply function',
]

/** What names something of the plugin's is told without it. */
const told = [
  [/^ctx\..{1,128} is not available /, 'A requested plugin context property is not available in this plugin host.'],
  [/^the plugin requested the unavailable module /, 'The plugin requested an unavailable module.'],
  [/^the plugin named an invalid theme token /, 'The plugin named an invalid theme token.'],
  [/^the plugin gave an invalid theme token /, 'The plugin gave an invalid theme token.'],
] as const

/** It was made for a host that has more. */
const wantsMore = /^(?:ctx\.[\w.]{1,128} is not available|the plugin requested the unavailable module) /

/** What has gone wrong in a frame, from its own words. */
export function frameProblem(message: string): PluginUiProblem {
  const isOwn = PLUGIN_HOST_ERRORS.includes(message) || /^the plugin registered no component for [a-z.]+$/.test(message)
  const detail = isOwn ? message : told.find(([pattern]) => pattern.test(message))?.[1]
  return { reason: wantsMore.test(message) ? 'not_converted' : 'unavailable', ...(detail && { detail }) }
}
