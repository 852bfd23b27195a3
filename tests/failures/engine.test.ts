/*
 * Kills or halts the Engine's process under a running application and checks what the person sees
 * and what the next Engine knows. The tests take the process id from the application, send it a
 * signal, and wait for a ready Engine with another id or for the host to give up. At the end the
 * conversation is compared with the Engine then in charge, which shows a message lost or sent
 * twice.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Application } from '../helpers/application.ts'
import { isRunning, until } from '../helpers/processes.ts'
import { expectSaid, leavePicture, problemOf, sitDown, watchProblems, watchStatus } from './steps.ts'

/** Once the host has taken it into use: one that ends while it starts isn't lost, but started again. */
const engineAfter = (application: Application, pid: number) =>
  until('another Engine is ready', async () => {
    const engine = await application.engine()
    const state = await application.page.evaluate('ridavuz.state().then(({ engine }) => engine.state)')
    // Null makes `until` ask again. Both conditions are needed: the old id may still be reported
    // for a while, and a new process may not be ready yet. An id of 0 accepts whichever Engine is
    // ready.
    return engine.pid !== pid && state === 'ready' ? engine : null
  })

test('an Engine that is killed in the middle of a reply: its words stay, and Continue goes on', async () => {
  const { application, window, place } = await sitDown()
  const verses = Array.from(
    { length: 30 },
    (_, at) => `Verse ${at + 1} comes and goes by again, and again, and again\n`,
  )
  writeFileSync(join(place.folder, 'a poem'), verses.join(''))
  const first = await application.engine()
  const reply = window.transcript.getByRole('article', { name: 'Reply' }).first()

  await window.send('read @"a poem"')
  const status = await watchStatus(window)
  // The blank after the number keeps "Verse 20" from counting. The kill waits for this verse, so
  // it falls after words have arrived.
  await expect.poll(() => reply.textContent()).toContain('Verse 2 ')
  process.kill(first.pid, 'SIGKILL')
  await expect.poll(status).toContain('Reconnecting')
  expect(await reply.textContent()).toContain('Verse 2 ')

  await window.button('Continue').waitFor()
  await leavePicture(window, 'killed')
  // The pattern takes verses 1 and 2 alone, not 10 or 21. Finding each once shows that
  // reconnecting didn't repeat the words already there.
  expect((await reply.innerText()).match(/Verse [12] /g)).toEqual(['Verse 1 ', 'Verse 2 '])
  expect(await window.page.getByText('Reconnecting').count()).toBe(0)
  await window.button('Continue').click()
  await expectSaid(window, await engineAfter(application, first.pid), ['read @"a poem"', 'Continue'])
})

test('an Engine that is killed three times in a minute: the conversation stays, with the reason and a way back', async () => {
  const { application, window } = await sitDown()
  await window.talk('list')
  const rows = await window.rows()
  await window.composer.fill('list .')

  let pid = 0
  for (let kills = 0; kills < 3; kills++) {
    // The first round takes the Engine that runs, the later ones wait for its successor, so three
    // different processes are killed and not one of them thrice.
    pid = (await engineAfter(application, pid)).pid
    process.kill(pid, 'SIGKILL')
  }
  await window.button('Try again').waitFor()
  await leavePicture(window, 'given up')
  const notice = window.page.getByRole('status').filter({ has: window.button('Try again') })
  expect(await notice.textContent()).toMatch(/^Disconnected.*stopp/)
  expect(await window.page.getByText('Reconnecting').count()).toBe(0)
  expect(await window.rows()).toEqual(rows)
  expect(await window.session('list').count()).toBeGreaterThan(0)

  // Listens before the click, since the page could otherwise have loaded before anybody waits for
  // it.
  const loaded = window.page.waitForEvent('load')
  await window.button('Try again').click()
  await loaded
  await window.transcript.waitFor()
  await expect.poll(window.rows).toEqual(rows)
  // The draft written before the kills must outlive the reload as well, and is then sent to show
  // that the conversation goes on.
  await expect.poll(window.draft).toBe('list .')
  await window.talk('list .')
  expect(await notice.count()).toBe(0)
  await expectSaid(window, await application.engine(), ['list', 'list .'])
})

test('an Engine that stands still when a message is sent: the next one gets it, once, and nobody is worried', async () => {
  const { application, window } = await sitDown()
  await window.talk('list')
  // Watches from before the halt, so that a problem shown for just a moment is caught too.
  const problems = await watchProblems(window)
  const { pid } = await application.engine()

  // The process still exists but answers nothing, so its end can't be what gives the trouble away:
  // the host has to notice the silence and end it itself, for which the test allows a minute.
  process.kill(pid, 'SIGSTOP')
  await window.composer.fill('list .')
  await window.button('Send').click()
  await window.page.getByRole('group', { name: 'What is happening' }).getByText('Reconnecting').waitFor()
  await leavePicture(window, 'standing still')
  await until('the host has ended it', () => !isRunning(pid), 60_000)

  // The message went out while nobody answered. It must stand in the new Engine's conversation
  // exactly once, neither lost nor sent again on top.
  await expectSaid(window, await engineAfter(application, pid), ['list', 'list .'])
  await window.answered()
  expect(await window.draft()).toBe('')
  expect(await problems()).toEqual([])
  expect(await problemOf(window).count()).toBe(0)
})
