/** A whole day without a pointer: among many conversations in the morning, and everything else in the evening. */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { listen } from '../helpers/ears.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { askWhereTo, choose, lastRow, openProject, say, sitDown } from './steps.ts'

/**
 * No name is part of another, so searching for one of them can narrow a list to a single
 * conversation.
 */
const months = 'January February March April May June July August September October November December'.split(' ')

/**
 * Goes by the list of sessions instead of the command palette. Each key goes to whatever has the
 * focus, so the list and then its search field must have it before the next one is pressed.
 */
async function switchTo(page: Page, words: string) {
  await page.keyboard.press('Control+;')
  const list = page.getByRole('dialog', { name: 'Switch session' })
  await focusComes(list)
  await page.keyboard.press('/')
  await focusComes(list.getByRole('searchbox'))
  await page.keyboard.type(words)
  // Enter takes the chosen entry, so it has to wait until a single one is left. Pressed earlier,
  // it could open another conversation.
  await expect.poll(() => list.getByRole('option').or(list.locator('[data-switcher-idle]')).count()).toBe(1)
  await page.keyboard.press('Enter')
}

test('twelve conversations, a word in a long one, its message quoted, and two turns taken back', {
  timeout: 240_000,
}, async () => {
  const place = placeForTest()
  const turns = ['Go on once', 'Go on twice', 'Go on again']
  // Each of the three turns gets a long reply that ends in its own words, such as "Go on twice
  // ends here.", so the end of one can't be taken for the end of another.
  const pages = Object.fromEntries(turns.map((words) => [words, `long 100\nsay  ${words} ends here.`]))
  const plays = { 'about lanterns': 'say A lantern burns.', ...pages }
  const service = await startModelService({ models: ['stand-in'], plays })
  onTestFinished(service.end)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  const application = await startForTest(place, { words: [] })
  const window = windowOf(application.page)
  const { page } = window
  await openProject(keyboard, application, window)
  await keyboard.press(window.button('Trust this folder'))
  await window.button(/^Permissions: /).waitFor()

  const engine = await application.engine()
  // Eleven conversations are begun at the engine, one after the other; January is then typed in
  // the window and makes twelve.
  for (const month of months.slice(1)) await engine.say(await engine.begin(place.folder), `Plan ${month}`)
  await page.keyboard.press('Control+N')
  await focusComes(window.composer)
  await say(keyboard, window, 'Plan January')
  await window.answered()
  for (const [at, month] of months.entries()) {
    // The two ways take turns: January, at 0, goes by the palette, February, at 1, by the
    // switcher, and so on, six months each.
    if (at % 2) await switchTo(page, month)
    else await choose(page, 'Control+K', month, `Plan ${month}`)
    await expect.poll(() => window.title.textContent()).toBe(`Plan ${month}`)
  }

  // Whoever knows the way types on at once: no letter stays in the conversation that they leave.
  await choose(page, 'Control+K', 'March', 'Plan March')
  await page.keyboard.type('For March')
  // Nothing waits for the focus between choosing and typing, so a letter that went to the previous
  // conversation would be missing here.
  await expect.poll(window.draft).toBe('For March')
  await choose(page, 'Control+K', 'December', 'Plan December')
  await page.keyboard.type('For December')
  await expect.poll(window.draft).toBe('For December')
  await choose(page, 'Control+K', 'March', 'Plan March')
  // Each conversation keeps its own draft, and coming back to March must bring its words and not
  // December's.
  await expect.poll(window.draft).toBe('For March')
  await switchTo(page, 'December')
  // Typed at once after the switch, the mark must land behind the draft that was brought back, not
  // before it or in March.
  await page.keyboard.type('!')
  await expect.poll(window.draft).toBe('For December!')
  // Empties the composer of December, where the test goes on, or the next message would be typed
  // behind the old draft.
  for (const key of ['Control+A', 'Backspace']) await page.keyboard.press(key)

  // The reply is looked for first, so an earlier turn that has long ended can't pass for this one.
  const isAnswered = async (reply: string) => {
    await expect.poll(() => lastRow(window)).toContain(reply)
    await window.answered()
  }
  await say(keyboard, window, 'Tell me about lanterns')
  await isAnswered('A lantern burns.')
  for (const words of turns) {
    await say(keyboard, window, words)
    await isAnswered(`${words} ends here.`)
  }
  await page.keyboard.press('Control+F')
  await focusComes(page.getByRole('searchbox', { name: 'Find in this session' }))
  await page.keyboard.type('lantern burns')
  // The question says "about lanterns", so the reply alone holds "lantern burns", and it must be
  // found above three long replies.
  await page.getByText('1 / 1').waitFor()
  await page.keyboard.press('Escape')
  const found = window.transcript.getByRole('article').filter({ hasText: 'A lantern burns.' })
  // Types nothing, but puts the focus on the reply, so that Shift+F10 opens the menu of that
  // article.
  await keyboard.type(found, '')
  await page.keyboard.press('Shift+F10')
  // The letter q means Quote only while the menu is open, so the menu has to be there first.
  await page.getByRole('menuitem', { name: 'Quote' }).waitFor()
  await page.keyboard.press('q')
  // The quote ends in an empty line, so what is typed next stands below it and not in it.
  await expect.poll(window.draft).toBe('> A lantern burns.\n\n')
  await focusComes(window.composer)
  await page.keyboard.type('How long?')
  await page.keyboard.press('Enter')
  // The quoted message holds none of the words that the plays listen for, so the service gives the
  // reply it has without a play.
  await isAnswered('I heard')

  await askWhereTo(window)
  // The list begins at the latest message, the one with the quote. One step up is "Go on again",
  // the message to be taken back.
  await focusComes(page.getByRole('option', { name: /lantern burns/ }))
  await page.keyboard.press('ArrowUp')
  await focusComes(page.getByRole('option', { name: 'Go on again' }))
  await page.keyboard.press('Enter')
  const dialog = page.getByRole('dialog')
  await keyboard.press(dialog.getByRole('button', { name: 'Continue from here' }))
  await keyboard.press(dialog.getByRole('button', { name: 'Open the copy' }))
  // The copy ends before the chosen message, which comes back as a draft. Gone are "Go on again"
  // and the quote, so "Go on twice" is the last thing said.
  await expect.poll(window.draft).toBe('Go on again')
  await expect
    .poll(async () => (await window.rows()).findLast((row) => row.startsWith('person')))
    .toBe('person: Go on twice')
})

