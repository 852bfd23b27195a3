/** Specialists as a person makes them, by keyboard alone: whatever is away or killed, what was written stays written. */
import { mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import type { VuzezProfile } from '#core/engine/ossels.ts'
import { type Application, engineRecords } from '../helpers/application.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import type { Place } from '../helpers/place.ts'
import { killIfThere, until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { choose, pick, say, sitDown } from './steps.ts'

/**
 * Without `exact` a name matches as part of a longer one: "Steward" would also find "More for
 * Steward".
 */
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** By keyboard, one of a list that a field opens. */
async function select(page: Page, name: string, option: string) {
  await keyboard.press(page.getByRole('combobox', { name }))
  const wanted = page.getByRole('option', { name: option })
  await wanted.waitFor()
  // The attribute may be there with an empty value, so only null means that the option is not
  // highlighted. The loop has no bound of its own: the option must be reachable with the arrow.
  while ((await wanted.getAttribute('data-highlighted')) === null) await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
}

const openCrew = (page: Page) => windowOf(page).go('#/customize/ossels')

/** The window on a folder, among those that came back. */
const windowOn = ({ pages }: Application, folder: string) =>
  until(`the window on ${folder}`, async () => {
    // The pages are asked for anew in each attempt, so a window that opens late is found too.
    for (const page of pages()) {
      const place = page.getByRole('navigation', { name: 'Where you are' }).getByText(basename(folder), { exact: true })
      if ((await place.count()) > 0) return windowOf(page)
    }
    // Nothing found makes `until` try again.
    return undefined
  })

const homesIn = async (application: Application) => {
  const threads = await (await application.engine()).threads()
  // Only conversations with a specialist are kept. Title and folder together show both its current
  // name and where it is at home.
  return threads.filter(({ vuzez_id: id }) => id).map(({ title, workspace }) => `${title} in ${workspace}`)
}

async function killAll(place: Place) {
  // Done only when a look finds nothing left. What was killed in this round, or started during it,
  // is checked in the next.
  await until('everything has ended', () => {
    const left = place.processes()
    for (const pid of left) killIfThere(pid)
    return left.length === 0
  })
}

test('a specialist keeps to its own rights, and to what is written of it while the Engine is silent', async () => {
  const place = placeForTest()
  // The same environment with another folder, so a start on either finds the same specialists and
  // conversations.
  const other = { ...place, folder: join(place.root, 'other') }
  mkdirSync(other.folder)
  const plays = { 'Write it down': 'call write_file {"path":"made.txt","content":"x"}' }
  const service = await startModelService({ models: ['usual', 'small'], plays })
  onTestFinished(service.end)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])

  const first = await sitDown(keyboard, place)
  let { application } = first
  let { page } = first.window
  const engine = await application.engine()
  // Everything is allowed in general. The specialist is set to "Ask first" below, so an approval
  // can only come from its own rights.
  await engine.request('POST', '/v1/config', { key: 'permission_posture', value: 'full-access', persist: true })

  await choose(page, 'Control+k', 'New vuzez')
  await focusComes(field(page, 'Name'))
  await page.keyboard.type('Steward')
  await keyboard.type(field(page, 'Instructions'), 'Keep it short.')
  // The form is left half filled and the window reloaded. The instructions must still be there
  // when it opens again.
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await first.window.reload()
  await openCrew(page)
  await keyboard.press(button(page, 'New vuzez').first())
  await expect.poll(() => field(page, 'Instructions').inputValue()).toBe('Keep it short.')
  await select(page, 'Thinks with', 'small (chat)')
  await select(page, 'Permissions', 'Ask first')
  await keyboard.press(button(page, 'Create vuzez'))
  await page.getByRole('dialog').waitFor({ state: 'detached' })

  await keyboard.press(page.locator('[data-vuzez-open-chat]'))
  await expect.poll(() => first.window.title.textContent()).toBe('Steward')
  await say(keyboard, first.window, 'Write it down')
  await first.window.approval.waitFor()
  // "small" is the second model of the service, chosen for this specialist, and the request really
  // went to it.
  expect(service.asked().at(-1)!.heard!.model).toBe('small')
  expect(await application.quit()).toBe(0)

  // Both folders come back. Opened in each, it leaves each window where it is.
  application = await startForTest(other)
  const there = await windowOn(application, other.folder)
  // By key: the other window may cover it, and nothing is drawn for a pointer then.
  await keyboard.press(there.button('Trust this folder'))
  await there.button(/^Permissions: /).waitFor()
  await openCrew(there.page)
  await keyboard.press(there.page.locator('[data-vuzez-open-chat]'))
  await expect.poll(() => there.title.textContent()).toBe('Steward')
  await expect.poll(() => homesIn(application)).toHaveLength(2)
  // One specialist has a conversation in each folder, and the second did not replace the first.
  // Sorted, since the order of the threads is not what counts here.
  expect((await homesIn(application)).sort()).toEqual([`Steward in ${other.folder}`, `Steward in ${place.folder}`])

  // The result is not needed. The wait itself shows that the first folder's window is still on its
  // folder.
  await windowOn(application, place.folder)

  await openCrew(there.page)
  await keyboard.press(button(there.page, 'Steward'))
  await focusComes(field(there.page, 'Name'))
  // SIGSTOP freezes the Engine without ending it: its connections stay open, but no request gets
  // an answer. The new name can then not depend on its reply.
  for (const { record } of engineRecords(place)) process.kill(record.pid, 'SIGSTOP')
  await there.page.keyboard.press('Control+a')
  await there.page.keyboard.type('Pilot')
  await there.page.keyboard.press('Enter')
  await there.page.locator('[data-vuzez-identity]').getByText('Pilot').waitFor()
  // The Engine is killed while still frozen, so it never had a chance to take in the new name
  // before the restart.
  await killAll(place)

  application = await startForTest(place)
  page = (await windowOn(application, place.folder)).page
  await openCrew(page)
  await page.locator('[data-vuzez-identity]').getByText('Pilot').waitFor()
  // Polled, because the Engine learns of the name only after the start. Both conversations have to
  // follow it.
  await expect
    .poll(async () => (await homesIn(application)).sort())
    .toEqual([`Pilot in ${other.folder}`, `Pilot in ${place.folder}`])

  // The same for one who is sent away.
  for (const { record } of engineRecords(place)) process.kill(record.pid, 'SIGSTOP')
  await pick(button(page, 'More for Pilot'), 'Remove vuzez')
  await keyboard.press(page.getByRole('dialog').getByRole('button', { name: 'Remove vuzez' }))
  // The row goes at once, though the Engine has not answered.
  await page.locator('[data-vuzez-identity]').waitFor({ state: 'detached' })
  await killAll(place)
  application = await startForTest(other)
  page = (await windowOn(application, other.folder)).page
  await openCrew(page)
  // The Engine itself is asked, since the page could hide a specialist that the Engine still has.
  const left = async () => (await application.engine()).request<VuzezProfile[]>('GET', '/v1/ossels')
  await expect.poll(left).toEqual([])
  await expect.poll(() => page.locator('[data-vuzez-identity]').count()).toBe(0)
  expect(await application.quit()).toBe(0)
}, 360_000)

