/*
 * Describes the settings page for conversations without a project: its icon, what it needs, its
 * one searchable row, and a component that is imported only when `load` is called.
 */
import { ChatIcon } from '#renderer/kit/icons/icons.ts'
import { settingsPage } from '#renderer/settings/catalogue/settingsPage.ts'

export default settingsPage('unassigned', {
  icon: ChatIcon,
  needs: ['folders'],
  load: async () => (await import('./UnassignedPage.tsx')).UnassignedPage,
  rows: {
    'settings.section.not_in_project': {
      unassigned_sessions: { terms: 'session sessions conversation conversations project folder unassigned other' },
    },
  },
})
