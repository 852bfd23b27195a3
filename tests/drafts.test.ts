/*
 * Types into the running application and checks what becomes of unsent words when the page is
 * killed, the person signs out, a file is damaged, a second window joins in, or storage is denied.
 * Each test starts the application on a place of its own and ends by expecting a clean quit. Most
 * checks read the draft through the window helper, but the test of killed pages also looks into
 * the page's database, so it knows what was saved before it kills. Two tests reach past the
 * application and overwrite its files on disk.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import { startPlatform } from '#platform/platform.ts'
import { signIn, withPlatform } from './helpers/account.ts'
import { pictureFile, placeForTest, startForTest } from './helpers/forTest.ts'
import { pointer } from './helpers/hands.ts'
import { until } from './helpers/processes.ts'
import { killPage } from './helpers/killedPage.ts'
import { type MainWindow, windowOf } from './helpers/window.ts'
import { openProject } from './stories/steps.ts'

/** The one file below a folder that is called so. */
function fileBelow(folder: string, name: RegExp) {
  // The names include the folders below the starting one, so a pattern may also ask for the parent
  // folder. Exactly one match is demanded, because the callers overwrite the file they get.
  const found = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((file) => name.test(file))
  expect(found).toHaveLength(1)
  return join(folder, found[0]!)
}

/** How much of a text lies in the page's database. */
const keptOf = (page: Page, text: string) =>
  page.evaluate(async (text) => {
    // Turns an IndexedDB request into a promise. It is defined in here because the function runs
    // in the page, where nothing of this module can be seen; for the same reason the text is
    // passed in as an argument.
    const told = <Answer>(request: IDBRequest<Answer>) =>
      new Promise<Answer>((done, failed) => {
        request.onsuccess = () => done(request.result)
        request.onerror = () => failed(request.error)
      })
    const database = await told(indexedDB.open('ridavuz-composer'))
    const all = JSON.stringify(await told(database.transaction('records').objectStore('records').getAll()))
    // A connection left open could block the page from upgrading or deleting its database.
    database.close()
    // Shortens the text from its end until the records contain it: with "abcde" typed and "abc"
    // stored it tries 5, 4 and 3 and returns 3. It stops at 0 at the latest. The records are
    // searched as JSON, so this suits plain letters but not quotes or line breaks, which JSON
    // escapes.
    let length = text.length
    while (!all.includes(text.slice(0, length))) length--
    return length
  }, text)

test('whenever the page is killed while somebody types, their words are there again', async () => {
  const place = placeForTest()
  const application = await startForTest(place)
  let window = windowOf(application.page)
  await window.trust()
  let text = ''
  for (let round = 0; round < 3; round++) {
    await window.composer.press('Control+End')
    // They are kept while one types, not only in a pause.
    const before = text.length
    let kept = 0
    // Chooses the moment of the kill by chance, counted in looks that found a letter of this round
    // saved. With 2.5 it takes three such looks: 1.5, 0.5, -0.5. If nothing were saved while
    // typing, the loop would not end and the test would time out. At 0 nothing is typed in the
    // round.
    for (let left = Math.random() * 8; left > 0; ) {
      // The letter follows from the length, so after twelve letters comes "c". The text repeats in
      // a fixed order, and a lost or swapped letter shows in the comparison below.
      const letter = 'abcdefghij'[text.length % 10]!
      await window.page.keyboard.type(letter)
      text += letter
      kept = await keptOf(window.page, text)
      if (kept > before) left--
    }
    // The old window belongs to the killed page, so the rest of the round works on the new one.
    window = await killPage(application)
    await window.ready()
    // More may have been saved after the last look into the database, so the draft may be longer
    // than `kept`, but not shorter.
    await until(`round ${round}: the words are back`, async () => (await window.draft()).length >= kept)
    const back = await window.draft()
    // The last letters may be lost with the page. What came back must still be an unbroken
    // beginning of what was typed.
    expect(text.startsWith(back), `round ${round}: "${text}" begins with "${back}"`).toBe(true)
    // Goes on from what is really in the composer; otherwise lost letters would make the next
    // round's comparison fail.
    text = back
  }
  expect(await application.quit()).toBe(0)
}, 240_000)

