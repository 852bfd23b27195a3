/** Answering what the agent has changed, until it is committed, and what it asks: with the real git, and real servers. */
import { execFileSync } from 'node:child_process'
import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { listen } from '../helpers/ears.ts'
import { pictureFile, placeForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard, pointer } from '../helpers/hands.ts'
import { placeOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { lastRow, say, sitDown } from './steps.ts'

/**
 * JSON.stringify escapes quotes and line breaks, so a call stays on one line of the script. For
 * notes.md it gives: call edit_file {"path":"notes.md","old_text":"Short.","new_text":"Polite."}.
 * The old text has to stand in the file as written here, so it must agree with what the test puts
 * on disk.
 */
const edit = (path: string, old_text: string, new_text: string) =>
  `call edit_file ${JSON.stringify({ path, old_text, new_text })}`

/**
 * The keys are words looked for in what the model is told, and the values are scripts whose steps
 * are parted by "then". The test nowhere types "on the changes": those words come from the message
 * that the app itself makes out of the comments.
 */
const plays = {
  'Greet politely': [
    'call read_file {"path":"greet.ts"}',
    'call read_file {"path":"notes.md"}',
    'then',
    edit('greet.ts', "'Hi'", "'Good day'"),
    edit('notes.md', 'Short.', 'Polite.'),
    'then',
    'say Both files are polite now.',
  ].join('\n'),
  'on the changes': 'say You are right, it stays as it is.',
}

/**
 * Narrows a search to the pane, because buttons named after a file can stand in the conversation
 * as well.
 */
const review = (page: Page) => page.getByRole('region', { name: 'Review' })

test('a comment, its answer, a file taken back, and a commit', async () => {
  const place = placeForTest()
  // Throws when git exits with an error, so a failed preparation ends the test at once. What it
  // answers keeps git's last line break, which is why the expected texts below end in one.
  const git = (...words: string[]) =>
    execFileSync('git', words, { cwd: place.folder, env: { ...process.env, ...place.environment }, encoding: 'utf8' })
  writeFileSync(join(place.folder, 'greet.ts'), "export const greet = () => 'Hi'\n\n// The end\n")
  writeFileSync(join(place.folder, 'notes.md'), 'Short.\n')
  // A commit needs a name and an address, and they have to be there before the first one is made.
  writeFileSync(join(place.root, '.gitconfig'), '[user]\nname = Mara\nemail = mara@example.org\n')
  git('init', '--quiet', '--initial-branch=main')
  git('add', '.')
  // Without a first commit there would be nothing to compare the edits with, and nothing for a
  // discarded file to go back to.
  git('commit', '--quiet', '-m', 'First')
  const service = await startModelService({ models: ['stand-in'], plays })
  // Registered right after the start, so the service also ends when a later step fails.
  onTestFinished(service.end)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  const { window } = await sitDown(keyboard, place)
  const { page } = window
  await placeOf(page, { left: 0, top: 0, width: 1440, height: 960 })

  await say(keyboard, window, 'Greet politely')
  // The two edits ask for leave one after the other. The names just tell the reader how many there
  // are; the loop doesn't use them.
  for (const _ of ['greet.ts', 'notes.md']) await keyboard.allow(window)
  await window.answered()

  const card = window.transcript.getByRole('region', { name: 'Changed files' })
  await card.getByText('2 files changed').waitFor()

  await keyboard.press(card.getByRole('button', { name: 'Review' }))
  const lines = page.getByRole('textbox', { name: 'Changes in greet.ts' })
  await lines.waitFor()
  await keyboard.press(review(page).getByRole('button', { name: 'greet.ts' }).first())
  // Types nothing: what matters is that the focus is now in the lines, where the next keys go.
  await keyboard.type(lines, '')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Tab')
  await focusComes(page.getByRole('button', { name: 'Comment on line 1', exact: true }).first())
  await page.keyboard.press('Enter')
  await focusComes(page.getByRole('textbox', { name: 'Comment' }))
  await page.keyboard.type('Isn’t this too stiff?')
  // Listening begins before the comment is kept, or its announcement could be over before anyone
  // hears it.
  const heard = await listen(page)
  await page.keyboard.press('Control+Enter')
  await expect.poll(heard).toContain('Comment added')
  await keyboard.press(page.getByRole('button', { name: 'Send 1 comment' }))
  await expect.poll(async () => (await window.rows()).at(-1)).toContain('it stays as it is')

  const stage = (path: string) => page.getByRole('checkbox', { name: `Stage ${path}` })
  // notes.md stays out of the index on purpose: the commit must leave it alone, and its change is
  // still needed for the discard at the end.
  await keyboard.press(stage('greet.ts'))
  await expect.poll(() => git('diff', '--cached', '--name-only')).toBe('greet.ts\n')
  const hook = join(place.folder, '.git/hooks/pre-commit')
  // Exit code 1 makes git refuse the commit, and the page has to show what the hook wrote to
  // stderr.
  writeFileSync(hook, '#!/bin/sh\necho "The greeting has no test." >&2\nexit 1\n')
  // Git passes over a hook that isn't executable, and the commit would then go through. The later
  // rewrite keeps this mode, as the file already exists.
  chmodSync(hook, 0o755)
  await keyboard.type(page.getByRole('textbox', { name: 'Commit message' }), 'Greet politely')
  await page.keyboard.press('Control+Enter')
  await page.getByText('Git didn’t do this: The greeting has no test.').waitFor()
  writeFileSync(hook, '#!/bin/sh\nexit 0\n')
  // The message isn't typed again, so the subject found in the log also shows that it outlived the
  // refusal.
  await keyboard.press(page.getByRole('button', { name: 'Commit', exact: true }))
  // Git prints the subject, an empty line and the names of the files. Comparing the whole text
  // shows that notes.md was not taken along.
  await expect.poll(() => git('log', '-1', '--format=%s', '--name-only')).toBe('Greet politely\n\ngreet.ts\n')

  // From the row of the tool one file goes back, but not over what the person has written since.
  await keyboard.press(window.transcript.getByRole('button', { name: /^Worked for/ }).first())
  await keyboard.press(window.transcript.getByRole('button', { name: /^Edit notes.md/ }))
  const discard = window.transcript.getByRole('button', { name: 'Discard · notes.md' })
  // The file now holds neither the text before the edit nor the one after it, so going back would
  // destroy somebody's words.
  writeFileSync(join(place.folder, 'notes.md'), 'Mine.\n')
  await keyboard.press(discard)
  await page.getByText('notes.md has changed meanwhile.').waitFor()
  // This is exactly what the edit left behind, so the same button may now work and bring back
  // "Short." from before.
  writeFileSync(join(place.folder, 'notes.md'), 'Polite.\n')
  await keyboard.press(discard)
  await expect.poll(() => readFileSync(join(place.folder, 'notes.md'), 'utf8')).toBe('Short.\n')
})

test('words instead of an answer are heard, a file from elsewhere is read, and a server lives on until it is stopped', async () => {
  const place = placeForTest()
  const letter = join(place.root, 'letter.txt')
  // The file lies beside the project folder, not in it, and has no line break at its end, because
  // the text heard by the model is compared exactly.
  writeFileSync(letter, 'The port is free.')
  // The command sleeps for 600 seconds while the call waits for one, so the server is still
  // running when the call comes back. The name in the echo tells the two servers apart.
  const serve = (name: string) =>
    `call exec_shell ${JSON.stringify({ command: `echo ${name} is up; sleep 600`, wait_seconds: 1 })}`
  const plays = {
    'Read this': `call read_file ${JSON.stringify({ path: letter })}\nthen\nsay It is read.`,
    'Serve it': `say I begin a server.\n${serve('one')}\nthen\n${serve('two')}\nthen\nsay It runs.`,
  }
  const service = await startModelService({ models: ['stand-in'], plays })
  onTestFinished(service.end)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  const { application, window } = await sitDown(pointer, place)
  const { page } = window
  await placeOf(page, { left: 0, top: 0, width: 1440, height: 960 })

  // The bytes are empty, so the sentence expected below can come from nowhere but the file at this
  // path.
  await pointer.attach(window, { path: letter, bytes: Buffer.alloc(0) })
  await page.getByText('letter.txt').first().waitFor()
  await say(pointer, window, 'Read this')
  await expect.poll(() => lastRow(window)).toContain('It is read.')
  // Looks anew at each call: the last text in the latest request that reached the service.
  const heard = () => service.asked().at(-1)!.heard!.said.at(-1)!.text
  expect(heard()).toBe('The port is free.')

  await say(pointer, window, 'Serve it')
  await window.approval.getByText('one is up').waitFor()
  // Said while the first command waits for leave, these words take the place of a yes or no. The
  // script then goes on to its second command, and the model gets the sentence itself.
  await say(pointer, window, 'Take the other one')
  await window.approval.getByText('two is up').waitFor()
  expect(heard()).toBe('Take the other one')
  await pointer.allow(window)
  await expect.poll(() => lastRow(window)).toContain('It runs.')
  // The last row is the closing sentence, so the row of the tools is the one before it.
  await expect.poll(async () => (await window.rows()).at(-2)).toMatch(/^tools: .*two is up.*Left running/)
  await page.screenshot({ path: pictureFile('a server that lives on') })

  await page.keyboard.press('Control+q')
  // Quitting asks first while a server runs. Cancel keeps the application open, which the rest of
  // the test needs.
  await pointer.press((await application.dialog('message')).getByRole('button', { name: 'Cancel' }))
  const stop = page.getByRole('button', { name: /^Stop: echo two/ })
  await window.button('Show side panel').click()
  await stop.waitFor()
  await page.screenshot({ path: pictureFile('a server that can be stopped') })
  await stop.click()
  // The button goes away with the server it stops.
  await stop.waitFor({ state: 'detached' })
})
