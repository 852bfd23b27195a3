/*
 * Checks how artifacts are merged, filtered and remembered, and how their place behaves in a real
 * browser page. The first two tests call the functions directly. The others set `world.answer`,
 * which plays the Engine and the platform, open the place and then render the router, and judge by
 * what the page shows. The open place and the local storage outlive a test, so both are reset
 * before each one.
 */
import '#renderer/places/frame/register.ts'
import { beforeEach, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { PlaceRouter } from '#renderer/places/frame/PlaceRouter.tsx'
import { closePlace, openPlace } from '#renderer/shell/stores/place.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { filterArtifactItems, itemOfFile, mergeArtifactItems } from './items.ts'
import { mergeArtifactIndex, readArtifactIndex, writeArtifactIndex } from './localIndex.ts'

/**
 * The day is put behind a 0, so it has to be a single digit: 3 gives 2026-01-03.
 */
const file = (path: string, day: number, thread = 'a') => ({
  ...{ thread_id: thread, title: `About ${thread}`, folder: '/w', path },
  changed_at: `2026-01-0${day}T00:00:00Z`,
})
/**
 * One line of text checks both which items are there and their order.
 */
const ids = (items: readonly { detail: string | null }[]) => items.map(({ detail }) => detail).join(' ')

beforeEach(async () => {
  closePlace()
  localStorage.clear()
  await page.viewport(1200, 800)
})

it('lists first what somebody has had to do with last', () => {
  const files = [file('old.md', 1), file('new.csv', 3), file('mid.html', 2)].map(itemOfFile)
  // The first was opened long after its change. The second was opened at the very moment of its
  // change, and such a tie counts as edited.
  const opened = { [files[0]!.id]: '2026-02-01T00:00:00Z', [files[1]!.id]: '2026-01-03T00:00:00Z' }
  // The second list has mid.html once more, without a time. It replaces the entry of the first
  // list, so the time becomes 0 and the item goes last.
  const merged = mergeArtifactItems([files, [{ ...files[2]!, editedAt: null }]], opened)
  expect(merged.map(({ detail, atWhat, at }) => `${detail} ${at && atWhat}`)).toEqual([
    ...['old.md opened', 'new.csv edited', 'mid.html 0'],
  ])
  // Path and conversation are the same and only the folder differs, which is enough for two items.
  const twice = [file('old.md', 2), { ...file('old.md', 1), folder: '/elsewhere' }].map(itemOfFile)
  expect(mergeArtifactItems([twice], {})).toHaveLength(2)
  const found = (query: string, ...kinds: 'report'[]) =>
    ids(filterArtifactItems(merged, { query, kinds: new Set(kinds) }))
  // The words are looked for one by one, whatever their case: 'About' is in the title and 'old' in
  // the path. Each has to be found, so 'about nothing' gives none although 'about' alone would fit
  // them all.
  expect([found('ABOUT old'), found('', 'report'), found('about nothing')]).toEqual(['old.md', 'new.csv', ''])
})

it('remembers for an older Engine what conversations have made that are not listed any more', () => {
  const [gone, stays, changed] = [file('a.md', 1, 'gone'), file('b.md', 3, 'here'), file('c.md', 2, 'here')].map(
    itemOfFile,
  )
  writeArtifactIndex(null, [gone!, stays!])
  // The list speaks for the conversation 'here', so the remembered b.md, which it lacks, is
  // dropped. Nothing is said about 'gone', so its a.md stays, behind c.md, which is a day newer.
  const merged = mergeArtifactIndex(readArtifactIndex(null), [changed!], new Set(['here']))
  expect(ids(merged)).toBe('c.md a.md')
  // Well-formed JSON with entries that aren't items: they are left out, and reading doesn't throw.
  localStorage.setItem('ridavuz.artifacts-local-index:local', '[{"id":"x"}, 3]')
  expect(readArtifactIndex(null)).toEqual([])
})

it('asks the Engine for what is older than its list, and goes through what is found by the arrows', async () => {
  const world = createWorld()
  const read: string[] = []
  world.answer = (line, { path }) => {
    if (line.startsWith('GET /v1/workspace/files/read')) {
      const query = new URLSearchParams(path.split('?')[1])
      // Notes for which conversation and folder each file is read, for the check at the end.
      read.push(`${query.get('thread_id')} ${query.get('made_in')}`)
      return ok({ path: 'tides.md', content: '# High water', encoding: 'utf-8' })
    }
    if (line === 'GET /v1/runtime/info') return ok({ capabilities: { thread_scoped_reads: true } })
    if (!line.startsWith('GET /v1/artifacts')) return undefined
    const isSearch = path.includes('search=tides')
    // tides.md is only in the answer to a search, so it can't be found by filtering the first
    // list.
    return ok({ artifacts: isSearch ? [file('tides.md', 1, 'long-ago')] : [file('a.md', 3), file('b.md', 2)] })
  }
  openPlace({ kind: 'artifacts' })
  showInWindow(<PlaceRouter />, { world })
  const current = () => document.querySelector('[data-artifact][aria-current]')?.querySelector('h3')?.textContent
  await page.getByRole('button', { name: 'a.md', exact: true }).click()
  await userEvent.keyboard('{ArrowDown}')
  // The selection shows after another render, so it is polled for.
  await expect.poll(current).toBe('b.md')
  await userEvent.keyboard('{Escape}')
  await expect.poll(current).toBeUndefined()
  await userEvent.fill(page.getByRole('searchbox'), 'tides')
  await page.getByRole('button', { name: 'tides.md', exact: true }).click()
  await expect.element(page.getByRole('heading', { name: 'High water' })).toBeVisible()
  // The file is read for the conversation that made it, in that conversation's folder, and not for
  // whichever is in view.
  expect(read.at(-1)).toBe('long-ago /w')
})

it('says that nothing matches only when that is known, and finds what is older than the list by its kind', async () => {
  const world = createWorld()
  const searches: ((answer: ReturnType<typeof ok>) => void)[] = []
  world.answer = (line, { path }) => {
    if (!line.startsWith('GET /v1/artifacts')) return undefined
    // Searches stay unanswered until the test settles them, which lets it look at the page in
    // between.
    if (path.includes('search=')) return new Promise((done) => searches.push(done))
    // A list that is cut short leaves room for older items; old.csv comes only when reports are
    // asked for.
    return ok({ artifacts: [path.includes('kinds=report') ? file('old.csv', 1) : file('a.md', 3)], truncated: true })
  }
  openPlace({ kind: 'artifacts' })
  showInWindow(<PlaceRouter />, { world })
  const nothing = page.getByText('Nothing matches')
  await expect.element(page.getByRole('button', { name: 'a.md', exact: true })).toBeVisible()
  await userEvent.fill(page.getByRole('searchbox'), 'tides')
  await expect.poll(() => searches.length).toBe(1)
  // While the search is open the page says that it loads, and not that nothing matches.
  expect([page.getByText('Loading artifacts…').query(), nothing.query()]).toEqual([expect.any(HTMLElement), null])
  // A refused search proves nothing either: it can be tried again, and there is still no word of
  // nothing matching.
  searches[0]!(refusal(500))
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => searches.length).toBe(2)
  expect(nothing.query()).toBeNull()
  // Only this empty answer settles it.
  searches[1]!(ok({ artifacts: [] }))
  await expect.element(nothing).toBeVisible()

  await userEvent.clear(page.getByRole('searchbox'))
  await page.getByRole('button', { name: 'Filter', exact: true }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Report' }).click()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('button', { name: 'old.csv', exact: true })).toBeVisible()
})

it('says when the list can’t be had, and tries again', async () => {
  const world = createWorld()
  // Switched off near the end, so the same request is refused first and answered later.
  let isAway = true
  world.answer = (line) => {
    if (!line.startsWith('GET /v1/artifacts')) return undefined
    return isAway ? refusal(500) : ok({ artifacts: [file('a.md', 3)] })
  }
  openPlace({ kind: 'artifacts' })
  const { tell } = showInWindow(<PlaceRouter />, { world, state: hostState({}, null, 'unavailable') })
  await expect.element(page.getByText('Couldn’t load everything')).toBeVisible()
  // While the host reports 'unavailable', there are neither placeholders that would promise
  // something nor a button to try again.
  expect([document.querySelector('[aria-busy]'), page.getByRole('button', { name: 'Try again' }).query()]).toEqual([
    ...[null, null],
  ])
  // The host is well again but the list is still refused, so now trying again is offered.
  tell(hostState())
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
  isAway = false
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByRole('button', { name: 'a.md', exact: true })).toBeVisible()
})

