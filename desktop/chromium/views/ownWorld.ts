/**
 * What runs ahead of a foreign page's own code, in its own world. There it hears what the page does with the computer, which
 * the browser tells nobody: a few functions are heard before they do what they always did. The page can't get at anything
 * of this, and `event`, by which it reaches the world in `inPage.ts`, is a name that nobody can guess.
 */
import type { WebRefusal } from '#desktop/shell.ts'

/** Whoever asks for these is refused. */
const asking: Record<string, Record<string, WebRefusal['permission']>> = {
  MediaDevices: { getUserMedia: 'microphone', getDisplayMedia: 'screen' },
  Geolocation: { getCurrentPosition: 'location', watchPosition: 'location' },
  Clipboard: { read: 'clipboard', readText: 'clipboard', write: 'clipboard', writeText: 'clipboard' },
}

/** Sound that a page makes itself rests while it is out of sight. That of films and songs has only its volume taken. */
export const inOwnWorld = (event: string) => `(() => {
  'use strict'
  const { window, document, dispatchEvent, CustomEvent, AudioContext, AudioDestinationNode, Reflect: { apply } } = globalThis
  const hear = (owner, name, listener) => {
    const found = owner && Object.getOwnPropertyDescriptor(owner, name)
    if (!found) return
    const value = new Proxy(found.value, {
      __proto__: null,
      apply(target, self, values) {
        try {
          listener(self, values[0])
        } catch {}
        return apply(target, self, values)
      },
    })
    Object.defineProperty(owner, name, { ...found, value })
  }

  const refuse = (detail) => apply(dispatchEvent, window, [new CustomEvent('${event}', { __proto__: null, detail })])
  for (const [owner, names] of Object.entries(${JSON.stringify(asking)})) {
    for (const [name, what] of Object.entries(names)) {
      const isCamera = (wish) => what === 'microphone' && wish?.video
      hear(globalThis[owner]?.prototype, name, (_, wish) => refuse(isCamera(wish) ? 'camera' : what))
    }
  }
  hear(globalThis.Notification, 'requestPermission', () => refuse('notifications'))
  hear(window, 'print', () => refuse('printer'))
  // A script can be ended only where it calls another, and a loop may do nothing but ask.
  for (const name of ['alert', 'confirm', 'prompt']) hear(window, name, () => {})

  const { suspend, resume } = AudioContext.prototype
  const sounding = new Set()
  const resting = new Set()
  const rest = (context) => {
    if (!document.hidden || context.state !== 'running') return
    resting.add(context)
    apply(suspend, context, [])
  }
  hear(globalThis.AudioNode?.prototype, 'connect', ({ context }, to) => {
    if (!(to instanceof AudioDestinationNode && context instanceof AudioContext) || sounding.has(context)) return
    for (const one of sounding) if (one.state === 'closed') sounding.delete(one)
    sounding.add(context)
    rest(context)
    context.addEventListener('statechange', () => rest(context), { once: true })
  })
  document.addEventListener('visibilitychange', () => {
    sounding.forEach(rest)
    if (document.hidden) return
    for (const context of resting) apply(resume, context, [])
    resting.clear()
  })
})()`