test('a fork, a file of it, the archive and back, another theme, and a report', async () => {
  const { application, window, place } = await sitDown(keyboard)
  const { page } = window
  // The fork bears the same name as its original, so the test tells by the number of rows whether
  // one was added, archived or brought back.
  const rows = window.sidebar.getByRole('button', { name: /^list/ })
  await say(keyboard, window, 'list')
  await window.answered()
  await expect.poll(() => rows.count()).toBe(1)

  await choose(page, 'Control+K', 'fork', 'Fork session')
  await expect.poll(() => rows.count()).toBe(2)
  await expect.poll(() => lastRow(window)).toContain('reply: ')

  await choose(page, 'Control+K', 'export', 'Export as Markdown')
  const chooser = await application.dialog('chooser')
  const name = chooser.getByRole('textbox').first()
  await focusComes(name)
  // The suggested name is accepted as it stands, so the test doesn't know it and has to look for
  // the file afterwards.
  await keyboard.press(name)
  await page.getByText('Exported').waitFor()
  // Takes the first Markdown file anywhere below the place, so the test must not put another one
  // there.
  const file = readdirSync(place.root, { recursive: true, encoding: 'utf8' }).find((name) => name.endsWith('.md'))
  expect(readFileSync(join(place.root, file!), 'utf8')).toContain('## You\n\nlist\n')

  await page.keyboard.press('Control+Alt+E')
  // One of the two conversations goes to the archive and the other stays; Undo must bring the
  // count back to two.
  await expect.poll(() => rows.count()).toBe(1)
  await keyboard.press(page.getByRole('button', { name: 'Undo' }))
  await expect.poll(() => rows.count()).toBe(2)

  await choose(page, 'Control+K', 'theme', 'Appearance settings')
  await keyboard.press(page.getByRole('button', { name: 'System', exact: true }))
  // From System, two steps to the right lead to the dark theme, and Enter takes it. Another order
  // of the choices would need other keys.
  for (const key of ['ArrowRight', 'ArrowRight', 'Enter']) await page.keyboard.press(key)
  await expect.poll(() => page.locator('html').getAttribute('data-theme')).toBe('dark')
  await page.keyboard.press('Escape')

  await choose(page, 'Control+K', 'report', 'Report a bug')
  await focusComes(page.getByRole('textbox', { name: 'Details' }))
  await page.keyboard.type('The lamp is out.')
  await keyboard.type(page.getByRole('checkbox', { name: 'Include diagnostics' }), ' ')
  await keyboard.press(page.getByRole('button', { name: 'Copy report' }))
  await page.getByText('Your report is on the clipboard').waitFor()
  await keyboard.type(window.composer, '')
  // The clipboard is read as a person would do it, by pasting into the composer.
  await page.keyboard.press('Control+V')
  await expect.poll(window.draft).toContain('The lamp is out.')
})

