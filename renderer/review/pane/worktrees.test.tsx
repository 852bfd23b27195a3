/*
 * Checks in the browser which places the bar offers, and that choosing one by keyboard keeps the
 * focus on its button. A worktree gets a button because a thread works in it, while the window's
 * own folder has one from the start as main.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { createRepository, treePath } from '#renderer/sidebar/workspace/testing/repository.tsx'
import { WorktreeChipBar } from './WorktreeChipBar.tsx'

const chip = (name: string) => page.getByRole('toolbar', { name: 'Worktree' }).getByRole('button', { name })

test('leads from the folder of the window to the work in other worktrees, by keys too', async () => {
  const repository = createRepository()
  for (const name of ['sync-names', 'typed-events', 'nobody']) repository.addTree(name)
  for (const name of ['typed-events', 'sync-names']) {
    repository.world.thread(name, { title: name, workspace: treePath(name) })
  }
  const { element } = showInWindow(<WorktreeChipBar />, repository)
  await expect.element(chip('main')).toHaveAttribute('aria-pressed', 'true')
  // Three trees exist but only two have a thread, so the buttons are main, sync-names and
  // typed-events, with none for nobody.
  expect(element.querySelectorAll('[role=toolbar] button').length).toBe(3)

  await userEvent.tab()
  await expect.element(chip('main')).toHaveFocus()
  await userEvent.keyboard('{ArrowRight}{Enter}')
  await expect.element(chip('sync-names')).toHaveAttribute('aria-pressed', 'true')
  // Nobody works in the window's folder itself.
  expect(element.querySelectorAll('[role=toolbar] button').length).toBe(2)
  await expect.element(chip('sync-names')).toHaveFocus()
})
