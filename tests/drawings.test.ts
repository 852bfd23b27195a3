/*
 * Sends Mermaid samples through an Engine of the test's own as two long replies, and measures
 * where the transcript stands while they turn into drawings. The first reply, Alpha, is followed
 * at the end. The second, Beta, is read from the middle: the Engine process is halted with a
 * signal, the reader scrolls up, a line's position is recorded in the page at each frame, and then
 * the Engine goes on. Errors and foreign requests of the page are gathered from before the first
 * reply and must be none at the end.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createEngines, token } from '#engine/testing/engines.ts'
import { drawn, refused } from '#renderer/content/mermaid/testing/samples.ts'
import { pictureFile, placeForTest, startForTest } from './helpers/forTest.ts'
import { windowOf } from './helpers/window.ts'

/** The long ones first, and none that takes a minute to arrive. */
const diagrams = Object.values({ ...drawn, ...refused })
  .filter(({ length }) => length < 6_000)
  .sort((one, other) => other.length - one.length)

/** Each behind a line of its own, by which one can tell where one is. */
const reply = (sources: readonly string[], name: string) =>
  [
    ...sources.map((source, at) => `${name} ${at + 1} looks like this:\n\n\`\`\`mermaid\n${source}\n\`\`\``),
    `No more of ${name}.`,
  ].join('\n\n')

test('code becomes drawings at the end of a reply, and nobody loses the line that they read', async () => {
  const engines = await createEngines()
  onTestFinished(engines.end)
  const engine = await engines.start()
  await engine.createThread({ title: 'Drawings' })
  // Points the application at the Engine started above, whose process id the test needs in order
  // to halt it.
  const application = await startForTest(placeForTest(), {
    environment: { RIDAVUZ_ENGINE_URL: engine.url, RIDAVUZ_ENGINE_TOKEN: token },
  })
  const window = windowOf(application.page)
  const { page, transcript } = window
  await window.open('Drawings')
  const trouble: string[] = []
  page.on('pageerror', ({ message }) => trouble.push(message))
  // Drawing must not fetch anything from elsewhere, so a request outside the application's own
  // assets counts as trouble.
  page.on('request', (request) => {
    if (!request.url().startsWith('https://ridavuz.invalid/assets/')) trouble.push(request.url())
  })
  /** Of a reply: the person's message has all of them in one. */
  const line = (words: string) => transcript.getByText(words, { exact: true })
  // Pixels still hidden below: a height of 3000 scrolled to 2400 in a view of 600 gives 0.
  // Positions may be fractions, so being at the end is tested as less than 2.
  const toEnd = () =>
    transcript.evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight)

  // Who follows stays at the end.
  await window.send(`quote ${JSON.stringify(reply(diagrams.slice(0, 30), 'Alpha'))}`)
  await line('No more of Alpha.').waitFor()
  await window.idle()
  // The first thirty sources went into Alpha, and each has to become a figure, including those
  // that Mermaid refuses.
  await expect.poll(() => transcript.getByRole('figure').count()).toBe(30)
  await expect.poll(toEnd).toBeLessThan(2)
  await page.screenshot({ path: pictureFile('drawings, followed') })

  // Who reads in the middle keeps the line at the top. The Engine is held meanwhile, so that much is still to come.
  await window.send(`dictate 15 ${JSON.stringify(reply(diagrams.slice(30), 'Beta'))}`)
  await line('Beta 9 looks like this:').waitFor()
  // SIGSTOP halts the process without ending it, so the reply stays unfinished while the reader
  // scrolls and a line is chosen.
  process.kill(engine.pid, 'SIGSTOP')
  await transcript.hover()
  await page.mouse.wheel(0, -300)
  // Waits until the view has really left the end, so that the reader no longer counts as
  // following.
  await expect.poll(toEnd).toBeGreaterThan(100)
  // A handle leaves the Set in the page, where the loop below keeps adding to it after this call
  // has returned; the test reads it at the end.
  const places = await transcript.evaluateHandle(async (scroller) => {
    const frame = () => new Promise(requestAnimationFrame)
    const top = (line: Element) => Math.round(line.getBoundingClientRect().top)
    const lines = [...scroller.querySelectorAll('p')].filter((line) => line.textContent.startsWith('Beta'))
    // Takes the first Beta line more than 60 pixels below the top edge: with the edge at 50, a
    // line at 90 is passed over and one at 400 is taken.
    const line = lines.find((each) => top(each) > top(scroller) + 60)!
    // Waits until the line has stood still for ten frames in a row, and a move starts the count
    // again. NaN equals nothing, so the first look counts as a move.
    for (let last = Number.NaN, still = 0; still < 10; last = top(line), await frame()) {
      still = top(line) === last ? still + 1 : 0
    }
    const places = new Set([top(line)])
    void (async () => {
      // A frame resolves to its timestamp, which is truthy, so this runs for as long as the page
      // lives. It isn't awaited, or the handle would never be returned.
      while (await frame()) places.add(top(line))
    })()
    return places
  })
  await window.working()
  // Makes sure that much is still to come; with a finished reply the test would prove nothing.
  expect(await line('Beta 20 looks like this:').count()).toBe(0)
  const figures = await transcript.getByRole('figure').count()
  process.kill(engine.pid, 'SIGCONT')
  await window.idle()
  await expect.poll(() => transcript.getByRole('figure').count()).toBeGreaterThanOrEqual(figures + 30)
  // A single shift of a pixel, even for one frame, would leave a second place in the set.
  expect(await places.evaluate((places) => [...places])).toHaveLength(1)
  await page.screenshot({ path: pictureFile('drawings, read') })
  expect(trouble).toEqual([])
  expect(await application.quit()).toBe(0)
})
