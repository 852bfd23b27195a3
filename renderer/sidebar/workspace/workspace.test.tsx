/*
 * Works the worktree dialogs in a browser as a person would, against a faked Engine and host. A
 * test sets up a repository, renders the dialogs in a window, opens one by a plain function call
 * and uses its controls by the texts they show. It then compares the requests that the fake has
 * recorded, the commands that ran and the active conversation with what is expected. Since the
 * dialogs are opened from outside the rendered tree, they are closed the same way after each test.
 * A table at the end checks the words for the state of a job.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { JobOperation } from '#core/engine/jobs.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { deleteRecords } from '#renderer/foundation/kept/records.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { jobStatusWord } from './JobOperationsList.tsx'
import { closeWorkspaceDialog, openExistingDialog, openNewWorkspaceDialog } from './dialogs.ts'
import { createRepository, treePath } from './testing/repository.tsx'
import { WorkspaceDialogs } from './WorkspaceDialogs.tsx'

// Records outlive a test, and the tests use the same paths again. What an earlier one has left
// could make `runSetup` take a new worktree for one with unfinished work.
beforeEach(() => deleteRecords('job-intent:', 'workspace-command:').then(() => {}))
afterEach(closeWorkspaceDialog)

/**
 * Puts the id of the active conversation into the page, where a test can read it like any other
 * text.
 */
const Active = () => <output data-active="">{useApp(({ activeId }) => activeId)}</output>
const activeId = () => document.querySelector('[data-active]')?.textContent
/**
 * The exact name is needed: `Open` would otherwise match `Open anyway` and `Open without setup`
 * too.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const dialog = page.getByRole('dialog')
const taken = refusal(409, 'exists', 'There is such a branch.')
/**
 * Polled, because the dialog closes only after several requests have been answered.
 */
const isClosed = () => expect.poll(() => document.querySelector('[role="dialog"]')).toBeNull()

async function show(options: Parameters<typeof createRepository>[0], open: () => void) {
  const repository = createRepository(options)
  const { tell } = showInWindow(
    <>
      <Active />
      <WorkspaceDialogs />
    </>,
    repository,
  )
  open()
  await expect.element(dialog).toBeVisible()
  // `tell` is passed on so that a test can change the host's state while the dialog is open.
  return { ...repository, tell }
}

const showNew = (options?: Parameters<typeof createRepository>[0]) => show(options, openNewWorkspaceDialog)

it('makes one worktree, on a branch that is proposed, and opens its conversation', async () => {
  const repository = await showNew()
  const field = page.getByRole('textbox', { name: 'Branch' })
  await expect.element(field).toHaveFocus()
  // The proposed name isn't fixed, so only its form is checked: `ridavuz/` and six hexadecimal
  // digits.
  expect((field.element() as HTMLInputElement).value).toMatch(/^ridavuz\/[0-9a-f]{6}$/)
  await expect.element(page.getByRole('combobox', { name: 'Base branch' })).toHaveTextContent('main')
  // The blanks around the name must not reach the Engine: ` fix ` is sent as `fix`.
  await userEvent.fill(field, ' fix ')
  await userEvent.keyboard('{Enter}')
  await isClosed()
  expect(repository.sent('POST /v1/worktrees')).toEqual([{ branch: 'fix', base: 'main' }])
  expect(repository.sent('POST /v1/threads')).toMatchObject([{ workspace: treePath('fix') }])
  await expect.poll(activeId).toBe('new-1')
})

it('goes when its person is called to another folder', async () => {
  const { tell } = await showNew()
  // The dialog was opened in `/work` and still shows its form, which is one of the two steps that
  // another folder ends.
  tell(hostState({ workspace: '/other' }))
  await isClosed()
})

it('still says what has failed when its person is called to another folder', async () => {
  // Only the making of a worktree is refused. Undefined leaves the other requests to the fake.
  const { tell } = await showNew({ answer: (line) => (line === 'POST /v1/worktrees' ? taken : undefined) })
  await button('Create workspace').click()
  await expect.element(page.getByText('There is such a branch.')).toBeVisible()
  tell(hostState({ workspace: '/other' }))
  await isClosed()
  // The same text as before, but the dialog has gone by now, so this one is the toast.
  await expect.element(page.getByText('There is such a branch.')).toBeVisible()
})

