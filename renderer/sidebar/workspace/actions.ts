/*
 * Declares the app's worktree and workspace actions. Switching works by clicking the branch pill
 * on the page, the other two open dialogs through the shared dialog functions.
 */
import { isOnPage } from '#renderer/shell/actions/facts.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { openExistingDialog, openNewWorkspaceDialog } from './dialogs.ts'

export const workspaceActions: readonly Action<'app'>[] = [
  {
    on: ['app'],
    id: 'workspace.switch_worktree',
    label: 'actions.switch_worktree',
    group: 0,
    terms: ['worktree', 'branch', 'switch'],
    // The selector has to match the attribute that BranchPill puts on its button; without a pill
    // on the page there is nothing to click.
    when: () => isOnPage('[data-branch-pill]'),
    run: () => document.querySelector<HTMLElement>('[data-branch-pill]')?.click(),
  },
  {
    on: ['app'],
    id: 'workspace.new',
    label: 'workspace.new',
    group: 0,
    terms: ['parallel', 'worktree', 'worktrees', 'branch', 'branches', 'copy', 'isolate', 'agents'],
    when: ({ app }) => Boolean(app.workspace?.repo || app.workspace?.branch),
    run: openNewWorkspaceDialog,
  },
  {
    on: ['app'],
    id: 'workspace.open_existing',
    label: 'workspace.open_existing',
    group: 0,
    run: openExistingDialog,
  },
]
