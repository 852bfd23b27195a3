/** The agent's screen as the person watches it: what a moving picture costs, and how often one that changes little comes. */
import { writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright'
import { startTestShell } from '#desktop/chromium/testShell.ts'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { followProcesses, until } from '#tests/helpers/processes.ts'
import { windowOf } from '#tests/helpers/window.ts'
import { startModelService } from '#tests/modelService/service.ts'
import { nameInSettings } from '#tests/modelService/settings.ts'
import { type Figure, median } from './figure.ts'
import { busyMs } from './idle.ts'

/**
 * The same window is watched twice: first while single letters appear, for the pace of small
 * changes, then while a page scrolls, for the processor time per byte drawn. countDrawing starts
 * the running totals in the window's page, and drawnIn reads them before and after a span, so the
 * one has to run before the other. The last picture on the canvas then goes to measureBare, which
 * sends it through a test shell again and again. Its cost is what the agent's screen is divided
 * by.
 */
const seconds = 10
const rounds = 3
/**
 * Four bytes for a pixel, 4,096,000 in all. Bytes drawn are divided by this, so 40,960,000 bytes
 * count as ten whole pictures, in however many pieces they came. The canvas of the bare page has
 * the same size.
 */
const wholeBytes = 1280 * 800 * 4

/**
 * The first moves by 23 pixels a frame, so nearly the whole picture changes. The second adds one
 * letter about every 60 ms, which changes a small spot.
 */
const pages = {
  motion: `<style>body { height: 900000px; margin: 0; background: repeating-linear-gradient(37deg, #123, #5ad 90px, #fe8 170px) }</style>
    <script>const go = () => { scrollBy(0, 23); requestAnimationFrame(go) }; go()</script>`,
  letters: `<p style="font: 20px monospace; overflow-wrap: anywhere"></p>
    <script>setInterval(() => document.querySelector('p').append('abcdefgh'[Date.now() % 8]), 60)</script>`,
}

export async function measureAgentScreen(display: string): Promise<Figure[]> {
  const place = makePlace()
  const service = await startModelService({ models: ['stand-in'] })
  try {
    nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
    const application = await startApplication(place, { display })
    const { page } = application
    const engine = await application.engine()
    const thread = await engine.begin(place.folder)
    await engine.request('PATCH', `/v1/threads/${thread}`, { title: 'The screen' })
    const show = async (name: keyof typeof pages) => {
      writeFileSync(join(place.folder, `${name}.html`), `<!doctype html>${pages[name]}`)
      const browser = basename(process.env['RIDAVUZ_BROWSER'] ?? 'chromium')
      const input = { action: 'open', text: `${browser} --app=file://${place.folder}/${name}.html` }
      const turn = await engine.say(thread, `play\ncall computer ${JSON.stringify(input)}\nthen\nsay Done.`)
      // Both pages are opened in one thread, so the end of the first turn must not be taken for
      // that of the second.
      await engine.events(thread, ({ event, turn_id }) => event === 'turn.completed' && turn_id === turn)
    }

    await show('letters')
    const { session, button } = windowOf(page)
    await session('The screen').click()
    await button('Show side panel').click()
    await button('Browser').click()
    await until('the screen shows', () => page.locator('[data-browser-display] canvas').isVisible())
    // Drawing counts from here on. Without this, drawnIn would find no totals to read.
    await page.evaluate(countDrawing)
    const letters = await drawnIn(page)

    await show('motion')
    // The browser that the agent uses isn't counted.
    const browser = followProcesses(`--user-data-dir=${place.userData}`)
    // Asked anew before and after a round, so that processes the browser has started meanwhile are
    // included.
    const own = () => [engine.pid, application.pid, ...browser()]
    const costs: number[] = []
    for (let round = 0; round < rounds; round++) {
      const before = busyTimes(own())
      const { bytes } = await drawnIn(page)
      // Processor time per whole picture, not per drawing call: 2,000 ms busy for 409,600,000
      // bytes, which are 100 pictures, give 20 ms.
      costs.push(spent(before, busyTimes(own())) / (bytes / wholeBytes))
    }
    const picture = Buffer.from(await page.evaluate(takePicture), 'base64')
    // The picture has to be taken before this, and the bare page is measured after it, so that the
    // application's work doesn't slow the other.
    await application.quit()
    const bareCost = await measureBare(picture)
    return [
      { what: 'a whole picture, from the host to a bare page', value: bareCost, most: null, unit: 'ms' },
      { what: '… of the agent’s screen, times as costly', value: median(costs) / bareCost, most: 1.6, unit: '×' },
      {
        what: 'while letters appear there, a picture comes every',
        value: (seconds * 1000) / letters.pictures,
        most: 200,
        unit: 'ms',
      },
    ]
  } finally {
    await place.clear()
    await service.end()
  }
}

interface Drawn {
  bytes: number
  /** Frames in which anything was drawn. */
  pictures: number
}

/** Runs in the page. */
function countDrawing() {
  // The function is sent to the page as text, so it can use nothing from this module but types. It
  // changes the prototype, which reaches canvases that exist already.
  const drawn: Drawn = { bytes: 0, pictures: 0 }
  let isFresh = false
  const { prototype } = CanvasRenderingContext2D
  const { putImageData } = prototype
  prototype.putImageData = function (this: CanvasRenderingContext2D, ...given: unknown[]) {
    // The length of the whole image handed over, even if the call names a smaller part of it to
    // draw.
    drawn.bytes += (given[0] as ImageData).data.length
    isFresh = true
    return Reflect.apply(putImageData, this, given)
  }
  const look = () => {
    // Several pieces put between two looks count as one picture. Fifty such pictures in ten
    // seconds are one every 200 ms, just within the bound.
    if (isFresh) drawn.pictures++
    isFresh = false
    requestAnimationFrame(look)
  }
  look()
  Object.assign(globalThis, { drawn })
}

async function drawnIn(page: Page): Promise<Drawn> {
  // The totals are never set back, so a span is the difference of two readings.
  const read = () => page.evaluate(() => ({ ...(globalThis as unknown as { drawn: Drawn }).drawn }))
  const before = await read()
  await wait(seconds * 1000)
  const after = await read()
  return { bytes: after.bytes - before.bytes, pictures: after.pictures - before.pictures }
}

/** Runs in the page. */
function takePicture() {
  const canvas = document.querySelector<HTMLCanvasElement>('[data-browser-display] canvas')!
  const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height)
  let text = ''
  // So many bytes can't be passed as arguments of one call. A whole picture goes in 137 slices,
  // and each byte becomes one character below 256, which btoa demands.
  for (let at = 0; at < data.length; at += 30_000) text += String.fromCharCode(...data.subarray(at, at + 30_000))
  return btoa(text)
}

