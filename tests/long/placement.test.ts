/*
 * Moves a conversation between a computer and the cloud and checks that nothing is lost, doubled
 * or left halfway. The first test works through the Engine's requests: it starts a move, kills the
 * Engine and stops the platform at random moments, starts both again and repeats until the move is
 * done. The second goes through the window by keyboard, with an approval, a waiting message and a
 * draft open at once, and follows them to the cloud and back.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { pause, systemClock } from '#core/clock.ts'
import { signIn, withPlatform } from '../helpers/account.ts'
import { cloudOf } from '../helpers/cloud.ts'
import { placeForTest } from '../helpers/forTest.ts'
import { keyboard } from '../helpers/hands.ts'
import { killIfThere, until } from '../helpers/processes.ts'
import { placementOf, twoPlaces } from '../helpers/twoPlaces.ts'
import { choose, say, sitDown } from '../stories/steps.ts'

test('whoever is killed while a conversation moves, it lives in one place, and goes on there', async () => {
  const places = await twoPlaces()
  const { cloud, project, environment, startAgain, startCloud } = places
  let { engine, first: platform } = places
  const thread = await engine.begin(project)
  await engine.say(thread, 'list')
  await engine.events(thread, ({ event }) => event === 'turn.completed')
  // Asks both sides for their threads. It reads the variable engine when called, as isDone does,
  // so after a restart it speaks to the new Engine and not to the killed one.
  const where = async () => ({
    here: (await engine.threads()).map(({ id }) => id),
    there: (await cloud('GET', '/v1/threads/summary')).map(({ id }: { id: string }) => id),
  })
  for (const target of ['cloud', 'this-mac', 'cloud', 'this-mac', 'cloud', 'this-mac']) {
    const to = target === 'cloud' ? { kind: target, environment_id: environment } : { kind: target }
    const isDone = async () =>
      (await placementOf({ engine }, thread))?.state === (target === 'cloud' ? 'moved' : 'home')
    // An interrupted move may end undone, so it is asked for again, up to five times. The number
    // in operation_key sets each try for this target apart from the one before.
    for (let tries = 0; !(await isDone()); tries++) {
      expect(tries).toBeLessThan(5)
      await engine.request('POST', '/v1/placements', { thread_id: thread, to, operation_key: `${target} ${tries}` })
      // The random pauses let the kill fall before, during or after the move, and the platform
      // stop up to a second later.
      await pause(systemClock, Math.random() * 2000)
      killIfThere(engine.pid)
      await pause(systemClock, Math.random() * 1000)
      await platform.stop()
      platform = await startCloud()
      engine = await startAgain()
      // Done or undone, but nothing in between.
      await until('it has settled', async () => (await placementOf({ engine }, thread))?.state !== 'moving', 60_000)
    }
    const [here, there] = target === 'cloud' ? [[], [thread]] : [[thread], []]
    // Exact lists on both sides: a thread that stood in both places, or in neither, would fail
    // here.
    expect(await where()).toEqual({ here, there })
  }
  await engine.say(thread, 'list')
  const { items } = await engine.thread(thread)
  // One message from before the six moves and one from after them: a copy made on the way would
  // show as a third.
  expect(items.filter(({ kind }) => kind === 'user_message').map(({ detail }) => detail)).toEqual(['list', 'list'])
}, 300_000)

test('by keyboard alone a session goes to the cloud and back, with what waits there and what is being written', async () => {
  const place = placeForTest()
  const { url } = await (await cloudOf(place)).start()
  const git = (...args: string[]) => execFileSync('git', args, { cwd: place.folder })
  git('init', '--quiet')
  // Name and address are given on the command line so that the commit doesn't depend on the
  // machine's git settings. The folder has nothing staged, hence --allow-empty.
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@ridavuz.test', 'commit', '--quiet', '--allow-empty', '-m', 'First')
  const { application, window } = await sitDown(keyboard, place, { environment: withPlatform(place, url) })
  const { page } = window
  await signIn(page, place, 'Ada')
  async function move(words: string) {
    await choose(page, 'Control+K', words)
    await keyboard.press(page.locator('[data-placement-go]:not([disabled])'))
  }
  await say(keyboard, window, 'run sleep 600')
  await window.approval.waitFor()
  // Sent while the approval is still open, this message has to wait its turn. With the
  // half-written words below, three unfinished things are there when the move begins.
  await say(keyboard, window, 'waits', 'Control+Enter')
  await keyboard.type(window.composer, 'half a word')
  await move('Continue session in the cloud')
  await page.locator('[data-placement-state="moved"]').waitFor({ timeout: 60_000 })
  // The waiting message comes back into the draft, ahead of the unfinished words and parted from
  // them by an empty line. The rows checked below show that it wasn't sent on the way.
  await expect.poll(window.draft).toBe('waits\n\nhalf a word')
  await window.approval.getByText('sleep 600').waitFor()
  expect((await window.rows()).filter((row) => row.startsWith('person:'))).toEqual(['person: run sleep 600'])
  await keyboard.press(window.button('Deny'))
  await window.answered()
  await move('Bring session back to this computer')
  await page.locator('[data-placement-home]').waitFor({ timeout: 60_000 })
  await expect.poll(window.draft).toBe('waits\n\nhalf a word')
  // Types nothing, so the draft stays as it is. The Enter below goes to whatever holds the focus,
  // which has to be the composer.
  await keyboard.type(window.composer, '')
  await page.keyboard.press('Enter')
  await window.answered()
  expect(await application.quit()).toBe(0)
}, 240_000)
