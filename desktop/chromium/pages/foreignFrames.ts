/**
 * Frames with pages of others. Many run in processes of their own, which are joined as they appear; from all of them
 * come the keys that they leave, and go on as keys of the element that holds the frame.
 */
import type { Wire } from '#desktop/chromium/bridge/wire.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Frames, Held } from './frames.ts'

interface ForeignNeeds {
  session: Session
  frames: Frames
  wire: Wire
  binding: string
  secret: string
  /** The first script, which in a frame only watches keys. */
  source: string
}

export function joinForeignFrames({ session: page, frames, wire, binding, secret, source }: ForeignNeeds) {
  function join(session: Session) {
    session.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      // Workers are held as well, named here or not.
      filter: [{ type: 'iframe' }, { type: 'worker' }],
    })
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const frame = frames.world(session, executionContextId)?.frame
      if (name !== binding || !frame || frame === frames.main) return
      const [word, what, key] = JSON.parse(payload) as unknown[]
      // A frame's page can find the function, but not the word.
      if (word === secret && what === 'key') void pass(frame, key)
    })
    session.onAttached((frame) => {
      if (frame.target?.type === 'worker') return frame.tell('Runtime.runIfWaitingForDebugger')
      frames.join(frame)
      frame.tell('Page.enable')
      frame.tell('Runtime.enable')
      frame.tell('Runtime.addBinding', { name: binding })
      frame.tell('Page.addScriptToEvaluateOnNewDocument', { source })
      join(frame)
      frame.tell('Runtime.runIfWaitingForDebugger')
    })
  }

  async function pass(frame: Held, key: unknown) {
    let outer = frame
    while (outer.parent && outer.parent !== frames.main) outer = outer.parent
    try {
      const { backendNodeId } = await page.send('DOM.getFrameOwner', { frameId: outer.id })
      const { object } = await page.send('DOM.resolveNode', { backendNodeId, executionContextId: await wire.world() })
      if (object.objectId) wire.passKey(object.objectId, key)
    } catch {
      // The frame went while its key was on the way.
    }
  }

  join(page)
}
