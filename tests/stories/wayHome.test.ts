/** From the agent's edit to the branch that everybody works by: as a pull request, and without one. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { focusComes, keyboard, pointer } from '../helpers/hands.ts'
import { windowOf } from '../helpers/window.ts'
import { newWorktree, sitDownAtRepository, wayHomeOf } from './repository.ts'
import { openProject, say } from './steps.ts'

/**
 * A play in two steps: the agent calls the shell, then says that it is done. `JSON.stringify`
 * escapes quotes and line breaks, so any command fits on the one line.
 */
const shell = (command: string) => `call exec_shell ${JSON.stringify({ command })}\nthen\nsay Done.`

test('a comment is answered, and the work becomes a pull request and part of main', { timeout: 240_000 }, async () => {
  // With `push.default` set to `upstream`, a plain `git push` goes to the branch that the current
  // one tracks. The worktree begins from `origin/main`, so such a push could land on `main`. The
  // two looks at the remote's log below check that it went to `lighthouse`.
  const { remote, place, git, window, treeOf } = await sitDownAtRepository({
    settings: '[push]\ndefault = upstream\n',
    plays: {
      'Take notes': shell('echo Thought > notes.md; echo Step > plan.md'),
      'Which thought': shell('echo A better thought > notes.md'),
    },
  })
  const { page } = window
  const home = wayHomeOf(page, keyboard)
  const tree = treeOf('lighthouse')
  await newWorktree(keyboard, window, 'lighthouse', 'origin/main')
  await say(keyboard, window, 'Take notes')
  await keyboard.allow(window)
  await window.answered()

  await home.open()
  await keyboard.press(page.locator('[data-review-file-path="notes.md"]'))
  await keyboard.press(page.getByRole('button', { name: 'Comment on line 1' }).first())
  await focusComes(page.getByRole('textbox', { name: 'Comment', exact: true }))
  // These words contain `Which thought`, the key of the second play, so the agent answers the
  // comment by rewriting `notes.md`.
  await page.keyboard.type('Which thought?')
  await page.keyboard.press('Control+Enter')
  await keyboard.press(page.getByRole('button', { name: 'Send 1 comment' }))
  await keyboard.allow(window)
  await expect.poll(() => readFileSync(join(tree, 'notes.md'), 'utf8')).toBe('A better thought\n')
  await window.answered()

  await keyboard.press(page.getByRole('checkbox', { name: 'Stage notes.md' }))
  await home.take('Commit', 'Committed on lighthouse', () =>
    keyboard.type(home.dialog.getByRole('textbox', { name: 'Commit message' }), 'Take notes'),
  )
  // Just `notes.md` was staged, so the first commit leaves `plan.md` untracked for the second one.
  expect(git(tree, 'status', '--short')).toBe('?? plan.md')
  await home.take('Commit, push and open a pull request', 'Pull request opened', async () => {
    await keyboard.type(home.dialog.getByRole('textbox', { name: 'Commit message' }), 'Plan')
    // A space ticks the focused checkbox, which brings `plan.md` into this commit.
    await keyboard.type(page.getByRole('checkbox', { name: 'Stage all & commit' }), ' ')
  })
  // Whatever the person's settings make of the branch that it began from.
  expect(remote.git('log', '--format=%s', 'main..lighthouse')).toBe('Plan\nTake notes')
  expect(remote.git('log', '--format=%s', 'main')).not.toContain('Plan')
  await expect.poll(() => window.sidebar.innerHTML()).toContain(' · #1 · ')

  // Set before the merge dialog opens, which then has to count one passed check.
  remote.setChecks(1, [{ name: 'build', status: 'COMPLETED', conclusion: 'SUCCESS' }])
  await home.take('Merge pull request', 'Merged pull request #1', () =>
    home.dialog.getByText('Checks: 1 passed').waitFor(),
  )
  expect(remote.git('show', 'main:plan.md')).toBe('Step')
  await expect.poll(() => window.sidebar.innerHTML()).not.toContain(' · #1 · ')
  // The branch had two commits, but `origin/main` is ahead by one: the work arrived as a single
  // commit. The local `main` hasn't moved, though what the remote has was fetched.
  await expect.poll(() => git(place.folder, 'rev-list', '--count', 'main..origin/main')).toBe('1')

  await keyboard.press(home.card.getByRole('button', { name: 'Archive worktree' }).last())
  await keyboard.press(home.dialog.locator('[data-integrate-confirm]'))
  await expect.poll(() => existsSync(tree)).toBe(false)
  await home.card.waitFor({ state: 'detached' })
  // Archiving removes the folder of the worktree and keeps its branch.
  expect(git(place.folder, 'branch', '--list', 'lighthouse')).toContain('lighthouse')
})

