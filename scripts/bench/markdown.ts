/**
 * What a long reply costs the page's thread while it arrives, in the production build. The bound is on what the views do
 * themselves. Laying out their elements costs the browser the same for both, and for a long table that alone can be a
 * tenth: it is told beside.
 */
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright'
import { build, type Rolldown } from 'vite'
import { type Figure, median } from './figure.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))

const replies = {
  mixed: '20 KB of Markdown by 40, beside react-markdown',
  list: '… that are one list',
  table: '… that are one table',
}

async function buildPage() {
  const built = await build({
    root,
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      write: false,
      lib: { entry: 'scripts/bench/page/markdown.tsx', formats: ['es'] },
      rolldownOptions: { output: { codeSplitting: false } },
    },
  })
  const [script, ...assets] = (built as Rolldown.RolldownOutput[])[0]!.output
  return { script: script.code, style: assets.map((asset) => ('source' in asset ? asset.source : '')).join('') }
}

export async function measureMarkdown(): Promise<Figure[]> {
  const { script, style } = await buildPage()
  const browser = await chromium.launch({ executablePath: process.env['RIDAVUZ_BROWSER'] })
  try {
    const page = await browser.newPage()
    // A page without an address has no storage.
    await page.route('https://bench.invalid/', (route) =>
      route.fulfill({ contentType: 'text/html', body: '<!doctype html>' }),
    )
    await page.goto('https://bench.invalid/')
    await page.addStyleTag({ content: style })
    await page.addScriptTag({ type: 'module', content: script })
    await page.waitForFunction('globalThis.stream')

    // The thread's own clock stands still while it waits, for a frame or for a busy computer.
    const devtools = await page.context().newCDPSession(page)
    await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
    async function secondsWorked() {
      const { metrics } = await devtools.send('Performance.getMetrics')
      const seconds = (what: string) => metrics.find(({ name }) => name === `${what}Duration`)!.value
      return { all: seconds('Task'), own: seconds('Task') - seconds('RecalcStyle') - seconds('Layout') }
    }
    async function cost(view: string, kind: string, length = 20_000) {
      const before = await secondsWorked()
      await page.evaluate(`stream('${view}', '${kind}', ${length}, 40)`)
      const after = await secondsWorked()
      return { all: after.all - before.all, own: after.own - before.own }
    }

    // Both have run before, and the highlighter is there.
    for (const view of ['ours', 'common']) await cost(view, 'mixed', 3000)
    const figures: Figure[] = []
    for (const [kind, what] of Object.entries(replies)) {
      // A run of ours is short enough for one disturbance to spoil it: several stand around the other's long one.
      const ours = [await cost('ours', kind), await cost('ours', kind)]
      const common = await cost('common', kind)
      while (ours.length < 5) ours.push(await cost('ours', kind))
      const share = (part: 'all' | 'own') => (100 * median(ours.map((run) => run[part]))) / common[part]
      figures.push(
        { what, value: share('own'), most: 10, unit: '%' },
        { what: "  with the browser's styling and layout", value: share('all'), most: null, unit: '%' },
      )
    }
    return figures
  } finally {
    await browser.close()
  }
}
