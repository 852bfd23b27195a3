/*
 * Drives the branch pill, the worktree keys and the checkout menu in a rendered window, against a
 * test repository that records what is sent to it. Most tests begin with show, which leaves
 * conversation a active on main, with b in a second worktree and a third worktree unused. They
 * then click or type as a person would, and check both the page and the recorded requests.
 */
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { GitFileStatus } from '#core/engine/git.ts'
import { refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { CheckoutMenu } from '#renderer/sidebar/workspace/CheckoutMenu.tsx'
import { createRepository, treePath } from '#renderer/sidebar/workspace/testing/repository.tsx'
import { BranchPill } from './BranchPill.tsx'

const pill = page.getByRole('button', { name: /^Branch: / })
/**
 * Names come in document order, so comparing the array checks the sorting too.
 */
const branches = () => [...document.querySelectorAll('[data-branch-option]')].map((one) => one.textContent)
const activeId = () => document.querySelector('[data-active]')?.textContent
/**
 * A single entry like this is enough to make the pill ask before it switches.
 */
const changed: GitFileStatus = { path: 'a', index: ' ', worktree: 'M', staged: false, status: 'modified' }

function Conversation() {
  const { activeId, open, conversations } = useApp()
  // Conversations not named here, such as one created during a test, get a null workspace, and the
  // pill falls back to the window's folder.
  const folders: Record<string, string> = { a: '/work', b: treePath('sync-names') }
  return (
    <>
      <output data-active="">{activeId}</output>
      {conversations.length > 1 && (
        <button type="button" onClick={() => open('a')}>
          Open a
        </button>
      )}
      {activeId && <BranchPill threadId={activeId} activeId={activeId} workspace={folders[activeId] ?? null} />}
      <textarea aria-label="Message" />
    </>
  )
}

/** Two conversations in worktrees of their own, and a third worktree that nobody works in. */
async function show(options: Parameters<typeof createRepository>[0] = {}, files: GitFileStatus[] = []) {
  const repository = createRepository(options)
  // The status has to be set up before the window is shown, because the pill reads it as soon as
  // it is mounted.
  repository.status.files = files
  repository.status.branches = ['audit-index', 'main', 'sync-names', 'typed-events']
  repository.addTree('sync-names')
  repository.addTree('typed-events')
  // The pending count is what makes this worktree appear as "Needs you" in the list.
  repository.world.thread('b', { title: 'b', workspace: treePath('sync-names'), pending_attention_count: 1 })
  repository.world.thread('a', { title: 'a', workspace: '/work' })
  showInWindow(<Conversation />, repository)
  // The button exists only once more than one conversation is loaded. Clicking it fixes the
  // starting point, whichever conversation the window opened with.
  await page.getByRole('button', { name: 'Open a' }).click()
  // The pill is absent until the status has been read, so waiting for its text keeps the tests
  // from starting too early.
  await expect.element(pill).toHaveTextContent('main')
  return repository
}

it('leads to the work in other worktrees, and begins some where there is none', async () => {
  const repository = await show()
  await pill.click()
  await expect.element(page.getByRole('button', { name: /^sync-names Needs you/ })).toBeVisible()
  // Nobody works in typed-events, so choosing it has to create a conversation in its folder
  // instead of opening one.
  await page.getByRole('button', { name: /^typed-events Open session/ }).click()
  await expect.poll(activeId).toBe('new-1')
  expect(repository.sent('POST /v1/threads')).toMatchObject([{ workspace: treePath('typed-events') }])
})

it('switches to a branch that no other worktree has', async () => {
  const repository = await show()
  await pill.click()
  await expect.element(page.getByRole('combobox', { name: 'Filter branches' })).toHaveFocus()
  // Of the four branches, sync-names and typed-events are held by other worktrees. The current
  // main comes before audit-index, although the repository lists it second.
  expect(branches()).toEqual(['main', 'audit-index'])
  await userEvent.keyboard('{Enter}')
  // Enter alone picks the first entry, the current branch, and must send nothing.
  expect(repository.sent('POST /v1/git/branch')).toEqual([])
  await pill.click()
  await expect.element(page.getByRole('combobox', { name: 'Filter branches' })).toHaveFocus()
  // Capitals show that the search ignores case; the one match left is what Enter chooses.
  await userEvent.keyboard('AUD{Enter}')
  await expect.element(pill).toHaveTextContent('audit-index')
  await expect.element(pill).toHaveFocus()
  expect(repository.sent('POST /v1/git/branch')).toEqual([
    { name: 'audit-index', create: false, expect: { head: 'h' } },
  ])
})

it('asks first when changed files would come along, and says when git refuses', async () => {
  const repository = await show(
    {
      // Only the request to switch is refused; undefined leaves other requests to the usual
      // answers.
      answer: (line) =>
        line.startsWith('POST /v1/git/branch') ? refusal(409, 'git_failed', 'a would be lost') : undefined,
    },
    [changed],
  )
  await pill.click()
  await page.getByRole('option', { name: 'audit-index' }).click()
  await expect.element(page.getByText('Changed files here: 1. They come along to audit-index.')).toBeVisible()
  // The question by itself sends nothing; the request waits for the confirmation below.
  expect(repository.sent('POST /v1/git/branch')).toEqual([])
  await page.getByRole('button', { name: 'Switch branch', exact: true }).click()
  await expect.element(page.getByText('a would be lost').first()).toBeVisible()
  // After the refusal the pill must still name the old branch.
  await expect.element(pill).toHaveTextContent('main')
})

it('goes from worktree to worktree by key, but not while somebody writes', async () => {
  await show()
  await userEvent.click(page.getByRole('textbox', { name: 'Message' }))
  await userEvent.keyboard('{Alt>}[BracketRight]{/Alt}')
  // The focus is in the text field, where the same keys may belong to the writing.
  expect(activeId()).toBe('a')
  ;(document.activeElement as HTMLElement).blur()
  // Shift makes it another shortcut, so even without a focused field nothing moves.
  await userEvent.keyboard('{Alt>}{Shift>}[BracketRight]{/Shift}{/Alt}')
  expect(activeId()).toBe('a')
  await userEvent.keyboard('{Alt>}[BracketRight]{/Alt}')
  await expect.poll(activeId).toBe('b')
  // Two worktrees have conversations, so the second step wraps from b back to a; typed-events has
  // none and is passed over.
  await userEvent.keyboard('{Alt>}[BracketRight]{/Alt}')
  await expect.poll(activeId).toBe('a')
})

it('takes the window to another checkout', async () => {
  const repository = createRepository()
  repository.addTree('sync-names')
  repository.addTree('gone', { prunable: true })
  const opened: string[] = []
  // push returns the new length, so the folder is noted and true is answered in one expression.
  const openFolder = async (path: string) => opened.push(path) > 0
  showInWindow(<CheckoutMenu folder="/work" branch="main" />, { ...repository, host: { openFolder } })
  await page.getByRole('button', { name: 'Worktree: Main checkout' }).click()
  // Two worktrees were added but one entry is expected, since the other is prunable.
  await expect.poll(() => document.querySelectorAll('[data-checkout-worktree]').length).toBe(1)
  await page.getByRole('menuitem', { name: /^sync-names/ }).click()
  expect(opened).toEqual([treePath('sync-names')])
})
