/*
 * Describes the browser page to the settings catalogue: what it needs, which rows stand under
 * which heading, and the words that find them. The page itself is imported only inside `load`, so
 * the catalogue can read this entry at startup without fetching it.
 */
import { GlobeIcon } from '#renderer/kit/icons/icons.ts'
import { settingsPage } from '#renderer/settings/catalogue/settingsPage.ts'

export default settingsPage('browser', {
  icon: GlobeIcon,
  load: async () => (await import('./BrowserPage.tsx')).BrowserPage,
  needs: ['desktop', 'browser', 'api:browserPrefs'],
  rows: {
    'settings.section.built_in_browser': {
      open_links_in: { terms: 'links open browser external built-in default url' },
      download_location: { terms: 'downloads folder directory save location files' },
      browsing_data: { terms: 'cookies cache history clear sign out storage privacy' },
    },
    'settings.section.browser_agent': {
      use_browser: {
        needs: ['thisComputer', 'engine'],
        setting: 'use_browser',
        terms: 'use_browser agent browser tools websites pages off disable',
      },
      browser_actuation_rules: { terms: 'allow deny block sites domains agent rules websites allowlist blocklist' },
      chrome_target: {
        label: 'chrome_target.connect',
        line: 'chrome_target.line',
        needs: ['api:chromeTarget'],
        // Comes on top of the need above: the host may offer the call while the companion program
        // isn't on this computer.
        when: ({ hasCompanion }) => hasCompanion,
        terms: 'chrome extension companion connect folder target',
      },
    },
  },
})
