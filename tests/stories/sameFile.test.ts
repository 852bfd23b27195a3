/** Person and agent at work at the same time: in one file, and each in a pane of their own. */
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { until } from '../helpers/processes.ts'
import { placeOf, windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'

/** A conversation with `file` open beside it. The agent does what `play` tells it, and may do everything. */
async function sitBeside(file: string, text: string, mode: number) {
  const place = placeForTest()
  const service = await startModelService({ models: ['stand-in'] })
  onTestFinished(service.end)
  // The service has to be named in the settings before the application starts further down, which
  // is why the start comes after this and after the file is written.
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  const path = join(place.folder, file)
  writeFileSync(path, text, { mode })
  const { page, engine: engineOf } = await startForTest(place)
  const window = windowOf(page)
  await placeOf(page, { left: 0, top: 0, width: 1400, height: 900 })
  await window.trust()
  const engine = await engineOf()
  const thread = await engine.begin(place.folder)
  await engine.request('PATCH', `/v1/threads/${thread}`, { permission_posture: 'full_access' })

  // Resolves as soon as the turn is sent, and hands back a function that waits for its end, so a
  // caller can act in between. `play('a', 'b')` sends the lines play, call a, then, call b, then,
  // say Done. Without calls only play and say Done. remain.
  async function play(...calls: string[]) {
    const turn = await engine.say(
      thread,
      ['play', ...calls.flatMap((call) => [`call ${call}`, 'then']), 'say Done.'].join('\n'),
    )
    // The thread sees many turns, so the end of an earlier one must not count for this one.
    return () => engine.events(thread, ({ event, turn_id }) => event === 'turn.completed' && turn_id === turn)
  }
  // A turn without calls gives the thread its first message, and the conversation can then be
  // opened as "play".
  await (await play())()
  await window.reload()
  await window.open('play')
  const tab = page.locator('[data-pane-tab="files"]')
  await tab.or(page.locator('[data-show-panel]')).first().waitFor()
  // `isVisible` does not wait. The line above has made sure that either the tab or the button that
  // shows the panel is there to be asked about.
  if (!(await tab.isVisible())) await page.locator('[data-show-panel]').click()
  await tab.click()
  await page.locator(`[data-file-path="${file}"]`).click()
  // Later keys go to the page and not to an element, so they would land elsewhere if the editor
  // had no focus yet.
  await until('the text has the focus', () => page.evaluate(() => !!document.activeElement?.closest('[data-editor]')))
  return { page, window, play, path, lines: () => page.locator('.cm-line').allTextContents() }
}

/**
 * At 60 ms a key, the 40 characters of the sentence below take about 2.4 seconds, long enough to
 * overlap with the agent's calls.
 */
const type = (page: Page, words: string) => page.keyboard.type(words, { delay: 60 })

test('whoever writes goes on writing while the agent is busy in the browser, in a narrow window too', async () => {
  const { page, window, play, lines } = await sitBeside('notes.md', '', 0o644)
  const site = createServer((_, answer) => answer.end('<title>Tides</title>')).listen(0, '127.0.0.1')
  await new Promise((done) => site.once('listening', done))
  onTestFinished(() => void site.close())
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  const browse = () => play(`browser_open {"url":"${url}"}`, 'browser_read {}', 'browser_screenshot {}')
  const words = 'could any of these letters be a command?'
  let isOver = await browse()
  await type(page, words)
  await isOver()
  // One line with exactly these words: a letter that was lost, or taken as a command, would show
  // here.
  expect(await lines()).toEqual([words])

  // At this width the panel is folded away and its button appears, so the words go to the composer
  // instead of the file.
  await placeOf(page, { left: 0, top: 0, width: 1100, height: 900 })
  await page.locator('[data-show-panel]').waitFor()
  await window.composer.click()
  isOver = await browse()
  await type(page, words)
  await isOver()
  expect(await window.draft()).toBe(words)
  await page.locator('[data-show-panel]').click()
  await page.locator('[data-browser-tab]', { hasText: 'Tides' }).first().waitFor()
})

test('person and agent save one script in turn, and nothing of either is lost', async () => {
  const { page, play, path, lines } = await sitBeside('run.sh', '#!/bin/sh\n# agent\n', 0o755)
  const rounds = Array.from({ length: 10 }, (_, at) => at)
  for (const at of rounds) {
    // `# agent` is kept in the new text, so the same edit fits in each round and the newest line
    // lands right below it. After rounds 0 and 1 the order is agent 1, agent 0.
    const edit = { path: 'run.sh', old_text: '# agent\n', new_text: `# agent\necho agent ${at}\n` }
    await (await play('read_file {"path":"run.sh"}', `edit_file ${JSON.stringify(edit)}`))()
    await until('the person sees it', async () => (await lines()).includes(`echo agent ${at}`))
    await page.keyboard.press('Control+End')
    await page.keyboard.type(`echo person ${at}\n`)
    await page.keyboard.press('Control+S')
    // The agent reads the file from disk in the next round, so the person's line has to be there
    // first.
    await until('it is saved', () => readFileSync(path, 'utf8').includes(`echo person ${at}\n`))
  }
  const written = ['#!/bin/sh', '# agent', ...rounds.toReversed().map((at) => `echo agent ${at}`)]
  // The empty string at the end gives the last line its newline.
  expect(readFileSync(path, 'utf8')).toBe([...written, ...rounds.map((at) => `echo person ${at}`), ''].join('\n'))
  // The mask drops the file type bits. Neither way of saving may take away the right to execute.
  expect(statSync(path).mode & 0o777).toBe(0o755)
})
