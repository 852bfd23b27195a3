import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright'
import { build, type Rolldown } from 'vite'

const root = fileURLToPath(new URL('../..', import.meta.url))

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
