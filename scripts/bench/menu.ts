/** What it costs to open a long menu of the kit, in the production build with its styles. */
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright'
import { build, type Rolldown } from 'vite'
import { type Figure, median } from './figure.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))

export async function measureMenu(): Promise<Figure[]> {
  const built = await build({
    root,
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, lib: { entry: 'scripts/bench/page/menu.tsx', formats: ['es'], cssFileName: 'menu' } },
  })
  const { output } = (built as Rolldown.RolldownOutput[])[0]!
  const styles = output.flatMap((file) => (file.type === 'asset' && file.fileName === 'menu.css' ? [file.source] : []))
  const browser = await chromium.launch({ executablePath: process.env['RIDAVUZ_BROWSER'] })
  try {
    const page = await browser.newPage()
    await page.addStyleTag({ content: styles.join('') })
    await page.addScriptTag({ type: 'module', content: output[0].code })
    await page.waitForFunction('globalThis.measure')
    const { plain, kit } = (await page.evaluate('measure(25)')) as Record<'plain' | 'kit', number[]>
    return [
      { what: 'a plain popover with 200 buttons opens after', value: median(plain), most: null, unit: 'ms' },
      { what: '… a menu with as many items, times as long', value: median(kit) / median(plain), most: 3, unit: '×' },
    ]
  } finally {
    await browser.close()
  }
}
