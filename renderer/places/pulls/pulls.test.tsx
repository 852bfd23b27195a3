/*
 * Drives the pull request page from keys and clicks to what it shows and which calls it makes, on
 * a fake host and a fake world. `show` mounts the slot for places, opens the page and waits until
 * the store of pull requests is ready; the tests then act through `keys` or the page's buttons and
 * read back through `titles`, `selected`, the stores and the spies. The stores are shared by the
 * whole module, so they are emptied before each test. A few tests need no window and call a store,
 * the page's state or a function directly.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { GhAnswer, PullRequestList, PullRequestLookup, PullRequestSummary } from '#core/records/pullRequests.ts'
import { composerStore, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { PlacesSlot } from '#renderer/shell/slots.ts'
import { closePlace, openPlace, PlaceOverlayStore } from '#renderer/shell/stores/place.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import '#renderer/shell/register.ts'
import '#renderer/places/frame/register.ts'
import { noPullRequests, PullRequestStore } from '#renderer/review/pulls/state.ts'
import { checks, listed, pull, repository, worktreesHost } from '#renderer/review/pulls/testing/pulls.ts'
import type { WorkspaceNeeds } from '#renderer/sidebar/workspace/needs.ts'
import { createPullsPage } from './pageState.ts'
import { primaryRepository } from './reviews/ReviewSetupButton.tsx'

// Resets beforehand, not afterwards, so that a test that failed halfway leaves no open place or
// loaded list to the next one.
beforeEach(() => {
  closePlace()
  PullRequestStore.setState(noPullRequests)
})

type Worktrees = NonNullable<HostApi['worktrees']>

interface Lists {
  /**
   * An array is wrapped as the answer for ada/app. A whole answer goes through as it is, which is
   * how a test lets the host refuse.
   */
  here?: PullRequestSummary[] | GhAnswer<PullRequestList>
  account?: GhAnswer<PullRequestList>
  /**
   * Spread last over the host's defaults, so a method given here also wins over `here` and
   * `account`.
   */
  worktrees?: Partial<Worktrees>
  /** Another folder with a conversation. */
  other?: string
  more?: Partial<HostApi>
}

/**
 * Resolves once the heading has the focus and the lists are in, so a test can press keys at once.
 * Pressed earlier, they would still go to the button outside the page.
 */
async function show({ here = [], account = listed([]), worktrees, other, more }: Lists) {
  const openExternal = vi.fn(async () => {})
  const world = createWorld()
  world.thread('t', { title: 'Before', workspace: '/work' })
  if (other) world.thread('o', { workspace: other })
  const host = {
    openExternal,
    ...more,
    worktrees: worktreesHost({
      listAccountPullRequests: async () => account,
      listRepoPullRequests: async () => (Array.isArray(here) ? listed(here, { repo: 'ada/app' }) : here),
      // No test replaces this answer, so what they expect has to hold without the details of a
      // pull request.
      readPullRequestDetail: async () => ({ ok: false, problem: { kind: 'timeout' } }),
      ...worktrees,
    }),
  }
  const shown = showInWindow(
    <>
      <button type="button">Origin</button>
      <PlacesSlot />
    </>,
    { world, host },
  )
  // Gives the page something to hand the focus back to; the test of Escape looks for it there.
  document.querySelector('button')!.focus()
  openPlace({ kind: 'pulls' })
  await expect.element(page.getByRole('heading', { name: 'Pull requests', exact: true })).toHaveFocus()
  await expect.poll(() => PullRequestStore.getState().status).toBe('ready')
  return { ...shown, openExternal }
}

const keys = (text: string) => userEvent.keyboard(text)
/**
 * Takes what follows the first ": " of each label and drops labels without one. The list is in
 * document order, so it shows the sorting too.
 */
const titles = () =>
  [...document.querySelectorAll('[data-pull] button[aria-label]')].flatMap(
    (one) => /: (.+)/.exec(one.ariaLabel!)?.[1] ?? [],
  )
/**
 * The number in the selected row's `data-pull`, as text; undefined while no row is selected.
 */
const selected = () => document.querySelector<HTMLElement>('[data-pull-selected="true"]')?.dataset.pull

