/** An agent program of another maker works in a conversation, as the person has set it. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { placeForTest } from '../helpers/forTest.ts'
import { keyboard } from '../helpers/hands.ts'
import { commandOf, killIfThere, until } from '../helpers/processes.ts'
import { lastRow, say, sitDown } from './steps.ts'

const standIn = fileURLToPath(new URL('../agentProgram/standIn.mjs', import.meta.url))

test('an agent program thinks with the chosen model, asks, is killed and goes on', async () => {
  const place = placeForTest()
  // A JSON array of strings is also a valid TOML array, so the paths need no quoting of their own.
  const command = JSON.stringify([process.execPath, standIn])
  // Written before the application starts, so the agent is already known when it first reads its
  // settings.
  writeFileSync(
    join(place.environment['RIDAVUZ_HOME']!, 'config.toml'),
    `provider = "ridavuz"\n\n[agents.stand-in]\nname = "Stand-in"\ncommand = ${command}\n`,
  )
  const { application, window } = await sitDown(keyboard, place)
  const { page } = window
  const dial = (name: string) => page.locator(`[data-agent-${name}]`)
  const programs = () => place.processes().filter((pid) => commandOf(pid).startsWith(`${process.execPath} ${standIn}`))

  await page.keyboard.press("Control+'")
  await page.getByRole('option').first().waitFor()
  await page.keyboard.type('stand-in')
  await page.keyboard.press('Enter')
  // The dial shows a value only once the program has told its settings, hence the polling.
  await expect.poll(() => dial('thought-level').textContent()).toBe('LOW')
  await dial('thought-level').press('Enter')
  await page.getByRole('menuitemradio', { name: 'HIGH' }).press('Enter')
  await expect.poll(() => dial('thought-level').textContent()).toBe('HIGH')

  await window.composer.fill('settings\nthink Hm.\nrun echo made > made.txt')
  await page.keyboard.press('Enter')
  await window.approval.getByText('echo made > made.txt').first().waitFor()
  await keyboard.allow(window)
  await window.idle()
  expect(readFileSync(join(place.folder, 'made.txt'), 'utf8')).toBe('made\n')
  // The program reports what it was given, so this proves that the choice of `HIGH` reached it and
  // not just the dial.
  expect((await window.rows()).join('\n')).toContain('quick high')

  await dial('model').press('Enter')
  await page.getByRole('menuitemradio', { name: 'DEEP' }).press('Enter')
  await expect.poll(() => dial('model').textContent()).toBe('DEEP')
  await say(keyboard, window, 'settings')
  // After the change of model the program reports no thought level: the one chosen before does not
  // carry over.
  await expect.poll(() => lastRow(window)).toContain('deep none')
  await window.idle()

  // Keeps the turn open, so that the program is killed in the middle of its work.
  await say(keyboard, window, 'wait')
  await window.working()
  await until('the program', () => programs().length > 0)
  for (const pid of programs()) killIfThere(pid)
  await expect.poll(async () => (await window.rows()).join('\n')).toContain('Stand-in has ended by itself')
  // The same conversation must go on after the loss, without a restart of the application.
  await say(keyboard, window, 'say Here again.')
  await expect.poll(() => lastRow(window)).toContain('Here again.')

  const engine = await application.engine()
  // SIGKILL leaves the Engine no chance to clean up, yet the program it started must not outlive
  // it.
  process.kill(engine.pid, 'SIGKILL')
  await expect.poll(programs).toEqual([])
  expect(await application.quit()).toBe(0)
})