it('gives each agent its own, and opens the first', async () => {
  const repository = await showNew()
  await userEvent.fill(page.getByRole('textbox', { name: 'Branch' }), 'fix')
  await page.getByRole('checkbox', { name: 'Petrel' }).click()
  // Somebody has to do it.
  await page.getByRole('checkbox', { name: 'Ridavuz' }).click()
  // Ridavuz was ticked from the start and has just been taken out, so Petrel is the only one left.
  // This click must not untick it.
  await page.getByRole('checkbox', { name: 'Petrel' }).click()
  await expect.element(page.getByRole('checkbox', { name: 'Petrel' })).toBeChecked()
  await page.getByRole('checkbox', { name: 'Heron' }).click()
  await button('Create workspace').click()
  await isClosed()
  // With several agents each branch gets the agent's name at its end, in the order in which they
  // are listed.
  expect(repository.sent('POST /v1/worktrees')).toMatchObject([{ branch: 'fix-petrel' }, { branch: 'fix-heron' }])
  expect(repository.sent('POST /v1/threads')).toMatchObject([
    { executor: { kind: 'acp', agent_id: 'petrel' } },
    { executor: { kind: 'acp', agent_id: 'heron' } },
  ])
  // Two conversations were begun, and the one for Petrel, which came first, is the one in view.
  await expect.poll(activeId).toBe('new-1')
})

it('takes everything back when one can’t be made, and says what is left', async () => {
  let made = 0
  const repository = await showNew({
    answer(line) {
      // Late enough for the browser to take the focus from a field that is disabled meanwhile.
      const late = () => new Promise((go) => setTimeout(go, 100))
      // `made` goes up only for this very request, since `&&` skips the rest for others. The first
      // worktree succeeds and the second is refused, so there is something to take back.
      if (line === 'POST /v1/worktrees' && ++made === 2) {
        return late().then(() => taken)
      }
      // The removal is refused too, which leaves the first worktree behind for the message to
      // name.
      return line.startsWith('POST /v1/worktrees/remove') ? refusal(409, 'worktree_dirty') : undefined
    },
  })
  const field = page.getByRole('textbox', { name: 'Branch' })
  // Petrel joins Ridavuz, which is ticked already, so two worktrees are wanted and the first is
  // `fix-ridavuz`.
  await page.getByRole('checkbox', { name: 'Petrel' }).click()
  await userEvent.fill(field, 'fix')
  await userEvent.keyboard('{Enter}')
  const left = treePath('fix-ridavuz')
  await expect.element(page.getByText(`There is such a branch. Could not clean up: ${left}`)).toBeVisible()
  // The conversation was deleted even though its worktree could not be removed.
  expect(repository.world.fake.asked('DELETE /v1/threads/new-1')).toHaveLength(1)
  // The form is back as it was filled in, ready for another name.
  await expect.element(field).toHaveValue('fix')
  await expect.element(field).toHaveFocus()
})

const setup = 'setup = ["npm ci", "npm run build"]'

it('runs the repository’s own commands only after the person has trusted them', async () => {
  const repository = await showNew({ setup, trusted: false })
  await button('Create workspace').click()
  await expect.element(page.getByText(/wants to run these commands/)).toBeVisible()
  // The focus is on the choice that trusts nothing.
  await expect.element(button('Open anyway')).toHaveFocus()
  await button('Trust workspace').click()
  await expect.element(page.getByText(/sets up the workspace with these commands/)).toBeVisible()
  // The fake appends what it makes, so the last entry is the new worktree.
  const { path } = repository.worktrees.at(-1)!
  // The request names two folders: the window's own, which the host compares, and the new
  // worktree, which is to be trusted.
  expect(repository.world.fake.asked('POST /v1/workspace/trust')).toMatchObject([
    { expectedWorkspace: '/work', body: { trusted: true, workspace: path } },
  ])
  // Trust alone runs nothing. The commands wait for a second click.
  expect(repository.ran).toEqual([])
  await button('Run setup').click()
  await isClosed()
  expect(repository.ran).toEqual(['npm ci', 'npm run build'])
  // An empty object matches whatever was sent, but the length of the array counts, so there must
  // be exactly two jobs.
  expect(repository.sent('/jobs')).toMatchObject([
    { env: { RIDAVUZ_WORKSPACE_PATH: path, RIDAVUZ_ROOT_PATH: '/work' } },
    {},
  ])
})