test('words outlive a sign-out as the person has chosen, and an account that can’t be read', async () => {
  const platform = await startPlatform()
  onTestFinished(() => platform.stop())
  const place = placeForTest()
  const application = await startForTest(place, { environment: withPlatform(place, platform.url) })
  const window = windowOf(application.page)
  await window.trust()
  const write = async (words: string) => {
    // Puts the cursor at the end first, so that the words are added to a draft that is already
    // there.
    await window.composer.press('End')
    await window.composer.pressSequentially(words)
  }
  await write('before')
  await signIn(window.page, place, 'Ada')
  await write(' and after')
  /** Signs out by the menu at the foot of the sidebar. */
  async function leave(answer: 'keep' | 'delete') {
    await window.sidebar.locator('[data-account]').click()
    await window.page.getByRole('menuitem', { name: 'Sign out' }).click()
    await window.page.locator(`[data-words="${answer}"]`).click()
    // The account leaves the sidebar when the sign-out is through. Going on earlier would read the
    // draft of the person who is just leaving.
    await window.sidebar.locator('[data-account]').waitFor({ state: 'detached' })
  }
  await leave('delete')
  // "before" was written while signed out and " and after" while signed in. Deleting the account's
  // words brings back the former alone.
  await expect.poll(window.draft).toBe('before')

  // Words in three sessions wait for their person, and nobody else sees them.
  await signIn(window.page, place, 'Ada')
  const [one, two] = ['say one', 'say two']
  for (const prompt of [one, two]) {
    await window.button('New session').click()
    // The prompt is sent and answered, which gives the session a name to find it by; the words
    // filled in after it stay unsent.
    await window.talk(prompt)
    await window.composer.fill(`below ${prompt}`)
  }
  const seen = async () => {
    await window.open(one)
    const first = await window.draft()
    await window.open(two)
    return [first, await window.draft()]
  }
  await leave('keep')
  expect(await seen()).toEqual(['', ''])
  await signIn(window.page, place, 'Ben')
  expect(await seen()).toEqual(['', ''])
  // Signs Ben out through the page's bridge, without the menu and so without its question about
  // the words.
  await window.page.evaluate(() => (globalThis as unknown as PageGlobals).ridavuz.signOut())
  await signIn(window.page, place, 'Ada')
  expect(await seen()).toEqual([`below ${one}`, `below ${two}`])
  await window.button('New session').click()
  await write('again')
  const account = fileBelow(place.root, /account\/account-\w+\.json$/)
  // Empties the account's file while the application runs, which makes it ask for a new sign-in.
  // The draft written just before has to survive both.
  writeFileSync(account, '')
  await window.button('Sign in again').waitFor()
  await signIn(window.page, place, 'Ada')
  await window.button('Sign in again').waitFor({ state: 'detached' })
  expect(await window.draft()).toBe('again')
  expect(await application.quit()).toBe(0)
})

test('drafts whose file was damaged are gone with a word about it', async () => {
  const place = placeForTest()
  const application = await startForTest(place)
  const window = windowOf(application.page)
  await window.trust()
  await window.composer.pressSequentially('Words')
  // The application must have ended first, so that the words are on disk and it can't write over
  // the damage.
  expect(await application.quit()).toBe(0)
  // CURRENT names the manifest with which LevelDB opens a database; with nonsense in it the
  // database can't be opened.
  writeFileSync(fileBelow(place.userData, /indexeddb\.leveldb\/CURRENT$/), 'damaged')

  const again = await startForTest(place)
  const notices = again.page.getByRole('region', { name: 'Notifications' })
  await notices.getByText('The file with your drafts was damaged.').waitFor()
  await again.page.screenshot({ path: pictureFile('drafts lost') })
  expect(await windowOf(again.page).draft()).toBe('')
  expect(await again.quit()).toBe(0)
})

test('two windows write to one draft, and what waits in one of them waits in the other too', async () => {
  const application = await startForTest(placeForTest())
  const here = windowOf(application.page)
  await here.trust()
  await here.send('run sleep 600')
  // The approval is left unanswered, which keeps the turn going, so a message sent later in this
  // test waits in the queue.
  await here.approval.waitFor()
  const there = windowOf(await application.openWindow(here.page))
  await openProject(pointer, application, there)
  await there.open('run sleep 600')
  const drafts = () => Promise.all([here.draft(), there.draft()])
  const agree = (text: string) => expect.poll(drafts).toEqual([text, text])

  await here.composer.pressSequentially('Hello')
  await agree('Hello')
  await there.composer.press('End')
  await there.composer.pressSequentially(' there')
  await agree('Hello there')

  // A word at a time: between two letters, what the other has written may arrive.
  const write = async ({ page }: MainWindow, ...words: string[]) => {
    for (const word of words) await page.keyboard.insertText(` ${word}`)
  }
  // Both write at once, so the order of the words isn't fixed. The checks below ask that the two
  // drafts end up equal and that no word is missing.
  await Promise.all([write(here, 'one', 'two', 'three'), write(there, 'four', 'five', 'six')])
  await expect.poll(async () => new Set(await drafts()).size, { message: 'both agree' }).toBe(1)
  const all = await here.draft()
  for (const word of 'Hello there one two three four five six'.split(' ')) expect(all).toContain(word)

  await here.composer.fill('Later')
  await agree('Later')
  await here.composer.press('Control+Enter')
  await agree('')
  await expect.poll(there.queued).toEqual(['Later'])
  await expect.poll(here.queued).toEqual(['Later'])
  // Only the window in which it was written sends it unasked, and only while it remembers having done so.
  await there.button('Try again').waitFor()
  // Looked at once the other window shows its button, so that its absence here isn't merely a
  // matter of being early.
  expect(await here.button('Try again').count()).toBe(0)

  // A reload makes this window forget that it queued the message, so from then on it offers the
  // button too.
  await here.reload()
  await expect.poll(here.queued).toEqual(['Later'])
  await here.button('Try again').waitFor()
  expect(await application.quit()).toBe(0)
})

test('a page that may store nothing starts, and says which words it can’t keep', async () => {
  const application = await startForTest(placeForTest())
  const { page } = application
  const window = windowOf(page)
  await window.trust()
  // An init script takes effect at the next load, hence the reload below. Inside it, `window` is
  // the page's own global, not the helper of that name outside.
  await page.addInitScript(() => {
    for (const name of ['localStorage', 'sessionStorage', 'indexedDB']) {
      Object.defineProperty(window, name, {
        // Throws as soon as the property is read, so even a check such as `if
        // (window.localStorage)` fails unless the page catches it.
        get() {
          throw new DOMException('denied', 'SecurityError')
        },
      })
    }
  })
  await window.reload()
  await window.ready()
  await window.composer.pressSequentially('Words')
  await page.getByText('Your draft or queued messages could not be saved on this device.').first().waitFor()
  // The words stay in the composer although they couldn't be stored.
  expect(await window.draft()).toBe('Words')
  expect(await application.quit()).toBe(0)
})