it('opens a pull request in a worktree that nobody trusts yet, with words for the agent', async () => {
  // The branch is on this computer but in no worktree, so a worktree has to be attached for it.
  // `isBehind` is what brings up the words about lacking commits at the end.
  const lookup: PullRequestLookup = {
    ...{ kind: 'found', number: 1, title: 'Change 1', url: '', state: 'OPEN', branch: 'branch-1' },
    ...{ crossRepository: false, worktree: null, local: true, isBehind: true, remote: 'origin' },
  }
  const attach = vi.fn(async () => ({ kind: 'attached', path: '/work/tree', branch: 'branch-1', own: true }) as const)
  const here = [pull(2), pull(1, { checks: checks('failing') })]
  const { world } = await show({ here, worktrees: { pullRequest: async () => lookup, attach } })
  // From no selection, with 2 above 1: j takes 2, j takes 1, the third j stays at the end, k goes
  // back to 2 and j to 1. If both ends wrapped around, it would end on 2.
  await keys('jjjkj')
  expect(selected()).toBe('1')
  await keys('f')
  await expect.poll(() => PlaceOverlayStore.getState().place).toBeNull()
  // The branch is there already; others may have gone on with it.
  expect(attach).toHaveBeenCalledExactlyOnceWith({ kind: 'local', name: 'branch-1', remote: 'origin' }, '/work')
  // The new worktree is put down as not trusted, in exactly one request: an array in
  // `toMatchObject` has to match in length as well.
  expect(world.fake.asked('POST /v1/workspace/trust')).toMatchObject([
    { body: { trusted: false, workspace: '/work/tree' } },
  ])
  expect(world.fake.asked('POST /v1/threads')).toMatchObject([{ body: { workspace: '/work/tree' } }])
  // The words wait in the draft of the new conversation. They are polled for because they may come
  // after the page has closed.
  await expect.poll(() => composerStore(draftScope(null, 'new-1')).getState().text).toMatch(/^Work on PR #1: .*\n.*\n/)
  await expect.element(page.getByText('branch-1 here lacks commits of this pull request')).toBeInTheDocument()
})

it('opens at the code host what can’t be opened here', async () => {
  const { openExternal } = await show({ here: [pull(1, { crossRepository: true })] })
  // The keys are for the row from then on.
  await page.getByRole('button', { name: 'Refresh' }).click()
  // j selects the row, and the three keys after it may lead to one opening between them, not one
  // each.
  await keys('jfr{Enter}')
  expect(openExternal.mock.calls).toEqual([['https://github.com/ada/app/pull/1']])
  await expect.element(page.getByText('Fork', { exact: true })).toBeInTheDocument()
})

// The order is: text of the search, selection, filter, page. Each step checks that what comes
// later in that order is still there.
it('takes back one thing for each Escape, and then leads to where one was', async () => {
  await show({ here: [pull(3, { draft: true }), pull(2), pull(1)] })
  await page.getByRole('button', { name: 'Draft 1' }).click()
  await expect.poll(titles).toEqual(['Change 3'])
  // The slash leads into the search field, and Escape there empties it without touching the
  // filter.
  await keys('/change{Escape}')
  await expect.element(page.getByRole('searchbox')).toHaveValue('')
  ;(document.activeElement as HTMLElement).blur()
  // With the focus out of the field, Escape drops the selection; the filter for drafts still
  // leaves Change 3 alone.
  await keys('j{Escape}')
  expect([selected(), titles()]).toEqual([undefined, ['Change 3']])
  await keys('{Escape}')
  await expect.poll(titles).toEqual(['Change 3', 'Change 2', 'Change 1'])
  await keys('{Escape}')
  await expect.element(page.getByRole('button', { name: 'Origin' })).toHaveFocus()
  expect(PlaceOverlayStore.getState().place).toBeNull()
})

// Both lists refuse for the same reason. A locator that finds two elements fails, so the hint may
// stand there only once.
it('says once what to do when nobody is signed in at the code host', async () => {
  const signedOut = { ok: false, problem: { kind: 'signed_out' } } as const
  await show({ here: signedOut, account: signedOut })
  await expect.element(page.getByText('gh auth login', { exact: true })).toBeVisible()
  expect(document.querySelector('[data-pull-repository]')).toBeNull()
})

// Number 4 counts as one's own and 9 as waiting for review, though one says "Ada" and the other
// "ada". By checks, 2 fails, 3 is running, and 4 and 9 pass; sorted by status they come in that
// order.
it('counts the open ones of each kind and sorts by what needs work first', async () => {
  const here = [
    pull(4, { author: 'Ada' }),
    pull(3, { checks: checks('pending') }),
    pull(2, { checks: checks('failing') }),
  ]
  const account = listed([pull(9, { repo: 'bo/docs', requested: ['ada'] })])
  await show({ here, account })
  // Label and count are read without a gap: "All4" is "All" with 4.
  const counts = [...document.querySelectorAll('fieldset button')].map((one) => one.textContent)
  expect(counts).toEqual([
    ...['All4', 'Yours1', 'Waiting for your review1', 'To review0'],
    ...['Checks failing1', 'Checks running1', 'Checks passing2', 'Draft0'],
  ])
  await page.getByRole('button', { name: 'Sort by' }).click()
  await page.getByRole('menuitemradio', { name: 'Status' }).click()
  await expect.poll(titles).toEqual(['Change 2', 'Change 3', 'Change 4', 'Change 9'])
})

it('tells of a clone that failed, also whoever has left the page', async () => {
  const add = vi.fn()
  // Just the parts that a clone reaches for. The api can pick a folder and nothing else, so no
  // clone goes through.
  const needs = {
    api: { pickFolder: async () => '/src' },
    app: () => ({ homeId: null, conversations: [] }),
    state: () => ({ account: { person: null } }),
    // Says that the page has gone; the message has to be added nevertheless.
    isAlive: () => false,
  } as unknown as WorkspaceNeeds
  await createPullsPage(needs, { add }).clone(repository('github:bo/docs', { name: 'bo/docs', local: false }))
  expect(add).toHaveBeenCalledExactlyOnceWith({ title: expect.stringContaining('bo/docs'), data: { tone: 'error' } })
})

it('leads to no place that isn’t there', async () => {
  // The cast gets a kind past the types that no place is registered for.
  openPlace({ kind: 'harbour' } as never)
  expect(PlaceOverlayStore.getState().place).toBeNull()
})

it('sets up reviews in the window’s repository, and leads into the others', async () => {
  const openFolder = vi.fn(async () => true)
  // Any root but /other answers as ada/app, the repository of the window's folder /work.
  const listRepoPullRequests = async (root?: string | null) =>
    listed([pull(1)], { repo: root === '/other' ? 'ada/other' : 'ada/app' })
  const appInfo = async () => ({ reviewAction: 'harbor/review' }) as never
  await show({ other: '/other', worktrees: { listRepoPullRequests }, more: { openFolder, appInfo } })
  const buttons = page.getByRole('button', { name: /^Set up reviews/ })
  // The first button has no label of its own and is known by its text; the second needs the
  // repository's name to be told apart.
  await expect.poll(() => buttons.elements().map((one) => one.ariaLabel)).toEqual([null, 'Set up reviews · ada/other'])
  await buttons.last().click()
  await expect.element(page.getByText('Open ada/other as this window’s folder')).toBeVisible()
  await page.getByRole('button', { name: 'Open folder' }).click()
  expect(openFolder).toHaveBeenCalledExactlyOnceWith('/other')
})

// In turn: a folder inside a root, one inside a worktree that lies elsewhere, one in no
// repository, and no folder. The last two fall back to /work/lib, the first that is local,
// although github:a/b stands before it.
it.each([
  ['/work/app/src', '/work/app'],
  ['/trees/fix', '/work/lib'],
  ['/elsewhere', '/work/lib'],
  [null, '/work/lib'],
])('takes for the repository of %s that of %s', (folder, root) => {
  const worktrees = [{ path: '/trees/fix' }] as never
  const all = [
    repository('github:a/b', { local: false }),
    repository('/work/lib', { worktrees }),
    repository('/work/app'),
  ]
  expect(primaryRepository(all, folder)?.root).toBe(root)
})