it('shows what a command has written that failed, and runs no further one', async () => {
  const repository = await showNew({ setup, exitCode: () => 1 })
  await button('Create workspace').click()
  await button('Run setup').click()
  await expect.element(page.getByText(/It went wrong/)).toBeVisible()
  // Every command would end with 1 here. That only the first is listed shows that the run stopped
  // there.
  expect(repository.ran).toEqual(['npm ci'])
  await button('Open anyway').click()
  await isClosed()
})

it('isn’t held up by a server in the repository, but by one in the same worktree', async () => {
  const repository = await showNew({ setup })
  await userEvent.fill(page.getByRole('textbox', { name: 'Branch' }), 'fix')
  await button('Create workspace').click()
  await expect.element(button('Run setup')).toBeVisible()
  // A job that is still running: it has neither a job status nor an exit code yet.
  const server = { store_id: 's', thread_id: 't', purpose: 'run', status: 'running', job_status: null, exit_code: null }
  const at = (cwd: string) =>
    repository.operations.push({
      ...server,
      id: cwd,
      job_id: cwd,
      workspace: cwd,
      cwd,
      created_at_ms: 1,
      updated_at_ms: 1,
    } as never)
  // Both are added while the dialog already offers the setup, so they are noticed only if the
  // operations are read when `Run setup` is clicked.
  at('/work')
  at(treePath('fix'))
  await button('Run setup').click()
  await expect.element(page.getByText(/Earlier work in this folder may not be finished/)).toBeVisible()
  // The check comes before the first command, so nothing has run when the message appears.
  expect(repository.ran).toEqual([])
})

it('tells where a setup file is wrong', async () => {
  await showNew({ setup: '\nsetup = 1' })
  await button('Create workspace').click()
  await expect.element(page.getByText('Invalid .ridavuz/worktrees.toml')).toBeVisible()
  await expect.element(page.getByText('Line 2 (setup): Invalid string array for key "setup".')).toBeVisible()
})

// What is there already --------------------------------------------------------------------------------------------------

const rows = () =>
  [...document.querySelectorAll<HTMLElement>('[data-branch-row]')].map(({ dataset }) => dataset.branchRow)

async function showExisting(options?: Parameters<typeof createRepository>[0]) {
  const repository = createRepository(options)
  // Both names are also local branches of the repository, so they add no rows, only worktrees to
  // rows that exist. The second counts as one whose folder is gone.
  repository.addTree('sync-names')
  repository.addTree('typed-events', { prunable: true })
  showInWindow(
    <>
      <Active />
      <WorkspaceDialogs />
    </>,
    repository,
  )
  openExistingDialog()
  await expect.element(dialog).toBeVisible()
  // Four local branches and `origin/probe-endpoint` make five. The remote's `main` gets no row
  // beside the local one.
  await expect.poll(rows).toHaveLength(5)
  return repository
}

it('opens a branch where it is checked out, without setting it up again', async () => {
  const repository = await showExisting({ setup })
  expect(rows()).toEqual(['main', 'audit-index', 'sync-names', 'typed-events', 'origin/probe-endpoint'])
  // No row has been chosen yet.
  await expect.element(button('Open')).toBeDisabled()
  // Capitals, to show that the search doesn't mind them.
  await userEvent.type(page.getByRole('searchbox'), 'SYNC')
  await expect.poll(rows).toEqual(['sync-names'])
  await page.getByRole('button', { name: /^sync-names/ }).click()
  // The numbers are those of the fake's preview: 2 staged, 1 unstaged and 0 untracked.
  await expect.element(page.getByText(/Made by Ridavuz · 2 staged · 1 changed · 0 new/)).toBeVisible()
  await button('Open').click()
  await isClosed()
  // The fake's `attach` would have answered with `probe-endpoint`, so this path shows that the
  // existing folder was opened directly.
  expect(repository.sent('POST /v1/threads')).toMatchObject([{ workspace: treePath('sync-names') }])
})

