/** Bringing a plugin up to date, and no longer trusting it. */
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { PluginRecord } from '#core/engine/plugins.ts'
import { notifyConnectorsChanged } from '#renderer/apps/connectors/changes.ts'
import { notifyPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { updatePlugin } from '#renderer/apps/plugins/flows.ts'
import { revokePluginTrust } from '#renderer/apps/plugins/requests.ts'
import { pluginDisplayName, pluginUnsupported } from '#renderer/apps/records/plugins.ts'
import { type Approval, NetworkApproval } from '#renderer/customize/browse/NetworkApproval.tsx'
import { sayEnd } from '#renderer/customize/plugins/review/sayEnd.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { clearPluginIntent, usePluginSelection } from '#renderer/foundation/state/shared/customize.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { reportNotice } from '#renderer/shell/stores/notices.ts'

/**
 * `onReview` is called when an update has to be looked over first. `onDone` follows both actions,
 * also when they failed, except while an update waits for a host to be approved.
 */
interface UpkeepNeeds {
  api: HostApi
  plugin: PluginRecord
  onReview(): void
  onDone(): void
}

/**
 * The caller must render the returned `approval`, since an update stopped by the network asks its
 * question there. Both actions can be started through the returned functions or by an intent left
 * in the shared selection.
 */
export function usePluginUpkeep({ api, plugin, onReview, onDone }: UpkeepNeeds) {
  const toasts = useToastManager()
  // Names the action that is running, so that the caller can tell which of the two is busy; null
  // when neither is.
  const [busy, setBusy] = useState<'update' | 'revoke' | null>(null)
  const [stopped, setStopped] = useState<Approval | null>(null)
  const { name } = plugin
  const label = { name: pluginDisplayName(plugin) }
  const isHere = useIsHere()

  async function update(): Promise<void> {
    setBusy('update')
    const result = await updatePlugin(api, name)
    setBusy(null)
    // Asks for the host only while the person is still here. It returns before `onDone`, as the
    // update hasn't ended: the retry runs all of `update` again. If they have left, the same error
    // goes to `sayEnd` below.
    if (result.kind === 'error' && result.approvalHost && isHere()) {
      return setStopped({ host: result.approvalHost, retry: () => void update() })
    }
    // A review without details still opens; one whose details say that the plugin is unsupported
    // doesn't. If the person has left, the result is told through `sayEnd` instead of opening
    // anything.
    if (result.kind === 'review' && isHere()) {
      if (!result.detail || !pluginUnsupported(result.detail)) onReview()
    } else sayEnd(toasts, name, result)
    onDone()
  }

  async function stopTrusting(): Promise<void> {
    setBusy('revoke')
    const { ok, problem } = await revokePluginTrust(api, name)
    setBusy(null)
    toasts.add({ title: ok ? translateLive('plugins.revoked', label) : (problem ?? translateLive('plugins.not_done')) })
    // Both lists are told even if the request failed, so they are read again in either case.
    notifyPluginsChanged()
    notifyConnectorsChanged()
    onDone()
  }

  // What the person has chosen from a menu. It is meant once.
  const { intent } = usePluginSelection()
  // An effect event sees the functions of the latest render, so the effect below can depend on the
  // intent alone.
  const obey = useEffectEvent(() => {
    if (intent === 'update') void update()
    if (intent === 'revoke') void stopTrusting()
  })
  useEffect(() => {
    if (intent !== 'update' && intent !== 'revoke') return
    obey()
    // Uses the intent up; left in the shared selection, it would start the same action again at
    // the next mount.
    clearPluginIntent()
  }, [intent])

  const approval: ReactNode = (
    <NetworkApproval
      api={api}
      approval={stopped}
      onEnd={(problem) => {
        // Taking the approval away comes first, so the question is gone whether or not there is a
        // problem to report.
        setStopped(null)
        if (problem) reportNotice(toasts, problem, true)
      }}
    />
  )
  return { busy, update: () => void update(), stopTrusting, approval }
}
