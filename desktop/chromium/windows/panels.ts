/**
 * Panels: windows that stay above all others, without a frame or a place in the task bar, and that can leave the screen
 * while their page lives on. The browser knows none of this; the display does, and does it for the browser's window.
 */
import type { Display } from '#core/x11/display.ts'
import {
  activate,
  classOf,
  events,
  hearing,
  isAbove,
  listen,
  makePanel,
  showWindow,
  withdraw,
} from '#core/x11/windows.ts'

export interface Panel {
  show(focus: boolean): Promise<void>
  hide(): void
}

/** As the browser's flags name it. */
const ownClass = 'Ridavuz'

/**
 * Catches the next window that the browser opens, before it is on the screen. The answer then tells which panel it has become;
 * null where there is no such display.
 */
export async function catchPanel(display: Display, focus: boolean): Promise<() => Promise<Panel | null>> {
  let found: number | null = null
  const off = display.onEvent((kind, event) => {
    // It is sized before it is shown, and has all its properties by then.
    const isOrdinary = kind === events.placed && event.byte(26) === 0 && event.half(20) > 1
    const window = event.word(8)
    if (!isOrdinary || known.has(window)) return
    known.add(window)
    void classOf(display, window).then((name) => {
      if (found !== null || name !== ownClass) return
      found = window
      void makePanel(display, window, focus)
    })
  })
  const known = new Set<number>()
  await listen(display, display.root, hearing.structureBelow)
  return async () => {
    off()
    await listen(display, display.root, 0)
    if (found === null) return null
    const panel = panelOf(display, found)
    // On a busy computer it may have been shown before we saw it.
    if (!(await isAbove(display, found))) {
      panel.hide()
      await panel.show(focus)
    } else if (focus) await activate(display, found)
    return panel
  }
}

const panelOf = (display: Display, window: number): Panel => ({
  async show(focus) {
    await makePanel(display, window, focus)
    await showWindow(display, window)
    if (focus) await activate(display, window)
  },
  hide: () => withdraw(display, window),
})
