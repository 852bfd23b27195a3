/** What a person runs beside the conversation: it stands where the agent works, and goes on whatever they look at. */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { pointer } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'

/** Writes more than anybody keeps, and answers how often it was asked. */
const server = `
let asked = 0
const server = require('http').createServer((_, answer) => answer.end(String(++asked)))
server.listen(0, '127.0.0.1', () => setInterval(() => console.log(server.address().port, '.'.repeat(1000)), 5))`

/**
 * Works on the first terminal of the page. `open` must come before `run`, which types at whatever
 * has the focus.
 */
function terminalOf(page: Page) {
  // The non-breaking spaces become plain ones, or a pattern with an ordinary space in it would not
  // match what is drawn.
  const words = async () => (await page.locator('.xterm-rows').first().innerText()).replaceAll('\u00a0', ' ')
  return {
    /** Shows the pane, and has the focus. */
    async open() {
      await page.keyboard.press('Control+`')
      await until('a terminal has the focus', () => page.evaluate(() => !!document.activeElement?.closest('.xterm')))
    },
    async run(line: string) {
      await page.keyboard.type(line)
      await page.keyboard.press('Enter')
    },
    // Hands back the match itself and not just that there was one, so a caller can take its
    // groups, as the port is taken below.
    shows: (what: RegExp) => until(`the terminal shows ${what}`, async () => what.exec(await words())),
  }
}

test('a server in a terminal goes on out of sight, through a reload and while the window is elsewhere', async () => {
  const place = placeForTest()
  // Written before the terminal opens, and started by its bare name: this works only if the shell
  // stands in the project's folder.
  writeFileSync(join(place.folder, 'server.js'), server)
  const other = join(place.root, 'other')
  mkdirSync(other)
  // The host lets pages open only what the person has worked in.
  writeFileSync(join(place.userData, 'folders.json'), JSON.stringify({ folders: [{ path: other, openedAt: 1 }] }))
  const application = await startForTest(place)
  const { page } = application
  const window = windowOf(page)
  const terminal = terminalOf(page)
  await window.trust()
  const engine = await application.engine()
  // Begun through the Engine in the other folder. The words it starts with are what the window
  // later finds it by.
  await engine.say(await engine.begin(other), 'find elsewhere')
  await window.talk('list')

  await terminal.open()
  await terminal.run('node server.js')
  // The `m` flag lets `^` match at the start of each line, so the port is read from any full line
  // of output that is in view.
  const [, port] = await terminal.shows(/^(\d+) \.\./m)
  const ask = async () => Number(await (await fetch(`http://127.0.0.1:${port}`)).text())
  // Takes the answer 1, so the loop below begins at 2. Each question raises the server's count by
  // one.
  await ask()
  await page.locator('[data-pane-tab="overview"]').click()
  // The person sees it there, and what it wrote by now would have filled any room.
  await page.locator(`[data-port="${port}"]`).waitFor()
  await window.reload()
  await window.ready()
  // At one line every 5 ms, three seconds bring some 600 lines of about 1000 characters, or
  // 600,000 characters, while the terminal is out of sight.
  await new Promise((later) => setTimeout(later, 3000))
  // The numbers must go on without a gap. A server that had been started anew would begin again at
  // 1, and one blocked by its unread output would not answer.
  for (let n = 2; n <= 100; n++) expect(await ask()).toBe(n)

  await window.open('find elsewhere')
  // Given as text, because `ridavuz` exists in the page and not in the test's own scope.
  const folder = () => page.evaluate<string>('ridavuz.state().then(({ workspace }) => workspace)')
  await until('the window is in the other folder', async () => (await folder()) === other)
  await window.open('list')
  // 101 follows the hundred answers before it, so this is still the same process after the change
  // of folder and back.
  expect(await ask()).toBe(101)

  await terminal.open()
  await terminal.shows(/\.\.\./)
  // In the terminal that key is the shell's.
  await window.composer.press('Control+q')
  // The server still counts as running, so quitting asks first.
  const dialog = await application.dialog('message')
  await dialog.getByText('Stop running tasks and quit?').waitFor()
  await pointer.press(dialog.getByRole('button', { name: 'Stop and quit' }))
  expect(await application.exit).toBe(0)
  // Nobody listens on the port any more: the server has ended with the application, and `fetch`
  // rejects.
  await expect(ask()).rejects.toThrow()
})

test('a shell that opens by itself stands where the conversation works', async () => {
  const place = placeForTest()
  const copy = join(place.root, 'copy')
  // The name and address are given with each command, so that the commit does not depend on the
  // git settings of the machine.
  const git = (...words: string[]) =>
    execFileSync('git', ['-c', 'user.name=M', '-c', 'user.email=m@example.com', ...words], { cwd: place.folder })
  git('init', '-q')
  // A worktree needs a commit to stand on. An empty one will do, since only the folder matters
  // here.
  git('commit', '-q', '--allow-empty', '-m', 'First')
  git('worktree', 'add', '-q', copy)
  const first = await startForTest(place)
  const window = windowOf(first.page)
  await window.trust()
  const engine = await first.engine()
  await engine.say(await engine.begin(copy), 'list')
  await window.reload()
  await window.open('list')
  // The terminal is left open on quitting. After the next start nothing calls `open`: the click
  // below needs a terminal that is there by itself.
  await terminalOf(first.page).open()
  await first.quit()

  const { page } = await startForTest(place, { words: [] })
  const terminal = terminalOf(page)
  await page.locator('.xterm').click()
  // The line as typed shows `$PWD` and not the path, so only the shell's answer can match. The
  // full stop marks the path's end, so a folder below `copy` would not pass.
  await terminal.run('echo "in $PWD."')
  await terminal.shows(new RegExp(`in ${copy}\\.`))
})
