/** What a key costs in a long list of the kit, in the production build: in one that is to choose from, and in a search. */
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright'
import { build, type Rolldown } from 'vite'
import { type Figure, median } from './figure.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))

export async function measureLists(): Promise<Figure[]> {
  const built = await build({
    root,
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, lib: { entry: 'scripts/bench/page/list.ts', formats: ['es'] } },
  })
  const [bundle] = built as Rolldown.RolldownOutput[]
  const browser = await chromium.launch({ executablePath: process.env['RIDAVUZ_BROWSER'] })
  try {
    const page = await browser.newPage()
    await page.addScriptTag({ type: 'module', content: bundle!.output[0].code })
    await page.waitForFunction('globalThis.measure')
    const measure = async (lists: string[], keys: string[]) => {
      const times = (await page.evaluate(
        `measure(${JSON.stringify(lists)}, ${JSON.stringify(keys)}, 10)`,
      )) as number[][]
      return times.map(median)
    }
    const arrow = Math.max(...(await measure(['choice', 'search'], ['ArrowDown'])))
    const [search, plainSearch] = await measure(['search', 'plainSearch'], ['1', 'x'])
    const [choice, plainChoice] = await measure(['choice', 'plainChoice'], ['all'])
    return [
      { what: 'an arrow key in a list of 5,000 rows', value: arrow, most: 16, unit: 'ms' },
      { what: '… hiding and showing them, beside plain rows', value: search! / plainSearch!, most: 2, unit: '×' },
      { what: '… choosing them all, beside plain rows', value: choice! / plainChoice!, most: 2, unit: '×' },
    ]
  } finally {
    await browser.close()
  }
}
