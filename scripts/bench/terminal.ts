/** A terminal of the window under a flood, and how late a letter shows in it, beside the emulator alone in the same window. */
import { setTimeout as wait } from 'node:timers/promises'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { windowOf } from '#tests/helpers/window.ts'
import { type Figure, median } from './figure.ts'
import type { Alone } from './page/alone.ts'
import { addScript, pictureAfter, twoFramesMs } from './picture.ts'

const letters = 30
const rows = '.xterm-rows'

/**
 * Runs three measurements in one window, one after the other: a flood from start to end, Ctrl+C
 * during an endless flood, and single letters, first in the application's terminal and then in the
 * bare emulator.
 */
export async function measureTerminal(display: string): Promise<Figure[]> {
  const place = makePlace()
  try {
    const { page, quit } = await startApplication(place, { display })
    await windowOf(page).trust()
    await page.keyboard.press('Control+`')
    // Keys typed before the terminal has the focus would go elsewhere in the window.
    const hasFocus = () => page.waitForFunction(() => document.activeElement?.closest('.xterm'))
    await hasFocus()
    // Types the line at once but leaves Enter to the caller, so that the time for typing it isn't
    // measured.
    const run = async (line: string) => {
      await page.keyboard.type(line)
      return () => page.keyboard.press('Enter')
    }
    // What the line itself says isn't what it writes.
    const flood = await run("head -c 50000000 /dev/zero | tr '\\0' x | fold -w 99; echo al''l")
    const flooded = await pictureAfter(page, { selector: rows, words: 'all' }, flood)

    const stops: number[] = []
    for (let time = 0; time < 5; time++) {
      // The trap writes a word with the number of the round. In round 1 the `stopped0` that may
      // still be on the screen can't pass for `stopped1`. The quotes inside the word keep the
      // typed line from matching.
      await (await run(`sh -c 'trap "echo; echo stop""ped${time}" INT; yes'`))()
      await wait(2_000)
      const stopped = { selector: rows, words: `stopped${time}` }
      stops.push(await pictureAfter(page, stopped, () => page.keyboard.press('Control+C')))
    }

    // Rows left from the floods shouldn't be there when the letters are looked for.
    await (await run('clear'))()
    await wait(1_000)
    const typeLetters = async (selector: string) => {
      const times: number[] = []
      for (let typed = 1; typed <= letters; typed++) {
        // The letters stay on the line, so the third key is shown when `qqq` is there, not when
        // any `q` is.
        const shown = { selector, words: 'q'.repeat(typed) }
        times.push(await pictureAfter(page, shown, () => page.keyboard.press('q')))
        await wait(50)
      }
      return median(times)
    }
    const ours = await typeLetters(rows)
    await addScript(page, 'alone.ts')
    // What opens the terminal answers a function that closes it. A function can't leave the page,
    // so only a handle to it is kept here.
    const close = await page.evaluateHandle(() => (globalThis as unknown as { alone: Alone }).alone.openTerminal())
    // The longer selector finds the rows of the emulator alone, while the application's terminal
    // is still in the window.
    const bare = await typeLetters(`[data-alone] ${rows}`)
    await close.evaluate((close) => close())
    await quit()
    return [
      { what: 'terminal: 50 MB run through it', value: flooded / 1_000, most: 30, unit: 's' },
      { what: '  Ctrl+C in a flood is answered after', value: median(stops), most: 1_000, unit: 'ms' },
      { what: '  a letter in the emulator alone shows after', value: bare, most: null, unit: 'ms' },
      { what: '  … in the terminal, later by', value: ours - bare, most: twoFramesMs, unit: 'ms' },
    ]
  } finally {
    await place.clear()
  }
}
