/*
 * Plays a computer's screens, power, other programs, clipboard and keyring without touching the
 * real ones. Each factory keeps its state in a closure and returns the host's side with what a
 * test needs to change or read that state. A change is stored before it is told, so a listener
 * that asks the host again gets the new state.
 */
import { createSignal } from '#core/signal.ts'
import type { Clipboard, Display, Displays, Outside, Power, Secrets, Unsupported } from '#desktop/shell.ts'
import { nearestDisplay } from '#desktop/system/displays.ts'
import { soon } from './clock.ts'

/** What the host gave to other programs. */
export type Opened = { url: string } | { path: string } | { shown: string }

export const oneDisplay: Display = {
  id: '1',
  bounds: { x: 0, y: 0, width: 1440, height: 900 },
  workArea: { x: 0, y: 0, width: 1440, height: 860 },
  scale: 1,
  primary: true,
}

export function createFakeDisplays(first: Display[]) {
  let all = first
  const changed = createSignal()
  const host: Displays = {
    // A copy, so a caller that changes its list leaves the state as it was.
    all: () => structuredClone(all),
    nearest: (point) => structuredClone(nearestDisplay(all, point)),
    onChange: changed.on,
  }
  async function set(displays: Display[]) {
    await soon()
    all = displays
    changed.tell()
  }
  return { host, set }
}

export function createFakePower(unsupported: (what: 'battery' | 'suspension') => Unsupported | null) {
  let onBattery = false
  const changed = createSignal<[boolean]>()
  const awakeFor: { reason: string }[] = []
  const host: Power = {
    get onBattery() {
      return unsupported('battery') ?? onBattery
    },
    onBatteryChange: changed.on,
    preventSuspension(reason) {
      const lacking = unsupported('suspension')
      if (lacking) return lacking
      // Found again by identity, so two holds with the same reason stay apart. On a second release
      // indexOf would give -1, and splice would take off the last hold, which may be someone
      // else's; hence the check below.
      const own = { reason }
      awakeFor.push(own)
      return () => {
        if (awakeFor.includes(own)) awakeFor.splice(awakeFor.indexOf(own), 1)
      }
    },
  }
  async function setBattery(on: boolean) {
    await soon()
    if (on === onBattery) return
    onBattery = on
    changed.tell(on)
  }
  return { host, setBattery, awakeFor: () => awakeFor.map(({ reason }) => reason) }
}

export function createFakeOutside() {
  const opened: Opened[] = []
  let failure: string | null = null
  const open = async (what: Opened) => {
    await soon()
    // While a failure is set, nothing is recorded: openPath passes on its text, openUrl and
    // showFile turn it into false.
    if (failure === null) opened.push(what)
    return failure
  }
  const host: Outside = {
    openUrl: async (url) => (await open({ url })) === null,
    openPath: (path) => open({ path }),
    showFile: async (path) => (await open({ shown: path })) === null,
    downloads: async () => '/home/ada/Downloads',
  }
  return { host, opened, fail: (text: string | null) => void (failure = text) }
}

export function createFakeClipboard() {
  let text = ''
  const host: Clipboard = {
    async writeText(given) {
      await soon()
      text = given
    },
    readText: async () => text,
  }
  return { host, read: () => text, write: (given: string) => void (text = given) }
}

/** No secret at all, but a test that looks for its text in a file doesn't find it. */
export function createFakeSecrets() {
  let keyring: 'open' | 'away' = 'open'
  let key = 1
  // XOR with the same byte undoes itself, so this serves both directions.
  const turn = (data: Uint8Array) => data.map((byte) => byte ^ 0xa5)
  const host: Secrets = {
    available: async () => keyring === 'open',
    get backend() {
      return keyring === 'open' ? 'secret_service' : 'none'
    },
    async encrypt(text) {
      await soon()
      // The key goes first: with key 1, 'A' (0x41) becomes the bytes 1 and 0xe4.
      return keyring === 'open' ? new Uint8Array([key, ...turn(new TextEncoder().encode(text))]) : 'unavailable'
    },
    async decrypt(data) {
      await soon()
      if (keyring !== 'open') return 'unavailable'
      return data[0] === key ? new TextDecoder().decode(turn(data.slice(1))) : 'unreadable'
    },
  }
  return {
    host,
    set(state: 'open' | 'away' | 'emptied') {
      keyring = state === 'away' ? 'away' : 'open'
      // Earlier data starts with the old key and becomes unreadable, whereas 'away' keeps the key,
      // so 'open' makes the same data readable again. After 255 comes 1, so the key fits its
      // single byte.
      if (state === 'emptied') key = (key % 255) + 1
    },
  }
}
