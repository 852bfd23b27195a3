/** What a long reply costs the page's thread while it arrives, with styling and layout, in the production build. */
import { type Browser, chromium } from 'playwright'
import { type Figure, median } from './figure.ts'
import { buildPage } from './inPage.ts'

const replies = {
  mixed: '20 KB of Markdown by 40, beside react-markdown',
  list: '… that are one list',
  table: '… that are one table',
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
  async function costOf(work: () => Promise<unknown>) {
    const before = await secondsWorked()
    await work()
    return (await secondsWorked()) - before
  }
  const cost = (kind: string, length = 20_000) =>
    costOf(() => page.evaluate(`stream('${view}', '${kind}', ${length}, 40)`))

  /** Of one more word, in milliseconds. */
  async function wordCost(kind: string, length: number) {
    const more = await page.evaluateHandle<(words: number) => Promise<void>>(`begin('${kind}', ${length})`)
    return (1_000 * (await costOf(() => more.evaluate((more) => more(200))))) / 200
  }

  // It has run before, and the highlighter is there.
  await cost('mixed', 3000)
  return { cost, wordCost }
}

export async function measureMarkdown(): Promise<Figure[]> {
  const built = await buildPage('markdown.tsx')
  const browser = await chromium.launch({ executablePath: process.env['RIDAVUZ_BROWSER'] })
  try {
    // A page for each, so that neither clears away what the other has left.
    const { cost: ours, wordCost } = await openView(browser, built, 'ours')
    const { cost: common } = await openView(browser, built, 'common')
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
    for (const kind of ['list', 'quote', 'table', 'code']) {
      const [short, long] = [await wordCost(kind, 5_000), await wordCost(kind, 500_000)]
      figures.push({ what: `one more word after 500 KB of ${kind}`, value: long, most: 16, unit: 'ms' })
      figures.push({ what: '  … after 5 KB', value: short, most: null, unit: 'ms' })
    }
    return figures
  } finally {
    await browser.close()
  }
}

const drawingRuns = 9

/** The same reply with its formulas and diagrams drawn, and with them as code. */
export async function measureDrawings(): Promise<Figure[]> {
  const built = await buildPage('markdown.tsx')
  const browser = await chromium.launch({ executablePath: process.env['RIDAVUZ_BROWSER'] })
  try {
    const { cost } = await openView(browser, built, 'ours')
    const drawn: number[] = []
    const asCode: number[] = []
    // What draws them comes with the first run.
    for (let run = 0; run <= drawingRuns; run++) {
      const took = [await cost('drawn', 1), await cost('asCode', 1)] as const
      if (run === 0) continue
      drawn.push(took[0])
      asCode.push(took[1])
    }
    const value = median(drawn) / median(asCode)
    return [{ what: '40 formulas and 5 diagrams, beside them as code', value, most: 1.5, unit: '×' }]
  } finally {
    await browser.close()
  }
}
