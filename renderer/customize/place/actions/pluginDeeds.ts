/*
 * Carries out what is asked of a plugin and tells the person the outcome, or leads to the plugin's
 * page where a decision is needed. Turning off and on are tied together: the message after turning
 * off carries a way back, which runs turning on with the same target. Where trust is missing or
 * must be given again, nothing is decided here; the page is opened for review.
 */
import { notifyConnectorsChanged } from '#renderer/apps/connectors/changes.ts'
import { notifyPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { trustAndEnablePlugin, updatePlugin } from '#renderer/apps/plugins/flows.ts'
import { revokePluginTrust, setPluginEnabled } from '#renderer/apps/plugins/requests.ts'
import type { ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'
import { CustomizeOverlayStore } from '#renderer/shell/stores/customize.ts'
import { sayResult } from './outcome.ts'
import { showPlugin } from './plugins.ts'

type Plugin = ActionTarget<'plugin'>

/**
 * Connectors are told as well, since a plugin can bring connectors along and their list may change
 * with it.
 */
function tellEverybody() {
  notifyPluginsChanged()
  notifyConnectorsChanged()
}

export async function turnOff(context: CommandContext, plugin: Plugin): Promise<void> {
  const { name, label } = plugin
  const result = await setPluginEnabled(context.api, name, false)
  tellEverybody()
  // The way back uses the plugin as it was when it was turned off, including its trusted flag. If
  // that was false, undoing opens the review and doesn't turn it on directly.
  sayResult(context, result, 'toast.off', { thing: label }, () => void turnOn(context, plugin))
}

export async function turnOn(context: CommandContext, { name, label, trusted }: Plugin): Promise<void> {
  // Stops before any request: a plugin that isn't trusted is never trusted and enabled from here
  // without the review.
  if (!trusted) return showPlugin(name, 'review')
  const result = await trustAndEnablePlugin(context.api, name)
  // Nobody says why: then it has to be looked at.
  if (!result.ok && !result.problem) showPlugin(name)
  else sayResult(context, result, 'plugins.now_on', { name: label })
}

export async function update({ api, s }: CommandContext, { name, label }: Plugin): Promise<void> {
  // Must be read before the wait, as the person may close the place in the meantime. Open before
  // and closed after means they have left; if it was closed all along, they haven't, and the
  // review opens.
  const wasOpen = CustomizeOverlayStore.getState().open
  const result = await updatePlugin(api, name)
  if (result.kind === 'review') {
    // Whoever has gone back to work is told, and not asked in the middle of it.
    const hasLeft = wasOpen && !CustomizeOverlayStore.getState().open
    if (hasLeft) s.toast(s.says('common.pair', { a: label, b: s.says('plugins.review_again') }))
    else showPlugin(name, 'review')
  } else if (result.kind === 'error') {
    // Only a refusal stated as true sets the second argument; a missing value counts as false.
    s.report(result.problem ?? s.says('actions.not_done'), result.refused === true)
  } else s.toast(s.says(result.kind === 'no_change' ? 'plugins.no_update' : 'plugins.updated', { name: label }))
}

export async function stopTrusting(context: CommandContext, { name, label }: Plugin): Promise<void> {
  const result = await revokePluginTrust(context.api, name)
  tellEverybody()
  sayResult(context, result, 'plugins.revoked', { name: label })
}
