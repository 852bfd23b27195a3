/*
 * Drives `keepScroll` through the real browser history: one address is read down to 300, left for
 * another, and come back to while its article is still too short.
 */
import { expect, test } from 'vitest'
import { writeHash } from '#renderer/foundation/routes/hash.ts'
import { keepScroll } from './scrollMemory.ts'

test('going back leads to where one had read to, once the page is long enough', async () => {
  const scroller = document.body.appendChild(document.createElement('div'))
  const article = scroller.appendChild(document.createElement('article'))
  scroller.style.cssText = 'height: 100px; overflow: auto'
  article.style.height = '900px'
  writeHash('#/settings/general')
  let stop = keepScroll(scroller)
  scroller.scrollTop = 300
  // The scroll event comes later than the assignment. Leaving before it has written to the history
  // entry would leave nothing to come back to.
  await expect.poll(() => history.state?.settingsScroll?.top).toBe(300)

  stop()
  writeHash('#/settings/appearance')
  stop = keepScroll(scroller)
  expect(scroller.scrollTop).toBe(0)

  stop()
  // At 100px the article just fills the scroller, so 300 can't be reached until it grows again
  // below.
  article.style.height = '100px'
  history.back()
  await expect.poll(() => location.hash).toBe('#/settings/general')
  stop = keepScroll(scroller)
  article.style.height = '900px'
  await expect.poll(() => scroller.scrollTop).toBe(300)
  stop()
  scroller.remove()
  writeHash('', true)
})
