/** What an open review of a trusted folder starts while nothing happens there, in sight and out of it. */
import { setTimeout as wait } from 'node:timers/promises'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { minimize, windowOf } from '#tests/helpers/window.ts'
import type { Figure } from './figure.ts'
import { installCounter } from './idle.ts'
import { makeRepository } from './review.ts'

const settleMs = 15_000

export async function measureQuietReview(display: string): Promise<Figure[]> {
  const place = makePlace()
  try {
    makeRepository(place).change()
    const counter = installCounter(place)
    const { page, context, quit } = await startApplication(place, { display, environment: counter.environment })
    const window = windowOf(page)
    await window.trust()
    // Only that of a conversation looks again by itself.
    await window.talk('list')
    await page.keyboard.press('Control+Shift+G')
    await page.locator('[data-pane="review"]').waitFor()
    async function startedIn(ms: number) {
      await wait(settleMs)
      const before = counter.count('process')
      await wait(ms)
      return counter.count('process') - before
    }
    const inSight = await startedIn(60_000)
    if (inSight === 0) throw new Error('The counter has missed what the review starts')

    await minimize(page)
    // While the driver is there, a page believes that it has the focus.
    await context.browser()!.close()
    const hidden = await startedIn(30_000)
    await quit()
    return [
      { what: 'an open review at rest: processes a minute', value: inSight, most: 20, unit: '' },
      { what: '  … while its window is hidden, in half a minute', value: hidden, most: 0, unit: '' },
    ]
  } finally {
    await place.clear()
  }
}
