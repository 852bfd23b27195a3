/** How plugins and connectors stand, all together. */
import type { McpServer } from '#core/engine/connectors.ts'
import type { PluginRecord } from '#core/engine/plugins.ts'
import { connectorStatus } from '#renderer/apps/connectors/status.ts'
import { pluginDisplayName, pluginReviewState } from '#renderer/apps/records/plugins.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'

/**
 * One shape for plugins and connectors, so that thingsRow can add them up. The parts need not sum
 * to the total: something switched off may count there and nowhere else.
 */
interface Counts {
  total: number
  /** On, or connected. */
  working: number
  /**
   * For plugins this is whatever needs attention, the failing ones included. For connectors it is
   * only those that need the person, apart from the failing.
   */
  waiting: number
  failing: number
  /** Those that the person should look at. */
  names: readonly string[]
}

/**
 * Being on and needing attention are counted separately: five enabled plugins with changed content
 * give 5 on and 5 that need attention.
 */
function summarizePluginList(plugins: readonly PluginRecord[]): Counts {
  const reviewed = plugins.map((plugin) => ({ plugin, state: pluginReviewState(plugin) }))
  const attention = reviewed.filter(({ state }) => state !== null)
  return {
    total: plugins.length,
    working: plugins.filter(({ enabled }) => enabled).length,
    waiting: attention.length,
    failing: attention.filter(({ state }) => state === 'not_supported').length,
    names: attention.map(({ plugin }) => pluginDisplayName(plugin)),
  }
}

function summarizeConnectorList(servers: readonly McpServer[]): Counts {
  // A connector may have no status; the undefined state then matches none of the counts below, and
  // it adds to the total alone.
  const states = servers.map((server) => ({ server, state: connectorStatus(server)?.state }))
  const count = (state: string) => states.filter((one) => one.state === state).length
  return {
    total: servers.length,
    working: count('ready'),
    waiting: count('needs-you'),
    failing: count('blocked'),
    names: states.flatMap(({ server, state }) => (state === 'needs-you' || state === 'blocked' ? server.name : [])),
  }
}

/**
 * Gives a list of one or none, so a part that counts 0 vanishes when spread and leaves no stray
 * separator.
 */
const some = (count: number, text: (count: number) => string) => (count > 0 ? [text(count)] : [])

/**
 * An empty list when there are no plugins, which thingsRow depends on. "0 on" is still said as
 * long as at least one is installed.
 */
const pluginWords = ({ total, working, waiting }: Counts) =>
  some(total, () =>
    [
      translatePlural('command.plugins.installed', total),
      translatePlural('command.plugins.on', working),
      ...some(waiting, (n) => translatePlural('command.plugins.attention', n)),
    ].join(' · '),
  )

/**
 * Waiting and failing are told apart here, unlike for plugins, because the two counts don't
 * overlap.
 */
const connectorWords = ({ total, working, waiting, failing }: Counts) =>
  some(total, () =>
    [
      translatePlural('command.connectors.count', total),
      translatePlural('command.connectors.ready', working),
      ...some(waiting, (n) => translatePlural('command.connectors.sign_in', n)),
      ...some(failing, (n) => translatePlural('command.connectors.failing', n)),
    ].join(' · '),
  )

const mostNames = 5

/** One row for all of them; null where there are none. */
export function thingsRow(plugins: readonly PluginRecord[], servers: readonly McpServer[]) {
  const [own, connected] = [summarizePluginList(plugins), summarizeConnectorList(servers)]
  // Each side gives one text or none. With both, plugins become the name and connectors the meter.
  // With connectors alone, their text moves up to be the name and the meter falls back to null.
  const [name, meter = null] = [...pluginWords(own), ...connectorWords(connected)]
  if (name === undefined) return null
  // Plugins go first, so with five or more of them to look at no connector is named, though it
  // still counts towards the state.
  const names = [...own.names, ...connected.names].slice(0, mostNames).join(', ')
  // Only the lesser choice: the returned state puts 'blocked' above it as soon as anything fails.
  const needs = own.waiting + connected.waiting > 0 ? 'needs-you' : 'ready'
  return {
    name,
    meter,
    state: own.failing + connected.failing > 0 ? ('blocked' as const) : (needs as 'needs-you' | 'ready'),
    line: names && translate('command.plugins.check', { names }),
  }
}
