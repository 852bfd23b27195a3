/** What belongs to an account, seen from several windows and computers, and by several people. */
import { expect, onTestFinished, test } from 'vitest'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import { type PlatformOptions, startPlatform } from '#platform/platform.ts'
import { answerSignIn, callerFor } from '#platform/testing/person.ts'
import { colleague, openedAddress, signIn, withPlatform } from '../helpers/account.ts'
import { testCloud } from '../helpers/cloud.ts'
import { reachesDocumentation } from '../helpers/connectors.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { placeOf, windowOf } from '../helpers/window.ts'
import { lastRow } from '../stories/steps.ts'

async function platformForTest(options: PlatformOptions = {}) {
  const platform = await startPlatform(options)
  onTestFinished(() => platform.stop())
  return platform
}

test('two windows change what a project asks of its agent while that works: neither text goes unseen, and the next turn follows the last', async () => {
  const { url } = await (await testCloud()).start()
  const ada = await callerFor('Ada', url)
  const { project } = await ada('POST', '/api/projects', { name: 'Harbour', instructions: 'Measure.' })
  const first = await colleague('Ada', url)
  await first.go(`#/projects/${project.id}`)
  const message = first.page.getByPlaceholder('What would you like to get done in Harbour?')
  await message.fill('approve the tide')
  await message.press('Enter')
  await first.approval.getByText('the tide').waitFor()

  const second = windowOf(await first.application.openWindow(first.page))
  // Some of each shows: the browser draws nothing in a window that is wholly covered.
  await placeOf(first.page, { left: 0, top: 0, width: 1100, height: 860 })
  await placeOf(second.page, { left: 330, top: 0, width: 1100, height: 860 })
  const field = ({ page }: typeof second) => page.getByRole('textbox', { name: 'Instructions' })
  for (const window of [first, second]) await window.go(`#/projects/${project.id}`)
  await first.button('Edit instructions').click()
  await second.button('Edit instructions').waitFor()
  await field(first).fill('Measure once.')
  await field(second).fill('Measure twice.')
  await first.button('Save').click()
  await first.page.getByText('Instructions saved').first().waitFor()
  await second.button('Save').click()
  await second.page.getByText('Couldn’t save the instructions. Your text is still here.').waitFor()
  await second.page.getByText('Measure once.', { exact: true }).waitFor()
  expect(await field(second).inputValue()).toBe('Measure twice.')
  await second.button('Save').click()
  await second.button('Edit instructions').waitFor()

  await first.open('approve the tide')
  await first.button('Allow once').click()
  await first.idle()
  await first.send('told')
  await expect.poll(() => lastRow(first)).toMatch(/instructions for it: Measure twice\./)
  expect(await first.application.quit()).toBe(0)
}, 240_000)

