/** Two people in one session on a cloud computer, each with an application of their own. */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { callerFor } from '#platform/testing/person.ts'
import { colleague } from '../helpers/account.ts'
import { cloudOf } from '../helpers/cloud.ts'
import { placeForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { startPlatformProgram } from '../helpers/platform.ts'
import { killIfThere, until } from '../helpers/processes.ts'
import type { MainWindow } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { choose, chooseModel, pick, say } from '../stories/steps.ts'

/**
 * One line of a play, by which the model asks to run the tests. Both plays use it, so an approval
 * with `npm test` comes up twice: before Ben is invited, and after the edit.
 */
const tests = 'call exec_shell {"command":"npm test"}'
/**
 * The condition as it stands in `lights.js`. It is the text to be replaced, and stays in the new
 * text as the branch for hours within one day.
 */
const within = 'hour >= from && hour < until'
/**
 * With `from` 20 and `until` 7, hour 23 fails the old rule, as 23 < 7 is false. The new one sees
 * that 20 < 7 is false and takes its second branch, where 23 >= 20 is enough.
 */
const mended = {
  path: 'lights.js',
  old_text: within,
  new_text: `from < until ? ${within} : hour >= from || hour < until`,
}
const question = { question: 'Until when do they burn?', options: [{ label: 'Six' }, { label: 'Seven' }] }
/**
 * The keys are parts of what is said below: Ada asks why the piers are `dark at night`, and Ben
 * says `Then mend it, please.` Change the words of one and the other has to follow.
 */
const plays = {
  'dark at night': `${tests}\nthen\nsay Their hours go past midnight, and the rule doesn’t know that.`,
  'mend it': [
    `call request_user_input ${JSON.stringify({ questions: [question] })}`,
    `call edit_file ${JSON.stringify(mended)}`,
    tests,
    'say The piers burn at night again.',
  ].join('\nthen\n'),
}

/** What was said, each time with who has said it. A person's own words stand there without a name. */
const said = async ({ rows }: MainWindow, me: string) =>
  (await rows())
    .filter((row) => /^(person|reply)/.test(row))
    .map((row) => row.replace(/^person: (?!(Ada|Ben) Larsen)/, `person: ${me} Larsen`))

test('two people mend a bug on a cloud computer, and each sees who is there, who types and who said or allowed what', async () => {
  const place = placeForTest()
  const service = await startModelService({ plays })
  onTestFinished(service.end)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  const { url } = await (await cloudOf(place)).start()
  const ask = await callerFor('Ada Larsen', url)
  await ask('GET', '/api/integrations/github/bindings')
  const harbour = { name: 'Harbour', repositories: [{ repo: 'ada-larsen/harbour-lights' }], setup: { script: '' } }
  const { environment } = await ask('POST', '/api/environments', harbour)
  // The second is begun when the first is there. Ada gets `place`, whose settings name the model
  // service; Ben is given no place here.
  const [ada, ben] = [await colleague('Ada Larsen', url, place), await colleague('Ben Larsen', url)]
  const both = [ada, ben]
  await ada.trust()
  await ada.page.locator('[data-where]').click()
  // The choice is found by the id that the service gave when the environment was made, so others
  // in the list don't matter.
  await ada.page.locator(`[data-where-choice="cloud:${environment.id}"]`).click()
  await ada.page.keyboard.press('Escape')
  await ada.composer.fill('Why are the piers dark at night?')
  await ada.composer.press('Enter')
  await ada.approval.getByText('npm test').waitFor()
  await ada.button('Allow once').click()
  await ada.transcript.getByText('Their hours go past midnight').waitFor()

  await ada.page.locator('[data-invite-open]').click()
  await ada.page.locator('[data-invite-email]').fill('ben-larsen@ridavuz.test')
  // The role is chosen before the invitation is sent. Ben is later looked for under `Can approve`,
  // and he has to allow the change and the tests himself.
  await ada.button('Can approve').click()
  await ada.page.locator('[data-invite-send]').click()
  await ada.page.locator('[data-invite-link]').waitFor()
  await ada.page.keyboard.press('Escape')
  // Ben's window isn't really brought to the front. The event tells its page that it has the
  // focus, and the button to join is looked for after that.
  await ben.page.evaluate(() => dispatchEvent(new Event('focus')))
  await ben.button(/^Join/).click()
  // This was said before Ben came, so it shows that he gets the earlier part of the session too.
  await ben.transcript.getByText('Their hours go past midnight').waitFor()
  await ada.page.locator('[data-group-people-trigger]').click()
  await ada.page.getByRole('group', { name: 'Ben Larsen, Can approve, here now' }).waitFor()
  await ada.page.keyboard.press('Escape')

  // While the agent waits for them they ask each other, and it keeps out of that.
  await ben.send('Then mend it, please.')
  const seven = both.map(({ transcript }) => transcript.getByRole('button', { name: 'Seven' }))
  // Both windows must show the question before the requests are counted. The request that led to
  // it is then already among them.
  for (const answer of seven) await answer.waitFor()
  const asked = service.asked().length
  // Typed key by key and not filled in at once, so that Ada can see him typing. That is awaited
  // before Enter, since a sent message is no longer being typed.
  await ben.composer.pressSequentially('@Ada, do they burn until seven?')
  await ada.page.locator('[data-typing="Ben Larsen"]').waitFor()
  await ben.composer.press('Enter')
  await ada.transcript.getByText('until seven?').waitFor()
  await ada.send('@Ben, until seven.')
  await ben.transcript.getByText('until seven.').waitFor()
  // The question is still open in Ada's window, and the model was asked nothing more: the two
  // messages to each other haven't reached it. Without the count taken before them, a needless
  // request would go unnoticed.
  expect([await seven[0]!.count(), service.asked().length]).toEqual([1, asked])
  // One person answers for both. The same choice then reads `You` in Ben's window and his name in
  // Ada's.
  await seven[1]!.click()
  await ben.transcript.getByText('You chose Seven').waitFor()
  await ada.transcript.getByText('Ben Larsen chose Seven').waitFor()

  // Both allow the change in the same moment: one counts, and both read which.
  for (const { approval } of both) await approval.getByText('Edit lights.js').waitFor()
  // A button that is disabled doesn't match, so the handles below are of buttons that can be
  // pressed.
  const allow = both.map(({ approval }) => approval.getByRole('button', { name: 'Allow once', disabled: false }))
  // Both buttons are found beforehand, which leaves nothing but the clicks themselves for the next
  // step and brings them as close together as can be.
  const buttons = await Promise.all(allow.map((button) => button.elementHandle()))
  // The click is made inside the page. A click by Playwright would first wait until the button is
  // ready, and could wait in vain for one that goes away because the other person was quicker.
  await Promise.all(buttons.map((button) => button!.evaluate((one) => (one as HTMLElement).click())))
  for (const { approval } of both) await approval.getByText('npm test').waitFor()
  // The last such row is that of the edit. An earlier one tells who allowed the tests at the
  // beginning, and would be the same for both whatever happened here.
  const allowedBy = ({ transcript }: MainWindow) =>
    transcript
      .getByText(/^Allowed by (Ada|Ben) Larsen/)
      .last()
      .textContent()
  // Who was first is left open. It only matters that both windows name the same person.
  expect(await allowedBy(ada)).toBe(await allowedBy(ben))
  await ben.button('Allow once').click()
  for (const { transcript } of both) await transcript.getByText('The piers burn at night again.').waitFor()

  // Both write at once, and don't wait for any answer.
  await Promise.all(both.map(({ idle }) => idle()))
  const words = ['one', 'two', 'three']
  // One person's messages go out in order, each after the one before it is sent, but no answer is
  // awaited between them.
  const write = async ({ send }: MainWindow, name: string) => {
    for (const word of words) await send(`${name} says ${word}`)
  }
  await Promise.all([write(ada, 'Ada'), write(ben, 'Ben')])
  // Answers and earlier messages are left out: a row has to be a person's and hold ` says `.
  const last = async (window: MainWindow, me: string) =>
    (await said(window, me)).filter((row) => / says /.test(row) && row.startsWith('person'))
  // A row has the name and the words with nothing between them, as in `person: Ada LarsenAda says
  // one`. Two people with three words make six rows.
  const all = ['Ada', 'Ben'].flatMap((name) => words.map((word) => `person: ${name} Larsen${name} says ${word}`))
  for (const [window, me] of [
    [ada, 'Ada'],
    [ben, 'Ben'],
  ] as const) {
    // How the messages of the two fall between each other isn't fixed, so both sides are sorted.
    // This asks whether all six have come, none of them twice.
    await expect.poll(async () => (await last(window, me)).sort()).toEqual(all.toSorted())
  }
  await Promise.all(both.map(({ answered }) => answered()))
  // Now unsorted: whatever the order has become, it must be the same in both windows.
  expect(await last(ada, 'Ada')).toEqual(await last(ben, 'Ben'))

  // It stays unsent, to see whether being removed costs Ben what he was writing.
  await ben.composer.pressSequentially('I was just about')
  await ada.page.locator('[data-group-people-trigger]').click()
  // A click needs exactly one match, so this relies on a single person in the list having a menu.
  await ada.page.locator('[data-person-menu]').click()
  await ada.page.locator('[data-menu-remove]').click()
  await ada.page.locator('[data-confirm-people]').click()
  await ben.page.getByText("You're no longer in this session").first().waitFor()
  // Taken once Ben has been told that he is out. Ada's next message and its answer must add
  // nothing to it, which is compared after her turn is over.
  const left = await said(ben, 'Ben')
  await ada.talk('Only between us')
  expect([await ben.draft(), await said(ben, 'Ben')]).toEqual(['I was just about', left])
  for (const { application } of both) expect(await application.quit()).toBe(0)
}, 400_000)

test('when the computer of three people is killed, its owner is asked for the key again, and the next message works', async () => {
  const place = placeForTest()
  const home = place.environment['RIDAVUZ_HOME']!
  // The first answer is slow and long, so that it is still being given when the computer is
  // killed. `has one` is part of Ada's message after that.
  const plays = { 'Take your time': 'pace 300\nlong 200', 'has one': 'say It has.' }
  // The service wants this key, and `giveKey` types the same one.
  const service = await startModelService({ key: 'a-key', plays })
  onTestFinished(service.end)
  nameInSettings(home, service, ['chat'], { needsKey: true })
  const platform = await startPlatformProgram({ settings: join(home, 'config.toml') })
  onTestFinished(platform.end)
  // The default is made anew for each call, so Ben and Cleo get places of their own. Ada is given
  // the one whose settings name the service.
  const sitDown = (name: string, at = placeForTest()) => colleague(name, platform.url, at, platform.environment)
  const [ada, ben, cleo] = [await sitDown('Ada', place), await sitDown('Ben'), await sitDown('Cleo')]
  // Enter tries to send what stands in the composer, and the field for the key comes up in answer.
  // So something has to be written there before this is called. If no key were asked for, it would
  // wait for the field and fail.
  const giveKey = async () => {
    await ada.composer.press('Enter')
    await ada.page.locator('[data-cloud-key-field]').fill('a-key')
    await ada.page.keyboard.press('Enter')
  }
  await ada.trust()
  await ada.page.locator('[data-where]').click()
  await ada.page.locator('[data-where-choice^="cloud:"]').click()
  await chooseModel(ada, 'stand-in')
  await ada.composer.fill('Hello')
  await giveKey()
  await ada.transcript.getByText('I heard').waitFor()
  await ada.page.locator('[data-invite-open]').click()
  for (const name of ['ben', 'cleo']) {
    await ada.page.locator('[data-invite-email]').fill(`${name}@ridavuz.test`)
    await ada.page.locator('[data-invite-send]').click()
    // This brings the form back for the next address. After the last one it is open once more, and
    // Escape closes it.
    await ada.button('Invite someone else').click()
  }
  await ada.page.keyboard.press('Escape')
  for (const { page, button, transcript } of [ben, cleo]) {
    await page.evaluate(() => dispatchEvent(new Event('focus')))
    await button(/^Join/).click()
    await transcript.getByText('I heard').waitFor()
  }

  await ben.send('Take your time')
  // Words that have reached a window show that the answer has begun. Killed earlier, the computer
  // might have had no reply to stop.
  await cleo.transcript.getByText('word3').waitFor()
  killIfThere(await platform.computer())
  for (const { transcript } of [ada, ben, cleo]) await transcript.getByText('This reply stopped early.').waitFor()
  // Ben's message comes after the computer was killed and finds no key there. Cleo reads so too,
  // though she neither wrote nor owns it.
  await ben.send('And now?')
  await cleo.transcript.getByText('The cloud computer has no API key for this provider.').waitFor()
  await ada.composer.fill('Now it has one')
  // That the field comes up again is itself part of the test: the key given at first isn't taken
  // for granted on the computer that follows.
  await giveKey()
  await cleo.transcript.getByText('It has.').waitFor()
  // Once the key is there, somebody else's message gets its answer with no further question.
  await ben.talk('Thank you')
  for (const { application } of [ada, ben, cleo]) expect(await application.quit()).toBe(0)
}, 400_000)

test('by keyboard alone somebody is invited, joins, gets another role and leaves', async () => {
  const place = placeForTest()
  const { url } = await (await cloudOf(place)).start()
  const ada = await colleague('Ada Larsen', url, place)
  const ben = await colleague('Ben Larsen', url)
  for (const { button } of [ada, ben]) await keyboard.press(button('Trust this folder'))
  await keyboard.press(ada.page.locator('[data-where]'))
  await keyboard.press(ada.page.locator('[data-where-choice^="cloud:"]'))
  await keyboard.type(ada.composer, 'list')
  await ada.page.keyboard.press('Enter')
  await ada.transcript.waitFor()
  await ada.answered()

  await choose(ada.page, 'Control+K', 'Invite people')
  // What follows is typed to whatever has the focus, so it has to have arrived in the field first.
  await focusComes(ada.page.locator('[data-invite-email]'))
  await ada.page.keyboard.type('ben-larsen@ridavuz.test')
  // Nothing is typed. It only brings the focus to this role, from where the arrow goes to its
  // neighbour and Enter takes that.
  await keyboard.type(ada.button('Member'), '')
  await ada.page.keyboard.press('ArrowLeft')
  await ada.page.keyboard.press('Enter')
  await keyboard.press(ada.page.locator('[data-invite-send]'))
  await focusComes(ada.page.locator('[data-copy-link]'))
  await ada.page.keyboard.press('Escape')
  await focusComes(ada.composer)

  await ben.page.evaluate(() => dispatchEvent(new Event('focus')))
  await keyboard.press(ben.button(/^Join/))
  await focusComes(ben.composer)
  await say(keyboard, ben, '@Ada, good morning')
  await ada.transcript.getByText('good morning').waitFor()

  await keyboard.press(ada.page.locator('[data-group-people-trigger]'))
  await pick(ada.page.locator('[data-person-menu]'), 'Change role')
  const viewer = ada.page.getByRole('menuitemcheckbox', { name: 'Viewer' })
  await viewer.waitFor()
  // The arrow is pressed until the entry is highlighted, however many stand above it. The wait
  // before makes sure that the menu is open by then.
  while ((await viewer.getAttribute('data-highlighted')) === null) await ada.page.keyboard.press('ArrowDown')
  await ada.page.keyboard.press('Enter')
  await ben.page.getByPlaceholder('You’re reading along').waitFor()

  await choose(ben.page, 'Control+K', 'Leave session')
  // The question opens with the focus on the way back, so Enter pressed too soon wouldn't leave
  // the session.
  await focusComes(ben.page.locator('[data-confirm-cancel]'))
  await keyboard.press(ben.page.locator('[data-confirm-people]'))
  await until('the session is left', async () => (await ben.transcript.count()) === 0)
  await focusComes(ben.composer)
  await ada.transcript.getByText('Ben Larsen left').waitFor()
  for (const { application } of [ada, ben]) expect(await application.quit()).toBe(0)
}, 240_000)