test('the first day by ear: what happens is said once, and nothing old speaks', async () => {
  const place = placeForTest({ fresh: true })
  // With one option for each question, the key 1 is a full answer to either of them.
  const questions = ['Which port?', 'Which name?'].map((question) => ({ question, options: [{ label: 'The usual' }] }))
  // In the first play the line breaks are written as a backslash and an n, so the whole reply
  // stays on one line of the script; real line breaks part the steps in the others. The wait keeps
  // a turn busy long enough for another message to be queued behind it.
  const plays = {
    'Good morning': 'say Here is a command:\\n\\n```\\nls -l\\n```',
    'Ask me': `call request_user_input ${JSON.stringify({ questions })}\nthen\nsay Both are usual.`,
    'Take your time': 'wait 6000\nsay That was long.',
    'And then': 'refuse 401 0 99',
  }
  const service = await startModelService({ models: ['stand-in'], plays, title: 'Greetings' })
  onTestFinished(service.end)
  const home = place.environment['RIDAVUZ_HOME']!
  nameInSettings(home, service, ['chat'])
  const settings = join(home, 'config.toml')
  // Takes away the chosen provider and model but leaves the service in the settings, so that a
  // model can be picked later. The pattern fits only at the very beginning of the file; if those
  // two lines stood elsewhere, nothing would be removed.
  writeFileSync(settings, readFileSync(settings, 'utf8').replace(/^provider = .*\nmodel = .*\n/, ''))
  const window = windowOf((await startForTest(place)).page)
  const { page } = window
  await keyboard.press(window.button('Trust this folder'))
  // Each call hands over what was announced since the one before, so a sentence is heard once and
  // then gone.
  const take = await listen(page)
  /** Waits for these words, and answers all that was heard until then. */
  async function hears(words: string | RegExp) {
    const heard: string[] = []
    // While nothing has been heard, push answers 0 and the poll goes on. After that all the
    // sentences are compared as one text, so the words may be spread over several of them.
    await expect.poll(async () => heard.push(...(await take())) && heard.join('\n')).toMatch(words)
    return heard
  }

  // Without a model letters are still letters, not commands.
  await page.getByRole('region', { name: 'Connect a model' }).waitFor()
  await page.keyboard.press('Control+N')
  await focusComes(window.composer)
  await page.keyboard.type('Good morning, Gecko?')
  await expect.poll(window.draft).toBe('Good morning, Gecko?')
  await choose(page, "Control+'", 'stand-in')
  await page.getByRole('region', { name: 'Connect a model' }).waitFor({ state: 'detached' })
  await focusComes(window.composer)
  // Throws away what was said while the model was chosen, so that the next sentences belong to the
  // message alone.
  await take()
  await page.keyboard.press('Enter')
  // Whoever begins a session here has gone nowhere.
  expect((await hears('Done. Here is a command')).join('\n')).not.toContain('Went to')
  await keyboard.press(window.transcript.locator('[data-code-copy]'))
  await hears('Copied')
  await page.keyboard.press('Control+Shift+H')
  await hears('Full view')
  await focusComes(window.composer)

  await say(keyboard, window, 'Ask me')
  await hears('Needs you · answer a question · Which port?')
  await page.keyboard.press('Control+Shift+A')
  await focusComes(window.transcript.getByRole('toolbar').filter({ hasText: 'Which port?' }))
  // Nobody answers what they can't see.
  expect(await page.getByRole('region', { name: 'Full view' }).count()).toBe(0)
  await page.keyboard.press('1')
  await page.keyboard.press('Control+Enter')
  // The first 1 answers one question of two, so sending is refused aloud. The second 1 goes to the
  // question still open, and then the answers are taken.
  await hears('some questions have no answer yet')
  await page.keyboard.press('1')
  await page.keyboard.press('Control+Enter')
  await hears('Done. Both are usual.')

  await say(keyboard, window, 'Take your time')
  // The first turn must be running, or the next message would be sent at once instead of waiting
  // in the queue.
  await window.working()
  await say(keyboard, window, 'And then?', 'Control+Enter')
  await hears('Added to the queue')
  // The sentences are joined by line breaks, and the s flag lets the pattern reach from one to the
  // next.
  await hears(/accept your API key.*Failed/s)
  await window.idle()

  // Leaves the conversation and opens it again, which shows its old rows anew. They must be seen
  // and not announced a second time.
  await page.keyboard.press('Control+N')
  await window.transcript.waitFor({ state: 'detached' })
  await choose(page, 'Control+K', 'Greetings')
  await window.transcript.getByText('accept your API key').waitFor()
  await page.keyboard.press('Control+Alt+E')
  const since = await hears('Session archived')
  // Everything named here was announced earlier and already taken, so finding it now would mean
  // that something old had spoken.
  expect(since.join('\n')).not.toMatch(/accept|Failed|Copied|queue/)
  await keyboard.press(page.getByRole('button', { name: 'Undo' }))
  await hears('Moved out of the archive')

  await page.keyboard.press('Control+,')
  await focusComes(page.getByRole('textbox', { name: 'Find a setting' }))
  await hears('Went to Settings')
  await page.keyboard.type('font size')
  // Nine characters are typed, but one sentence may be heard: the count is told when the typing is
  // over, not after every letter.
  expect(await hears(/results?/)).toEqual(['1 result'])
})

