/** A tool that brings a page of its own: the agent calls it, the person uses it. */
import { fileURLToPath } from 'node:url'
import type { Locator } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { startListener } from '../helpers/listener.ts'
import { killIfThere } from '../helpers/processes.ts'
import { placeOf, windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'

/**
 * Resolved from this file's own address, so it does not depend on the folder that the tests are
 * started in.
 */
const server = fileURLToPath(
  new URL('../../node_modules/@modelcontextprotocol/server-basic-vanillajs/dist/index.js', import.meta.url),
)

/** In the app's own page. */
async function tryAllWaysOut(body: Element, at: string) {
  // The function is sent to the page as text, so it can use only its arguments and what the page
  // itself offers, and nothing from this module.
  const url = `http://${at}/`
  // With `no-cors` the request needs no consent from the other side. A refusal is swallowed, so
  // that the other ways are still tried.
  await fetch(url, { mode: 'no-cors' }).catch(() => {})
  const peer = new RTCPeerConnection({ iceServers: [{ urls: `stun:${at}` }] })
  // Without a channel the offer would have nothing to connect, and no candidates would be
  // gathered. `setLocalDescription` starts the gathering, which is when the STUN address is
  // contacted, by another route than `fetch`.
  peer.createDataChannel('out')
  await peer.setLocalDescription(await peer.createOffer())
  body.append(Object.assign(new Image(), { src: url }))
  const form = document.createElement('form')
  form.action = url
  body.append(form)
  form.submit()
  // Put off, so that the function can return to the test before the page leaves.
  setTimeout(() => (location.href = url))
}

test('an app draws under its call, answers a click, and goes on beside the conversation', async () => {
  const place = placeForTest()
  const service = await startModelService({ models: ['stand-in'] })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  const application = await startForTest(place)
  const { page } = application
  const window = windowOf(page)
  await placeOf(page, { left: 0, top: 0, width: 1400, height: 900 })
  await window.trust()
  const engine = await application.engine()
  const added = await fetch(new URL('/v1/apps/mcp/servers', engine.endpoint), {
    method: 'POST',
    headers: {
      authorization: `Bearer ${engine.token}`,
      'content-type': 'application/json',
      'if-match': 'mcp-v1-absent',
    },
    body: JSON.stringify({ name: 'clock', enabled: true, command: process.execPath, args: [server, '--stdio'] }),
  })
  // Status and body are compared together, so that a failure shows what the Engine answered and
  // not just its number.
  expect([added.status, await added.text()]).toEqual([200, expect.stringContaining('clock')])
  const thread = await engine.begin(place.folder)
  await engine.say(thread, 'play\ncall mcp_clock_get-time {}\nthen\nsay It is late.')
  // The conversation was begun through the Engine, so the window is loaded anew before it is
  // opened there.
  await window.reload()
  await window.open('play')

  const underCall = page.locator('[data-mcp-app="inline"]')
  const beside = page.locator('[data-mcp-app="panel"]')
  // The app lives in a frame of its own. These helpers take the place where it is shown, so the
  // same steps serve the one under the call and the one in the side panel.
  const inside = (app: Locator) => app.locator('iframe').contentFrame()
  const time = (app: Locator) => inside(app).locator('#server-time').innerText()
  const pressIn = (app: Locator, name: string) => inside(app).getByRole('button', { name }).click()
  await expect.poll(() => time(underCall)).toMatch(/^\d{4}-/)
  // The time that came with the agent's call. It is kept for two checks: the click must change it
  // here, and the side panel must begin with it.
  const before = await time(underCall)
  await pressIn(underCall, 'Get Server Time')
  await expect.poll(() => time(underCall)).not.toBe(before)

  await underCall.getByRole('button', { name: 'Side panel' }).click()
  // The panel shows the first time again, and not the later one that the click has fetched under
  // the call: it is drawn anew from the call's result.
  await expect.poll(() => time(beside)).toBe(before)
  await pressIn(beside, 'Get Server Time')
  await expect.poll(() => time(beside)).not.toBe(before)
  // What it shows is still there when another pane was in front of it.
  const kept = await time(beside)
  await page.locator('[data-pane-tab="files"]').click()
  await beside.waitFor({ state: 'hidden' })
  await page.locator('[data-pane-tab="mcp-app"]').click()
  // Read once, without polling, and without a new click: the app was only hidden, and not loaded
  // again.
  expect(await time(beside)).toBe(kept)

  // Fifty times it wants a page to be opened: the person is asked once, and nothing opens by itself.
  const windows = application.context.pages().length
  const question = page.locator('[data-link-confirm]')
  // Runs inside the app's frame, where `parent` is the page around it. Messages are all that the
  // app has for asking its host to open a link.
  await inside(beside)
    .locator('body')
    .evaluate(() => {
      for (let id = 0; id < 50; id++) {
        const url = `https://example.org/?secret=${id}`
        parent.postMessage({ jsonrpc: '2.0', id: `link-${id}`, method: 'ui/open-link', params: { url } }, '*')
      }
    })
  // The first of the fifty is the one that is asked about. The counts are taken once the question
  // is there, when the loop has long posted the others too.
  await question.getByText('https://example.org/?secret=0').waitFor()
  expect([await question.count(), application.context.pages().length]).toEqual([1, windows])
  await question.getByRole('button', { name: 'Cancel' }).click()
  // A single Cancel must be enough to clear the question, though fifty requests were made.
  await question.waitFor({ state: 'detached' })

  // The Engine is gone, with the program behind the app: there is another one, and each app goes on where it was.
  const frames = page.locator('[data-mcp-app] iframe')
  // Both are taken before the kill. The number of frames shows later that no app was lost or
  // added.
  const [shown, earlier] = [await frames.count(), await time(beside)]
  killIfThere(engine.pid)
  // Asked for afresh each time, since `engine` goes on describing the one that was killed.
  await expect.poll(async () => (await application.engine()).pid).not.toBe(engine.pid)
  await window.idle()
  // The press is part of each round, since an early one may meet a program that is not up yet. The
  // pattern matters as much as the difference: an error text would differ from `earlier` too.
  await expect
    .poll(async () => {
      await pressIn(beside, 'Get Server Time')
      return /^\d{4}-/.test(await time(beside)) && (await time(beside)) !== earlier
    })
    .toBe(true)
  expect(await frames.count()).toBe(shown)

  await page.emulateMedia({ colorScheme: 'dark' })
  // The colours of the page reach into the frame as an attribute on its root element.
  await inside(beside).locator('html[data-theme="dark"]').waitFor()

  const { heard, at } = await startListener()
  await inside(beside).locator('body').evaluate(tryAllWaysOut, at)
  // It has left, and comes back when the person wants it.
  await beside.getByRole('button', { name: 'Try again' }).click()
  // The app had moved away from its page, so a time can be read only once it is loaded again. This
  // also leaves slower requests some time to reach the listener before it is checked.
  await expect.poll(() => time(beside)).toMatch(/^\d{4}-/)
  expect(heard).toEqual([])

  await beside.getByRole('button', { name: 'Close' }).click()
  await beside.waitFor({ state: 'detached' })
})
