/** One window of the host: a page, and the place where it stands. */
import type { Clock } from '#core/clock.ts'
import { createRefusable, createSignal, type Refusable } from '#core/signal.ts'
import type { HeldPage } from '#desktop/chromium/pages/page.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { ShellWindow, WindowOptions } from '#desktop/shell.ts'
import { rgbOf } from './ground.ts'
import type { Panel } from './panels.ts'
import type { Placement } from './placement.ts'

interface WindowNeeds {
  id: number
  held: HeldPage
  placement: Placement
  root: Session
  clock: Clock
  options: WindowOptions
  /** Null for an ordinary one, and until it is there. */
  panel(): Panel | null
  /** Asks those who judge for all windows. */
  closing(window: ShellWindow, request: Refusable): void
}

/** A window that is covered or minimised paints nothing, and nobody may wait for it. */
const paintPatience = 2_000

export function createWindow({ id, held, placement, root, clock, options, panel, closing }: WindowNeeds): ShellWindow {
  const { session, page } = held
  const painted = createSignal()
  const close = createSignal<[Refusable]>()
  const closed = createSignal()
  const changed = createSignal()
  let hidden = false

  let hasPainted = false
  const paint = () => {
    if (hasPainted) return
    hasPainted = true
    painted.tell()
  }
  clock.after(paintPatience, paint)
  session.on('Page.lifecycleEvent', ({ name, frameId }) => {
    if (name === 'firstPaint' && frameId === page.mainFrame.id) paint()
  })
  session.tell('Page.setLifecycleEventsEnabled', { enabled: true })
  const [r, g, b] = rgbOf(options.background)
  session.tell('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b, a: 1 } })
  session.onEnded(() => closed.tell())

  placement.onState(() => {
    if (placement.state !== 'minimized') hidden = false
    changed.tell()
  })

  /** To whoever had the keys before a panel took them, until the person turns to something else. */
  let giveBack: (() => Promise<void>) | null = null
  let hasTaken = false
  placement.onFocus((focused) => {
    // That it lost them earlier may be told only now.
    if (!focused && hasTaken) giveBack = null
    hasTaken = focused
  })

  async function takeKeys() {
    const own = panel()
    // In the middle of other work a window manager may refuse them to the browser, but not to a panel.
    if (!own) return placement.focus()
    const back = await own.focus(placement.focused)
    if (!back) return
    giveBack = back
    hasTaken = false
  }

  function askToClose() {
    if (session.ended) return
    const request = createRefusable()
    closing(window, request)
    close.tell(request)
    if (!request.refused) void window.destroy()
  }
  held.onCloseWanted(askToClose)

  const window: ShellWindow = {
    id,
    page,
    get normalBounds() {
      return placement.normalBounds
    },
    get maximized() {
      return placement.state === 'maximized'
    },
    get minimized() {
      return placement.state === 'minimized' && !hidden
    },
    get focused() {
      return placement.focused && !session.ended
    },
    get visible() {
      return !hidden && !session.ended
    },
    get closed() {
      return session.ended
    },
    setTitle(title) {
      held.worlds.call('(_, title) => { document.title = title }', title).catch(() => {})
    },
    setBounds: placement.setBounds,
    async show({ focus = true } = {}) {
      const own = panel()
      if (own && hidden) {
        hidden = false
        changed.tell()
        return own.show(focus)
      }
      if (hidden || placement.state === 'minimized') await placement.setState('normal')
      hidden = false
      if (focus) await takeKeys()
    },
    async hide() {
      const own = panel()
      if (own) {
        hidden = true
        own.hide()
        changed.tell()
        return
      }
      if (options.kind === 'panel') return 'unsupported'
      // The browser can't take a window away and keep its page; put aside, it is out of sight as well.
      hidden = true
      await placement.setState('minimized')
    },
    async focus() {
      if (placement.state === 'minimized') await placement.setState('normal')
      await takeKeys()
    },
    async returnFocus() {
      await giveBack?.()
    },
    minimize: () => placement.setState('minimized'),
    maximize: () => placement.setState('maximized'),
    restore: () => placement.setState('normal'),
    close: askToClose,
    async destroy() {
      if (session.ended) return
      const gone = new Promise<void>((done) => void closed.on(done))
      root.tell('Target.closeTarget', { targetId: session.target!.targetId })
      await gone
    },
    onPainted: painted.on,
    onBounds: placement.onBounds,
    onState: changed.on,
    onFocus: placement.onFocus,
    onClose: close.on,
    onClosed: closed.on,
  }
  return window
}
