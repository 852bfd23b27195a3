/** One review in two windows: what is said and seen in one of them counts in both, and reaches the agent once. */
import { execFileSync } from 'node:child_process'
import { expect, onTestFinished, test } from 'vitest'
import { sitDown } from '../failures/steps.ts'
import { startEngine } from '../helpers/engine.ts'
import { placeForTest } from '../helpers/forTest.ts'
import { pointer } from '../helpers/hands.ts'
import { type MainWindow, placeOf, windowOf } from '../helpers/window.ts'
import { startProxy } from '../proxy/proxy.ts'
import { goTo, openProject, say } from './steps.ts'

/**
 * Each locator looks up its element at the moment it is used, so this can be built before the
 * review is open. All of them belong to the one page passed in, which keeps the two windows apart.
 */
function reviewOf({ page }: MainWindow) {
  const pane = page.getByRole('region', { name: 'Review' })
  const seen = (path: string) => pane.getByRole('checkbox', { name: `Viewed: ${path}` })
  return {
    seen,
    async open(path: string) {
      await page.bringToFront()
      await page.keyboard.press('Control+Shift+G')
      await pane.getByRole('button', { name: path }).first().click()
      await page.getByRole('textbox', { name: `Changes in ${path}` }).waitFor()
    },
    /** All but the press that keeps it. */
    async write(line: number, words: string) {
      await page.bringToFront()
      await page
        .locator('[data-review-editor] .cm-line')
        .nth(line - 1)
        .hover()
      await page.getByRole('button', { name: `Comment on line ${line}`, exact: true }).click()
      await page.getByRole('textbox', { name: 'Comment', exact: true }).fill(words)
    },
    keep: () => page.getByRole('button', { name: 'Add comment' }).click(),
    send: (count: number) => page.getByRole('button', { name: `Send ${count} comments` }),
    viewed: (count: string) => pane.getByText(`${count} viewed`),
    problem: pane.getByRole('alert'),
  }
}

test('two windows write in one review at the same time, and the agent hears all of it once', async () => {
  const place = placeForTest()
  execFileSync('git', ['init', '--quiet'], { cwd: place.folder, env: { ...process.env, ...place.environment } })
  const engine = await startEngine(place, place.folder)
  // The application talks to the engine through this proxy, so that answers can be cut later. The
  // test's own `engine.threads()` goes to the engine itself and isn't affected by a cut.
  const proxy = await startProxy(engine.endpoint)
  onTestFinished(proxy.stop)
  proxy.calm()
  const { application, window } = await sitDown(place, {
    environment: { RIDAVUZ_ENGINE_URL: proxy.url, RIDAVUZ_ENGINE_TOKEN: engine.token },
  })
  // Two turns, one file each. They are also the first two user messages that the count at the end
  // includes.
  for (const words of ['run seq 3 > notes.md', 'run seq 3 > plan.md']) {
    await say(pointer, window, words)
    await pointer.allow(window)
    await window.answered()
  }
  const other = windowOf(await application.openWindow(window.page))
  await placeOf(window.page, { left: 0, top: 30, width: 1300, height: 860 })
  await placeOf(other.page, { left: 130, top: 60, width: 1300, height: 860 })
  await openProject(pointer, application, other)
  await goTo(pointer, other, 'run seq 3')
  const [here, there] = [reviewOf(window), reviewOf(other)]
  const both = [here, there]

  await here.open('notes.md')
  await there.open('plan.md')
  // Both comments are filled in before either is kept, so that the two presses of "Add comment"
  // can overlap.
  await here.write(1, 'Why one?')
  await there.write(2, 'Why two?')
  await Promise.all(both.map((one) => one.keep()))
  // Each window wrote one comment, so a count of 2 in both means that neither write replaced the
  // other.
  for (const one of both) await one.send(2).waitFor()
  await there.write(3, 'Why three?')
  await there.keep()
  for (const one of both) await one.send(3).waitFor()

  // Each window ticks a different file: 2/2 comes about in both when the two marks are joined.
  await Promise.all([here.seen('notes.md').click(), there.seen('plan.md').click()])
  for (const one of both) await one.viewed('2/2').waitFor()

  // It arrives, but nobody hears of that, here or there.
  proxy.decide((request) => (/^POST .*\/turns$|\/turn-operations\//.test(request) ? 'cut' : 'passes'))
  for (const one of both) {
    // The button still says 3 after a cut, in the second window too: comments stay in the review
    // while their sending isn't confirmed.
    await one.send(3).click()
    await one.problem.waitFor()
  }
  proxy.decide(() => 'passes')
  // The third press for the same three comments, after one cut attempt in each window. Now the
  // button has to go from both.
  await here.send(3).click()
  for (const one of both) await one.send(3).waitFor({ state: 'detached' })
  await window.answered()
  const [thread] = await engine.threads()
  const { items } = await engine.thread(thread!.id)
  // Two commands and one review make 3, although the review was sent three times. A repeated
  // delivery would make it 4 or 5.
  const said = items.flatMap(({ kind, detail }) => (kind === 'user_message' ? [detail] : []))
  expect(said).toHaveLength(3)
  for (const words of ['Why one?', 'Why two?', 'Why three?']) expect(said[2]).toContain(words)
})
