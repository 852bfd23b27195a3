/** What the Vuzez costs: nothing while it rests, and little more than any moving picture while it works. */
import { setTimeout as wait } from 'node:timers/promises'
import { type Figure, median } from './figure.ts'
import { inPage } from './inPage.ts'

const watchMs = 6_000

export function measureCreature(): Promise<Figure[]> {
  return inPage(
    'creature.tsx',
    async (page) => {
      await page.setViewportSize({ width: 1440, height: 900 })
      // Processor time is reported for the browser as a whole, so this session belongs to the
      // browser and not to the page.
      const browser = await page.context().browser()!.newBrowserCDPSession()
      /** Of all its processes, in seconds. */
      async function busy() {
        const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
        return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0)
      }
      async function watch(scene: string) {
        await page.evaluate(`measure('${scene}')`)
        // What the scene costs to set up stays outside the measured span.
        await wait(1_000)
        const [before, askedBefore] = [await busy(), await page.evaluate<number>('asked()')]
        await wait(watchMs)
        const [after, askedAfter] = [await busy(), await page.evaluate<number>('asked()')]
        // Seconds of work over milliseconds of watching: 1,000 evens out the units and 100 makes
        // it per cent. So 0.3 s of work in 6,000 ms is 5 % of a core. With several busy processes
        // it can pass 100.
        return { share: ((after - before) / watchMs) * 100_000, asked: askedAfter - askedBefore }
      }

      const { asked } = await watch('resting')
      const rounds = []
      for (let round = 0; round < 3; round++) {
        const [nothing, canvas, moving] = [await watch('nothing'), await watch('canvas'), await watch('moving')]
        // The bare page of the same round is taken off, so that only what the scene adds is left.
        // With three rounds the median drops one that was disturbed: 4, 5 and 11 give 5.
        rounds.push({ canvas: canvas.share - nothing.share, moving: moving.share - nothing.share })
      }
      const canvas = median(rounds.map(({ canvas }) => canvas))
      const moving = median(rounds.map(({ moving }) => moving))
      return [
        { what: '40 creatures at rest: timers and frames', value: asked, most: 0, unit: '' },
        { what: 'an empty canvas that is redrawn, of a core', value: canvas, most: null, unit: '%' },
        { what: '  … a creature at work, times as much', value: moving / canvas, most: 1.6, unit: '×' },
      ]
    },
    { hasStyles: true },
  )
}
