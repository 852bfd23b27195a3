import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Application } from '../helpers/application.ts'
import { placeForTest } from '../helpers/forTest.ts'
import { bothHands, type Hands } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { type MainWindow, windowOf } from '../helpers/window.ts'
import { goTo, lastRow, openProject, say, sitDown } from './steps.ts'

/** The agent reads these out, in some four seconds. Each line says where it belongs. */
const poems = ['spring', 'summer', 'autumn', 'winter']
const poem = (name: string) =>
  Array.from(
    { length: 15 },
    (_, at) => `${name}-${at + 1} comes and goes, and we look after it, until it comes by again\n`,
  ).join('')
const versesIn = (text: string) => text.match(/(spring|summer|autumn|winter)-\d+/g) ?? []

async function beginReading(hands: Hands, window: MainWindow, name: string) {
  await say(hands, window, `read ${name}`)
  await expect.poll(() => lastRow(window)).toContain(`${name}-1 `)
}

/** Once the turn is over, the window shows all that the Engine has of the conversation, and nothing twice. */
async function expectWhole(application: Application, window: MainWindow, said: string[]) {
  const engine = await application.engine()
  const { id } = await until('the turn is over', async () => {
    const [thread] = await engine.threads().catch(() => [])
    return thread?.latest_turn_status !== 'in_progress' ? thread : null
  })
  const messages = (await engine.thread(id)).items.flatMap(({ kind, detail = '' }) => {
    if (kind === 'user_message') return `person: ${detail}`
    return kind === 'agent_message' ? `reply: ${versesIn(detail)}` : []
  })
  expect(messages.filter((row) => row.startsWith('person:'))).toEqual(said.map((name) => `person: read ${name}`))
  await window.idle()

  // Only what is near the view is drawn: a view as high as this has all of it.
  const browser = await window.page.context().newCDPSession(window.page)
  await browser.send('Emulation.setDeviceMetricsOverride', {
    width: 0,
    height: 4000,
    deviceScaleFactor: 0,
    mobile: false,
  })
  const shown = async () =>
    (await window.rows()).flatMap((row) => {
      if (row.startsWith('person:')) return row
      return row.startsWith('reply:') ? `reply: ${versesIn(row)}` : []
    })
  await expect.poll(shown).toEqual(messages)
  await browser.send('Emulation.clearDeviceMetricsOverride')
  return messages.at(-1)
}

/** Waits until the transcript has come to rest, and from then on notes every place that the first reply has. */
const watchPlace = ({ transcript }: MainWindow) =>
  transcript.evaluateHandle(async (scroller) => {
    const frame = () => new Promise(requestAnimationFrame)
    const place = () => Math.round(scroller.querySelector('article[aria-label="Reply"]')!.getBoundingClientRect().top)
    for (let last = Number.NaN, still = 0; still < 10; last = place(), await frame()) {
      still = place() === last ? still + 1 : 0
    }
    const places = new Set([place()])
    void (async () => {
      while (await frame()) if (!scroller.hasAttribute('data-following')) places.add(place())
    })()
    return places
  })

const distanceToEnd = ({ transcript }: MainWindow) =>
  transcript.evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight)

test.each(bothHands)(
  'whatever happens while a reply streams, the transcript is whole afterwards, $name',
  async (hands) => {
    const place = placeForTest()
    for (const name of poems) writeFileSync(join(place.folder, name), poem(name))
    const { application, window } = await sitDown(hands, place)
    const whole = (name: string) => `reply: ${versesIn(poem(name))}`

    // The page is reloaded.
    await beginReading(hands, window, 'spring')
    await window.reload()
    expect(await expectWhole(application, window, poems.slice(0, 1))).toBe(whole('spring'))

    // The person reads above. The Engine is held meanwhile, so that most of the reply is still to come however slow they are.
    const engine = await application.engine()
    await beginReading(hands, window, 'summer')
    process.kill(engine.pid, 'SIGSTOP')
    await hands.leafBack(window)
    await expect.poll(() => distanceToEnd(window)).toBeGreaterThan(100)
    const places = await watchPlace(window)
    const distance = await distanceToEnd(window)
    process.kill(engine.pid, 'SIGCONT')
    await window.idle()
    expect(await distanceToEnd(window), 'the reply has grown below').toBeGreaterThan(distance + 100)
    expect(await places.evaluate((places) => [...places]), 'what they read has stayed').toHaveLength(1)
    await hands.toEnd(window)
    await expect.poll(() => distanceToEnd(window)).toBeLessThan(2)
    expect(await expectWhole(application, window, poems.slice(0, 2))).toBe(whole('summer'))

    // The Engine is killed. What it had said stays, and the next one goes on from there.
    await beginReading(hands, window, 'autumn')
    process.kill(engine.pid, 'SIGKILL')
    await until('another Engine', async () => (await application.engine()).pid !== engine.pid)
    expect(await expectWhole(application, window, poems.slice(0, 3))).toMatch(/^reply: autumn-1/)

    // The window is closed, and the conversation opened in another one. Without that, the application would end.
    const other = windowOf(await application.openWindow(window.page))
    await other.composer.waitFor()
    await window.page.bringToFront()
    await beginReading(hands, window, 'winter')
    await application.closeWindow(window.page)
    await until('it has closed', () => window.page.isClosed())
    await openProject(hands, application, other)
    await goTo(hands, other, 'read spring')
    expect(await expectWhole(application, other, poems)).toBe(whole('winter'))
    expect(await application.quit()).toBe(0)
  },
)