const busyTimes = (pids: number[]) => new Map(pids.map((pid) => [pid, busyMs(pid)]))

/**
 * A process that is new in the second reading counts from zero, and one that has ended drops out.
 * From 100 ms to 150 ms for one, and 30 ms for a new one, make 80.
 */
const spent = (before: Map<number, number>, after: Map<number, number>) =>
  [...after].reduce((sum, [pid, ms]) => sum + ms - (before.get(pid) ?? 0), 0)

/**
 * The page answers in the animation frame after it has put the pixels, so the host can't push
 * pictures faster than the page has frames.
 */
const bare = `<!doctype html><title>Bench</title><canvas width="1280" height="800" style="width: 100%"></canvas><script>
  const context = document.querySelector('canvas').getContext('2d', { alpha: false })
  port.listen('picture', (pixels) => {
    context.putImageData(new ImageData(new Uint8ClampedArray(pixels), 1280, 800), 0, 0)
    requestAnimationFrame(() => port.invoke('drawn'))
  })
</script>`

/** What one of the same pictures takes that the host has already, and a page draws that does nothing else. */
async function measureBare(picture: Uint8Array): Promise<number> {
  const { shell, folder, open, end } = await startTestShell({ '/': bare })
  // The handler is registered once and calls whatever stands here, which is replaced for each
  // picture.
  let drawn = () => {}
  shell.bridge.handle('drawn', () => drawn())
  const started = await shell.app.start()
  if (started.kind === 'failed') throw new Error(started.message)
  const { page } = await open()
  const browser = followProcesses(`--user-data-dir=${folder}`)
  // The host of the test shell runs in this very process, so its own time belongs to the cost.
  const own = () => [process.pid, ...browser()]
  const costs: number[] = []
  for (let round = 0; round < rounds; round++) {
    const before = busyTimes(own())
    const until = performance.now() + seconds * 1000
    let pictures = 0
    for (; performance.now() < until; pictures++) {
      // The promise has to exist before the push, or an answer could reach the function of the
      // picture before and this one would wait forever.
      const isDrawn = new Promise<void>((done) => (drawn = done))
      page.push('picture', picture)
      await isDrawn
    }
    costs.push(spent(before, busyTimes(own())) / pictures)
  }
  await end()
  return median(costs)
}
