/*
 * Checks the permissions control of the window against what the agent can really do, by the files
 * its commands leave behind. The first test works in a trusted folder, widening rights and taking
 * them back; the second works in a folder that isn't trusted, where even full access must not let
 * a command run. Both go through the helpers that `begin` returns, which work the menus as a
 * person would.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { pictureFile, placeForTest, startForTest } from './helpers/forTest.ts'
import { windowOf } from './helpers/window.ts'

async function begin() {
  const place = placeForTest()
  const application = await startForTest(place)
  const window = windowOf(application.page)
  const { page, button } = window
  return {
    ...{ place, application, window },
    /** The Vuzez's own conversation works in the scratch folder, while the window stays where it is. */
    async goHome() {
      await window.send('/home')
      // The title tells that the window has changed conversation; without this wait the next step
      // could still act on the old one.
      await expect.poll(() => window.title.textContent()).toBe('Vuzez')
    },
    async choose(rights: string) {
      await button(/^Permissions: /).click()
      await page.getByRole('menuitemradio', { name: rights }).click()
    },
    async allow(scope: string) {
      await button('More ways to allow').click()
      await page.getByRole('menuitem', { name: scope }).click()
      await window.answered()
    },
    /** Takes back what was allowed beforehand, by the only row that tells of it. */
    async takeBack(what: string) {
      await button(/^Permissions: /).click()
      const row = page.getByRole('menuitem', { name: /^Remove/ })
      await row.waitFor()
      await page.screenshot({ path: pictureFile(`rights to take back ${what}`) })
      expect(await row.textContent()).toContain(what)
      await row.click()
      // The row has to vanish while the menu is still open. Closing the menu first would remove it
      // from the page whether or not the right was taken back.
      await row.waitFor({ state: 'detached' })
      await page.keyboard.press('Escape')
    },
  }
}

test('the dial shows and changes the rights of the open conversation, and lists what it allows', async () => {
  const { place, window, goHome, choose, allow, takeBack } = await begin()
  const scratch = join(place.root, '.ridavuz/scratch/default')
  await window.trust()
  await window.send('write notes.txt: one')
  // Allowing one write covers the next to the same file, which `talk` carries through without an
  // answer, but not `package.json`, which asks again and is denied.
  await allow('Allow for this session')
  await window.talk('write notes.txt: two')
  await window.send('write package.json: two')
  await window.button('Deny').click()
  await window.answered()
  await takeBack('Write notes.txt')

  await window.button('New session').click()
  await choose('Full access')
  await window.button('Turn on').click()
  await window.button('Permissions: Full access').waitFor()
  await goHome()
  await window.button('Permissions: Full access').waitFor()
  // Under full access the command runs with no approval given, and the file it leaves in the
  // scratch folder proves it.
  await window.talk('run touch unasked')
  expect(existsSync(join(scratch, 'unasked'))).toBe(true)

  await choose('Ask first')
  await window.button('Permissions: Ask first').waitFor()
  await window.send('run touch asked')
  await allow('Always allow in this repo')
  await window.talk('run touch asked')
  // Read afresh at each poll, so the same function first sees the rule appear in the file and
  // later sees it gone.
  const written = () => readFileSync(join(scratch, '.ridavuz/permissions.toml'), 'utf8')
  await expect.poll(written).toContain('command = "touch asked"')
  await takeBack('touch asked')
  await expect.poll(written).not.toContain('touch asked')
  // The command that ran unasked a moment ago must now wait for approval, so taking the rule back
  // has changed the Engine's behaviour and not only the file.
  await window.send('run touch asked')
  await window.approval.waitFor()
})

test('nothing runs unasked in a folder that nobody trusts, whatever a conversation there may do', async () => {
  const { place, application, window, goHome } = await begin()
  const { page, button } = window
  await button('Not now').click()
  await goHome()
  await button('Permissions: Ask first').waitFor()

  const engine = await application.engine()
  // The conversation is made at the Engine with full access from the start, so only the missing
  // trust in the folder can hold its command back.
  const { thread } = await engine.request<{ thread: { id: string } }>('POST', '/v1/threads', {
    title: 'Everything',
    permission_posture: 'full_access',
  })
  await engine.say(thread.id, 'run touch made')
  // The list of the window doesn't know of it yet.
  await window.reload()
  await window.open('Everything')
  await window.approval.waitFor()
  await button('Permissions locked').waitFor()
  await page.screenshot({ path: pictureFile('rights in a folder that nobody trusts') })
  // Looked at while the approval is still waiting, so a file here would mean that the command ran
  // before anyone answered.
  expect(existsSync(join(place.folder, 'made'))).toBe(false)

  await button('Permissions locked').click()
  await page.getByRole('menuitem', { name: 'Trust this folder' }).click()
  // Once the folder is trusted, the conversation's own full access shows: the lock had covered it,
  // not replaced it.
  await button('Permissions: Full access').waitFor()
})
