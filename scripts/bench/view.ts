/** How long a person waits for a long conversation, in the browser that shows it: from the Engine's answer to its rows. */
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright'
import { build, type Rolldown } from 'vite'
import { type Figure, median } from './figure.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))

export async function measureView(): Promise<Figure[]> {
  const built = await build({
    root,
    configFile: false,
    logLevel: 'error',
    build: { write: false, lib: { entry: 'scripts/bench/page/view.ts', formats: ['es'] } },
  })
  const [bundle] = built as Rolldown.RolldownOutput[]
  const browser = await chromium.launch({ executablePath: process.env['RIDAVUZ_BROWSER'] })
  try {
    const page = await browser.newPage()
    await page.addScriptTag({ type: 'module', content: bundle!.output[0].code })
    await page.waitForFunction('globalThis.measure')
    const { opened, added } = (await page.evaluate('measure(10000, 15)')) as Record<'opened' | 'added', number[]>
    return [
      { what: 'a conversation of 10,000 entries opens after', value: median(opened), most: 300, unit: 'ms' },
      { what: 'one more word in it, with its view', value: median(added), most: null, unit: 'ms' },
    ]
  } finally {
    await browser.close()
  }
}
