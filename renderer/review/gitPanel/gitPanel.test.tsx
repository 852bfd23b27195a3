/*
 * Runs the panel and the file boxes in a browser, with a host whose git is played by the test.
 * `show` holds one `status` object that reads are answered with; a test changes it in place, then
 * acts or refreshes to make the panel see it. What the panel wants done is recorded in `acts`, and
 * `answer` decides what comes of it. The first two tests draw nothing and check the sorting of
 * rows alone.
 */
import { Activity } from 'react'
import { afterEach, describe, expect, it, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { GitFileStatus, GitStatus } from '#core/engine/git.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { readRecord } from '#renderer/foundation/kept/records.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { useReviewGitStatus } from '#renderer/review/changes/useReviewGitStatus.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { StageBox } from './FileActions.tsx'
import { ReviewGitPanel } from './ReviewGitPanel.tsx'
import { canStageFile, gitStateWord, groupGitFiles } from './rows.ts'

/**
 * Builds a row from git's two letters, the index first and the worktree second. Any first letter
 * but a space, '?', '!' or 'U' counts as staged: 'M ' is, while ' M', '??' and 'UU' aren't. The
 * letters are also in `rev`, so a row with other letters has another revision. `more` comes last
 * and overrides the rest.
 */
const row = (path: string, letters: string, more: Partial<GitFileStatus> = {}) =>
  ({
    ...{ path, index: letters[0], worktree: letters[1], staged: !' ?U'.includes(letters[0]!), status: 'modified' },
    ...{ rev: `c-${letters}`, ...more },
  }) as GitFileStatus

it.each<[string, GitFileStatus, boolean, string | null]>([
  ['changed', row('a', ' M'), true, null],
  ['staged', row('a', 'M '), false, null],
  ['partly staged', row('a', 'MM'), true, 'partly'],
  ['new', row('a', '??', { status: 'untracked' }), true, 'untracked'],
  ['in conflict', row('a', 'UU', { status: 'conflicted' }), true, 'conflicted'],
  ['deleted on one side', row('a', 'UD', { status: 'conflicted' }), false, 'conflicted'],
])('a file that is %s', (_, file, canStage, word) => {
  // `word && …` lets null through, so a row without a word is expected to give null and not a text
  // key.
  expect([canStageFile(file), gitStateWord(file)]).toEqual([canStage, word && `review.git.state.${word}`])
})

it('tells the files that the review shows from others', () => {
  const rows = [row('a', 'M '), row('b', 'M '), row('c', ' M'), row('d', 'UU', { status: 'conflicted' })]
  const { staged, changed, others, otherStaged } = groupGitFiles(rows, ['a', 'c', 'd'])
  const names = [staged, changed, others, otherStaged].map((some) => some.map(({ path }) => path).join())
  // a is staged and c is changed. d is in neither, because a conflict is kept out of what can be
  // staged together. b isn't shown by the review, and as it is staged it stands in both of the
  // last groups.
  expect(names).toEqual(['a', 'c', 'b', 'b'])
})

/**
 * The boxes and the panel share one reading of git's status, so that staging by a box is seen by
 * the panel.
 */
function Parts({ paths }: { paths: readonly string[] | null }) {
  const git = useReviewGitStatus(null, true)
  return (
    <>
      <ul>
        {git.status?.files.map(({ path }) => (
          <li key={path}>
            <StageBox git={git} path={path} icon={null} tabIndex={0} />
          </li>
        ))}
      </ul>
      <ReviewGitPanel git={git} scopedPaths={paths} scopeSettled onShowOthers={null} />
    </>
  )
}

async function show(files: GitFileStatus[], paths: readonly string[] | null = null) {
  // The head '1' and the index token 'i' come back in the `expect` of recorded requests.
  // `named_push` has to be true, or the push button would be off as soon as the branch has numbers
  // for ahead and behind.
  const status: Partial<GitStatus> = {
    ...{ git_repo: true, branch: 'work', branches: ['main', 'work'], remotes: ['origin'], head_oid: '1', files },
    ...{ index_token: 'i', revision: 'r', named_push: true, branch_preconditions: true, workspace: '/work' },
  }
  const world = createWorld()
  const acts: string[] = []
  const commits: object[] = []
  const worktrees: object[] = []
  /** What git makes of the next wish. */
  let act = (_line: string, _body: unknown): RequestResult | Promise<RequestResult> => ok({ ok: true, current: status })
  // Reads are answered from the objects above, and only other methods reach `acts`. An empty
  // `acts` therefore shows that git wasn't asked to change anything.
  world.answer = (line, { method, body }) => {
    if (line.startsWith('GET /v1/worktrees')) return ok({ repository: '/work', worktrees })
    if (!line.includes('/v1/git')) return undefined
    if (method === 'GET') return ok(line.includes('graph') ? { commits } : status)
    // Cuts off all up to the name of the action, which leaves lines such as `commit
    // {"message":…}`.
    acts.push(`${line.replace(/^.*\/v1\/git\//, '')} ${JSON.stringify(body)}`)
    return act(line, body)
  }
  // A hidden `Activity` keeps the state of its components but cleans up their effects, as for a
  // pane that is out of sight.
  const view = (mode: 'visible' | 'hidden') => (
    <Activity mode={mode}>
      <Parts paths={paths} />
    </Activity>
  )
  const window = showInWindow(view('visible'), { world })
  await world.settle()
  return {
    ...{ acts, status, commits, worktrees, world },
    /** Puts another pane in front of it, and back. */
    rest: () => window.show(view('hidden')),
    wake: () => window.show(view('visible')),
    // Holds for each later request until it is replaced, not just for the next one.
    answer: (next: typeof act) => {
      act = next
    },
  }
}

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const message = page.getByRole('textbox', { name: 'Commit message' })

test('a file is staged by its box and committed by the keys of its message', async () => {
  const { acts, status, answer } = await show([row('a', ' M')])
  // Changes the status before it is given back, as git's answer shows how things stand after the
  // act.
  answer(() => {
    status.files = [row('a', 'M ')]
    return ok({ ok: true, current: status })
  })
  await page.getByRole('checkbox', { name: 'Stage a' }).click()
  await expect.element(page.getByRole('checkbox', { name: 'Stage a' })).toBeChecked()
  // No click opens the form: the first staged file does. The spaces around the word are missing
  // from the recorded commit.
  await message.fill(' Why ')
  answer(() => {
    Object.assign(status, { files: [], head: 'abc', head_oid: '2' })
    return ok({ ok: true, current: status })
  })
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  await expect.element(page.getByText('Committed abc')).toBeVisible()
  // Staging expects the revision that the file had before, 'c- M'; committing expects the index
  // token instead.
  expect(acts).toEqual([
    'stage {"paths":["a"],"expect":{"head":"1","files":{"a":"c- M"}}}',
    'commit {"message":"Why","expect":{"head":"1","index":"i"}}',
  ])
})

test('who has staged all writes the message next', async () => {
  const { status, answer } = await show([row('a', ' M')])
  answer(() => {
    status.files = [row('a', 'M ')]
    return ok({ ok: true, current: status })
  })
  // Nothing is staged yet, so the form is still folded away.
  await button('Commit and more').click()
  await button('Stage all').click()
  await expect.element(message).toHaveFocus()
})

test('a message that is begun is kept on the disk until it is committed', async () => {
  const { acts } = await show([row('a', 'M ')])
  // The scope is made of the same words under which `useCommitMessage` keeps its text: `commit`
  // and the workspace.
  const record = () => readRecord(`draft:${draftScope(null, 'commit /work')}`)
  await message.fill('Precious')
  await expect.poll(record).toMatchObject({ text: 'Precious' })
  await button('Commit').click()
  await expect.poll(record).toBeUndefined()
  expect(acts.length).toBe(1)
})

test('the history shows how far a push has got', async () => {
  const { answer, status, commits } = await show([])
  const commit = { id: '1', short: '1', subject: 'Why', refs: ['HEAD -> work'] }
  commits.push(commit)
  Object.assign(status, { upstream: 'origin/work', ahead: 1, behind: 0 })
  await button('Refresh').click()
  await button('Commit and more').click()
  await button('History').click()
  await expect.element(page.getByText('Why')).toBeVisible()
  answer(() => {
    commit.refs.push('origin/work')
    status.ahead = 0
    return ok({ ok: true, current: { ...status } })
  })
  await button('Push to origin/work').click()
  // Has to be exact, since the push button contains these words too.
  await expect.element(page.getByText('origin/work', { exact: true })).toBeVisible()
  await expect.element(page.getByText('Pushed work')).toBeVisible()
  // Now `ahead` is 0 before the push as well, so the panel says that there was nothing left to
  // send.
  await button('Push to origin/work').click()
  await expect.element(page.getByText('origin/work already had all commits')).toBeVisible()
})

test('what is written while git commits is for the next commit', async () => {
  const { answer, status } = await show([row('a', 'M '), row('b', 'M ')])
  let finish = () => {}
  // The answer is held back until `finish` is called, which leaves time to write while the commit
  // is under way.
  answer(() => new Promise((resolve) => (finish = () => resolve(ok({ ok: true, current: status })))))
  await message.fill('First')
  await button('Commit').click()
  await message.fill('Second')
  finish()
  await expect.element(page.getByText(/^Committed/)).toBeVisible()
  // Git was given 'First'; its success must not clear the words that came after.
  await expect.element(message).toHaveValue('Second')
})

test('what git has used is gone, also when nobody has waited for its answer', async () => {
  const { answer, status, commits, rest, wake } = await show([row('a', 'M '), row('b', ' M')])
  // This promise never settles, so the panel can learn of the commit only by reading git again.
  answer(() => new Promise(() => {}))
  await message.fill('First')
  await button('Commit').click()
  // Makes sure that the commit has begun before the pane is hidden.
  await expect.element(button('Commit')).toBeDisabled()
  rest()
  // The head goes from 1 to 2, which is what `mayBeUsed` looks at, and the new commit has the
  // subject that `isMessageOf` compares with the message.
  commits.push({ id: '2', short: '2', subject: 'First' })
  Object.assign(status, { head_oid: '2' })
  wake()
  await expect.element(message).toHaveValue('')
})

test('git goes on behind another pane, and afterwards one reads how it ended', async () => {
  const { answer, rest, wake, world } = await show([])
  let finish = () => {}
  const refused = { status: 422, body: { error: { code: 'git_failed', message: 'Pull first.' } } }
  answer(() => new Promise((resolve) => (finish = () => resolve(refused))))
  await button('Push to origin/work').click()
  rest()
  wake()
  // The push is still known to be running after the pane was hidden and shown again.
  await expect.element(button('Push to origin/work')).toBeDisabled()
  rest()
  // The refusal comes while the pane is hidden, and must still be there to read on the return.
  finish()
  await world.settle()
  wake()
  await expect.element(page.getByText('Git didn’t do this: Pull first.')).toHaveRole('alert')
})

test('what is staged outside the review keeps one from committing, and is named', async () => {
  // Only a belongs to the review, but a commit takes the whole index and would take b along.
  await show([row('a', 'M '), row('b', 'M ')], ['a'])
  await expect.element(message).toBeDisabled()
  await expect.element(page.getByText('Staged · b')).toBeVisible()
})

test('nothing is committed beside a conflict, and one reads what to do', async () => {
  const { acts } = await show([row('a', 'M '), row('b', 'UU', { status: 'conflicted' })])
  await message.fill('Why')
  // The keys don't go through the button, so they are tried too: a disabled button alone wouldn't
  // show that they are held back.
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  await expect.element(message).toHaveAccessibleDescription(/^Some files are in conflict\./)
  await expect.element(button('Commit')).toBeDisabled()
  expect(acts).toEqual([])
})

test('a merge that was solved as things were here is committed with nothing staged', async () => {
  const { acts, status } = await show([row('a', 'UU', { status: 'conflicted' })])
  // No files and a merge still going on is what `isMergeSolved` asks for. It opens the form
  // although nothing is staged.
  Object.assign(status, { files: [], merging: true })
  await button('Refresh').click()
  await message.fill('Merge')
  await button('Commit').click()
  await expect.poll(() => acts).toEqual(['commit {"message":"Merge","expect":{"head":"1","index":"i"}}'])
})

test('one can’t switch to a branch that another worktree has', async () => {
  const { status, worktrees } = await show([])
  Object.assign(status, { branches: ['main', 'side', 'work'] })
  const known = { head: '1', managed: false, locked: false, prunable: false }
  worktrees.push({ ...known, path: '/work', branch: 'work', main: true })
  // side is taken by the other worktree and work is the current branch, which leaves main alone to
  // switch to.
  worktrees.push({ ...known, path: '/work/side', branch: 'side', main: false })
  await button('Refresh').click()
  await button('Branch: work').click()
  await expect
    .poll(() =>
      page
        .getByRole('menuitem')
        .elements()
        .map(({ textContent }) => textContent),
    )
    .toEqual(['Switch to main', 'New branch'])
})

test('switching asks only when changes come along', async () => {
  const { acts, status, world } = await show([row('a', ' M')])
  await button('Branch: work').click()
  await page.getByRole('menuitem', { name: 'Switch to main' }).click()
  await button('Cancel').click()
  // With a changed file the menu only puts the question, and cancelling it sends nothing.
  expect(acts).toEqual([])
  // Without changes there is nothing to ask about, and the request goes out at once.
  status.files = []
  await button('Refresh').click()
  await world.settle()
  await button('Branch: work').click()
  await page.getByRole('menuitem', { name: 'Switch to main' }).click()
  await expect.poll(() => acts).toEqual(['branch {"name":"main","create":false,"expect":{"head":"1"}}'])
})

describe('a commit that git doesn’t make', () => {
  // Real timers come back even if a test stops halfway, or the next one would wait on a clock that
  // stands still.
  afterEach(() => void vi.useRealTimers())

  it('tells the words of the person’s hook', async () => {
    const { answer } = await show([row('a', 'M ')])
    // The two lines of the hook are shown as one, with a space for the line break.
    answer(() => ({ status: 422, body: { error: { code: 'git_failed', message: 'No test.\nWrite one.' } } }))
    await message.fill('Why')
    await button('Commit').click()
    await expect.element(page.getByText('Git didn’t do this: No test. Write one.')).toHaveRole('alert')
    await expect.element(message).toHaveValue('Why')
  })

  it('or not yet: nobody is sure until it shows', async () => {
    const { answer, status, commits } = await show([row('a', 'M ')])
    const unsure = page.getByText('Couldn’t confirm the result.')
    // Unlike the 422 above, a 503 doesn't tell whether git made the commit.
    answer(() => refusal(503))
    // The first paragraph, 'Why' and 'not' on two lines, becomes 'Why not' when put in one line,
    // which is the subject of the commit added below.
    await message.fill('Why\nnot\n\nBecause.')
    // Set before the commit, so that an interval started by it is a fake one. Timeouts stay real,
    // since waiting for the page needs them.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
    await button('Commit').click()
    await expect.poll(() => unsure.query()).not.toBeNull()
    Object.assign(status, { files: [], head_oid: '2' })
    commits.push({ id: '2', short: '2', subject: 'Why not' })
    // Lets five seconds of the interval pass at once, in which the panel asks again and finds the
    // new head and commit.
    await vi.advanceTimersByTimeAsync(5000)
    vi.useRealTimers()
    await expect.poll(() => unsure.query()).toBeNull()
    await expect.element(page.getByText('No uncommitted changes')).toBeVisible()
    // Something staged gives the next message a place, and it must start empty because git has
    // used the last one.
    status.files = [row('b', 'M ')]
    await button('Refresh').click()
    await expect.element(message).toHaveValue('')
  })
})
