/** People who don't wait, who follow links that lead nowhere, and who sit down where somebody else was signed in. */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { startPlatform } from '#platform/platform.ts'
import { callerFor } from '#platform/testing/person.ts'
import { colleague, signIn, withPlatform } from '../helpers/account.ts'
import { cloudOf, testCloud } from '../helpers/cloud.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard, pointer } from '../helpers/hands.ts'
import { commandOf, until } from '../helpers/processes.ts'
import { minimize, windowOf } from '../helpers/window.ts'
import { startProxy } from '../proxy/proxy.ts'
import { choose, openProject } from '../stories/steps.ts'

// The first half gives up twice on an environment that never gets ready and sends the same draft
// elsewhere; the second half waits for one that does get ready while the window is minimized.
test('who gives up on one computer and takes another has one session, there; who puts the window away is answered', async () => {
  const place = placeForTest()
  const { url } = await (await cloudOf(place)).start()
  const ask = await callerFor('Ada', url)
  // Makes an environment whose setup is the given script, and returns its id. `sleep 987` lasts
  // longer than the whole test may take, so the only way out is to give up; `sleep 60` does end.
  const make = async (name: string, script: string): Promise<string> =>
    (await ask('POST', '/api/environments', { name, repositories: [], setup: { script } })).environment.id
  const [slow, minute] = [await make('Slow', 'sleep 987'), await make('Minute', 'sleep 60')]
  const { defaultEnvironmentId: scratch } = await ask('GET', '/api/environments')
  /** Each session has a computer of its own: where they are. */
  const places = async () =>
    (await ask('GET', '/api/computers')).computers.map(
      ({ environment }: { environment: { id: string } }) => environment.id,
    )

  // Looks for the setup script among this machine's processes. The whole command line has to
  // match, with the space behind its last argument, so that a shell which merely has these words
  // in its own command isn't taken for it.
  const isSetUp = () => readdirSync('/proc').some((pid) => commandOf(Number(pid)) === 'sleep 987 ')

  const ada = await colleague('Ada', url, place)
  await ada.trust()
  const goTo = async (environment: string) => {
    await ada.page.locator('[data-where]').click()
    await ada.page.locator(`[data-where-choice="cloud:${environment}"]`).click()
  }
  // Sends what is in the composer and cancels while the setup is really running: the process is
  // looked for after the notice has come up and before the button is pressed. The notice has to be
  // gone before the test goes on, as the second call would otherwise find the old one.
  async function sendAndGiveUp() {
    await ada.composer.press('Enter')
    const notices = ada.page.getByRole('region', { name: 'Notifications' })
    const notice = notices.getByText('The environment is starting')
    await notice.waitFor()
    expect(isSetUp()).toBe(true)
    await notices.getByRole('button', { name: 'Cancel' }).click()
    await notice.waitFor({ state: 'detached' })
    // On the second call the text from the first may still be there, hence `first`.
    await ada.page.getByText('You stopped waiting.').first().waitFor()
  }
  await goTo(slow)
  await ada.composer.fill('list')
  await sendAndGiveUp()
  // The composer isn't filled anew: typing at its end gives `list .` only if the cancelled message
  // has come back as a draft.
  await ada.composer.press('End')
  await ada.composer.pressSequentially(' .')
  await sendAndGiveUp()
  // Two attempts in the same environment must not have made two computers.
  expect(await places()).toEqual([slow])
  await goTo(scratch)
  await expect.poll(ada.draft).toBe('list .')
  await ada.composer.press('Enter')
  await ada.transcript.waitFor()
  await ada.answered()
  // Of three times sending, only the last may have left a message in the transcript.
  expect((await ada.rows()).filter((row) => row.startsWith('person'))).toEqual(['person: list .'])
  // Polled, because the computer that was given up may take a moment to go. After that the one in
  // use is the only one left.
  await expect.poll(places).toEqual([scratch])
  await expect.poll(() => ada.sidebar.locator('[data-session-id]').count()).toBe(1)
  await until('nothing is set up for nobody', () => !isSetUp())

  await ada.button('New session').click()
  await goTo(minute)
  await ada.composer.fill('list all')
  await ada.composer.press('Enter')
  await ada.page.getByText('The environment is starting').waitFor()
  await minimize(ada.page)
  // Asks the platform directly and not through the window, which is minimized and must get the
  // message through without being looked at. The limit of 150 seconds leaves room for the minute
  // that the setup takes.
  const isHeard = async () =>
    Object.values(await ask('GET', '/v1/threads/summary')).some(
      (one) => (one as { preview?: string }).preview === 'list all',
    )
  await until('the message arrives', isHeard, 150_000)
  await minimize(ada.page, 'normal')
  await ada.answered()
  expect((await ada.rows()).filter((row) => row.startsWith('person'))).toEqual(['person: list all'])
  expect(await ada.application.quit()).toBe(0)
}, 400_000)

