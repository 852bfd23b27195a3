/**
 * The first script of every document. In the main frame of an application page it makes the wire to the host and hands
 * it to the bridge script; in the shell's own small windows it makes theirs; in all other frames it only passes keys on.
 * Of global names it leaves `ridavuzView` in application pages and `shellWindow` in own windows.
 */
import type { HostPort } from '#core/bridge/port.ts'
import { guardFrame, guardPage } from './guard.ts'
import { watchFrameKeys, watchKeys } from './keys.ts'
import { noBrowserMenu, watchPerson } from './person.ts'
import { guardRecording } from './recording.ts'
import { createView } from './view.ts'
import { createWire } from './wire.ts'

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
  if (window !== window.top) startFrame(settings, post)
  else if (location.origin === settings.origin) startPage(settings, post, install)
  else if (location.origin === settings.ownOrigin) startOwn(settings, post)
}

function startFrame({ secret, mac }: FirstSettings, post: Post) {
  guardFrame(() => {})
  guardRecording(async () => false)
  noBrowserMenu(() => {})
  watchFrameKeys(mac, (key) => post(JSON.stringify([secret, 'key', key])))
}

function startPage({ secret, mac, origin, title }: FirstSettings, post: Post, install: (port: HostPort) => void) {
  const { port, receive, file, tell } = createWire(post)
  const allowLeaving = guardPage(origin, (url) => tell('refused', 'navigation', url))
  guardFrame((url) => tell('refused', 'window', url))
  guardRecording((wish) => port.invoke('shell:record', wish))
  const { sincePress } = watchPerson(tell)
  const passOn = watchKeys(mac, (key) => tell('key', key))
  nameUnnamed(title)
  // The host keeps this object; no name leads to it.
  console.debug(secret, { receive, file, sincePress, passOn, allowLeaving })
  Object.defineProperty(globalThis, 'ridavuzView', { value: Object.freeze(createView(tell)) })
  install(port)
}

function startOwn({ secret, mac, title }: FirstSettings, post: Post) {
  const { port, receive } = createWire(post)
  guardFrame(() => {})
  noBrowserMenu(() => {})
  // Here the shell's keys have nothing to do; that the browser's are silent is all that is wanted.
  watchKeys(mac, () => {})
  nameUnnamed(title)
  console.debug(secret, { receive })
  const shellWindow = {
    send: (message: unknown) => port.send('own', message),
    listen: (hear: (message: unknown) => void) => port.listen('own', hear),
  }
  Object.defineProperty(window, 'shellWindow', { value: Object.freeze(shellWindow) })
}

function nameUnnamed(title: string) {
  addEventListener('DOMContentLoaded', () => {
    if (!document.title) document.title = title
  })
}
