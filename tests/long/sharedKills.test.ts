/*
 * Lets two people write into one shared conversation while the platform and the cloud computer are
 * killed in turn, and then compares what each of them sees. Both writers and the killer run side
 * by side, joined by one countdown: when it reaches zero, the writers finish their last message
 * and stop. Each writer returns what was said, and those lists are held against the rows once
 * every reply has either ended or been marked as stopped.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { pause, systemClock } from '#core/clock.ts'
import { signIn, withPlatform } from '../helpers/account.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { type PlatformProgram, shareConversation, startPlatformProgram } from '../helpers/platform.ts'
import { killIfThere, until } from '../helpers/processes.ts'
import { type MainWindow, windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'

const kills = 20
const patienceMs = 120_000

/** Somebody with an application of their own, in the conversation that they share. */
async function sitDown(name: string, platform: PlatformProgram, title: string) {
  const place = placeForTest()
  const environment = { ...withPlatform(place, platform.url), ...platform.environment }
  const { page } = await startForTest(place, { environment })
  // All of the conversation is drawn.
  await page.setViewportSize({ width: 1200, height: 12_000 })
  await signIn(page, place, name)
  const window = windowOf(page)
  await window.open(title)
  return window
}

/** Sends again what has come back. */
async function isThere({ page, composer, draft, rows }: MainWindow, words: string) {
  // Looks for the message before sending, so one that has arrived isn't sent twice. The first
  // sending happens here too, as write only fills the composer. Enter is pressed only when no
  // sending is under way and the draft is exactly these words.
  if ((await rows()).some((row) => row.includes(words))) return true
  const isFree = (await page.locator('[data-composer]:not([data-sending])').count()) > 0
  if (isFree && (await draft()) === words) await composer.press('Enter')
  return false
}

/** The next message comes once the last one stands there. */
async function write(window: MainWindow, name: string, isOver: () => boolean) {
  const said: string[] = []
  // Looked at between messages only, so the last one begun is still waited for and belongs to the
  // list.
  while (!isOver()) {
    const words = `${name} says ${said.length + 1}.`
    said.push(words)
    await window.composer.fill(words)
    await until(`"${words}" stands there`, () => isThere(window, words), patienceMs)
  }
  return said
}

/** The messages as whoever wrote them sees them, and how each reply has ended. */
async function read(window: MainWindow) {
  const rows = (await window.rows()).filter((row) => /^(person|reply|stopped): /.test(row))
  // In the other person's window the author's name stands right before the text. "person: BenBen
  // says 3." becomes "person: Ben says 3.", while one's own rows have no doubled name and stay as
  // they are. Only then can the two windows be compared.
  return rows.map((row) => row.replace(/^person: (\w+)(?=\1 says)/, 'person: '))
}

test('two people write while platform and cloud computer are killed: each message is there once, in one order, and what was cut says so', async () => {
  const service = await startModelService({ plays: { says: 'pace 30\nlong 30' } })
  onTestFinished(service.end)
  const home = placeForTest().environment['RIDAVUZ_HOME']!
  nameInSettings(home, service, ['chat'])
  const platform = await startPlatformProgram({ settings: join(home, 'config.toml') })
  onTestFinished(async ({ task }) => {
    await platform.end()
    if (task.result?.state === 'fail') console.error(platform.output())
  })
  await shareConversation(platform, 'Harbour')
  const ada = await sitDown('Ada', platform, 'Harbour')
  const ben = await sitDown('Ben', platform, 'Harbour')

  let left = kills
  const isOver = () => left === 0
  async function kill() {
    // Each round waits for a request to the model that is newer than the last kill, so that there
    // is work to cut off. The count is taken again after the pause, or requests that came during
    // it would set off the next round at once.
    for (let heard = 0; left > 0; left--) {
      await until('the agent is at work', () => service.asked().length > heard, patienceMs)
      await pause(systemClock, Math.random() * 2_000)
      heard = service.asked().length
      // From 20 down to 1, even numbers hit the cloud computer and odd ones the platform: ten
      // kills each.
      if (left % 2) await platform.kill()
      else killIfThere(await platform.computer())
    }
  }
  const [adas, bens] = await Promise.all([write(ada, 'Ada', isOver), write(ben, 'Ben', isOver), kill()])

  // Cuts the conversation at each message and keeps the parts that have neither a reply running to
  // its last word, word29, nor a note that it stopped early.
  const unanswered = async () =>
    (await read(ada))
      .join('\n')
      .split(/^person: /m)
      .slice(1)
      .filter((part) => !/ word29$|^stopped: This reply stopped early\./m.test(part))
  await expect.poll(unanswered, { timeout: patienceMs }).toEqual([])
  const rows = await read(ada)
  await expect.poll(() => read(ben)).toEqual(rows)
  const said = rows.flatMap((row) => (row.startsWith('person: ') ? row.slice('person: '.length) : []))
  // Whole lists are compared, so a message that is lost, doubled or out of order fails here.
  expect(said.filter((words) => words.startsWith('Ada'))).toEqual(adas)
  expect(said.filter((words) => !words.startsWith('Ada'))).toEqual(bens)
  expect(rows.some((row) => row.startsWith('stopped: '))).toBe(true)
  // What was heard piece by piece is what whoever comes later is told.
  await ben.reload()
  await expect.poll(() => read(ben)).toEqual(rows)
}, 600_000)
