import { BellIcon } from '#renderer/kit/icons/icons.ts'
import { settingsPage } from '#renderer/settings/catalogue/settingsPage.ts'

/** Desktops of other systems have no one place for this. */
const hasSystemSettings = /mac|win/i.test(navigator.platform)

export default settingsPage('notifications', {
  icon: BellIcon,
  load: async () => (await import('./NotificationsPage.tsx')).NotificationsPage,
  needs: ['desktop', 'api:notificationPrefs'],
  rows: {
    'settings.page.notifications': {
      notifications_system_settings: {
        when: () => hasSystemSettings,
        terms: 'notifications system settings os permissions alerts',
      },
      notify_needs_you: { terms: 'notifications needs you approval question alerts' },
      notify_finished: { terms: 'notifications finished ready alerts' },
      notify_failed: { terms: 'notifications failed error alerts' },
      notify_finished_sound: { terms: 'notifications sound audio finished chime' },
    },
  },
})
