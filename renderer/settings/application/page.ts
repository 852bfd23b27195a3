/*
 * Declares the application page for the settings catalogue: its icon, how to load it, and its rows
 * by section, with what each needs and the terms that go with it. The rows themselves are drawn by
 * the page's components.
 */
import { AppWindowIcon } from '#renderer/kit/icons/icons.ts'
import { settingsPage } from '#renderer/settings/catalogue/settingsPage.ts'

/**
 * The row ids are shared with the components, which use them for visible and as keys of their
 * sections. Renaming keep_awake here means renaming it in EnergySection and in the text keys too.
 */
export default settingsPage('application', {
  icon: AppWindowIcon,
  // The dynamic import keeps the page's components out of this module, so they are loaded when
  // load is called.
  load: async () => (await import('./ApplicationPage.tsx')).ApplicationPage,
  rows: {
    'settings.section.general': {
      keep_awake: { needs: ['desktop', 'api:keepAwake'], terms: 'sleep caffeinate power awake' },
      keep_awake_battery: { needs: ['desktop', 'api:keepAwake'], terms: 'sleep battery power' },
    },
    'settings.section.computer_use': {
      this_computer: {
        label: 'settings.section.computer_use',
        parts: ['computer_use.permissions.title', 'computer_use.readiness.title', 'computer_use.controls.title'],
        needs: ['desktop', 'api:computerUse'],
        terms: 'this computer use screen mouse keyboard agent apps control pause permissions accessibility',
      },
    },
    'settings.section.privacy': {
      gh_account_lookup: { needs: ['desktop', 'api:appPrefs'], terms: 'github pull requests pr gh lookup privacy' },
    },
    'settings.section.version': {
      app_version: { needs: ['desktop', 'api:appInfo'], terms: 'version app version build release' },
      updates: {
        needs: ['updates', 'api:update'],
        advanced: true,
        terms: 'updates update upgrade new version release download',
      },
      update_channel: {
        needs: ['updates', 'api:update'],
        advanced: true,
        terms: 'update channel beta stable preview',
      },
      diagnostics: {
        label: 'diagnostics.copy',
        line: 'diagnostics.copied_detail',
        needs: ['desktop', 'api:copyDiagnostics'],
        advanced: true,
        terms: 'diagnostics support bug report logs crash',
      },
    },
  },
})
