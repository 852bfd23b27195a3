/*
 * Breaks one thing at a time around a running window: the folder of a conversation, the drawing of
 * the sidebar's rows, and the script of the sidebar. Each time it checks what must survive, mends
 * the cause and presses the same button again, so that recovery needs neither a new start nor
 * words typed anew.
 */
import { renameSync } from 'node:fs'
import { expect, test } from 'vitest'
import { expectSaid, leavePicture, problemOf, saidIn, sitDown } from './steps.ts'

test('while the folder has another name, a message says why it stays; with the old name it leaves', async () => {
  const { application, window, place } = await sitDown()
  await window.talk('list')

  renameSync(place.folder, `${place.folder}-moved`)
  await window.composer.fill('list .')
  await window.button('Send').click()
  await problemOf(window).waitFor()
  await leavePicture(window, 'folder gone')
  expect(await problemOf(window).textContent()).toContain(`Not sent: The folder ${place.folder} is not there`)
  expect(await window.draft()).toBe('list .')

  // Nothing is filled in again before the next press: what gets sent is the draft that the failure
  // left.
  renameSync(`${place.folder}-moved`, place.folder)
  await window.button('Send').click()
  await expectSaid(window, await application.engine(), ['list', 'list .'])
  await window.answered()
  expect(await window.draft()).toBe('')
  expect(await problemOf(window).count()).toBe(0)
})

test('a view that throws and a file that is missing once each cost their own place, until Try again', async () => {
  const { window } = await sitDown()
  const { page } = window
  // Other alerts don't count, only those that offer a retry. Waiting for this locator also fails
  // if it finds two at once.
  const cards = page.getByRole('alert').filter({ has: window.button('Try again') })

  // Only the rows of the sidebar have this attribute.
  const mend = await page.evaluateHandle(() => {
    // The browser's own method is kept, both to serve all other attributes and to be put back by
    // `mend`.
    const { setAttribute } = Element.prototype
    Element.prototype.setAttribute = function (name, value) {
      if (name === 'data-flip-id') throw new Error('No row today')
      setAttribute.call(this, name, value)
    }
    return () => void Object.assign(Element.prototype, { setAttribute })
  })
  await window.talk('list')
  await cards.waitFor()
  await leavePicture(window, 'view throws')
  expect(await window.sidebar.count()).toBe(0)
  // The conversation must go on while the sidebar is gone.
  await window.talk('list .')
  await mend.evaluate((mend) => mend())
  await window.button('Try again').click()
  await window.session('list').waitFor()
  expect(await cards.count()).toBe(0)

  let isMissing = true
  // The handler reads `isMissing` at each request, so changing the variable is enough to let the
  // retry through. The route has to stand before the reload, because a page doesn't fetch a script
  // again that it has already loaded.
  await page.route(/\/assets\/Sidebar-[\w-]+\.js/, (route) =>
    isMissing ? route.fulfill({ status: 404 }) : route.fallback(),
  )
  await window.reload()
  await cards.waitFor()
  await window.talk('find needle')
  await leavePicture(window, 'file missing')
  isMissing = false
  // A reload would bring a new document, so holding on to this one shows whether the retry kept
  // the page.
  const samePage = await page.evaluateHandle(() => document)
  await window.button('Try again').click()
  await window.session('list').waitFor()
  expect(await cards.count()).toBe(0)
  expect(await samePage.evaluate((before) => before === document), 'nothing was reloaded').toBe(true)
  expect(await saidIn(window)).toEqual(['list', 'list .', 'find needle'])
})
