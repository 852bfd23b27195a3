import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright'
import { build, type Rolldown } from 'vite'

const root = fileURLToPath(new URL('../..', import.meta.url))

/** A script of `page/` in one piece, built as for production, and the styles that it asks for. */
export async function buildPage(script: string) {
  const built = await build({
    root,
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      write: false,
      lib: { entry: `scripts/bench/page/${script}`, formats: ['es'] },
      rolldownOptions: { output: { codeSplitting: false } },
    },
  })
  const [main, ...assets] = (built as Rolldown.RolldownOutput[])[0]!.output
  return { script: main.code, style: assets.map((asset) => ('source' in asset ? asset.source : '')).join('') }
}

/** Runs a script of `page/` in the browser, built as for production. `use` begins once it offers its `measure`. */
export async function inPage<Result>(
  script: string,
  use: (page: Page) => Promise<Result>,
  { hasStyles = false } = {},
): Promise<Result> {
  const built = await build({
    root,
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, lib: { entry: `scripts/bench/page/${script}`, formats: ['es'], cssFileName: 'page' } },
  })
  const { output } = (built as Rolldown.RolldownOutput[])[0]!
  const styles = output.find(({ fileName }) => fileName === 'page.css')
  const browser = await chromium.launch({ executablePath: process.env['RIDAVUZ_BROWSER'] })
  try {
    const page = await browser.newPage()
    if (hasStyles && styles?.type === 'asset') await page.addStyleTag({ content: String(styles.source) })
    await page.addScriptTag({ type: 'module', content: output[0].code })
    await page.waitForFunction('globalThis.measure')
    return await use(page)
  } finally {
    await browser.close()
  }
}
