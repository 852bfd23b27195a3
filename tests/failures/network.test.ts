/*
 * Runs the application against faults of the connection. The first test puts a proxy between the
 * window and an Engine of its own, so that it can lose chosen requests while the Engine is still
 * asked directly for what it has stored. The second takes the network away and expects talk to go
 * on. Both begin to watch for problems before their first message, since the watcher notes only
 * what changes from then on.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startEngine } from '../helpers/engine.ts'
import { placeForTest } from '../helpers/forTest.ts'
import { loopbackOnly } from '../helpers/network.ts'
import { startProxy } from '../proxy/proxy.ts'
import { expectSaid, leavePicture, problemOf, saidIn, sitDown, watchProblems } from './steps.ts'

test('a message whose answer is lost leaves the draft, and is never said twice', async () => {
  const place = placeForTest()
  const engine = await startEngine(place, place.folder)
  const proxy = await startProxy(engine.endpoint)
  onTestFinished(proxy.stop)
  proxy.calm()
  const { window } = await sitDown(place, {
    environment: { RIDAVUZ_ENGINE_URL: proxy.url, RIDAVUZ_ENGINE_TOKEN: engine.token },
  })
  // Matches only the POST that ends in `/turns`: `POST /v1/threads/7/turns` is a sending, a GET of
  // the same path is not.
  const isSending = (request: string) => /^POST .*\/turns$/.test(request)

  // The Engine can still be asked what it has got: from the home page, and in the conversation.
  proxy.decide((request) => (isSending(request) ? 'swallowed' : 'passes'))
  const problems = await watchProblems(window)
  await window.composer.fill('list')
  await window.button('Send').click()
  await window.answered()
  await expect.poll(window.draft).toBe('')
  await window.talk('list .')
  await leavePicture(window, 'answer lost')
  // Empty means that no problem showed even for a moment, which a look at the page now couldn't
  // tell.
  expect(await problems()).toEqual([])
  await expectSaid(window, engine, ['list', 'list .'])

  // Now it can't. The person changes the words, and sends them all the same.
  proxy.decide((request) => (isSending(request) || request.includes('/turn-operations/') ? 'cut' : 'passes'))
  await window.composer.fill('find needle')
  await window.button('Send').click()
  await problemOf(window).filter({ hasText: 'may not have sent' }).waitFor()
  await leavePicture(window, 'answer lost, in doubt')
  await window.composer.fill('find needle\nfind hay')
  proxy.decide(() => 'passes')
  await window.button('Send').click()
  // What has arrived leaves the draft. If that was known before the press, the rest has gone with it.
  const words = async () => [...(await saidIn(window)), await window.draft()].filter(Boolean)
  // Both outcomes give these four entries: `find hay` is either the last row or the remaining
  // draft, and an empty draft is filtered out. A message said twice would make five.
  await expect.poll(words).toEqual(['list', 'list .', 'find needle', 'find hay'])
  expect(await problemOf(window).count()).toBe(0)
  // The window may show three or four messages here, so the Engine is compared with the window and
  // not with a fixed list.
  await expectSaid(window, engine, await saidIn(window))
})

test('without a network, the agent on this computer is there as ever', async () => {
  const network = await loopbackOnly()
  const { application, window } = await sitDown(placeForTest(), network ? { network } : {})
  // Without a network of its own for the whole application, only the browser's pages are set
  // offline.
  if (!network) await application.context.setOffline(true)
  await expect.poll(() => window.page.evaluate(() => navigator.onLine)).toBe(false)
  const problems = await watchProblems(window)

  await window.talk('list')
  await window.talk('list .')
  await leavePicture(window, 'no network')
  expect(await saidIn(window)).toEqual(['list', 'list .'])
  expect(await problems()).toEqual([])
  expect(await window.page.getByText(/offline/i).count()).toBe(0)
})
