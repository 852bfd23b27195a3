/** The pictures of a page, for as long as somebody looks. One that doesn't change sends none. */
import type { Clock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'

/**
 * A page that moves would draw as fast as it can, and cost a core and a half more. The wait ends early when the person
 * does something, whose effect should be seen at once.
 */
const restMs = 66
/** Meanwhile the browser drops pictures, and the last one may be among them: once it is quiet, it is asked for another. */
const quietMs = 200

export interface Picture {
  /** PNG, as base64. */
  data: string
  width: number
  height: number
}

export function createScreencast(session: Session, clock: Clock, see: (picture: Picture) => void) {
  let on = false
  let begun = false
  const unheard = new Map<number, () => void>()
  let last = ''
  let forgetLook: Off = () => {}

  function hear(sessionId: number) {
    unheard.get(sessionId)?.()
    unheard.delete(sessionId)
    session.tell('Page.screencastFrameAck', { sessionId })
  }

  session.on('Page.screencastFrame', ({ data, sessionId }) => {
    unheard.set(
      sessionId,
      clock.after(restMs, () => hear(sessionId)),
    )
    if (!on) return
    forgetLook()
    if (data === last) return
    last = data
    forgetLook = clock.after(quietMs, () => {
      session.tell('Page.stopScreencast')
      start()
    })
    // A PNG says its size in its first bytes.
    const head = Buffer.from(data.slice(0, 32), 'base64')
    see({ data, width: head.readUInt32BE(16), height: head.readUInt32BE(20) })
  })
  // It is refused while there is no document yet.
  session.on('Page.loadEventFired', () => on && !begun && start())
  session.onEnded(() => {
    forgetLook()
    for (const forget of unheard.values()) forget()
  })

  function start() {
    on = true
    session.send('Page.startScreencast', { format: 'png' }).then(
      () => {
        begun = true
      },
      () => {
        begun = false
      },
    )
  }

  return {
    start,
    stop() {
      on = begun = false
      last = ''
      forgetLook()
      session.tell('Page.stopScreencast')
    },
    hurry() {
      for (const id of [...unheard.keys()]) hear(id)
    },
  }
}
