/** What a message may hold that somebody else draws. Until they do, it is shown as plain words. */
import { createElement, type ReactNode } from 'react'
import { componentSlot, slot } from '#renderer/foundation/slots.ts'

export const PluginPill = componentSlot<{ pluginId: string; children?: ReactNode }>(
  ({ pluginId, children }) => children ?? pluginId,
)
export const PluginCard = componentSlot<{ pluginId: string; reason?: string }>(({ pluginId, reason }) =>
  createElement('p', { dir: 'auto' }, createElement('code', {}, pluginId), reason && ` ${reason}`),
)

// Where links and commands lead ------------------------------------------------------------------------------------------

/** Whether the right panel has that pane. Without it, files are no links, commands have no button, pages open outside. */
export const hasWorkPane = slot((_pane: 'editor' | 'terminal' | 'browser'): boolean => false)

/** A hook. */
export const useActiveSessionInCloud = slot(() => ({ inCloud: false, known: true }))
