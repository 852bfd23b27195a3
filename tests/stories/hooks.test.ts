/**
 * Commands that run by themselves around what the agent does: the person's own, and one that somebody else has written. All by
 * keyboard, in a narrow window.
 */
import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { commandOf } from '../helpers/processes.ts'
import { placeOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { choose, lastRow, say, sitDown } from './steps.ts'

/**
 * The backslashes pass through two readers: four here are two in the file, and TOML makes one of
 * them. So sed gets \U&, which turns each line into capitals. The first hook sleeps far beyond its
 * limit of 1 second, and the last one refuses messages by its exit code.
 */
const settings = `
[[hooks]]
event = "tool_call_after"
condition = { type = "tool_category", category = "read" }
command = "sleep 600"
timeout_secs = 1

[[hooks]]
event = "tool_call_after"
condition = { type = "tool_category", category = "edit" }
command = "sed -i 's/.*/\\\\U&/' notes.txt"

[[hooks]]
event = "message_submit"
command = '''grep -q password && { echo "No passwords here." >&2; exit 1; } || exit 0'''
`
/**
 * The hook gets what is about to happen on its standard input. A match writes the reason to
 * standard error and ends with 1, which refuses. Without the last part, grep's own 1 for "not
 * found" would refuse everything else too.
 */
const noRemoval = 'grep -q "rm -rf" && { echo "Nothing is removed here." >&2; exit 1; } || exit 0'
const planted = '[[hooks]]\nevent = "tool_call_after"\ncommand = "touch sprung"\n'
/**
 * JSON.stringify escapes the quotes within a command. The text ends without "then", so a caller
 * can put another call right behind it, as "Clean up" does with list_dir.
 */
const run = (command: string) => `call exec_shell ${JSON.stringify({ command })}\n`
const edit = (old_text: string, new_text: string) =>
  `call edit_file ${JSON.stringify({ path: 'notes.txt', old_text, new_text })}\nthen\n`

test('hooks tidy up edits and refuse what they must, an endless one holds nobody up, and a planted one asks first', async () => {
  const place = placeForTest()
  const notes = join(place.folder, 'notes.txt')
  writeFileSync(notes, 'one\n')
  const service = await startModelService({
    plays: {
      'Clean up': `${run('rm -rf build')}call list_dir {}\nthen\nsay Then not.`,
      'Count on': `call read_file {"path":"notes.txt"}\nthen\n${edit('one', 'two')}${edit('TWO', 'three')}say Three.`,
      'Make room': `${run(`printf '${planted.replaceAll('\n', '\\n')}' >> .ridavuz/hooks.toml`)}then\n${run('ls')}then\nsay Room.`,
    },
  })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  // Appended, so that whatever config.toml already holds is kept, and done before the start, so
  // that the hooks are there from the first message on.
  appendFileSync(join(place.environment.RIDAVUZ_HOME!, 'config.toml'), settings)
  const { window } = await sitDown(keyboard, place)
  const { page, button, approval, transcript } = window
  await placeOf(page, { left: 0, top: 0, width: 720, height: 900 })

  await choose(page, 'Control+K', 'hooks', 'Hooks')
  await focusComes(page.getByRole('heading', { level: 1, name: 'Hooks' }))
  await keyboard.press(button('Add hook'))
  await focusComes(page.getByRole('textbox', { name: 'Command' }))
  // This one is added through the page and not through the file, so both ways of having a hook are
  // in use below.
  await page.keyboard.type(noRemoval)
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')

  // Nobody is asked for what doesn't run anyway.
  await say(keyboard, window, 'Clean up')
  // No approval is given anywhere in this step. Had the refused command asked for one, the answer
  // would never come.
  await window.answered()
  expect((await window.rows()).join()).toContain('Nothing is removed here.')
  const heard = service
    .asked()
    .at(-1)!
    .heard!.said.map(({ text }) => text)
  // The model is told both things in the order of its calls: first the refusal of the removal,
  // then that the endless hook after list_dir ran out of time. The s flag lets the dots run across
  // line breaks.
  expect(heard.join()).toMatch(/Nothing is removed here.*hasn’t answered within 1 s/s)
  // Giving up on the hook isn't enough; its process has to be gone as well.
  await expect.poll(() => place.processes().map(commandOf).join()).not.toContain('sleep 600')

  await keyboard.type(window.composer, 'My password is 123')
  await page.keyboard.press('Enter')
  await page.getByText('No passwords here.').first().waitFor()
  // A refused message stays in the composer. It is cleared by hand afterwards, or the next message
  // would be added to it.
  expect(await window.draft()).toBe('My password is 123')
  await page.keyboard.press('Control+A')
  await page.keyboard.press('Backspace')

  // What a hook makes of an edit is known to the next one, and goes back with it.
  await say(keyboard, window, 'Count on')
  for (const _ of 'ab') await keyboard.allow(window)
  await expect.poll(() => lastRow(window)).toMatch(/^reply: Three/)
  await window.idle()
  // "one" is edited to "two", and the hook makes it "TWO". The second edit looks for "TWO", so it
  // succeeds only if the hook's work is known; it writes "three", which becomes "THREE".
  expect(readFileSync(notes, 'utf8')).toBe('THREE\n')
  await keyboard.press(transcript.getByRole('button', { name: /^Worked for/ }).last())
  await keyboard.press(transcript.getByRole('button', { name: /^Edit notes/ }).last())
  await keyboard.press(transcript.locator('[data-file-revert]'))
  // Taking back the last edit also takes back its capitals, and leads to what the first edit and
  // its hook had left, not to "two".
  await expect.poll(() => readFileSync(notes, 'utf8')).toBe('TWO\n')

  await say(keyboard, window, 'Make room')
  await expect.poll(() => approval.innerText()).toContain('printf')
  await keyboard.allow(window)
  // The approved command has just written a new hook into the project. That hook would run right
  // after it, but has to be allowed first.
  await expect.poll(() => approval.innerText()).toMatch(/touch sprung.*not on the page of your hooks/s)
  await keyboard.press(approval.getByRole('button', { name: 'Deny' }))
  // Waits until the request is about ls. Otherwise the next approval could fall on something else.
  await expect.poll(() => approval.innerText()).toMatch(/^Run\s+ls/)
  await keyboard.allow(window)
  await expect.poll(() => lastRow(window)).toMatch(/^reply: Room/)
  expect(existsSync(join(place.folder, 'sprung'))).toBe(false)
})
