/** Writes a picture of every panel of the gallery, and of everything that it opens, in both themes. */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { until } from '#tests/helpers/processes.ts'

const folder = process.argv[2]!
const width = 1280
/**
 * Playwright brings finite CSS animations to their end for the picture, so it does not depend on
 * the moment.
 */
const pictureOf = (name: string) => ({ path: join(folder, `${name}.png`), animations: 'disabled' }) as const

async function picturePanels(page: Page, theme: string) {
  // High enough that nothing is scrolled away.
  await page.setViewportSize({ width, height: 6000 })
  for (const panel of await page.locator('[data-gallery-panel]').all()) {
    await panel.screenshot(pictureOf(`${await panel.getAttribute('data-gallery-panel')}-${theme}`))
  }
}

/** They have taken their shapes by then. */
const shapedMs = 1500

/** Moving, and as they hold still. */
async function pictureCreatures(page: Page, theme: string) {
  await page.setViewportSize({ width, height: 6000 })
  // Each round replaces the media setting of the one before, and the null at the end gives the
  // page its own again, so that the later pictures are not taken with reduced motion.
  for (const reducedMotion of ['no-preference', 'reduce'] as const) {
    await page.emulateMedia({ reducedMotion })
    await page.waitForTimeout(shapedMs)
    const name = `creatures${reducedMotion === 'reduce' ? '-still' : ''}-${theme}`
    await page.locator('[data-gallery-static="DotPet"]').screenshot(pictureOf(name))
  }
  await page.emulateMedia({ reducedMotion: null })
}

async function pictureOverlays(page: Page, theme: string) {
  await page.setViewportSize({ width, height: 560 })
  const trigger = (name: string) => page.locator(`[data-open="${name}"]`)
  const picker = (row: string) => page.locator(`[data-gallery-row="${row}"]`).getByRole('combobox').first()
  // For each overlay, how it is opened and what then shows. Several share a role, so each must be
  // gone before the next one opens.
  const overlays = {
    select: [() => picker('Select').click(), '[role="listbox"]'],
    combobox: [() => picker('Combobox').press('ArrowDown'), '[role="listbox"]'],
    menu: [() => trigger('menu').click(), '[role="menu"]'],
    context: [() => trigger('context').click({ button: 'right' }), '[role="menu"]'],
    tooltip: [() => trigger('tooltip').hover(), 'kbd'],
    popover: [() => trigger('popover').click(), '[role="dialog"]'],
    dialog: [() => trigger('dialog').click(), '[role="dialog"]'],
    sheet: [() => trigger('sheet').click(), '[role="dialog"]'],
  } as const
  // These pictures are of the window and not of one element, so the triggers must be in view with
  // room around them for what opens.
  await trigger('menu').evaluate((button) => button.scrollIntoView({ block: 'center' }))
  for (const [name, [open, selector]] of Object.entries(overlays)) {
    // A locator searches anew at each use, so it can be made before the overlay is there and
    // serves for its closing too.
    const overlay = page.locator(`[data-overlays] ${selector}:visible`)
    await open()
    await overlay.waitFor()
    // The attribute marks an overlay that is only beginning to open. The wait is over at once if
    // nothing has it.
    await page.locator('[data-starting-style]').first().waitFor({ state: 'detached' })
    await page.screenshot(pictureOf(`open-${name}-${theme}`))
    await page.keyboard.press('Escape')
    await overlay.waitFor({ state: 'hidden' })
  }
  await trigger('toast').click()
  const undo = page.getByRole('button', { name: 'Undo' })
  await undo.hover()
  await page.screenshot(pictureOf(`open-toast-${theme}`))
  // press focuses the button first, so that Escape comes from within the toast.
  await undo.press('Escape')
  await undo.waitFor({ state: 'hidden' })
}

/** As they come on a small touch screen. */
async function pictureSheets(page: Page) {
  const screen = await page.context().newCDPSession(page)
  // Stays on for the rest of the run, which is why these pictures are taken last.
  await screen.send('Emulation.setTouchEmulationEnabled', { enabled: true })
  for (const theme of ['light', 'dark']) {
    await page.setViewportSize({ width, height: 700 })
    // The theme is chosen at the full width, and only then is the window made narrow for the
    // sheets.
    await page.locator('[aria-labelledby="gallery-theme"]').getByText(theme).click()
    await page.setViewportSize({ width: 600, height: 700 })
    for (const name of ['menu', 'list']) {
      await page.locator(`[data-open="${name}"]`).click()
      // Asks for the sheet form, so the wait fails if the menu or list opens in another one.
      const sheet = page.locator('[data-presentation="sheet"][data-open]')
      await sheet.waitFor()
      await page.screenshot(pictureOf(`touch-${name}-${theme}`))
      await page.keyboard.press('Escape')
      await sheet.waitFor({ state: 'hidden' })
    }
  }
}

mkdirSync(folder, { recursive: true })
const place = makePlace()
try {
  const application = await startApplication(place, { environment: { RIDAVUZ_GALLERY: '1' } })
  try {
    const page = await until('the gallery', () => application.pages().find((each) => each.url().endsWith('#/gallery')))
    // An error in the page does not stop the pictures, but the run then ends with code 1.
    page.on('pageerror', (error) => {
      console.error(error)
      process.exitCode = 1
    })
    // Each theme is chosen once and holds for all three kinds of pictures, which add its name to
    // their files.
    for (const theme of ['dark', 'light']) {
      await page.locator('[aria-labelledby="gallery-theme"]').getByText(theme).click()
      await pictureCreatures(page, theme)
      await picturePanels(page, theme)
      await pictureOverlays(page, theme)
    }
    await pictureSheets(page)
    console.log(`The pictures are in ${folder}`)
  } finally {
    // The application quits before its place is cleared, also when a picture fails. If it does not
    // start at all, the outer block still clears the place.
    await application.quit()
  }
} finally {
  await place.clear()
}