test('work is brought home twice, and the agent resolves what doesn’t fit', { timeout: 240_000 }, async () => {
  // The merge stops at the conflict and fails, but `;` goes on regardless. The file is then
  // overwritten with `Both`, and `commit -a` stages it and concludes the merge.
  const merge = 'git merge main; echo Both > README.md; git commit -qam Together'
  const { place, git, window, treeOf } = await sitDownAtRepository({
    plays: {
      'First try': shell('echo First > README.md'),
      'Second try': shell('echo Second > README.md'),
      'Third try': shell('echo Third > README.md'),
      'hit merge conflicts': shell(merge),
    },
  })
  const { page } = window
  const home = wayHomeOf(page, pointer)
  const [main, tree] = [place.folder, treeOf('harbour')]
  const read = () => readFileSync(join(main, 'README.md'), 'utf8')
  // With `--branch`, git prints one line about the branch even when nothing has changed. A second
  // line would be a changed or untracked file.
  const isAtRest = () => git(main, 'status', '--short', '--branch').split('\n').length === 1

  async function work(words: string) {
    await say(pointer, window, words)
    await pointer.allow(window)
    await window.answered()
    await home.take('Commit', 'Committed on harbour', async () => {
      await home.dialog.getByRole('textbox').fill(words)
      await page.getByRole('checkbox', { name: 'Stage all & commit' }).click()
    })
  }
  // Returns a function, because `home.take` wants a step to do while its dialog is open. Where the
  // dialog is opened by hand, the result is called at once.
  const choose = (way: string) => async () => {
    await home.dialog.getByRole('combobox').click()
    await page.getByRole('option', { name: way, exact: true }).click()
  }

  await newWorktree(pointer, window, 'harbour')
  await window.composer.waitFor()
  await home.open()
  // The second round matters because of the squash: `main` then has the content of `First try` but
  // not its commit, and bringing back `Second try` must still work without a conflict.
  for (const [words, text] of [
    ['First try', 'First\n'],
    ['Second try', 'Second\n'],
  ] as const) {
    await work(words)
    await home.take('Bring back', 'Squash-merged harbour into main.', choose('Squash commit'))
    expect([read(), isAtRest()]).toEqual([text, true])
  }

  await work('Third try')
  // `main` now says `Mine` where harbour says `Third`, both changed since they last agreed, so the
  // merge can't be done without a decision.
  writeFileSync(join(main, 'README.md'), 'Mine\n')
  git(main, 'commit', '-qam', 'Meanwhile')
  // Done step by step and not with `home.take`, since this attempt ends in a conflict and not in a
  // message of success.
  await home.step('Bring back').click()
  await choose('Merge commit')()
  await home.dialog.locator('[data-integrate-confirm]').click()
  await home.dialog.getByRole('button', { name: 'Ask agent to resolve conflicts' }).click()
  // Checked before the agent is allowed to do anything: the failed attempt has left no half-done
  // merge and no conflict markers in the person's own folder.
  expect([read(), isAtRest()]).toEqual(['Mine\n', true])
  await pointer.allow(window)
  await expect.poll(() => git(tree, 'log', '-1', '--format=%s')).toBe('Together')
  await window.answered()
  // Nothing goes home that the person hasn't been shown.
  await home.card.getByText('↓').waitFor({ state: 'detached' })
  // A fast-forward is possible because the agent merged `main` into harbour, which therefore
  // contains the commit `Meanwhile`.
  await home.take('Bring back', 'main now has the work of harbour.', choose('Fast-forward'))
  await expect.poll(read).toBe('Both\n')
  expect(isAtRest()).toBe(true)
})

