import { expect, onTestFinished, test } from 'vitest'
import { createEngines, token } from '#engine/testing/engines.ts'
import { broken, formulas } from '#renderer/content/math/testing/samples.ts'
import { drawn, refused } from '#renderer/content/mermaid/testing/samples.ts'
import { pictureFile, placeForTest, startForTest } from '../helpers/forTest.ts'
import { windowOf } from '../helpers/window.ts'

/** The long ones first, and none that takes a minute to arrive. */
const diagrams = Object.values({ ...drawn, ...refused })
  .filter(({ length }) => length < 6_000)
  .sort((one, other) => other.length - one.length)
  .map((source) => `\`\`\`mermaid\n${source}\n\`\`\``)

/** Each alone and in a line. */
const equations = [...formulas, ...broken]
  .filter((latex) => latex.length < 300 && !/^\s*$|[\\$\n]$/.test(latex))
  .map((latex) => `\\[${latex}\\]\n\nIn words, \\(${latex}\\) it is.`)

/** Each behind a line of its own, by which one can tell where one is. */
const reply = (sources: readonly string[], name: string) =>
  [...sources.map((source, at) => `${name} ${at + 1} looks like this:\n\n${source}`), `No more of ${name}.`].join(
    '\n\n',
  )

test.each([
  { what: 'diagrams', all: diagrams, first: 30, drawn: 'figure' },
  { what: 'formulas', all: equations, first: 100, drawn: '[data-math-block]' },
])('code becomes $what in a reply, and nobody loses the line that they read', async ({ what, all, first, drawn }) => {
  const engines = await createEngines()
  onTestFinished(engines.end)
  const engine = await engines.start()
  await engine.createThread({ title: 'Drawings' })
  const application = await startForTest(placeForTest(), {
    environment: { RIDAVUZ_ENGINE_URL: engine.url, RIDAVUZ_ENGINE_TOKEN: token },
  })
  const window = windowOf(application.page)
  const { page, transcript } = window
  await window.open('Drawings')
  const trouble: string[] = []
  page.on('pageerror', ({ message }) => trouble.push(message))
  page.on('request', (request) => {
    if (!request.url().startsWith('https://ridavuz.invalid/assets/')) trouble.push(request.url())
  })
  /** Of a reply: the person's message has all of them in one. */
  const line = (words: string) => transcript.getByText(words, { exact: true })
  const count = () => transcript.locator(drawn).count()
  const toEnd = () =>
    transcript.evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight)

  // Who follows stays at the end.
  await window.send(`quote ${JSON.stringify(reply(all.slice(0, first), 'Alpha'))}`)
  await line('No more of Alpha.').waitFor()
  await window.idle()
  await expect.poll(count).toBe(first)
  await expect.poll(toEnd).toBeLessThan(2)
  await page.screenshot({ path: pictureFile(`${what}, followed`) })

  // Who reads in the middle keeps the line at the top. The Engine is held meanwhile, so that much is still to come.
  await window.send(`dictate 15 ${JSON.stringify(reply(all.slice(first), 'Beta'))}`)
  await line('Beta 9 looks like this:').waitFor()
  process.kill(engine.pid, 'SIGSTOP')
  await transcript.hover()
  await page.mouse.wheel(0, -300)
  await expect.poll(toEnd).toBeGreaterThan(100)
  // What one sees above that line may still become a drawing, so nothing may be above it.
  const toTop = await transcript.evaluate((scroller) => {
    const top = scroller.getBoundingClientRect().top + 60
    const lines = [...scroller.querySelectorAll('p')].filter((line) => line.textContent.startsWith('Beta'))
    return Math.min(...lines.map((line) => line.getBoundingClientRect().top - top).filter((place) => place > 0))
  })
  await page.mouse.wheel(0, Math.floor(toTop) - 4)
  const places = await transcript.evaluateHandle(async (scroller) => {
    const frame = () => new Promise(requestAnimationFrame)
    const top = (line: Element) => Math.round(line.getBoundingClientRect().top)
    const lines = [...scroller.querySelectorAll('p')].filter((line) => line.textContent.startsWith('Beta'))
    const line = lines.find((each) => top(each) > top(scroller) + 60)!
    for (let last = Number.NaN, still = 0; still < 10; last = top(line), await frame()) {
      still = top(line) === last ? still + 1 : 0
    }
    const places = new Set([top(line)])
    void (async () => {
      while (await frame()) places.add(top(line))
    })()
    return places
  })
  await window.working()
  expect(await line('Beta 20 looks like this:').count()).toBe(0)
  const before = await count()
  process.kill(engine.pid, 'SIGCONT')
  await window.idle()
  await expect.poll(count).toBeGreaterThanOrEqual(before + 30)
  expect(await places.evaluate((places) => [...places])).toHaveLength(1)
  await page.screenshot({ path: pictureFile(`${what}, read`) })
  expect(trouble).toEqual([])
  expect(await application.quit()).toBe(0)
})
