/*
 * Leads the window through the phases of its ocean by scripted turns and measures, in the light
 * and the dark theme, how well each text stands out from what is painted behind it. `look` waits
 * for a phase and for its new background, then leaves the measuring to `faintTexts`. What is too
 * faint gathers in one list, which has to be empty at the end. The order of the turns matters:
 * each phase is left by stopping or answering whatever brought it about.
 */
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { browserWith } from '../helpers/browser.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'

test('whatever the water tells, each text above it can be read, by day and by night', async () => {
  const place = placeForTest()
  const service = await startModelService()
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  // Without the GPU the setting at the end of the test has to say that it needs a graphics card.
  const { page } = await startForTest(place, { environment: browserWith(place, '--disable-gpu') })
  const window = windowOf(page)
  await window.trust()
  // So that the light changes at once.
  await page.emulateMedia({ reducedMotion: 'reduce' })

  const faint: string[] = []
  async function look(phase: string) {
    await page.locator(`[data-ocean-phase="${phase}"]`).waitFor()
    for (const colorScheme of ['light', 'dark'] as const) {
      await page.emulateMedia({ colorScheme })
      // A picture taken before the new background is there would measure the former theme.
      await until('the light of that theme', () => page.evaluate(hasLight, colorScheme))
      const name = `ocean ${phase} ${colorScheme}`
      faint.push(...(await faintTexts(page)).map((text) => `${name}: ${text}`))
    }
  }
  await look('home')
  // After its words the model falls silent, so the turn stays at work until Stop is pressed, and
  // what was said is left to be read.
  await window.send('play\nsay At four, says `notes.md`.\nsilent')
  await look('working')
  await window.button('Stop').click()
  await look('reading')
  // Writing a file needs the person's consent, and the open question is what calls for attention.
  await window.send('play\ncall write_file {"path":"tide.md","content":"Four"}')
  await look('attention')
  await window.button('Stop').click()
  await window.idle()
  await window.send('play\nrefuse 400')
  await look('failed')
  // The agent's brief is a script too, and a silent one, so the group is still at work while it is
  // looked at.
  const crew = { action: 'start', name: 'Crew', agents: [{ name: 'red', brief: 'play\nsilent' }] }
  await window.send(`play\ncall agent ${JSON.stringify(crew)}`)
  await window.button('Allow once').click()
  await look('group')
  await page.locator('[data-stop]').click()
  await window.idle()

  await page.emulateMedia({ reducedMotion: 'no-preference' })
  // Has to run before the message is sent, since it changes only timers that are set afterwards.
  await page.evaluate(stayBreathing)
  await window.send('play\nwait 1500\nsay Done.')
  await until('the light has swollen', () => page.evaluate(isWhole))
  await look('breath')
  // Checked after all phases, so that a failure names every faint text with its phase and theme.
  expect(faint).toEqual([])

  await window.go('#/settings/appearance?row=ocean_life')
  await page.getByText('This needs a graphics card').waitFor()
}, 300_000)

/** The light that swells after good work lasts as long as we look. */
function stayBreathing() {
  const { setTimeout } = window
  // Only timers of exactly 1400 ms are stretched, to 1e9 ms or about eleven and a half days. That
  // is still below the limit of 2^31 - 1 ms, beyond which a browser would fire at once. The
  // original function is taken out first, or `wait` would call itself.
  const wait = (run: () => void, ms?: number, ...given: unknown[]) => setTimeout(run, ms === 1400 ? 1e9 : ms, ...given)
  Object.assign(window, { setTimeout: wait })
}

/**
 * This runs in the page, as `hasLight` and `stayBreathing` do, and can use nothing from the module
 * around it.
 */
const isWhole = () =>
  document.querySelector('[data-ocean-phase="breath"]') !== null &&
  / 9%, transparent/.test(getComputedStyle(document.querySelector('[data-shell]')!).getPropertyValue('--surface-light'))