test('a folder goes once nobody needs it, whichever window says so first', { timeout: 240_000 }, async () => {
  // `ready.txt` shows that the setup has run in a folder, and being ignored it doesn't count as a
  // change there. The long sleep keeps the run script going until it is stopped.
  const scripts = { setup: 'echo made > ready.txt', run: 'echo served; sleep 600' }
  const { place, application, window, treeOf } = await sitDownAtRepository({
    files: { '.ridavuz/scripts.json': JSON.stringify(scripts), '.gitignore': 'ready.txt\n' },
  })
  const { page } = window
  const home = wayHomeOf(page, pointer)
  const tree = treeOf('pier')
  await window.talk('Hello')
  await home.open()
  await home.step('Run').click()
  await home.dialog.locator('[data-integrate-confirm]').click()
  await home.card.getByRole('button', { name: /^Stop: / }).waitFor()
  await home.dialog.waitFor({ state: 'detached' })

  // What runs in the repository doesn't hold up a copy of it.
  await newWorktree(pointer, window, 'pier')
  await page.locator('[data-workspace-run-setup]').click()
  await expect.poll(() => existsSync(join(tree, 'ready.txt'))).toBe(true)
  await window.talk('Here')
  const engine = await application.engine()
  // A second conversation in the same folder, begun at the engine without a window. It is the
  // reason why the first archiving below must leave the folder alone.
  const other = await engine.begin(tree)
  await engine.say(other, 'Me too')
  await window.open('Hello')
  await home.card.getByRole('button', { name: /^Stop: / }).click()
  await home.card.getByRole('button', { name: /^Stop: / }).waitFor({ state: 'detached' })
  await window.open('Here')
  await home.step('Archive worktree').click()
  await home.dialog.getByText('Archives this session only.').waitFor()
  await home.dialog.locator('[data-integrate-confirm]').click()
  await home.dialog.waitFor({ state: 'detached' })
  // `Me too` still needs the folder, so archiving `Here` has put away the conversation and nothing
  // else.
  expect(existsSync(join(tree, 'ready.txt'))).toBe(true)

  const there = windowOf(await application.openWindow(page))
  // In the same order as the windows in the loop below, which pairs them by index.
  const homes = [home, wayHomeOf(there.page, pointer)]
  await openProject(pointer, application, there)
  for (const [at, one] of [window, there].entries()) {
    await one.open('Me too')
    await homes[at]!.open()
    await homes[at]!.step('Archive worktree').click()
    // Both dialogs are open and can be confirmed before either is, so that the two requests really
    // meet.
    await homes[at]!.dialog.locator('[data-integrate-confirm]:not([data-disabled])').waitFor()
  }
  // At once, however busy a window is: once the first has done it, the dialog goes from the other with the conversation.
  const confirms = await Promise.all(
    homes.map(({ dialog }) => dialog.locator('[data-integrate-confirm]').elementHandle()),
  )
  // Clicking the elements directly skips the checks and waiting of a locator's click, which could
  // hang on a button that the other window's success has just removed.
  await Promise.all(confirms.map((confirm) => confirm!.evaluate((button) => (button as HTMLElement).click())))
  await expect.poll(() => existsSync(tree)).toBe(false)
  await expect.poll(async () => (await engine.thread(other)).thread.archived).toBe(true)
  // The worktree is gone, but the repository that it was made from has kept its files.
  expect(existsSync(join(place.folder, 'README.md'))).toBe(true)

  // Whoever takes the conversation up again has the folder back.
  await engine.say(other, 'Once more')
  // A tracked file is back in the folder, so the worktree was made again for the archived
  // conversation.
  expect(existsSync(join(tree, 'README.md'))).toBe(true)
})