test('whoever types on at once after a key types where it leads: in the message, a shell and a file', async () => {
  const { window, place } = await sitDown(keyboard)
  const { page } = window
  writeFileSync(join(place.folder, 'harbour.txt'), 'Harbour\n')
  // The command waits for leave, and the conversation is left and opened again while it does.
  await say(keyboard, window, 'run true')
  await window.approval.waitFor()
  await page.keyboard.press('Control+N')
  await focusComes(window.composer)
  await choose(page, 'Control+K', 'run true')
  await window.approval.getByRole('button', { name: 'Allow once', disabled: false }).waitFor()
  // The y answers the request, and everything after it belongs to the message: "yMy sentence"
  // leaves "My sentence" in the composer.
  await page.keyboard.type('yMy sentence')
  await expect.poll(window.draft).toBe('My sentence')

  await page.keyboard.press('Control+`')
  await page.keyboard.type('echo tide > sign\n')
  // The file appears only if the shell got the whole line, so letters typed before it was ready
  // must not be lost.
  await expect.poll(() => existsSync(join(place.folder, 'sign'))).toBe(true)

  // Enter comes before any file is found.
  await page.keyboard.press('Control+Shift+P')
  // The line break chooses the file, and "Old " must then go to its beginning, which makes
  // "Harbour" into "Old Harbour".
  await page.keyboard.type('harbour\nOld ')
  await expect.poll(() => page.locator('.cm-line').first().textContent()).toBe('Old Harbour')
  // None of the letters meant for the shell or the file may have ended up in the message.
  expect(await window.draft()).toBe('My sentence')

  // Whoever hears the page learns that a pane has opened, and F6 finds it again.
  await page.keyboard.press('Control+Shift+G')
  const tab = page.getByRole('button', { name: 'Review', pressed: true })
  await focusComes(tab)
  // Going back from the new pane leads to the composer, and F6 leads forward to the same button
  // again.
  await page.keyboard.press('Shift+F6')
  await focusComes(window.composer)
  await page.keyboard.press('F6')
  await focusComes(tab)
})
