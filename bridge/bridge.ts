import type { HostPort } from '#core/bridge/port.ts'

/** Runs in every window before the page's own code, and gives it the only way out. */
export function install(port: HostPort) {
  const host = Object.freeze({
    state: () => port.invoke('vl:state'),
    onState: (hear: (state: unknown) => void) => port.listen('vl:state-changed', hear),
    request: (envelope: unknown) => port.invoke('vl:request', envelope),
    async subscribe(subscription: unknown, hear: (frame: unknown) => void) {
      // Frames can arrive before the host has said which stream they belong to.
      const early: { id: string; frame: unknown }[] = []
      let id: string | null = null
      const off = port.listen('vl:frame', (given) => {
        const frame = given as { id: string; frame: unknown }
        if (id === null) early.push(frame)
        else if (frame.id === id) hear(frame.frame)
      })
      id = (await port.invoke('vl:subscribe', subscription)) as string
      for (const frame of early) if (frame.id === id) hear(frame.frame)
      return () => {
        off()
        port.send('vl:unsubscribe', id)
      }
    },
    firstFrame: () => port.send('vl:first-frame'),
  })
  Object.defineProperty(globalThis, 'ridavuz', { value: host })
}
