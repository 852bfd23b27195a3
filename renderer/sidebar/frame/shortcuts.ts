/** The keys that the sidebar names. Who listens for them is the registry of actions. */
import { isMac } from '#renderer/foundation/state/shared/platform.ts'

const withMod = (key: string) => (isMac ? `⌘${key}` : `Ctrl+${key}`)

export const NEW_SESSION_SHORTCUT_LABEL = withMod('N')
export const SEARCH_SHORTCUT_LABEL = withMod('K')
export const SETTINGS_SHORTCUT_LABEL = withMod(',')

export const ariaKeyShortcuts = (label: string): string => label.replace('⌘', 'Meta+').replace('Ctrl', 'Control')
