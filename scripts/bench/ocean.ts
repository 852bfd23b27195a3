/**
 * What the water behind the window costs: no picture while nobody works, and little beside a reply that streams, on a computer
 * without a graphics card.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright'
import { startApplication } from '#tests/helpers/application.ts'
import { browserWith } from '#tests/helpers/browser.ts'
import { makePlace, type Place } from '#tests/helpers/place.ts'
import { until } from '#tests/helpers/processes.ts'
import { windowOf } from '#tests/helpers/window.ts'
import { type Figure, median } from './figure.ts'
import { busyMs } from './idle.ts'
import { longThread } from './page/longThread.ts'
import { switchTo } from './page/watch.ts'
import { type StandIn, startStandIn } from './standIn.ts'
import { beginReply } from './transcript.ts'

/**
 * Round 0 comes on top and isn't kept, which leaves five values for each kind of water.
 */
const rounds = 5
const restMs = 10_000

/**
 * The two parts need different browsers: one that may draw WebGL with the processor, and one
 * without any GPU. Each gets an application of its own, one after the other.
 */
export const measureOcean = async (display: string): Promise<Figure[]> => [
  ...(await inConversation(display, ['--enable-unsafe-swiftshader'], measureRest)),
  ...(await inConversation(display, ['--disable-gpu'], measureStreaming)),
]

async function inConversation(
  display: string,
  flags: string[],
  measure: (page: Page, place: Place, engine: StandIn) => Promise<Figure[]>,
) {
  const place = makePlace()
  const conversation = longThread('calm', 80, place.folder)
  // Answers the list with the one thread and its own path with the whole conversation. Other paths
  // get an empty object, so the window starts without a real Engine.
  const engine = await startStandIn((path) => {
    if (path === '/v1/threads' || path === '/v1/threads/summary') return [conversation.thread]
    return path === '/v1/threads/calm' ? conversation : {}
  })
  try {
    const environment = { ...engine.environment, ...browserWith(place, ...flags) }
    const { page, quit } = await startApplication(place, { display, environment })
    await page.getByText('calm').waitFor()
    await page.evaluate(switchTo, 'calm')
    const figures = await measure(page, place, engine)
    await quit()
    return figures
  } finally {
    // Runs also when a measurement throws, so that no server or folder stays behind.
    engine.end()
    await place.clear()
  }
}

/** The processor stands in for the graphics card. */
async function measureRest(page: Page): Promise<Figure[]> {
  // An init script takes effect with the next load, which is why the reload must follow it.
  await page.addInitScript(letProcessorDraw)
  await windowOf(page).reload()
  await page.locator('canvas[data-ocean]').waitFor({ state: 'attached' })
  // An attached canvas may still be empty. Without a first picture, a sea that never began would
  // pass for one at rest.
  await until('the sea', async () => (await seaPictures(page)) > 0)
  await wait(restMs)
  // Read after ten seconds of quiet, so that the pictures of the beginning aren't in the
  // difference.
  const first = await seaPictures(page)
  await wait(restMs)
  const rested = await seaPictures(page)
  const { x, y, width, height } = (await windowOf(page).transcript.boundingBox())!
  // 51 places from the upper edge to the lower, 100 ms apart, straight down the middle: about five
  // seconds over the messages.
  for (let step = 0; step <= 50; step++) {
    await page.mouse.move(x + width / 2, y + (height * step) / 50)
    await wait(100)
  }
  const pointed = await seaPictures(page)
  return [
    { what: 'the sea at rest: pictures', value: rested - first, most: 0, unit: '' },
    { what: '  … while the pointer crosses a conversation', value: pointed - rested, most: 0, unit: '' },
  ]
}

/**
 * Goes to the page as source text, so it can use nothing from this module. It wraps `postMessage`
 * for all workers, adds `allowsSoftware` to messages of the type "init" and passes others on as
 * they are.
 */
function letProcessorDraw() {
  const { postMessage } = Worker.prototype
  Worker.prototype.postMessage = function (message: object, ...given: unknown[]) {
    const isFirst = 'type' in message && message.type === 'init'
    // Keeps the worker as `this` and hands on the further arguments, such as the list of what is
    // transferred.
    Reflect.apply(postMessage, this, [isFirst ? { ...message, allowsSoftware: true } : message, ...given])
  }
}

/** How many were drawn since it began. */
const seaPictures = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<number>((done) => {
        // Asks with an event and gets the answer as a changed attribute of the canvas. The
        // observer must be in place before the event goes out, or a quick answer would be missed
        // and the promise would stay open.
        const canvas = document.querySelector<HTMLElement>('canvas[data-ocean]')!
        const told = new MutationObserver(() => {
          // The first change is the answer. Later ones must not call this again.
          told.disconnect()
          done(Number(canvas.dataset['frames']))
        })
        told.observe(canvas, { attributes: true })
        dispatchEvent(new Event('ridavuz:ocean-stats'))
      }),
  )

/** Beside the same window whose water stays as it is at rest. */
async function measureStreaming(page: Page, place: Place, engine: StandIn): Promise<Figure[]> {
  // Asks for the list of processes at each reading and adds up all of them, because drawing is
  // spread over several processes of the browser.
  const busy = () => place.processes().reduce((sum, pid) => sum + busyMs(pid), 0)
  const taken = { still: [] as number[], telling: [] as number[] }
  for (let round = 0; round <= rounds; round++) {
    for (const water of ['still', 'telling'] as const) {
      // The value is read in the quiet window before the reply begins, and then pinned by the
      // style. Read later, it would hold the light of a reply.
      const still = water === 'still' ? await page.addStyleTag({ content: await page.evaluate(stillWater) }) : null
      await wait(2_000)
      const [from, before] = [performance.now(), busy()]
      const reply = await beginReply(page, engine, 'calm', `${water}_${round}`)
      await reply.stream()
      await reply.end()
      // Its light swells once more.
      await wait(2_000)
      // The time passed includes the two seconds after the reply, for both kinds of water alike.
      const share = ((busy() - before) / (performance.now() - from)) * 100
      // Must be gone before the next pass, or the "telling" water would stand still as well.
      await still?.evaluate((style) => (style as Element).remove())
      // The browser is busy with itself at first.
      if (round > 0) taken[water].push(share)
    }
  }
  // The second figure is a difference in points, not a ratio: 22 % still and 28 % telling make 6.
  const [still, telling] = [median(taken.still), median(taken.telling)]
  return [
    { what: 'a reply streams, of a core', value: still, most: null, unit: '%' },
    { what: '  … what the water adds that tells of it', value: telling - still, most: 10, unit: '%' },
  ]
}

/**
 * Runs in the page and answers a rule as text. `!important` lets it win over the values that the
 * window sets while a reply streams.
 */
function stillWater() {
  const light = getComputedStyle(document.querySelector('[data-shell]')!).getPropertyValue('--surface-light')
  return `[data-shell] { --surface-light: ${light} !important }`
}
