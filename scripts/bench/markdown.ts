/** What a long reply costs the page's thread while it arrives, with styling and layout, in the production build. */
import { fileURLToPath } from 'node:url'
import { type Browser, chromium } from 'playwright'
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

async function openView(browser: Browser, { script, style }: Awaited<ReturnType<typeof buildPage>>, view: string) {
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
    return metrics.find(({ name }) => name === 'TaskDuration')!.value
  }
  async function cost(kind: string, length = 20_000) {
    const before = await secondsWorked()
    await page.evaluate(`stream('${view}', '${kind}', ${length}, 40)`)
    return (await secondsWorked()) - before
  }

  // It has run before, and the highlighter is there.
  await cost('mixed', 3000)
  return cost
}

export async function measureMarkdown(): Promise<Figure[]> {
  const built = await buildPage()
  const browser = await chromium.launch({ executablePath: process.env['RIDAVUZ_BROWSER'] })
  try {
    // A page for each, so that neither clears away what the other has left.
    const ours = await openView(browser, built, 'ours')
    const common = await openView(browser, built, 'common')
    const figures: Figure[] = []
    for (const [kind, what] of Object.entries(replies)) {
      // A busy computer slows even a thread's own clock. So ours runs again and again while the other does its one run.
      let isRunning = true
      const theirs = common(kind).finally(() => {
        isRunning = false
      })
      const runs: number[] = []
      while (isRunning) runs.push(await ours(kind))
      figures.push({ what, value: (100 * median(runs)) / (await theirs), most: 10, unit: '%' })
    }
    return figures
  } finally {
    await browser.close()
  }
}
