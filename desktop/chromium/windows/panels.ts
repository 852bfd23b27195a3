/**
 * Panels: windows that stay above all others, without a frame or a place in the task bar, and that can leave the screen
 * while their page lives on. The browser knows none of this; the display does, and does it for the browser's window.
 */
import { type Clock, pause } from '#core/clock.ts'
import type { Display } from '#core/x11/display.ts'
import {
  activate,
  activeWindow,
  classOf,
  events,
  hearing,
  keepAbove,
  listen,
  makePanel,
  showWindow,
  windowsIn,
  withdraw,
} from '#core/x11/windows.ts'

export interface Panel {
  show(focus: boolean): Promise<void>
  hide(): void
  /** Brings it before the others, with the keys. The answer gives them back; null when it had them already. */
  focus(hasKeys: boolean): Promise<(() => Promise<void>) | null>
}

/** As the browser's flags name it. */
const ownClass = 'Ridavuz'

/**
 * Catches the next window that the browser opens, before it is on the screen. The answer then tells which panel it has become;
 * null where there is no such display.
 */
export async function catchPanel(display: Display, clock: Clock, focus: boolean): Promise<() => Promise<Panel | null>> {
  let found: number | null = null
  const known = new Set(await windowsIn(display, display.root))
  const off = display.onEvent((kind, event) => {
    // It is sized before it is shown, and has all its properties by then.
    const isOrdinary = kind === events.placed && event.byte(26) === 0 && event.half(20) > 1
    const window = event.word(8)
    if (!isOrdinary || known.has(window)) return
    known.add(window)
    void take(window).catch(() => {})
  })
  async function take(window: number) {
    if ((await classOf(display, window)) !== ownClass || found !== null) return
    found = window
    await makePanel(display, window, focus)
  }
  await listen(display, display.root, hearing.structureBelow)
  return async () => {
    off()
    await listen(display, display.root, 0)
    if (found === null) return null
    // On a busy computer it may have been shown before we saw it.
    await keepAbove(display, found)
    if (focus) await activate(display, found)
    return panelOf(display, clock, found)
  }
}

const panelOf = (display: Display, clock: Clock, window: number): Panel => ({
  async show(focus) {
    await makePanel(display, window, focus)
    await showWindow(display, window)
    // What it said of itself is lost when the manager forgets it only now.
    await keepAbove(display, window)
    if (focus) await activate(display, window)
  },
  hide: () => withdraw(display, window),
  async focus(hasKeys) {
    let before = await activeWindow(display)
    // The window manager says who has the keys now only after that window knows it.
    for (let tries = 0; !hasKeys && before === window && tries < 25; tries++) {
      await pause(clock, 20)
      before = await activeWindow(display)
    }
    await activate(display, window)
    return before === null || before === window ? null : () => activate(display, before)
  },
})
