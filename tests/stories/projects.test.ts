/** What belongs together stands together, and what came of it is found again. */
import { execFileSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { Engine } from '../helpers/engine.ts'
import { startForTest } from '../helpers/forTest.ts'
import { pointer } from '../helpers/hands.ts'
import { type MainWindow, placeOf } from '../helpers/window.ts'
import { sitDown } from './steps.ts'

/** In a new conversation, to its end. */
async function ask(engine: Engine, folder: string, words: string) {
  // Each call begins a conversation of its own, so several may run side by side without waiting
  // for each other.
  const thread = await engine.begin(folder)
  const turn = await engine.say(thread, words)
  // Waits for this very turn by its id: the end of another turn in the thread wouldn't count.
  await engine.events(thread, ({ event, turn_id: id }) => event === 'turn.completed' && id === turn)
}

/** The headings of the sidebar's list, with the rows below each. */
const sections = (page: Page) =>
  page.locator('[data-sessions] [data-section]').evaluateAll((all) =>
    all.map((section) => {
      // A row shows more than its title, so just the known words are taken out of it: "list pier"
      // from whatever stands around them.
      const rows = [...section.querySelectorAll('[data-row-id]')].map(
        (row) => /list (fix|pier|quay|other)/.exec(row.textContent)?.[0],
      )
      // Sorted, so that a comparison says which rows stand under a heading and not in what order.
      return `${section.querySelector('h2')?.textContent}: ${rows.sort().join(', ')}`
    }),
  )

async function groupByProject({ page, button }: MainWindow) {
  await button('Organize sessions').click()
  await page.getByRole('menuitem', { name: /^Group by/ }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Project', exact: true }).click()
}

test('the sessions of two folders and a worktree stand under one project, in all windows and after a restart', {
  timeout: 240_000,
}, async () => {
  const { application, window, place } = await sitDown(pointer)
  const { page, button } = window
  // map answers an array of unknown length; the cast tells the compiler that three names gave
  // three paths.
  const [pier, quay, other] = ['pier', 'quay', 'other'].map((name) => join(place.root, name)) as [
    string,
    string,
    string,
  ]
  for (const folder of [pier, quay, other]) mkdirSync(folder)
  const git = (...words: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.c', ...words], { cwd: pier })
  git('init', '--quiet')
  // A worktree needs a commit to start from, so there is an empty one. The name and address given
  // with -c let git commit without any settings of a person.
  git('commit', '--quiet', '--allow-empty', '-m', 'First')
  const worktree = join(pier, '.ridavuz/worktrees/fix')
  // Without a branch named, git makes one called after the last part of the path, here "fix".
  git('worktree', 'add', '--quiet', worktree)
  const engine = await application.engine()
  await ask(engine, pier, 'list pier')
  await ask(engine, quay, 'list quay')
  // The worktree is never added to the project by hand below; it has to be counted with pier, to
  // which it belongs.
  await ask(engine, worktree, 'list fix')
  await ask(engine, other, 'list other')

  await window.sidebar.getByRole('button', { name: 'Projects', exact: true }).click()
  await button('Add a folder').click()
  await pointer.chooseFolder(await application.dialog('chooser'), 'pier')
  await button('More for pier').click()
  await page.getByRole('menuitem', { name: 'Settings' }).click()
  await button('Add folder').click()
  await pointer.chooseFolder(await application.dialog('chooser'), 'quay')
  await button('Remove quay from the project').waitFor()
  await button('Rename project').click()
  // Selects the name that is there, so that typing replaces it and doesn't add to it.
  await page.keyboard.press('Control+A')
  await page.keyboard.type('Harbor')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Harbor' }).waitFor()
  await button('Other sessions').click()
  const others = page.locator('[data-setting="unassigned_sessions"]')
  await others.getByText('list other').waitFor()
  // Four conversations less pier, quay and the worktree leave one. A worktree that wasn't
  // recognized would make it two.
  expect(await others.getByRole('listitem').count()).toBe(1)
  await button('Close').click()

  await groupByProject(window)
  const whole = ['Harbor: list fix, list pier, list quay', 'No project: list other']
  await expect.poll(() => sections(page)).toEqual(whole)
  const second = await application.openWindow(page)
  // Some of each shows: the browser draws nothing in a window that is wholly covered.
  await placeOf(page, { left: 0, top: 30, width: 1100, height: 860 })
  await placeOf(second, { left: 330, top: 30, width: 1100, height: 860 })
  await second.locator('[data-empty-recent-folder]').first().click()
  await expect.poll(() => sections(second)).toEqual(whole)
  // The second window was used last; the keys and clicks that follow are meant for the first.
  await page.bringToFront()

  await button('More for Harbor').click()
  await page.getByRole('menuitem', { name: 'Remove from list' }).click()
  // Taking the project away leaves its conversations: the same four rows now stand under one
  // heading.
  const alone = ['No project: list fix, list other, list pier, list quay']
  // Looked at in the second window, though it was done in the first, so this also shows that the
  // news travels.
  await expect.poll(() => sections(second)).toEqual(alone)
  await page.keyboard.press('Control+Z')
  await expect.poll(() => sections(second)).toEqual(whole)

  await application.quit()
  // The same place again, so what is found now was kept on disk and not in a window.
  const again = await startForTest(place)
  await expect.poll(() => sections(again.page)).toEqual(whole)
})

test('a report of long ago, from another folder, is found by its name and leads to where it was made', {
  timeout: 240_000,
}, async () => {
  const { application, window, place } = await sitDown(pointer)
  const { page, button } = window
  const elsewhere = join(place.root, 'elsewhere')
  mkdirSync(elsewhere)
  const engine = await application.engine()
  await ask(engine, elsewhere, 'write tides.md: # High water\n\nAt noon.')
  // Five rounds of twelve put 60 newer files, note-0-0.md to note-4-11.md, in front of the one
  // that is looked for. A round has to end before the next begins, so at most twelve conversations
  // run at once.
  for (let round = 0; round < 5; round++) {
    const notes = Array.from({ length: 12 }, (_, at) => `note-${round}-${at}.md`)
    await Promise.all(notes.map((name) => ask(engine, place.folder, `write ${name}: Nothing.`)))
  }

  await button('More').first().click()
  await page.getByRole('menuitem', { name: 'Artifacts' }).click()
  await page.getByRole('searchbox', { name: 'Find an artifact' }).fill('tides')
  await button('tides.md').click()
  await page.locator('[data-artifact-preview]').getByRole('heading', { name: 'High water' }).waitFor()
  await button('Open session').click()
  // The request that wrote the file is among the rows, so this is the conversation in the other
  // folder and not one of the sixty.
  await expect.poll(window.rows).toContainEqual(expect.stringContaining('person: write tides.md'))
  await page.locator('[data-pane="artifacts"]').getByRole('heading', { name: 'High water' }).waitFor()
})
