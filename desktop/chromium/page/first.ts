/**
 * The first script of every document. In the main frame of an application page it makes the wire to the host and hands
 * it to the bridge script; in the shell's own small windows it makes theirs; in all other frames it only passes keys on.
 * It leaves no global name but `shellWindow` in own windows.
 */
import type { HostPort } from '#core/bridge/port.ts'
import { watchFrameKeys, watchKeys } from './keys.ts'
import { createWire } from './wire.ts'
import { keepLinksHere, watchLeaving, watchPerson } from './watch.ts'

export interface FirstSettings {
  /** Marks what this script says; no page can know it. */
  secret: string
  origin: string
  ownOrigin: string
  mac: boolean
  /** Shown until the page names itself. */
  title: string
}

type Post = (text: string) => void

export function start(settings: FirstSettings, post: Post | undefined, install: (port: HostPort) => void) {
  if (!post) return
  const { secret, mac } = settings
  if (window !== window.top) {
    keepLinksHere(() => {})
    watchFrameKeys(mac, (key) => post(JSON.stringify([secret, 'key', key])))
    return
  }
  const own = location.origin === settings.ownOrigin
  if (!own && location.origin !== settings.origin) return

  const wire = createWire(post)
  const leaving = own ? null : watchLeaving(settings.origin, (url) => wire.tell('refused', 'navigation', url))
  keepLinksHere((url) => wire.tell('refused', 'window', url))
  const person = watchPerson(settings.title, wire.tell)
  const passOn = watchKeys(mac, (key) => wire.tell('key', key))
  // The host keeps this object; no name leads to it.
  const { receive, file } = wire
  const { sincePress } = person
  console.debug(secret, {
    receive,
    file,
    sincePress,
    passOn,
    allowLeaving: (allowed: boolean) => leaving?.allow(allowed),
  })

  if (own) {
    const { send, listen } = wire.port
    const shellWindow = {
      send: (message: unknown) => send('own', message),
      listen: (hear: (message: unknown) => void) => listen('own', hear),
    }
    Object.defineProperty(window, 'shellWindow', { value: Object.freeze(shellWindow) })
  } else install(wire.port)
}