test('an invitation that leads nowhere says so, and gives back the file and the message that somebody writes', async () => {
  // The platform's clock runs this far behind, eight days at first. It reads the variable at each
  // call, so setting it to 0 makes eight days pass at once: the invitation for Ada is then old,
  // and those made afterwards are new.
  let ago = 8 * 24 * 3_600_000
  const { url, stop } = await startPlatform({ clock: { ...systemClock, now: () => systemClock.now() - ago } })
  onTestFinished(stop)
  const threads = '/v1/threads'
  const before = await callerFor('Cleo', url)
  const { id } = await before('POST', threads, { title: 'Harbour' })
  const invite = async (ask: typeof before, name: string): Promise<string> =>
    (await ask('POST', `${threads}/${id}/people`, { email: `${name}@ridavuz.test`, role: 'member' })).link
  const old = await invite(before, 'ada')
  ago = 0
  // Cleo is called anew after the jump, since the sign-in behind `before` is eight days old by
  // now.
  const cleo = await callerFor('Cleo', url)
  const [used, foreign] = [await invite(cleo, 'ben'), await invite(cleo, 'dora')]
  // Ben joins by the last part of his link, which uses it up. When Ada opens it later, she is to
  // hear that it has been used, though it wasn't meant for her either.
  await (await callerFor('Ben', url))('POST', `/v1/invites/${used.split('/').at(-1)}/join`)

  const place = placeForTest()
  writeFileSync(join(place.folder, 'notes.md'), 'notes\n')
  const { application, page, button, composer, draft, trust, talk, reload } = await colleague('Ada', url, place)
  await trust()
  await talk('list')
  await composer.fill('Half a word')
  await page.keyboard.press('Control+p')
  // The line break acts as Enter: `notes` finds the file, Enter opens it, and `Unsaved ` is typed
  // in front of its text. The file is never saved, so this text and the half-written message are
  // what each link below could lose.
  await page.keyboard.type('notes\nUnsaved ')
  const file = page.locator('.cm-line').first()
  await expect.poll(() => file.textContent()).toBe('Unsaved notes')

  for (const [hands, link, words] of [
    [keyboard, old, 'This invitation has expired.'],
    [pointer, foreign, 'This invitation is for someone else.'],
    [pointer, 'ridavuz://invite/nobody-has-made-it', 'This invitation link doesn’t work.'],
    [keyboard, used, 'This invitation has already been used.'],
  ] as const) {
    // A second start with the link has to end with 0, while the page of the first start goes on
    // being used: that is where the link opens.
    expect(await application.startAgain(link)).toBe(0)
    // Only this link has to be tried before it fails; the other three say what is wrong without a
    // press on Join.
    if (link === foreign) await hands.press(button('Join'))
    await page.getByRole('heading', { name: words }).waitFor()
    // The last link also goes through a reload, so the unsaved text and the draft have to outlive
    // the document itself. Focus isn't expected to return after that, and the editor's tab is
    // pressed instead.
    if (link === used) await reload()
    await hands.press(button('Go home'))
    if (link === used) await hands.press(page.locator('[data-pane-tab="editor"]'))
    // They go on where they were.
    else await focusComes(page.locator('.cm-content'))
    await expect.poll(() => file.textContent()).toBe('Unsaved notes')
    expect(await draft()).toBe('Half a word')
  }
  expect(await application.quit()).toBe(0)
}, 240_000)

/** Notes whatever turns up on a page from now on and has one of these words in it. */
const watch = (page: Page, words: string[]) =>
  page.evaluate((words) => {
    // The set only grows, so a word that stood there between two tasks and went again is still
    // reported.
    const seen = new Set<string>()
    const look = () => {
      // The markup is searched and not just the visible text, so that names in labels and other
      // attributes count too.
      const text = document.documentElement.outerHTML
      for (const word of words) if (text.includes(word)) seen.add(word)
    }
    // The observer reports changes only; what is already there has to be looked at once by hand.
    look()
    new MutationObserver(look).observe(document, {
      subtree: true,
      childList: true,
      characterData: true,
      attributes: true,
    })
    Object.assign(globalThis, { seen: () => [...seen] })
  }, words)

