import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { ArchiveDialog } from './ScriptDialogs.tsx'
import type { StepProps } from './steps.ts'

test.each([
  ['changed files', 1, [], 'This worktree has uncommitted changes'],
  ['a command', 0, [{ id: 'j' }], 'A command is still running in this folder'],
])('a worktree that %s keep from being archived says so', async (_, dirtyCount, around, reason) => {
  const props = {
    home: { threadId: 't', traffic: { canRemove: around.length === 0, around }, work: { dirtyCount } },
    steps: { isBusy: false, outcome: null, close() {} },
    seen: { tree: { path: '/work/side', managed: true, main: false }, scripts: null },
    work: { branch: 'side', dirtyCount },
  } as unknown as StepProps
  showInWindow(<ArchiveDialog {...props} />)
  await expect.element(page.getByText(reason)).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Archive worktree' })).toBeDisabled()
})
