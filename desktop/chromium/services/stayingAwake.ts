import type { Inside } from '#desktop/chromium/inside.ts'
import type { Power } from '#desktop/shell.ts'

/**
 * The system's own answers, with what it lacks said once in the log. On macOS and Windows the browser can keep the
 * computer awake; on Linux it may ask a service that isn't there, and never knows.
 */
export function createStayingAwake(inside: Inside, power: Power, system: string): Power {
  const holders = new Set<object>()
  const set = (awake: boolean) => {
    const call = awake ? "chrome.power.requestKeepAwake('system')" : 'chrome.power.releaseKeepAwake()'
    inside.extension(`() => ${call}`).catch(() => {})
  }

  return {
    get onBattery() {
      const { onBattery } = power
      return onBattery === 'unsupported' ? inside.unsupported('news of a battery') : onBattery
    },
    onBatteryChange: power.onBatteryChange,
    preventSuspension(reason) {
      const off = power.preventSuspension(reason)
      if (off !== 'unsupported') return off
      if (system === 'linux') return inside.unsupported('way to keep the computer awake')
      const holder = {}
      if (holders.size === 0) set(true)
      holders.add(holder)
      return () => {
        if (holders.delete(holder) && holders.size === 0) set(false)
      }
    },
  }
}
