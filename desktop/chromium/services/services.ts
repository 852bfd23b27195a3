/** What the browser knows and does for the host beside showing pages: displays, notifications, clipboard, staying awake. */
import type { Inside } from '#desktop/chromium/inside.ts'
import type { Clipboard, Displays, Notifications, Power } from '#desktop/shell.ts'
import { createPower } from '#desktop/system/power.ts'
import { createClipboard } from './clipboard.ts'
import { createDisplays } from './displays.ts'
import { createNotifications } from './notifications.ts'
import { createStayingAwake } from './stayingAwake.ts'

export interface ServicesNeeds {
  system?: string
  /** What the system tells without the browser. */
  power?: Power
  /** The application's picture on its notifications, as a `data:` address. */
  picture?: string
}

export interface Services {
  displays: Displays
  notifications: Notifications
  clipboard: Clipboard
  power: Power
}

export function createServices(inside: Inside, needs: ServicesNeeds = {}): Services {
  const { system = process.platform, power = createPower({ clock: inside.clock, system }), picture } = needs
  return {
    displays: createDisplays(inside),
    notifications: createNotifications(inside, picture),
    clipboard: createClipboard(inside),
    power: createStayingAwake(inside, power, system),
  }
}