test('two hearts given in the same moment both count, and who is sent away with a thread open is told and led on', async () => {
  const { url } = await platformForTest()
  // They are here from the start, with a project that all three work on.
  const mira = await callerFor('Mira Okafor', url)
  const [project] = (await mira('GET', '/api/projects')).projects
  const { messages } = await mira('GET', `/api/projects/${project.id}/room`)
  const root = messages.find(({ thread }: { thread: { replyCount: number } }) => thread.replyCount > 0).id
  const jonas = await colleague('Jonas Lindqvist', url)
  const yuki = await colleague('Yuki Tanabe', url)
  const people = [jonas, yuki]
  const heart = ({ page }: typeof yuki) =>
    page.locator(`[data-room-message="${root}"]`).getByRole('button', { name: 'Heart' })
  for (const { go } of people) await go(`#/projects/${project.id}?thread=${root}`)
  const hearts = await Promise.all(people.map((one) => heart(one).elementHandle()))
  await Promise.all(hearts.map((one) => one!.evaluate((button) => (button as HTMLElement).click())))
  for (const one of people) {
    await heart(one).and(one.page.locator('[aria-pressed="true"]')).waitFor()
    await one.button('Refresh').click()
    await expect.poll(() => heart(one).innerText()).toBe('2')
  }

  await mira('DELETE', `/api/projects/${project.id}/people/members/yuki`)
  const answer = { project: project.name, by: 'Mira Okafor', thread: root, text: 'Two days, then.' }
  expect(await mira('POST', '/api/dev/messages', answer)).toMatchObject({ status: 200 })
  const { page } = yuki
  await keyboard.press(heart(yuki))
  await page.getByText('you are no longer a member').first().waitFor()
  for (const words of ['Two days, then.', 'The server keeps chunks'])
    expect(await page.getByText(words).count()).toBe(0)
  await keyboard.press(page.locator('[data-place]').getByRole('button', { name: 'Projects', exact: true }))
  await focusComes(page.getByRole('heading', { level: 1, name: 'Projects' }))
  await page.getByRole('button', { name: 'Field tests', exact: true }).waitFor()
  expect(await page.getByRole('button', { name: project.name, exact: true }).count()).toBe(0)

  await jonas.button('Refresh').click()
  await jonas.page.getByText('Two days, then.').waitFor()
  const reply = jonas.page.getByRole('listitem').filter({ hasText: 'The server keeps chunks' })
  expect(await reply.innerText()).toContain('Yuki Tanabe')
  for (const one of people) expect(await one.application.quit()).toBe(0)
}, 240_000)

test('what is saved, tested and removed in an account on one computer is so on the other', async () => {
  const { url } = await platformForTest({ marketplace: 'marketplace', reach: reachesDocumentation() })
  const here = await colleague('Ada', url)
  const there = await colleague('Ada', url)
  const saved = ({ page }: typeof here) => page.getByRole('region', { name: 'Saved' }).getByText('Notepad')
  for (const { go, button } of [here, there]) {
    await go('#/customize/plugins')
    await button('Account').click()
    await button('Save to account: Notepad').waitFor()
  }
  await here.button('Save to account: Notepad').click()
  await saved(here).waitFor()
  await here.page.getByRole('tab', { name: 'Connectors' }).click()
  await here.button('Context7').click()
  await here.button('Connect').click()
  await here.page.getByRole('dialog').getByText('Tested').waitFor()
  await here.page.keyboard.press('Escape')

  await there.button('Refresh').click()
  await saved(there).waitFor()
  await there.page.getByRole('tab', { name: 'Connectors' }).click()
  await there.page.locator('[data-account-connector="app/context7"]').getByText('Tested').waitFor()
  await there.page.getByRole('tab', { name: 'All', exact: true }).click()
  await there.button('Remove…: Notepad').click()
  await there.page.getByRole('dialog').getByRole('button', { name: 'Remove' }).click()
  await saved(there).waitFor({ state: 'detached' })
  await here.page.getByRole('tab', { name: 'All', exact: true }).click()
  await here.button('Save to account: Notepad').waitFor()
  for (const one of [here, there]) expect(await one.application.quit()).toBe(0)
}, 240_000)

