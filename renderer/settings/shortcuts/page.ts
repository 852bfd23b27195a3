/*
 * Enters the shortcuts page in the settings with its icon, its search terms and a loader.
 */
import { KeyboardIcon } from '#renderer/kit/icons/icons.ts'
import { settingsPage } from '#renderer/settings/catalogue/settingsPage.ts'

export default settingsPage('shortcuts', {
  icon: KeyboardIcon,
  // The dynamic import fetches the page's code only when this is called.
  load: async () => (await import('./ShortcutsPage.tsx')).ShortcutsPage,
  rows: {
    'settings.page.shortcuts': {
      keyboard_shortcuts: {
        terms:
          'shortcut shortcuts keyboard hotkey hotkeys keybinding keybindings chord chords navigation sessions composer work pane go to rebind reset',
      },
    },
  },
})
