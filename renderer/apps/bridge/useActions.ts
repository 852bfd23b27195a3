/** What plugins ask for: to say something, to show a panel, to do what the person could do with a press. */
import { useContext } from 'react'
import type { PluginAction } from '#core/plugins/messages.ts'
import { isPaneAvailable } from '#renderer/foundation/page/host.ts'
import { isConversationPane } from '#renderer/foundation/routes/routes.ts'
import { AppContext, LayoutContext, useHost, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { type ToastNotice, useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { pluginsStoreFor } from '#renderer/apps/plugins/installed.ts'
import { uiEligiblePlugins } from '#renderer/apps/seats/eligible.ts'
import { closeOverlays } from '#renderer/shell/stores/center.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { selectPluginPanel, openWorkPane } from '#renderer/shell/stores/workPane.ts'
import type { usePluginSettings } from './useSettings.ts'
import { useWriting } from './useWriting.ts'

/** For the frame of the plugin with that id. `save` takes what it wants to keep. */
export function usePluginActions(plugin: string, save: ReturnType<typeof usePluginSettings>['save']) {
  const api = useHost(({ api }) => api)
  // Read when something is asked for; nothing is drawn with them.
  const [app, layout] = [useContext(AppContext)!.getState, useContext(LayoutContext)!.getState]
  const openPane = useOpenPane()
  const toasts = useToastManager()
  const isWriting = useWriting()

  /** A pane of the application, another plugin's panel, or else its own: then it is one of its parts that was named. */
  function showPanel(id: string) {
    const isPane = isConversationPane(id)
    if (isPane && !isPaneAvailable(id)) return false
    // What covers the conversation hides the panel too.
    closeOverlays()
    if (isPane) {
      openWorkPane(openPane, id)
      return true
    }
    const isOther = uiEligiblePlugins(pluginsStoreFor(api).getState().plugins).some((other) => other.id === id)
    selectPluginPanel(openPane, isOther ? id : plugin)
    return true
  }

  /** Whether there is such a command, and it could be done. */
  function run(command: string, [first]: readonly unknown[]): boolean {
    const name = typeof first === 'string' ? first.trim() : ''
    switch (command) {
      case 'panel.open':
      case 'pane.open':
      case 'layout.selectPanel':
        return name !== '' && showPanel(name)
      case 'sidebar.toggle':
      case 'layout.toggleSidebar':
        layout().setLeft(!layout().leftOpen)
        return true
      case 'rightPanel.toggle':
      case 'panel.toggle':
        layout().setRight(!layout().rightOpen)
        return true
      case 'rightPanel.close':
        layout().setRight(false)
        return true
      case 'conversation.new':
        app().startNew()
        return true
      case 'conversation.open':
        if (!app().conversations.some(({ id }) => id === name)) return false
        app().open(name)
        return true
      case 'home.open':
        app().openHome()
        return true
      case 'plugins.open':
        openCustomize('plugins')
        return true
    }
    return false
  }

  /** In the place of what it said last: however much that is, it pushes away nothing that others say. */
  const say = ({ description = null, ...notice }: ToastNotice) =>
    toasts.add({ id: `plugin ${plugin}`, description, ...notice })

  function act(action: PluginAction, isInside = true): void {
    // The next words, and the key that sends them, would go to another conversation.
    if ((action.kind === 'command' || action.kind === 'panel-select') && isWriting(isInside)) return
    switch (action.kind) {
      case 'settings-save':
        save(action.value, action.changed)
        return
      case 'notify': {
        const { level, title, message } = action
        const tone = level === 'error' || level === 'success' ? level : undefined
        return void say({ title, description: message, data: { tone } })
      }
      case 'panel-select':
        if (showPanel(action.id)) return
        return void say({
          title: translateLive('plugins.seat.panel_unavailable'),
          description: translateLive('plugins.seat.panel_unavailable_desc', { id: action.id }),
          data: { tone: 'error' },
        })
      case 'command':
        if (run(action.command, action.args ?? [])) return
        say({
          title: translateLive('plugins.seat.command_unavailable'),
          description: translateLive('plugins.seat.command_unavailable_desc', { command: action.command }),
          data: { tone: 'error' },
        })
    }
  }
  return act
}
