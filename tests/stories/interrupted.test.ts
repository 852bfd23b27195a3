/** Work in worktrees that is broken off in the middle, and goes on. */
import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { pointer } from '../helpers/hands.ts'
import { commandOf, until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'
import { newWorktree, sitDownAtRepository, wayHomeOf } from './repository.ts'
import { openProject } from './steps.ts'

/**
 * Gives the files that the repository is to have, as a path with its content.
 */
const scriptsFile = (scripts: object) => ({ '.ridavuz/scripts.json': JSON.stringify(scripts) })

test('what an Engine runs dies with it, and can begin again', { timeout: 240_000 }, async () => {
  // Both run far longer than the test, and their different numbers make it possible to tell setup
  // and server apart among the processes.
  const { place, application, window } = await sitDownAtRepository({
    files: scriptsFile({ setup: 'sleep 610', run: 'sleep 611' }),
  })
  const { page } = window
  const home = wayHomeOf(page, pointer)
  // Counts different commands, not processes: a shell with "sleep 610" in its command line and the
  // sleep itself give the same text, and the set keeps it once. So 2 means that both scripts run,
  // and 0 that neither does.
  const running = () => new Set(place.processes().flatMap((pid) => /sleep 61[01]/.exec(commandOf(pid)) ?? [])).size
  async function beginBoth(branch: string) {
    // Starts the server from the dialog first, then makes the worktree and runs its setup. The
    // dialog must have gone before the next step can use the window.
    await home.open()
    await home.step('Run').click()
    await home.dialog.locator('[data-integrate-confirm]').click()
    await home.dialog.waitFor({ state: 'detached' })
    await newWorktree(pointer, window, branch)
    await page.locator('[data-workspace-run-setup]').click()
    await until('server and setup run', () => running() === 2)
  }

  await window.talk('Hello')
  await beginBoth('pier')
  // SIGKILL can't be caught, so the Engine has no chance to end its commands on its way out.
  process.kill((await application.engine()).pid, 'SIGKILL')
  await until('nothing is left of them', () => running() === 0)
  // The setup was cut off in the middle, and the worktree can be opened all the same.
  await home.dialog.getByRole('button', { name: 'Open anyway' }).click()
  await home.dialog.waitFor({ state: 'detached' })
  await window.open('Hello')
  // The count was 0 before, so reaching 2 again means that both have been started anew.
  await beginBoth('quay')
})

test('a worktree goes although its page was lost, and comes back with its branch', { timeout: 240_000 }, async () => {
  // Three seconds are enough for the page to be reloaded while the script is still running.
  const { application, window, treeOf } = await sitDownAtRepository({ files: scriptsFile({ archive: 'sleep 3' }) })
  const tree = treeOf('pier')
  await newWorktree(pointer, window, 'pier')
  await window.talk('Here')
  const home = wayHomeOf(window.page, pointer)
  await home.open()
  // A second window shows the same session before the archiving begins. From there it is brought
  // to its end once the first page is lost.
  const there = windowOf(await application.openWindow(window.page))
  await openProject(pointer, application, there)
  await there.open('Here')

  await window.page.bringToFront()
  await home.step('Archive worktree').click()
  await home.dialog.locator('[data-integrate-confirm]:not([data-disabled])').click()
  // The button to stop shows that the archiving is under way. A reload before that would interrupt
  // nothing.
  await home.card.getByRole('button', { name: /^Stop: / }).waitFor({ state: 'attached' })
  await window.reload()
  const { page } = there
  const other = wayHomeOf(page, pointer)
  await other.open()
  await other.card.getByRole('button', { name: 'Archive', exact: true }).click()
  // Both must follow: the folder is gone from the disk, and the card from the window.
  await expect.poll(() => existsSync(tree)).toBe(false)
  await other.card.waitFor({ state: 'detached' })

  await there.sidebar.getByRole('button', { name: 'Organize sessions' }).click()
  // Archived sessions have to be shown first, or the one that is needed next can't be found in the
  // list. The same click further down hides them again.
  await page.getByRole('menuitemcheckbox', { name: /archived/i }).click()
  await page.keyboard.press('Escape')
  await there.session('Here').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move out of archive' }).click()
  // The session is back, but its folder isn't: the worktree has to be opened separately.
  await page.getByText('This session’s folder is no longer there').first().waitFor()
  await page.keyboard.press('Control+K')
  await page.getByRole('combobox').fill('Open a branch or worktree')
  await page.getByRole('option', { name: 'Open a branch or worktree' }).first().waitFor()
  await page.keyboard.press('Enter')
  await page.locator('[data-branch-row="pier"]').click()
  await page.locator('[data-open-existing]').click()
  // The branch has outlived its worktree, and the new one lies at the same path as before, which
  // is where the session looks for it.
  await expect.poll(() => existsSync(tree)).toBe(true)
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await there.sidebar.getByRole('button', { name: 'Organize sessions' }).click()
  await page.getByRole('menuitemcheckbox', { name: /archived/i }).click()
  await page.keyboard.press('Escape')
  await there.open('Here')
  // An answer here shows that the old session can work again, not only be read.
  await there.talk('Again')
})
