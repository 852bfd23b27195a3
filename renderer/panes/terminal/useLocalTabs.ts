import { useContext, useEffect, useMemo } from 'react'
import { useStore } from 'zustand'
import { useActiveSessionInCloud } from '#renderer/content/slots.ts'
import { AppContext, useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { readThreadWorkspace } from '#renderer/foundation/state/useThreadFolder.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { createLocalTabs } from './localTabs.ts'

/** The person's terminals in the window's folder, followed for as long as the pane is there. */
export function useLocalTabs() {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const app = useContext(AppContext)!
  const registry = useRegistry()
  const { toaster } = useToastManager()

  const tabs = useMemo(() => {
    /** Whoever opens a terminal means the files that the agent works on. */
    async function place() {
      const { readThread } = app.getState()
      if (readThread === null) return null
      const entry = registry.get(readThread)
      const known = entry?.live ? entry.conv.store.getState().workspace : null
      return known ?? (await readThreadWorkspace(api, readThread)) ?? undefined
    }
    return createLocalTabs({
      api: api.terminal,
      folder,
      place,
      fail: (text) => toaster.error(translate(text), { id: text }),
    })
  }, [api, folder, app, registry, toaster])
  useEffect(() => tabs.start(), [tabs])
  return { tabs, state: useStore(tabs.store) }
}

/** Where shells can be opened for the conversation in view. */
export function useLocalPlace() {
  const hasTerminals = useHost(({ api }) => api.terminal !== undefined)
  const hasFolder = useHost(({ state }) => state.workspace !== null)
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null) ?? false
  const { inCloud, known } = useActiveSessionInCloud()
  const isRead = useApp(({ localRead }) => localRead)
  const activeId = useApp(({ activeId }) => activeId)
  const opened = useConversationPart(({ id }) => id)
  return {
    hasFolder,
    isAllowed: !isShared && !inCloud,
    canOpen: !isShared && !inCloud && hasTerminals,
    /** Before that a shell could stand in another folder than the one in which the agent works. */
    isKnown: known && isRead && activeId === opened,
  }
}
