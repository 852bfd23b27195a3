/*
 * Plays three stories against a cloud platform that the tests start themselves: two people in one
 * conversation, an environment whose setup script fails and is mended, and secrets that must not
 * leak. The first two go through windows, while the third speaks to the platform's HTTP routes and
 * then searches files and processes. Whoever signs in does so without a browser: the test takes
 * the address that the application opened, answers it, and fetches the address that comes back.
 * Within a story each step relies on the state before it, down to the number of rows in the
 * conversation.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startModelList } from '#engine/testing/modelList.ts'
import { answerSignIn, callerFor } from '#platform/testing/person.ts'
import { colleague, openedAddress, withPlatform } from '../helpers/account.ts'
import { cloudOf, sandboxCloud } from '../helpers/cloud.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { type MainWindow, windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { choose, chooseModel, sitDown } from './steps.ts'

const where = (window: MainWindow) => window.page.locator('[data-where]')

/** What stands in the conversation, whoever looks. */
const shared = async ({ rows }: MainWindow) =>
  (await rows()).filter((row) => /^(person|reply)/.test(row)).map((row) => row.replace(/(Ada|Ben) Larsen/, ''))

test('people work together in the cloud: asked to sign in and for a missing key, in one conversation whatever happens', async () => {
  const place = placeForTest()
  // The word "then" parts two answers of the model: first it calls the command, and once the
  // result is back it says the closing words.
  const service = await startModelService({
    plays: { 'Who are you?': 'call exec_shell {"command":"hostname"}\nthen\nsay Now you know.' },
  })
  onTestFinished(service.end)
  // The service is named in a settings file of its own, which is handed to the cloud below and not
  // written into the settings of the place.
  const own = mkdtempSync(join(tmpdir(), 'ridavuz-settings-'))
  onTestFinished(() => rmSync(own, { recursive: true }))
  nameInSettings(own, service, ['chat'])
  const cloud = await sandboxCloud(join(own, 'config.toml'))
  const platform = await cloud.start()
  const environment = withPlatform(place, platform.url)
  const application = await startForTest(place, { environment })
  const window = windowOf(application.page)
  await window.trust()

  // The question is typed before anybody has signed in. The draft is looked at twice further down,
  // to show that neither the sign-in nor the missing key loses it.
  await window.composer.pressSequentially('Who are you?')
  await where(window).click()
  await window.page.locator('[data-where-cloud]').click()
  await window.page.locator('[data-sign-in-ask]').getByRole('button', { name: 'Sign in' }).click()
  const { to } = await answerSignIn(await openedAddress(place), 'Ada Larsen')
  // Does what a browser would do with the redirect after a sign-in. Reading the text waits until
  // the whole answer has arrived.
  await (await fetch(to!)).text()
  // One could be made now; the first is there already.
  await window.page.getByRole('button', { name: 'Save environment' }).waitFor()
  await window.page.keyboard.press('Escape')
  await where(window).click()
  // Matches by the beginning of the attribute, because the test does not know the id that follows
  // "cloud:".
  await window.page.locator('[data-where-choice^="cloud:"]').click()
  await window.page.locator('[data-where-sheet]').waitFor({ state: 'detached' })
  await expect.poll(window.draft).toBe('Who are you?')
  // Sending with this model opens a field for its key. Escape leaves that field, and the question
  // must still stand in the composer when the other model is chosen.
  await chooseModel(window, 'gpt-5')
  await window.composer.press('Enter')
  await window.page.locator('[data-cloud-key-field]').press('Escape')
  await expect.poll(window.draft).toBe('Who are you?')
  await chooseModel(window, 'stand-in')
  await window.composer.press('Enter')
  await window.approval.getByText('hostname').waitFor()
  await window.button('Allow once').click()
  await expect.poll(async () => (await window.rows()).at(-1)).toContain('Now you know.')
  // Passes over requests that are marked forName or in which nothing was heard, and gives the
  // messages of each remaining one. So heard().at(-1)!.at(-1)! is the last message of the last
  // such request.
  const heard = () => service.requests.flatMap(({ heard, forName }) => (heard && !forName ? [heard.said] : []))
  // The last message carries the result of hostname. A name with "cloud" in it shows that the
  // command ran on the cloud's computer and not on the one where the window is.
  expect(heard().at(-1)!.at(-1)!.text).toContain('cloud')
  // Enter was pressed twice, once only to be stopped by the missing key, and still there must be a
  // single conversation.
  expect(await window.sidebar.locator('[data-session-id]').count()).toBe(1)

  const ben = await colleague('Ben Larsen', platform.url)
  await window.page.locator('[data-invite-open]').click()
  await window.page.locator('[data-invite-email]').fill('ben-larsen@ridavuz.test')
  await window.page.locator('[data-invite-send]').click()
  await window.page.locator('[data-invite-link]').waitFor()
  await window.page.keyboard.press('Escape')
  // Ben is not handed the link. The focus event is sent by hand, as if he had just come back to
  // his window, and the button to join is expected after it.
  await ben.page.evaluate(() => dispatchEvent(new Event('focus')))
  await ben.button(/^Join/).click()
  await ben.transcript.getByText('Now you know.').waitFor()

  // One asks the other, and the agent keeps out of it.
  await ben.composer.pressSequentially('@Ada, may it?')
  // Single key presses make Ben count as typing. Ada has to see that before he presses Enter,
  // because a sent message is no longer being typed.
  await window.page.locator('[data-typing="Ben Larsen"]').waitFor()
  await ben.composer.press('Enter')
  await window.transcript.getByRole('article', { name: 'Ben Larsen' }).getByText('may it?').waitFor()
  await ben.send('Who are you?')
  await ben.page.getByText('Ada Larsen can approve').first().waitFor()
  await window.button('Allow once').click()
  // Five rows are Ada's question and its reply, Ben's aside, Ben's question and its reply. A reply
  // to the aside would make them six. Each further question adds two, hence the 7 and 9 below.
  await expect.poll(async () => (await shared(ben)).length).toBe(5)
  // What Ben said to Ada gets no request of its own. It travels with his next question as one
  // message, marked as not meant for the agent, and that message is looked up here by its words.
  const [words] = heard()
    .at(-1)!
    .filter(({ text }) => text.includes('may it?'))
  expect(words!.text).toBe('Ben Larsen (to the others here, not to you):\n@Ada, may it?\n\nBen Larsen:\nWho are you?')
  await ben.page.locator('[data-turn-work] button').last().click()
  await ben.transcript.getByText('Allowed by Ada Larsen').waitFor()
  await window.button('Show side panel').click()
  await window.page.locator('[data-pane-tab="overview"]').click()
  await window.button('Answered').click()
  // One approval for each time that hostname was run: the one that Ada asked for and the one that
  // Ben asked for.
  await expect.poll(() => window.page.locator('[data-answered] [data-outcome="allowed"]').count()).toBe(2)
  await window.button('Hide side panel').click()

  await ben.idle()
  await ben.send('One')
  await expect.poll(async () => (await shared(window)).length).toBe(7)
  await window.idle()
  await window.send('Two')
  await expect.poll(async () => (await shared(ben)).length).toBe(9)
  await expect.poll(() => shared(window)).toEqual(await shared(ben))

  await Promise.all([ben.idle(), window.idle()])
  // Left unsent on purpose, so that the check after Ben's removal can tell whether his draft
  // survives it.
  await ben.composer.fill('kept')
  await window.page.locator('[data-group-people-trigger]').click()
  await window.page.locator('[data-members-invite]').click()
  // Opening the invitation from the list of people must put the cursor into the address field.
  // Nothing is sent this time, and Escape makes way for opening the list again.
  await focusComes(window.page.locator('[data-invite-email]'))
  await window.page.keyboard.press('Escape')
  await window.page.locator('[data-group-people-trigger]').click()
  await window.page.locator('[data-person-menu]').click()
  await window.page.locator('[data-menu-remove]').click()
  await window.page.locator('[data-confirm-people]').click()
  await ben.page.getByText("You're no longer in this session").first().waitFor()
  // Whoever is removed keeps what is already on the screen: the draft and all nine rows.
  expect([await ben.draft(), (await shared(ben)).length]).toEqual(['kept', 9])
  expect(await ben.application.quit()).toBe(0)
  expect(await application.quit()).toBe(0)

  // The application is started while the platform is down and gets the same environment as before.
  // The platform therefore has to come back under its first address for the window to find it.
  await platform.stop()
  const later = await startForTest(place, { environment })
  const again = windowOf(later.page)
  await again.page.getByText('The cloud can’t be reached').first().waitFor()
  await cloud.start()
  // Nobody touches the window between the return of the platform and this line. It has to notice
  // by itself, which is why it is given a full minute.
  await expect.poll(async () => (await shared(again)).length, { timeout: 60_000 }).toBe(9)
  await again.talk('list')

  // What a project is to know reaches what begins there.
  await again.sidebar.getByRole('button', { name: 'Projects' }).click()
  await again.page.locator('[data-project-new]').click()
  await again.page.getByLabel('What are you working on?').fill('Autumn')
  await again.page.getByLabel('What should your vuzez know?').fill('It comes in October.')
  await again.button('Create project').click()
  await again.page.getByRole('heading', { name: 'Autumn', level: 1 }).waitFor()
  await chooseModel(again, 'stand-in', '[data-place]')
  const message = again.page.getByPlaceholder('What would you like to get done in Autumn?')
  await message.fill('When?')
  await message.press('Enter')
  await again.transcript.getByText('I heard').waitFor()
  // Searches the whole request as text, since it does not matter in which part of it the project's
  // knowledge is sent.
  expect(JSON.stringify(service.asked().at(-1)!.body)).toContain('It comes in October.')
  await again.sidebar.getByRole('button', { name: 'Projects' }).click()
  await again.button('Autumn').click()
  await again.page.locator('[data-project-recents]').getByRole('button', { name: 'When?' }).waitFor()
  expect(await later.quit()).toBe(0)
}, 300_000)

