/** On a small touch screen, lists come from below, and a finger moves them. */
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest, pictureFile } from '../helpers/forTest.ts'
import { keyboard } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { sitDown } from './steps.ts'

test('who needs the person, and the crew, come from below, are flung away, closed by Escape, and chosen', async () => {
  const place = placeForTest()
  const service = await startModelService()
  onTestFinished(service.end)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  const { application, window } = await sitDown(keyboard, place)
  const { page } = window
  for (const file of ['one', 'two']) {
    // Each conversation stops at the question whether the file may be written. Nobody answers, so
    // two are left that need the person, which is the count expected in the list.
    await window.send(`play\ncall write_file {"path":"${file}.txt","content":"${file}"}`)
    await window.approval.waitFor()
    await page.keyboard.press('Control+n')
    // The empty page must be there first, or the next message would go to the conversation just
    // left.
    await page.locator('[data-hero]').waitFor()
  }

  const engine = await application.engine()
  // Sixteen make the crew's list long enough to open half way instead of at its full height.
  for (let at = 1; at <= 16; at++) {
    await engine.request('POST', '/v1/ossels', { id: `fish-${at}`, name: `Fish ${at}`, purpose: '', color: 'amber' })
  }
  await window.reload()

  // Touches are sent through the browser's debugging protocol, which can hold, move and lift a
  // finger as separate steps.
  const screen = await page.context().newCDPSession(page)
  await screen.send('Emulation.setTouchEmulationEnabled', { enabled: true })
  // Later numbers rest on this size: the lower edge is at 800, a full width is 600, and half way
  // is 400.
  await page.setViewportSize({ width: 600, height: 800 })
  // The protocol wants an empty list of points when the finger is lifted, so the coordinates are
  // left out then.
  const finger = (type: 'touchStart' | 'touchMove' | 'touchEnd', x = 0, y = 0) =>
    screen.send('Input.dispatchTouchEvent', { type, touchPoints: type === 'touchEnd' ? [] : [{ x, y }] })
  const middle = async (selector: string) => {
    const { x, y, width, height } = (await page.locator(selector).first().boundingBox())!
    return [x + width / 2, y + height / 2] as const
  }
  async function tap(selector: string) {
    // Only where it stays: what is on its way would be missed.
    await page.locator(selector).first().click({ trial: true })
    // Measured only after the trial click has waited for the element to rest; an earlier measure
    // could be out of date.
    const spot = await middle(selector)
    // Both at once: on a busy machine the finger would else stay for so long that it means something else.
    await Promise.all([finger('touchStart', ...spot), finger('touchEnd')])
  }

  const row = '[data-vuzez-target="list"]'
  const sheet = page.locator('[role="menu"][data-presentation="sheet"]')
  /** At the lower edge, and nothing moves any more. */
  const opens = async () => {
    await tap(row)
    // Both conditions are needed: while the sheet slides in, its lower edge is still below the
    // screen. A pixel of difference is allowed for rounding.
    await until('the list lies at the lower edge', async () => {
      const box = await sheet.boundingBox()
      return box !== null && Math.abs(box.y + box.height - 800) < 1 && box.width === 600
    })
  }
  // Moves in steps of 12 towards the goal and lifts the finger within two steps of it. From 406 to
  // 60 the last move is at 82, since the next, 70, is less than 12 away. A way shorter than 12
  // would send no move at all.
  const pull = async (from: number, to: number) => {
    await finger('touchStart', 300, from)
    const step = Math.sign(to - from) * 12
    for (let at = from; Math.abs(to - at) >= 12; at += step) await finger('touchMove', 300, at)
    await finger('touchEnd')
  }
  await opens()
  await page.screenshot({ path: pictureFile('who needs the person, on a small touch screen') })
  expect(await sheet.getByRole('menuitem').count()).toBe(2)

  // Takes hold 6 pixels below the sheet's upper edge and pulls almost to the end of the screen, at
  // 800.
  await pull((await sheet.boundingBox())!.y + 6, 795)
  await sheet.waitFor({ state: 'hidden' })

  await opens()
  await page.keyboard.press('Escape')
  await sheet.waitFor({ state: 'hidden' })
  await opens()
  await tap('[data-vuzez-need]')
  await sheet.waitFor({ state: 'hidden' })
  // Choosing an entry leads to its conversation, where the question is still waiting.
  await window.approval.waitFor()

  // A long one comes half way.
  const crew = page.locator('[role="dialog"][data-presentation="sheet"]')
  const top = async () => Math.round((await crew.boundingBox())?.y ?? 0)
  // The upper edge must fit and be the same two drawings later. A single look could catch the list
  // while it passes the wanted height.
  const rests = (where: string, is: (top: number) => boolean) =>
    until(`the crew's list rests ${where}`, async () => {
      const before = await top()
      // The first callback runs before a drawing, the second before the next one, so at least one
      // drawing lies between the two looks.
      await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))))
      return is(before) && before === (await top())
    })
  await page.keyboard.press('Control+b')
  // The whole round is made twice, once for each way to close. The first way reads the upper edge
  // only when it is called, after the list has been pulled up.
  for (const leave of [() => top().then((y) => pull(y + 6, 795)), () => page.keyboard.press('Escape')]) {
    await tap('[data-sidebar-crew-toggle]')
    await rests('half way', (at) => at === 400)
    await page.screenshot({ path: pictureFile('the crew, on a small touch screen') })
    // Again 6 pixels below the upper edge, which rests at 400.
    await pull(406, 60)
    await rests('at its full height', (at) => at < 200)
    await leave()
    await crew.waitFor({ state: 'hidden' })
  }
  expect(await application.quit()).toBe(0)
})