it('shows by its address what the platform keeps of a cloud conversation, also when nobody here knows that', async () => {
  const world = createWorld()
  const executionBinding = { workspaceId: 'computer-1', capabilityVersion: 'v1', executionAuthority: 'platform' }
  const id = `artifact_${'a'.repeat(24)}`
  const kept = {
    ...{ id, runId: 'run-1', name: 'tides.md', status: 'available', size: 12, runTitle: 'Harbour', executionBinding },
    ...{ source: { kind: 'file', path: 'docs/tides.md' }, createdAt: '2026-01-05T00:00:00Z' },
  }
  world.answer = (line, { artifactBinding }) => {
    if (line.startsWith('GET /v1/artifacts')) return ok({ artifacts: [] })
    // The second entry lacks nearly everything and must not spoil the first.
    if (line.startsWith('GET /api/artifacts/recent')) return ok({ artifacts: [kept, { id: 'wrong' }] })
    // The content is handed out only to a request that carries the artifact's own workspace.
    // Without that binding the heading would not appear.
    const isBound =
      line.includes(`/api/runs/run-1/artifacts/${id}/download`) && artifactBinding?.workspaceId === 'computer-1'
    return isBound ? ok({ artifact: kept, contentBase64: btoa('# High water') }) : undefined
  }
  const state = hostState({}, 'ada')
  openPlace({ kind: 'artifacts', id })
  showInWindow(<PlaceRouter />, { world, state: { ...state, account: { ...state.account, incarnation: 'one' } } })
  await expect.element(page.getByRole('heading', { name: 'High water' })).toBeVisible()
  // The conversation isn't known here, so a message comes up and the place stays open.
  await page.getByRole('button', { name: 'Open session' }).first().click()
  await expect.element(page.getByText('The session this came from isn’t on this computer.')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // Escape closes the preview and takes the id out of the address, but leaves the place itself.
  await expect.poll(() => location.hash).toBe('#/artifacts')
})

it('lets somebody sign in whose address may lead to something that their account keeps', async () => {
  const world = createWorld()
  world.answer = (line) => (line.startsWith('GET /v1/artifacts') ? ok({ artifacts: [] }) : undefined)
  // No answer has this id and nobody is signed in, so the notice comes with a way to sign in.
  openPlace({ kind: 'artifacts', id: `artifact_${'a'.repeat(24)}` })
  showInWindow(<PlaceRouter />, { world })
  await expect.element(page.getByText('Page not found').first()).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Sign in', exact: true })).toBeVisible()
})
