/** What a person does with plugins on their page. Each says itself how it ended; the lists hear of every change. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { PluginDetail, PluginRecord } from '#core/engine/plugins.ts'
import { notifyConnectorsChanged } from '#renderer/apps/connectors/changes.ts'
import { notifyPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { type PluginFlowResult, removePlugin, trustAndEnablePlugin } from '#renderer/apps/plugins/flows.ts'
import { pluginsStoreFor } from '#renderer/apps/plugins/installed.ts'
import { setPluginEnabled } from '#renderer/apps/plugins/requests.ts'
import { pluginDisplayName, pluginUnsupported } from '#renderer/apps/records/plugins.ts'
import { showPlugin } from '#renderer/customize/place/actions/plugins.ts'
import { sayEnd } from '#renderer/customize/plugins/review/sayEnd.ts'
import { pluginAddsSummary } from '#renderer/customize/plugins/review/texts.ts'
import { deselectPlugin, selectPlugin } from '#renderer/foundation/state/shared/customize.ts'
import { readableId } from '#renderer/foundation/texts/names.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import type { ToastManager } from '#renderer/kit/toast/toastManager.ts'
import { showUndoToast, UNDO_TOAST_MS } from '#renderer/kit/toast/undoToast.ts'

export interface PluginDeedsNeeds {
  api: HostApi
  toasts: ToastManager
  /** Asks the person to look at it. */
  review(name: string, justInstalled: boolean): void
  /** Opens it in the list, whatever the person last looked for there. */
  show(name: string): void
}

/** What has been installed or updated, and is on. `isNew`: it wasn't there before, so that it can be taken back. */
interface Arrival {
  name: string
  detail: PluginDetail | null
  isNew: boolean
}

export function createPluginDeeds({ api, toasts, review, show }: PluginDeedsNeeds) {
  /** What was last said of each plugin. */
  const said = new Map<string, string>()
  const nameOf = (name: string, detail: PluginDetail | null) => (detail ? pluginDisplayName(detail) : readableId(name))

  function unsay(name: string) {
    const toast = said.get(name)
    if (toast) toasts.close(toast)
    said.delete(name)
  }

  const sayProblem = (problem: string | null) => toasts.add({ title: problem ?? translateLive('plugins.not_done') })

  /** Answers whether it was done. */
  async function togglePlugin(plugin: PluginRecord, on: boolean): Promise<boolean> {
    const { name } = plugin
    if (on && (plugin.trust_status !== 'trusted' || pluginUnsupported(plugin))) {
      selectPlugin(name)
      if (!pluginUnsupported(plugin)) review(name, false)
      return false
    }
    const { ok, problem } = await (on ? trustAndEnablePlugin(api, name) : setPluginEnabled(api, name, false))
    if (!ok) sayProblem(problem)
    else if (!on) {
      unsay(name)
      const title = translateLive('toast.off', { thing: pluginDisplayName(plugin) })
      showUndoToast(toasts, title, () => void togglePlugin(plugin, true))
    }
    notifyPluginsChanged()
    notifyConnectorsChanged()
    return ok
  }

  async function removePluginWithNotice(name: string, label: string): Promise<void> {
    const { ok, problem } = await removePlugin(api, name)
    if (!ok) return void sayProblem(problem)
    unsay(name)
    toasts.add({ title: translateLive('plugins.removed', { name: label }) })
    // Its sheet goes with its row, which would else get the focus back for a moment.
    await pluginsStoreFor(api).refresh()
    deselectPlugin(name)
  }

  async function takeBack(name: string): Promise<void> {
    const { ok, problem } = await removePlugin(api, name)
    if (ok) deselectPlugin(name)
    else sayProblem(problem)
  }

  /** `title` may name what has happened; below it stands what the plugin adds, and the way to it. */
  function announcePluginOn(title: 'plugins.now_on' | 'plugins.updated', { name, detail, isNew }: Arrival) {
    unsay(name)
    const words = translateLive(title, { name: nameOf(name, detail) })
    const description = (
      <>
        {detail && pluginAddsSummary(detail)}{' '}
        <Button
          variant="ghost"
          data-size="compact"
          onClick={() => {
            unsay(name)
            // The person can be somewhere else by now.
            showPlugin(name)
          }}
        >
          {translate('plugins.details')}
        </Button>
      </>
    )
    const toast = isNew
      ? showUndoToast(toasts, words, () => void takeBack(name))
      : toasts.add({ title: words, timeout: UNDO_TOAST_MS })
    toasts.update(toast, { description })
    said.set(name, toast)
  }

  return {
    togglePlugin,
    removePluginWithNotice,
    /** Something was installed or updated: it is shown, and whatever it still needs of the person. */
    followUp(name: string, result: PluginFlowResult, kind: 'install' | 'update', outcome: string | null) {
      show(name)
      const { detail } = result
      switch (result.kind) {
        case 'review':
          if (!detail || !pluginUnsupported(detail)) review(name, kind === 'install' && outcome === 'installed')
          return
        case 'no_change':
        case 'error':
          return sayEnd(toasts, name, result)
        case 'on': {
          const isNew = kind === 'install' && outcome === 'installed'
          return announcePluginOn(kind === 'update' ? 'plugins.updated' : 'plugins.now_on', { name, detail, isNew })
        }
      }
    },
    installedOff(name: string) {
      show(name)
      toasts.add({ title: translateLive('plugins.installed_off', { name: readableId(name) }) })
    },
    /** The person has turned it on in its review. */
    reviewed(detail: PluginDetail, isNew: boolean) {
      announcePluginOn('plugins.now_on', { name: detail.name, detail, isNew })
    },
  }
}

export type PluginDeeds = ReturnType<typeof createPluginDeeds>