test('who signs in where somebody else was finds nothing of theirs in any window, though their lists still come in', async () => {
  const { url } = await (await testCloud()).start()
  // The application reaches the platform through this proxy, whereas the callers below use the
  // platform's own address. What is held up therefore concerns the windows alone.
  const line = await startProxy(url)
  onTestFinished(line.stop)
  line.calm()
  const cleo = await callerFor('Cleo', url)
  // Each person gets a thread, an environment, a project and an invitation from Cleo, all with one
  // word in their names that tells whose they are.
  for (const [name, thing] of [
    ['Ada', 'lighthouse'],
    ['Ben', 'fishmarket'],
  ] as const) {
    const ask = await callerFor(name, url)
    await ask('POST', '/v1/threads', { title: `The ${thing}` })
    await ask('POST', '/api/environments', { name: `A ${thing}`, repositories: [], setup: { script: '' } })
    await ask('POST', '/api/projects', { name: `Some ${thing}`, instructions: '' })
    const { id } = await cleo('POST', '/v1/threads', { title: `Her ${thing}` })
    await cleo('POST', `/v1/threads/${id}/people`, { email: `${name.toLowerCase()}@ridavuz.test`, role: 'member' })
  }

  const place = placeForTest()
  const application = await startForTest(place, { environment: withPlatform(place, line.url) })
  const here = windowOf(application.page)
  await here.trust()
  const there = windowOf(await application.openWindow(here.page))
  await openProject(pointer, application, there)
  const both = [here, there]

  // In the first round Ada's lists are held from the start, so she signs out before they have
  // come. In the second they are on show already, and it is a refresh that is held.
  for (const areShown of [false, true]) {
    let letGo = () => {}
    // All held requests wait for this one promise, and `letGo` releases them together.
    const late = new Promise<'passes'>((done) => (letGo = () => done('passes')))
    let held = 0
    const hold = () =>
      line.decide((request) => {
        if (!/^GET .*(summary|environments|computers|invites|projects)/.test(request)) return 'passes'
        held++
        return late
      })
    if (!areShown) hold()
    await signIn(here.page, place, 'Ada')
    if (areShown) {
      await here.open('The lighthouse')
      await there.session('The lighthouse').waitFor()
      await there.sidebar.getByRole('button', { name: 'Projects', exact: true }).click()
      await there.page.getByText('Some lighthouse').waitFor()
      hold()
      // The windows ask for their lists again when they get focus, and these are the requests that
      // are then held.
      for (const { page } of both) await page.evaluate(() => dispatchEvent(new Event('focus')))
    }
    await until('the lists are on the way', () => held > 3)
    // From here on new requests pass, or Ben's own lists would be stuck as well. Those already
    // held go on waiting for `letGo`.
    line.decide(() => 'passes')
    await here.sidebar.locator('[data-account]').click()
    await here.page.getByRole('menuitem', { name: 'Sign out' }).click()
    // The watch may begin only when both windows have put Ada away, since it also notes what is
    // there at its start.
    for (const { sidebar } of both) await sidebar.locator('[data-account]').waitFor({ state: 'detached' })
    for (const { page } of both) await watch(page, ['lighthouse', 'Ada', 'fishmarket'])
    await signIn(here.page, place, 'Ben')
    // Ada's answers arrive now, when Ben is signed in: this is the moment that the test is about.
    letGo()
    for (const { session, button } of both) {
      await session('The fishmarket').waitFor()
      await button(/^Join/).waitFor()
    }
    for (const { page } of both) {
      // Whatever lists things there lists Ben's alone.
      for (const words of ['Environments', 'Activity', 'All projects']) {
        await choose(page, 'Control+K', words)
        await page
          .getByText(/fishmarket/)
          .last()
          .waitFor()
        await page.keyboard.press('Escape')
      }
      // Ben's own word has to be among those seen, which shows that the watch works; `lighthouse`
      // or `Ada` would mean that something of hers came through.
      expect(await page.evaluate('seen()')).toEqual(['fishmarket'])
    }
    await here.page.evaluate('ridavuz.signOut()')
    for (const { sidebar } of both) await sidebar.locator('[data-account]').waitFor({ state: 'detached' })
  }
  expect(await application.quit()).toBe(0)
}, 240_000)