test('a setup of 200 lines fails in a test, is mended there, and work begins on the next computer, by keyboard alone', async () => {
  const place = placeForTest()
  // Splitting at spaces works because no argument contains one. The last two parts of the remote's
  // path, without ".git", are the name that the sheet is expected to show later.
  for (const words of ['init -q', 'remote add origin http://127.0.0.1/git/ada/harbour-lights.git'])
    execFileSync('git', words.split(' '), { cwd: place.folder })
  const platform = await (await cloudOf(place)).start()
  const { window } = await sitDown(keyboard, place, { environment: withPlatform(place, platform.url) })
  const { page } = window
  const sheet = page.getByRole('dialog', { name: 'Environments' })
  const log = sheet.getByRole('region', { name: 'Setup log' })
  const script = sheet.getByRole('textbox', { name: 'Setup script' })
  const pressed = (name: string) => keyboard.press(sheet.getByRole('button', { name, exact: true }))

  await choose(page, 'Control+K', 'Open environments')
  await pressed('New environment')
  await keyboard.press(page.locator('[data-sign-in-ask]').getByRole('button', { name: 'Sign in' }))
  const { to } = await answerSignIn(await openedAddress(place), 'Ada')
  await (await fetch(to!)).text()
  // The name is typed to whatever has the focus, so the sheet must have moved it into this field
  // first.
  await focusComes(sheet.getByRole('textbox', { name: 'Name' }))
  await page.keyboard.type('Harbour')
  await sheet.getByText('ada/harbour-lights').waitFor()
  const lines = Array.from({ length: 200 }, (_, at) => `echo step ${at + 1}`)
  await keyboard.type(script, '')
  await page.keyboard.insertText(lines.with(119, 'cat nothing || exit 7').join('\n'))
  await pressed('Save environment')
  await page.getByText('Harbour was saved').waitFor()

  await pressed('Test setup')
  await sheet.getByText('The setup script stopped in line 120 with exit code 7.').first().waitFor()
  // The s flag lets the dot match line breaks. Step 119 has to stand before the complaint about
  // the file, which shows that the script got as far as the broken line.
  expect(await log.textContent()).toMatch(/step 119.*nothing/s)
  await keyboard.type(script, '')
  // Selects the failed script, so that the inserted one takes its place and is not added to it.
  await page.keyboard.press('Control+A')
  // The extra last line leaves a file one folder above the one that the script runs in. The
  // session further down reads it.
  await page.keyboard.insertText([...lines, 'echo lit > ../lamp'].join('\n'))
  await pressed('Test setup')
  await log.getByText('step 200').waitFor()
  await sheet.locator('[data-environment-test-state="ready"]').waitFor()
  await pressed('Save environment')
  // A save button that is disabled and no longer loading means that the save has ended, and not
  // merely begun.
  await sheet.locator('[data-environment-save][aria-disabled]:not([data-loading])').waitFor()
  await page.keyboard.press('Escape')
  await focusComes(window.composer)

  const harbour = page.getByRole('listitem', { name: 'Harbour', exact: true })
  await choose(page, 'Control+K', 'Environments')
  await keyboard.press(harbour.getByRole('button', { name: 'Start a session here' }))
  await focusComes(window.composer)
  // Only the mended script writes this file, so the answer "lit" shows that its work is there on
  // the computer that the session was given.
  await page.keyboard.type('run cat ../lamp')
  await page.keyboard.press('Enter')
  await window.approval.getByText('cat ../lamp').waitFor()
  await keyboard.allow(window)
  await expect.poll(async () => (await window.rows()).at(-1)).toContain('lit')

  await choose(page, 'Control+K', 'Environments')
  await keyboard.press(harbour.getByRole('button', { name: 'Stop Harbour' }))
  await harbour.and(page.locator('[data-environment-state="cold"]')).waitFor()
  await keyboard.press(harbour.getByRole('button', { name: 'More for Harbour' }))
  await focusComes(page.getByRole('menu'))
  // End goes to the last entry of the menu, so this relies on deletion standing last there.
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await keyboard.press(page.getByRole('button', { name: 'Delete environment' }))
  await harbour.waitFor({ state: 'detached' })
}, 240_000)