function hasLight(theme: string) {
  const light = getComputedStyle(document.querySelector('[data-shell]')!).backgroundImage
  // The background seen last is kept as an attribute of the page. A call is true only for a
  // picture that differs from it and belongs to the given theme, so the same picture is accepted
  // just once in a row.
  const last = document.documentElement.getAttribute('data-light')
  const isNew = light.includes('url(') && document.documentElement.dataset['theme'] === theme && light !== last
  if (isNew) document.documentElement.setAttribute('data-light', light)
  return isNew
}

/** Compares the ink of each text with all that lies behind it: a picture of the page without its words. */
async function faintTexts(page: Page): Promise<string[]> {
  const wordless = await page.addStyleTag({
    content:
      '* { color: transparent !important; caret-color: transparent !important } svg, canvas, i { opacity: 0 !important }',
  })
  const ground = (await page.screenshot()).toString('base64')
  // The style has to go before the inks are read, since every text would be transparent otherwise.
  await wordless.evaluate((style) => (style as Element).remove())
  return page.evaluate(async (ground) => {
    const bytes = Uint8Array.from(atob(ground), (letter) => letter.charCodeAt(0))
    const picture = await createImageBitmap(new Blob([bytes], { type: 'image/png' }))
    const pen = new OffscreenCanvas(picture.width, picture.height).getContext('2d', { willReadFrequently: true })!
    pen.drawImage(picture, 0, 0)
    // Read once, before anything else is drawn, so the pixel used for the inks below doesn't
    // change this copy.
    const { data, width } = pen.getImageData(0, 0, picture.width, picture.height)
    // Turns an sRGB byte into linear light: 0 gives 0 and 255 gives 1. `lightAt` weighs the three
    // channels into one luminance.
    const linear = (byte: number) => (byte <= 10 ? byte / 3294.6 : ((byte / 255 + 0.055) / 1.055) ** 2.4)
    const lightAt = (bytes: Uint8ClampedArray, at: number) =>
      0.2126 * linear(bytes[at]!) + 0.7152 * linear(bytes[at + 1]!) + 0.0722 * linear(bytes[at + 2]!)

    const found: string[] = []
    const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
    while (walker.nextNode()) {
      const words = walker.currentNode.textContent!.trim()
      const parent = walker.currentNode.parentElement!
      if (!words || parent.closest(':disabled, [aria-disabled="true"]')) continue
      if (!parent.checkVisibility({ opacityProperty: true })) continue
      const range = document.createRange()
      range.selectNodeContents(walker.currentNode)
      const box = range.getBoundingClientRect()
      const [middle, line] = [Math.round(box.x + box.width / 2), Math.round(box.y + box.height / 2)]
      // Leaves out text that is covered or scrolled out of sight: another element, or none, is
      // then found at its middle.
      if (!parent.contains(document.elementFromPoint(middle, line))) continue
      pen.clearRect(0, 0, 1, 1)
      // Painting one pixel turns whatever notation the colour has into bytes. It is cleared first,
      // so that a translucent ink doesn't mix with the one before.
      pen.fillStyle = getComputedStyle(parent).color
      pen.fillRect(0, 0, 1, 1)
      const ink = lightAt(pen.getImageData(0, 0, 1, 1).data, 0)
      // 21 is the greatest contrast there is, white on black: 1.05 / 0.05. The samples can only
      // lower it.
      let least = 21
      for (let y = Math.ceil(box.top); y < box.bottom; y += 2) {
        for (let x = Math.ceil(box.left); x < box.right; x += 2) {
          const behind = lightAt(data, 4 * (y * width + x))
          // The worst spot behind the text decides. Black ink on a luminance of 0.18 gives 0.23 /
          // 0.05 = 4.6 and passes; a single sample of 0.17 gives 4.4, and the text is reported.
          least = Math.min(least, (Math.max(ink, behind) + 0.05) / (Math.min(ink, behind) + 0.05))
        }
      }
      if (least < 4.5) found.push(`${words.slice(0, 40)} ${least.toFixed(2)}`)
    }
    return found
  }, ground)
}