test('whoever comes by an address finds a way on, also signed out, without the right, and when the thing is gone', async () => {
  const { url } = await platformForTest()
  const mira = await callerFor('Mira Okafor', url)
  const [{ id: own }] = (await mira('GET', '/api/projects')).projects
  const [{ id: shared }] = (await mira('GET', '/api/project-invitations')).sharedProjects
  const [{ id: harbour }] = (await mira('GET', '/api/organizations')).organizations
  const [{ id: thread }] = (await mira('GET', `/api/projects/${own}/room`)).messages
  const place = placeForTest()
  const application = await startForTest(place, { environment: withPlatform(place, url) })
  const window = windowOf(application.page)
  const { page } = window
  await window.trust()
  const view = page.locator('[data-place], [data-customize], [data-settings-window]')
  const control = (name: string) => view.getByRole('button', { name, exact: true }).first()

  async function signInThere(name: string) {
    const saysWhatFor = await page.locator('[data-projects-signed-out]').isVisible()
    await keyboard.press(control('Sign in'))
    if (saysWhatFor) await keyboard.press(page.locator('[data-sign-in-ask]').getByRole('button', { name: 'Sign in' }))
    const { to } = await answerSignIn(await openedAddress(place), name)
    await (await fetch(to!)).text()
  }

  async function follow(name: string, line: string) {
    const [address = '', says = '', way, then = ''] = line.split('|').map((part) => part.trim())
    await page.evaluate((hash) => history.replaceState(null, '', hash), address)
    await window.reload()
    await view.getByText(says).first().waitFor()
    if (way === 'Sign in') await signInThere(name)
    else if (way) await keyboard.press(control(way))
    if (way) await view.getByText(then).first().waitFor()
    // A tooltip may take one.
    await until('Escape has led back', async () => (await view.count()) === 0 || page.keyboard.press('Escape'))
    await focusComes(window.composer)
    if (way === 'Sign in') await signOut()
  }

  /** Each line: address | what stands there | what leads on, by keyboard | what is there then. Escape leads back. */
  async function visit(name: string, lines: string) {
    for (const line of lines.split('\n'))
      await follow(name, line).catch((cause) => {
        throw new Error(`${name}, ${line.trim()}: ${cause}`)
      })
  }
  const signOut = () => page.evaluate(() => (globalThis as unknown as PageGlobals).ridavuz.signOut())

  await visit(
    'Mira Okafor',
    `#/projects | Sign in to make one. | Sign in | Faster uploads
    #/projects/${own} | Sign in to open this project. | Sign in | Uploads go on after
    #/projects/${own}?thread=${thread} | Sign in to open this project. | Sign in | Which files
    #/settings/projects/${own} | Sign in to open this project. | Sign in | Add folder
    #/people | Sign in to see your organization. | Sign in | Yuki Tanabe
    #/org/audit?organization=${harbour} | Sign in to see your organization. | Sign in | created the organization
    #/a/artifact_${'0'.repeat(24)} | Page not found | Sign in | Page not found
    #/artifacts | Nothing made yet
    #/settings/unassigned | Every session belongs to a project.
    #/customize/plugins | Browse plugins`,
  )

  const gone = '0b7f4b1e-3a52-4c1c-9d55-1f0c8f6f2a11'
  await signIn(page, place, 'Mira Okafor')
  await visit(
    'Mira Okafor',
    `#/projects/${gone} | This project isn’t available. | Projects | Faster uploads
    #/projects/${own}?thread=pm_${'0'.repeat(32)} | Couldn’t load the discussion. | Back | Uploads go on after
    #/settings/projects/${gone} | This project isn’t available.
    #/settings/projects/l-00000000 | This project isn’t available.
    #/settings/org-members?organization=${gone} | Your account has no access | Open organization | Cloud usage this month
    #/a/artifact_${'0'.repeat(24)} | Page not found`,
  )
  await signOut()

  await signIn(page, place, 'Yuki Tanabe')
  await visit(
    'Yuki Tanabe',
    `#/org/audit | Your role doesn’t allow this.
    #/org/sign-in | Only owners manage sign-in.
    #/org/usage | Only owners, admins and billing members see usage.
    #/org/policies | Ask an owner or admin to change these.
    #/people | Mira Okafor`,
  )
  await signOut()

  await signIn(page, place, 'Jonas Lindqvist')
  await visit(
    'Jonas Lindqvist',
    `#/projects/${shared} | This project isn’t available. | Projects | Faster uploads
    #/settings/projects/${shared} | This project isn’t available.
    #/org/audit | You aren’t in an organization.
    #/settings/org-audit?organization=${harbour} | Your account has no access | Open organization | You aren’t in`,
  )
  expect(await application.quit()).toBe(0)
}, 600_000)
