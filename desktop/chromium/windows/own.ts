/** Small windows of the shell's own, for what it draws itself. They belong to no list of the host. */
import { createSignal } from '#core/signal.ts'
import { ownOrigin } from '#desktop/chromium/addresses.ts'
import type { OwnWindow, OwnWindowOptions } from '#desktop/chromium/inside.ts'
import { createPage, type HeldPage } from '#desktop/chromium/pages/page.ts'
import { rgbOf } from './ground.ts'
import { createPlacement } from './placement.ts'
import type { WindowsNeeds } from './windows.ts'

export interface OwnWindows {
  open(options: OwnWindowOptions): Promise<OwnWindow>
  /** Whether a frame belongs to one of them. */
  holds(frame: string): boolean
}

/**
 * One set of pages serves all windows opened here. A page enters it when its session attaches and
 * leaves when that session ends; holds searches the frames of those in it.
 */
export function createOwnWindows({ running, clock, parked, firstScript }: WindowsNeeds): OwnWindows {
  const pages = new Set<HeldPage>()

  async function open({ document, title, bounds, background, over }: OwnWindowOptions): Promise<OwnWindow> {
    const { root, extension, opener } = running()
    const closed = createSignal()
    let gone = false
    const heard = createSignal<[unknown]>()
    // What the page says before anyone listens waits in early; what is sent to it before it is
    // ready waits in unsent.
    const early: unknown[] = []
    const unsent: unknown[] = []
    let there = false
    let closing = false
    let own: OwnWindow | null = null

    // The opener calls attached before this promise resolves, and own is set in there, so the
    // return below can count on it.
    await opener.open({
      url: `${ownOrigin}/${document}`,
      bounds,
      focus: true,
      attached(session, ids) {
        const held = createPage({
          root,
          session,
          extension,
          clock,
          parked,
          id: 0,
          url: '',
          window: () => null,
          ids,
          firstScript: (binding, secret) => firstScript(binding, secret, title),
        })
        pages.add(held)
        const placement = createPlacement({
          root,
          extension,
          clock,
          ids,
          bounds,
          focused: true,
          closed: () => session.ended,
        })
        const [r, g, b] = rgbOf(background)
        session.tell('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b, a: 1 } })
        held.wire.onReady(() => {
          there = true
          // Emptying the list while sending keeps the order, and a second ready would send nothing
          // twice.
          for (const message of unsent.splice(0)) held.wire.push('own', [message])
        })
        held.wire.onTold((channel, [message]) => {
          if (channel !== 'own') return
          if (heard.listeners) heard.tell(message)
          else early.push(message)
        })
        // The browser knows no window above another: the one that waits gives the focus back.
        const off = over?.onFocus((focused) => {
          if (focused && !session.ended) void placement.focus().catch(() => {})
        })
        session.onEnded(() => {
          off?.()
          pages.delete(held)
          // An end that close itself brought about is not told; onClosed is for windows that went
          // another way.
          if (closing) return
          gone = true
          closed.tell()
        })
        own = {
          send: (message) => (there ? held.wire.push('own', [message]) : void unsent.push(message)),
          onMessage(hear) {
            const end = heard.on(hear)
            // The first to listen gets what has waited, oldest first; nothing of it is left for
            // those who come later.
            for (const message of early.splice(0)) hear(message)
            return end
          },
          setBounds: placement.setBounds,
          focus: placement.focus,
          onClosed(hear) {
            // The person may be faster than whoever opened it.
            const told = gone ? createSignal() : closed
            // Each late listener gets a signal of its own, told in a microtask because the
            // listener is added only on the next line. Telling the shared one again would call
            // those who have heard it already.
            if (gone) queueMicrotask(told.tell)
            return told.on(hear)
          },
          async close() {
            closing = true
            if (session.ended) return
            // Set up before the browser is told to close the page, so that the end can't pass
            // unheard.
            const gone = new Promise<void>((done) => void session.onEnded(done))
            root.tell('Target.closeTarget', { targetId: session.target!.targetId })
            await gone
          },
        }
      },
    })
    return own!
  }

  return {
    open,
    holds: (frame) => [...pages].some(({ frames }) => frames.find(frame)),
  }
}
