/*
 * Starts the application several times on the same user data and checks what its windows remember,
 * and what a window carries along when it changes folders. Positions are compared by folder and
 * not by order, both on the screen and in the host's own file. The second test keeps one
 * conversation busy with a message waiting behind it, moves the window elsewhere, and asks the
 * engine whether the message was still sent.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { readWindowState } from '#main/windows/windowFile.ts'
import { type Application, engineRecords } from './helpers/application.ts'
import { placeForTest, startForTest } from './helpers/forTest.ts'
import type { Place } from './helpers/place.ts'
import { until } from './helpers/processes.ts'
import { placeOf, windowOf } from './helpers/window.ts'

/** The folder that a window shows, and where it stands. */
async function look(page: Page) {
  await windowOf(page).ready()
  const asked = page.getByRole('group', { name: 'May I work in this folder?' })
  // The folder is read from the question about trust, so this works only for windows whose folder
  // hasn't been trusted yet.
  return { page, folder: (await asked.getByTitle(/^\//).textContent())!, bounds: await placeOf(page) }
}

const lookAtAll = async ({ pages }: Application, count: number) => {
  // Waits for the exact number first; otherwise a window that opens late would be missing from the
  // result.
  await until(`there are ${count} windows`, () => pages().length === count)
  return Promise.all(pages().map(look))
}

/** Where the host has noted that the window of each folder stands. */
function keptBounds({ userData }: Place) {
  const { openWindows, slots } = readWindowState(userData)
  const kept = openWindows.map(({ workspace, slot }) => {
    // A window without a noted slot gets undefined bounds. These equal no expected position, so a
    // poll simply asks again.
    const { x: left, y: top, width, height } = slots[slot!] ?? {}
    return [workspace, { left, top, width, height }] as const
  })
  return new Map(kept)
}

test('windows come back where they were, and a second start hands over what it was asked for', async () => {
  const place = placeForTest()
  // Differs in the folder alone: the user data is the same, so this start also brings back the
  // window of the first.
  const other = { ...place, folder: join(place.root, 'other') }
  mkdirSync(other.folder)

  const first = await startForTest(place)
  expect((await lookAtAll(first, 1)).map(({ folder }) => folder)).toEqual([place.folder])
  expect(await first.quit()).toBe(0)

  const second = await startForTest(other)
  const places = new Map([
    [place.folder, { left: 60, top: 70, width: 900, height: 600 }],
    [other.folder, { left: 300, top: 130, width: 800, height: 640 }],
  ])
  for (const { page, folder } of await lookAtAll(second, 2)) await placeOf(page, places.get(folder)!)
  // The host may write a little after a window has moved, so quitting waits until the file holds
  // both positions.
  await expect.poll(() => keptBounds(place)).toEqual(places)
  expect(await second.quit()).toBe(0)

  // Asks for a folder whose window is coming back anyway, and must not open it twice: two windows,
  // not three.
  const third = await startForTest(place)
  const back = (await lookAtAll(third, 2)).map(({ folder, bounds }) => [folder, bounds])
  expect(new Map(back as [string, object][])).toEqual(places)

  const engine = await third.engine()
  const thread = await engine.begin(place.folder)
  await engine.say(thread, 'list')
  // The second process hands the address to the running one and ends with 0, so the number of
  // windows stays at two.
  expect(await third.startAgain(`ridavuz://c/${thread}`)).toBe(0)
  // Not by the address: a page empties it as soon as it has arrived.
  const allRows = async () => (await Promise.all(third.pages().map((page) => windowOf(page).rows()))).flat()
  await expect.poll(allRows).toContain('person: list')
  expect(third.pages()).toHaveLength(2)
  expect(await third.quit()).toBe(0)
})

/** The Engine that the browser's companion is led to, by its folder; null when there is none. */
function companionTarget({ environment }: Place): string | null {
  const path = join(environment.RIDAVUZ_HOME!, 'chromeossel/chrome-target.json')
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')).workspace : null
}
const leadCompanion = (page: Page) => page.evaluate("ridavuz.chromeTarget('connect')")

test('a window that goes to another folder takes along what is open, and what still has to leave', async () => {
  const place = placeForTest()
  const other = join(place.root, 'other')
  mkdirSync(other)
  // The host lets pages open only what the person has worked in.
  writeFileSync(join(place.userData, 'folders.json'), JSON.stringify({ folders: [{ path: other, openedAt: 1 }] }))
  const application = await startForTest(place)
  const window = windowOf(application.page)
  await window.trust()
  const engine = await application.engine()
  const elsewhere = await engine.begin(other)
  await engine.say(elsewhere, 'find elsewhere')

  await window.talk('list')
  // Keeps the conversation busy for three seconds, so that the next message has to queue and is
  // still waiting when the window leaves.
  await window.send('run sleep 3')
  await window.approval.getByRole('button', { name: 'Allow once' }).click()
  await window.send('find needle', 'Control+Enter')
  await expect.poll(window.queued).toEqual(['find needle'])
  expect(await leadCompanion(application.page)).toEqual({ status: 'selected' })
  expect(companionTarget(place)).toBe(place.folder)
  // This conversation belongs to the other folder, so opening it takes the window there.
  await window.open('find elsewhere')
  // One record for each folder: the engine of the first goes on beside the new one.
  await until('the window is there', () => engineRecords(place).length === 2)
  await window.talk('list .')
  // Moving ends the old link without making a new one; the companion has to be led to the new
  // folder expressly.
  expect(companionTarget(place)).toBe(null)
  expect(await leadCompanion(application.page)).toEqual({ status: 'selected' })
  expect(companionTarget(place)).toBe(other)

  const before = (await engine.threads()).find(({ id }) => id !== elsewhere)!
  const said = async () => {
    const { items } = await engine.thread(before.id)
    return items.filter(({ kind }) => kind === 'user_message').map(({ detail }) => detail)
  }
  // The queued message was sent in its turn, although no window showed its conversation any more.
  await expect.poll(said).toEqual(['list', 'run sleep 3', 'find needle'])
  // With the window goes the link that was made for it.
  await application.closeWindow(application.page)
  await until('the companion is led nowhere', () => companionTarget(place) === null)
})
