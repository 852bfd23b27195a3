import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page, Worker } from 'playwright'
import { expect, test } from 'vitest'
import { startForTest, placeForTest } from '../helpers/forTest.ts'
import { pointer } from '../helpers/hands.ts'
import { windowOf } from '../helpers/window.ts'

type Told = { id: string; text: string; isOpen: boolean }

declare const chrome: {
  notifications: {
    create(id: string, shown: { title: string; message: string }): Promise<string>
    clear(id: string): Promise<boolean>
    onClicked: { dispatch(id: string): void }
  }
}

/** What the browser is asked to tell the person from now on. */
async function listen(worker: Worker) {
  await worker.evaluate(() => {
    const { notifications } = chrome
    const [create, clear] = [notifications.create.bind(notifications), notifications.clear.bind(notifications)]
    const told: Told[] = []
    Object.assign(globalThis, { told })
    notifications.create = (id, shown) => {
      told.push({ id, text: `${shown.title}: ${shown.message}`, isOpen: true })
      return create(id, shown)
    }
    notifications.clear = (id) => {
      for (const one of told) if (one.id === id) one.isOpen = false
      return clear(id)
    }
  })
  return () => worker.evaluate(() => (globalThis as unknown as { told: Told[] }).told)
}

async function minimize(page: Page) {
  const browser = await page.context().newCDPSession(page)
  const { windowId } = await browser.send('Browser.getWindowForTarget')
  await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
}

test('two windows on two folders tell each need once, and take it back when it is answered elsewhere', async () => {
  const place = placeForTest()
  mkdirSync(join(place.root, 'other'))
  const application = await startForTest(place)
  const here = windowOf(application.page)
  await here.trust()
  await here.talk('list')
  await pointer.press(here.button(/^New session/))
  const there = windowOf(await application.openWindow(here.page))
  await pointer.press(there.sidebar.getByRole('button', { name: 'Choose folder' }))
  await pointer.chooseFolder(await application.dialog('chooser'), 'other')
  await there.sidebar.getByRole('button', { name: 'list' }).first().waitFor()
  const told = await listen(application.context.serviceWorkers()[0]!)
  await Promise.all([minimize(here.page), minimize(there.page)])

  const engine = await application.engine()
  const [thread] = await engine.threads()
  await engine.say(thread!.id, 'run echo tide')
  const need = { text: 'list: Needs you · approve a command', isOpen: true }
  await expect.poll(told).toMatchObject([need])

  const [ask] = (await engine.thread(thread!.id)).pending_approvals
  await engine.request('POST', `/v1/approvals/${ask!.id}`, { decision: 'allow', scope: 'once' })
  const done = { text: 'list: Done', isOpen: true }
  await expect.poll(told).toMatchObject([{ ...need, isOpen: false }, done])

  const { id } = (await told())[1]!
  await application.context.serviceWorkers()[0]!.evaluate((id) => chrome.notifications.onClicked.dispatch(id), id)
  await expect.poll(() => here.title.allTextContents()).toEqual(['list'])
  expect(await there.title.allTextContents()).toEqual([])
  expect(await application.quit()).toBe(0)
})
