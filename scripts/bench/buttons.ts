/** What the kit adds to a button, in the production build: every toolbar, row and card has some. */
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright'
import { build, type Rolldown } from 'vite'
import { type Figure, median } from './figure.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))

export async function measureButtons(): Promise<Figure[]> {
  const built = await build({
    root,
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, lib: { entry: 'scripts/bench/page/buttons.tsx', formats: ['es'] } },
  })
  const [bundle] = built as Rolldown.RolldownOutput[]
  const browser = await chromium.launch({ executablePath: process.env['RIDAVUZ_BROWSER'] })
  try {
    const page = await browser.newPage()
    await page.addScriptTag({ type: 'module', content: bundle!.output[0].code })
    await page.waitForFunction('globalThis.measure')
    const { plain, kit } = (await page.evaluate('measure(1000, 25)')) as Record<'plain' | 'kit', number[]>
    return [
      { what: '1,000 plain buttons with an icon', value: median(plain), most: null, unit: 'ms' },
      { what: '… icon buttons of the kit, times as long', value: median(kit) / median(plain), most: 3, unit: '×' },
    ]
  } finally {
    await browser.close()
  }
}
