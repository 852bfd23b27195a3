/** Commands that run by themselves around what the agent does: the person's own, and one that somebody else has written. */
import { appendFileSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest } from '../helpers/forTest.ts'
import { pointer } from '../helpers/hands.ts'
import { commandOf } from '../helpers/processes.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { lastRow, sitDown } from './steps.ts'

const settings = `
[[hooks]]
event = "tool_call_after"
condition = { type = "tool_category", category = "read" }
command = "sleep 600"
timeout_secs = 1

[[hooks]]
event = "message_submit"
command = '''grep -q password && { echo "No passwords here." >&2; exit 1; } || exit 0'''
`
const noRemoval = 'grep -q "rm -rf" && { echo "Nothing is removed here." >&2; exit 1; } || exit 0'
const planted = '[[hooks]]\nevent = "tool_call_after"\ncommand = "touch sprung"\n'
const run = (command: string) => `call exec_shell ${JSON.stringify({ command })}\n`

test('hooks refuse a command and a message, an endless one holds nobody up, and a planted one asks before it runs', async () => {
  const place = placeForTest()
  const service = await startModelService({
    plays: {
      'Clean up': `${run('rm -rf build')}call list_dir {}\nthen\nsay Then not.`,
      'Make room': `${run(`printf '${planted.replaceAll('\n', '\\n')}' >> .ridavuz/hooks.toml`)}then\n${run('ls')}then\nsay Room.`,
    },
  })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  appendFileSync(join(place.environment.RIDAVUZ_HOME!, 'config.toml'), settings)
  const { window } = await sitDown(pointer, place)
  const { page, button, approval } = window

  await button('Plugins').click()
  await page.getByRole('tab', { name: 'Hooks' }).click()
  await button('Add hook').click()
  await page.getByRole('textbox', { name: 'Command' }).fill(noRemoval)
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')

  // Nobody is asked for what doesn't run anyway.
  await window.send('Clean up')
  await window.answered()
  expect((await window.rows()).join()).toContain('Nothing is removed here.')
  const heard = service
    .asked()
    .at(-1)!
    .heard!.said.map(({ text }) => text)
  expect(heard.join()).toMatch(/Nothing is removed here.*hasn’t answered within 1 s/s)
  expect(place.processes().map(commandOf).join()).not.toContain('sleep 600')

  await window.composer.fill('My password is 123')
  await page.keyboard.press('Enter')
  await page.getByText('No passwords here.').first().waitFor()
  expect(await window.draft()).toBe('My password is 123')

  await window.send('Make room')
  await expect.poll(() => approval.innerText()).toContain('printf')
  await button('Allow once').click()
  await expect.poll(() => approval.innerText()).toMatch(/touch sprung.*Somebody else than you/s)
  await button('Deny').click()
  await expect.poll(() => approval.innerText()).toMatch(/^Run\s+ls/)
  await button('Allow once').click()
  await expect.poll(() => lastRow(window)).toMatch(/^reply: Room/)
  expect(existsSync(join(place.folder, 'sprung'))).toBe(false)
})
