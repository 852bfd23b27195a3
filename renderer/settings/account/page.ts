/*
 * Describes the account page to the settings catalogue: its icon, what it needs, and its rows by
 * section with the terms for each. The data_privacy row alone needs 'signedIn', so somebody signed
 * out is left with sign_in and cloud_environments.
 */
import { settingsPage } from '#renderer/settings/catalogue/settingsPage.ts'
import { PersonIcon } from '#renderer/kit/icons/icons.ts'

export default settingsPage('account', {
  icon: PersonIcon,
  needs: ['platform'],
  // Imported inside the function, so that reading this description doesn't load the page's
  // components.
  load: async () => (await import('./AccountPage.tsx')).AccountPage,
  rows: {
    'settings.section.profile': {
      sign_in: { terms: 'account sign in out profile login logout person' },
    },
    'settings.section.cloud': {
      cloud_environments: {
        label: 'settings.page.cloud',
        line: 'settings.page.cloud.line',
        terms: 'cloud environments computers vm',
      },
    },
    'settings.section.data_privacy': {
      data_privacy: {
        label: 'privacy.title',
        line: 'privacy.account_deletion',
        needs: ['signedIn'],
        parts: ['privacy.export', 'privacy.schedule'],
        terms: 'data privacy export download delete erase account gdpr',
      },
    },
  },
})