test('a key that a cloud computer was given stands in no file, log or list of processes, and no secret does', async () => {
  const key = 'a-key-that-nobody-may-find'
  const list = await startModelList({ key })
  onTestFinished(list.end)
  const own = mkdtempSync(join(tmpdir(), 'ridavuz-settings-'))
  onTestFinished(() => rmSync(own, { recursive: true }))
  const settings = join(own, 'config.toml')
  // The provider is declared as needing a key but is given none here. The key comes in through the
  // session alone, so any file that holds it got it from there.
  writeFileSync(settings, `[providers.mine]\naddress = "${list.address}"\nneeds_key = true\n`)
  const said: string[] = []
  // Every line that the cloud logs is collected and searched at the end, as is the folder that
  // comes back here.
  const { folder, start } = await sandboxCloud(settings, { log: (line) => said.push(line) })
  const { url } = await start()
  const ask = await callerFor('Ada', url)
  const post = (path: string, body: object = {}) => ask('POST', path, body)
  const secret = 'what-the-harbour-master-knows'
  await ask('GET', '/api/integrations/github/bindings')
  // The setup script fails if MASTER is empty, so the variables must already be there during
  // setup. One of the two is secret and the other is not, which the output of the command below
  // must reflect.
  const { environment } = await post('/api/environments', {
    ...{ name: 'Harbour', repositories: [{ repo: 'ada/harbour-lights' }], setup: { script: 'test -n "$MASTER"' } },
    variables: { set: { MASTER: { value: secret, secret: true }, TIDE: { value: 'high', secret: false } } },
  })
  const { id, computerId } = await post('/v1/threads', { computer: { environmentId: environment.id } })
  expect(await post(`/api/computers/${computerId}/start`)).toEqual({ status: 200 })
  const operate = (kind: string, request: object) =>
    post(`/v1/threads/${id}/computer`, { operation: { kind, request } })
  // Each part runs only if the one before succeeded. Git repeats the subject of the commit, "high
  // water", in which TIDE may be read, and echo puts the secret between angle brackets, where the
  // expected output has only "<[redacted]>".
  const command = 'test -n "$MASTER" && git commit --allow-empty -m "$TIDE water" && echo "<$MASTER>"'
  await operate('turn', { prompt: `run ${command}`, operation_key: 'zero', model: 'guide', model_provider: 'ridavuz' })
  const told = () => ask('GET', `/v1/threads/${id}/computer`).then(({ result }) => result)
  await expect.poll(async () => (await told()).pending_approvals).toHaveLength(1)
  await operate('approve', { id: (await told()).pending_approvals[0].id, decision: 'allow' })
  // Gives undefined until the command has an item with its output. That does not match, so the
  // poll simply asks again.
  const written = async () =>
    (await told()).items.find(({ kind }: { kind: string }) => kind === 'command_execution')?.detail
  await expect.poll(written).toMatch(/^\[main \w+\] high water\n<\[redacted\]>$/)
  const answered = await operate('inspect', { resource: 'approvals' })
  expect(answered.result).toMatchObject([{ outcome: 'allowed_once', decided_by: null }])
  // The refused key begins with the right one, so the search below would also find it if it had
  // been kept or logged.
  expect(await operate('key', { provider: 'mine', key: `${key}-not` })).toMatchObject({ error: {} })
  expect(await operate('key', { provider: 'mine', key })).toMatchObject({ result: { scope: 'session' } })
  const asked = { prompt: 'hello', operation_key: 'one', model: 'small', model_provider: 'mine' }
  expect(await operate('turn', asked)).toMatchObject({ queued: {} })
  // The search for leaks means something only after the key has been used, so this waits until the
  // provider was asked for a completion.
  await expect.poll(() => list.heard.some(({ path }) => path.endsWith('/chat/completions'))).toBe(true)

  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((one) => one.isFile())
  // Folders in /proc whose names are all digits belong to running processes, so this story needs
  // Linux. Both the command line and the environment of each are looked at.
  const processes = readdirSync('/proc').filter((name) => /^\d+$/.test(name))
  const places = [
    ...files.map(({ parentPath, name }) => join(parentPath, name)),
    ...processes.flatMap((pid) => [`/proc/${pid}/cmdline`, `/proc/${pid}/environ`]),
  ]
  // An empty list of files would pass the two searches below without having shown anything.
  expect(files.length).toBeGreaterThan(3)
  expect(places.filter((path) => readIfThere(path).includes(key))).toEqual([])
  // Commands have it in their environment.
  expect(places.filter((path) => !path.endsWith('/environ') && readIfThere(path).includes(secret))).toEqual([])
  for (const hidden of [key, secret]) expect(said.join()).not.toContain(hidden)
})

/**
 * A process can end between the listing and the reading, and some files may not be read by this
 * user. Either throws, and the empty string then counts as not holding the words. Without an
 * encoding a Buffer comes back, so binary files are searched byte by byte.
 */
function readIfThere(path: string) {
  try {
    return readFileSync(path)
  } catch {
    return ''
  }
}
