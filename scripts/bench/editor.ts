/** How late a file shows in the editor's pane, beside reading it through the host and drawing it in the editor alone. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { windowOf } from '#tests/helpers/window.ts'
import { type Figure, median } from './figure.ts'
import type { Alone } from './page/alone.ts'
import { addScript, pictureAfter } from './picture.ts'

const rounds = 9
const sizes = { '3 MiB': 3 * 2 ** 20, '20 KB': 20_000 }

export async function measureEditor(display: string): Promise<Figure[]> {
  const place = makePlace()
  // The name goes as it is into a selector and into the query of a request, so it may hold no
  // space: "3 MiB" becomes "3-MiB".
  const names = Object.keys(sizes).map((size) => [size, size.replace(' ', '-')] as const)
  for (const [size, name] of names) {
    const text = 'export const answer = { because: "Some words that say why" } // 42\n'
    // Only whole lines, so a file ends up a little under its size: 20,000 / 67 gives 298 lines,
    // which are 19,966 bytes.
    const whole = text.repeat(Math.floor(sizes[size as keyof typeof sizes] / text.length))
    // Who comes back to a file finds it open: each is shown once.
    for (let round = 0; round <= rounds; round++) writeFileSync(join(place.folder, `${name}-${round}.ts`), whole)
  }
  try {
    const { page, quit } = await startApplication(place, { display })
    await windowOf(page).trust()
    await addScript(page, 'alone.ts')
    const tab = page.locator('[data-pane-tab="files"]')
    // Either the tab is there already or the button that brings its panel. `isVisible` doesn't
    // wait, so without this the next line could ask before the page has drawn either.
    await tab.or(page.locator('[data-show-panel]')).first().waitFor()
    if (!(await tab.isVisible())) await page.locator('[data-show-panel]').click()
    const figures: Figure[] = []
    for (const [size, name] of names) {
      const ours: number[] = []
      const bare: number[] = []
      // With the first, the editor itself comes.
      for (let round = 0; round <= rounds; round++) {
        const file = `${name}-${round}.ts`
        await tab.click()
        const row = page.locator(`[data-file-path="${file}"]`)
        await row.waitFor()
        await wait(500)
        // The selector names the file, so lines that are left from the round before can't pass for
        // this one.
        const took = await pictureAfter(page, { selector: `[data-editor="${file}"] .cm-line` }, () => row.click())
        await wait(500)
        const alone = await showAlone(page, file)
        // Skipped only after both ways have run, so that each has had its warm-up.
        if (round === 0) continue
        ours.push(took)
        bare.push(alone)
      }
      // The second figure is a difference of medians and not a ratio: 180 ms in the pane and 60 ms
      // alone make 120, which is within the 200.
      figures.push(
        { what: `${size} read, and drawn in the editor alone`, value: median(bare), most: null, unit: 'ms' },
        { what: '  … in its pane, later by', value: median(ours) - median(bare), most: 200, unit: 'ms' },
      )
    }
    await quit()
    return figures
  } finally {
    await place.clear()
  }
}

/**
 * The inner function runs in the page and sees nothing of this module, which is why `path` is
 * handed over as an argument. The global `alone` comes with `alone.ts`, so that script has to be
 * added first.
 */
const showAlone = (page: Page, path: string) =>
  page.evaluate((path) => {
    const { ridavuz, alone } = globalThis as unknown as PageGlobals & { alone: Alone }
    // The reading is passed in as a function, so it starts only when `openText` calls it.
    return alone.openText(async () => {
      const { body } = await ridavuz.request({
        target: 'engine',
        method: 'GET',
        path: `/v1/workspace/files/read?path=${path}`,
      })
      return (body as { content: string }).content
    })
  }, path)