it('makes a worktree for a branch of the remote, and sets it up', async () => {
  const repository = await showExisting({ setup })
  await page.getByRole('button', { name: /^origin\/probe-endpoint/ }).click()
  await button('Open').click()
  // The step that asks for trust is skipped, because the new worktree was trusted when it was
  // attached.
  await expect.element(button('Open without setup')).toHaveFocus()
  // The folder that it comes from is trusted.
  expect(repository.sent('POST /v1/workspace/trust')).toEqual([
    { trusted: true, workspace: treePath('probe-endpoint') },
  ])
  await button('Run setup').click()
  await isClosed()
  expect(repository.ran).toHaveLength(2)
})

it('can’t open what is gone, until git has forgotten it', async () => {
  await showExisting()
  await page.getByRole('button', { name: /^typed-events/ }).click()
  await expect.element(button('Open')).toBeDisabled()
  await button('Prune missing').click()
  // Pruning took away the worktree but not the branch. Its row now offers to make a new one, so it
  // can be opened again.
  await page.getByRole('button', { name: 'typed-events Creates typed-events' }).click()
  await expect.element(button('Open')).toBeEnabled()
  await button('Fetch & refresh').click()
  await expect.element(page.getByText('No way to origin').first()).toBeVisible()
})

it('finds a pull request by its number', async () => {
  const repository = await showExisting()
  await button('Pull request').click()
  await userEvent.type(page.getByRole('textbox', { name: 'Pull request' }), '#411{Enter}')
  await expect.element(page.getByRole('heading', { name: 'Probe endpoint for interrupted uploads' })).toBeVisible()
  // The focus stays in the field after the search, so another number can be typed at once.
  await expect.element(page.getByRole('textbox', { name: 'Pull request' })).toHaveFocus()
  await button('Open').click()
  await isClosed()
  expect(repository.sent('POST /v1/threads')).toMatchObject([{ workspace: treePath('probe-endpoint') }])
  // The folder is trusted and the fake calls the branch the person's own, yet the answer is false,
  // because a pull request is a proposal. It is sent all the same, in case a folder of that name
  // was trusted earlier.
  expect(repository.sent('POST /v1/workspace/trust')).toMatchObject([{ trusted: false }])
})

it('says so when the host can’t look at the repository', async () => {
  // Only `world` goes to the window and the fake's `host` is left out, so its `worktrees`
  // functions aren't there to be called.
  const { world } = createRepository({ answer: () => ok() })
  showInWindow(<WorkspaceDialogs />, { world })
  openExistingDialog()
  await expect.element(page.getByText('Update Ridavuz to create workspaces.').first()).toBeVisible()
})

// The columns are the operation's status, the job's status, the exit code and the word expected.
// The job's status matters once the operation is `completed`, and an exit code other than 0
// outweighs `Completed`: 3 gives `Failed · exit code 3`. `Killed` with 9 is still `Stopped`.
it.each([
  ['running', null, null, 'Running'],
  ['unknown', null, null, 'Status unknown'],
  ['rejected', null, null, 'Not started'],
  ['completed', 'TimedOut', null, 'Took too long'],
  ['completed', 'Killed', 9, 'Stopped'],
  ['completed', 'Completed', 3, 'Failed · exit code 3'],
  ['completed', 'Failed', null, 'Failed'],
  ['completed', 'Completed', 0, 'Done'],
])('calls a job that is %s, %s with %s: %s', (status, job_status, exit_code, word) =>
  expect(jobStatusWord({ status, job_status, exit_code } as JobOperation)).toBe(word),
)
