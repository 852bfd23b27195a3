/** What the water behind the window costs without a graphics card: nothing at rest, and little while it tells of work. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Figure } from './figure.ts'
import { inPage } from './inPage.ts'

const watchMs = 12_000

export function measureOcean(): Promise<Figure[]> {
  return inPage(
    'ocean.ts',
    async (page) => {
      await page.setViewportSize({ width: 1440, height: 900 })
      const browser = await page.context().browser()!.newBrowserCDPSession()
      /** Of all its processes, in seconds. */
      async function busy() {
        const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
        return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0)
      }
      async function watch(scene: string) {
        await page.evaluate(`measure('${scene}')`)
        await wait(1_000)
        const before = await busy()
        await wait(watchMs)
        return (((await busy()) - before) / watchMs) * 100_000
      }
      // The browser is busy with itself at first.
      await watch('resting')
      const resting = await watch('resting')
      const asked = await page.evaluate<number>('asked()')
      const telling = await watch('telling')
      return [
        { what: 'the water at rest: timers and frames', value: asked, most: 0, unit: '' },
        { what: '  … while it tells of work, of a core', value: telling - resting, most: 10, unit: '%' },
      ]
    },
    { hasStyles: true },
  )
}