test('a link takes a specialist to another computer, without the key in its instructions', async () => {
  // Made up in the shape of an access key: a known prefix and 40 letters and digits.
  const key = `ghp_${'a1'.repeat(20)}`
  const first = await sitDown(keyboard)
  const engine = await first.application.engine()
  // The key stands at the start, followed by 4000 characters of three bytes each in UTF-8, so the
  // link has to carry a long text outside ASCII.
  const soul = `Use ${key}. ${'鯨'.repeat(4000)}`
  await engine.request('POST', '/v1/ossels', { id: 'reader', name: 'Reader', purpose: '', color: 'amber', soul })
  const { page } = first.window
  await first.window.reload()
  await openCrew(page)
  await pick(button(page, 'More for Reader'), 'Copy link')
  const link = (await page.getByRole('dialog').getByText('ridavuz://vuzez/').textContent())!
  expect(await first.application.quit()).toBe(0)

  // A fresh place stands for the other computer: it shares nothing with the first but the link.
  const place = placeForTest()
  // The link is handed over at the start, as a word after the folder.
  const second = await startForTest(place, { words: [place.folder, link] })
  const dialog = second.page.getByRole('dialog', { name: 'Add from link' })
  // A space ticks the box that has the focus.
  await keyboard.type(dialog.getByRole('checkbox', { name: 'I know who sent me this link' }), ' ')
  // The button has the same name as the dialog, and the last match is the one to press.
  await keyboard.press(button(second.page, 'Add from link').last())
  await dialog.waitFor({ state: 'detached' })
  const [added] = await (await second.engine()).request<VuzezProfile[]>('GET', '/v1/ossels')
  expect(added).toMatchObject({ name: 'Reader', color: 'amber' })
  // The key is replaced and the words around it stay. The pattern has no end, so at least 2500 of
  // the 4000 characters must arrive, and the text may be cut after that.
  expect(added!.soul).toMatch(/^Use \[REDACTED\]\. 鯨{2500}/)
  expect(await second.quit()).toBe(0)
})
