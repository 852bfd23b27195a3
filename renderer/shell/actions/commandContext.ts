import { useContext, useMemo } from 'react'
import { activeComposer, useComposer } from '#renderer/foundation/kept/composer.ts'
import {
  AppContext,
  HostContext,
  LayoutContext,
  useApp,
  useHost,
  useOpenPane,
  useRegistry,
} from '#renderer/foundation/state/contexts.ts'
import { readConversation, useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { modalityOfEvent } from '#renderer/kit/core/focus/modality.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { closeOverlays, useCenterCovered } from '#renderer/shell/stores/center.ts'
import { askForTabFocus } from '#renderer/shell/stores/tabFocus.ts'
import { placeOf } from './place.ts'
import { createServices } from './services.ts'
import type { CommandContext } from './types.ts'

/**
 * What actions run against. Its fields read the window's stores when they are asked, so nobody is drawn again for each word
 * of a reply; don't spread it. It is another object only when most answers about what can run may be others: with another
 * conversation, when a turn begins or ends, when the centre is covered, when somebody signs in.
 */
export function useCommandContext(): CommandContext {
  const api = useHost(({ api }) => api)
  const signedIn = useHost(({ state }) => state.account.signedIn)
  const host = useContext(HostContext)!
  const app = useContext(AppContext)!
  const layout = useContext(LayoutContext)!
  const registry = useRegistry()
  const openPane = useOpenPane()
  const centerCovered = useCenterCovered()
  const composer = useComposer()
  const toasts = useToastManager()
  const activeId = useApp(({ activeId }) => activeId)
  const turn = useConversationPart(({ state }) => state.activeTurnId ?? state.hydrated)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the last two only say when it is another
  return useMemo(() => {
    const context: CommandContext = {
      api,
      signedIn,
      openPane(pane) {
        // The panel is hidden together with the conversation.
        if (centerCovered) closeOverlays()
        openPane(pane)
        // Who does it with the mouse writes on. Of chords only their event tells.
        if (modalityOfEvent(window.event) === 'keyboard') askForTabFocus()
      },
      centerCovered,
      get app() {
        return app.getState()
      },
      get layout() {
        return layout.getState()
      },
      get conversation() {
        return readConversation(registry, app.getState().activeId)
      },
      get composer() {
        return composer ?? activeComposer()
      },
      get person() {
        return host.getState().state.account.person?.id ?? null
      },
      get place() {
        return placeOf(host.getState(), app.getState())
      },
      s: createServices(() => context, toasts),
    }
    return context
  }, [api, signedIn, openPane, centerCovered, host, app, layout, registry, composer, toasts, activeId, turn])
}
