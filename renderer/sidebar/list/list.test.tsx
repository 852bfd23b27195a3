/*
 * Drives the session list in a browser page against a made-up Engine and host, and checks what a
 * person sees and what is kept. A test builds a world of named conversations, shows it, and then
 * acts through clicks, keys or events; expectations read the row ids in the order of the page.
 * Preferences that set a test up are written before the list is shown, because it reads them when
 * it opens. Where a change has to travel through the Engine or the host, the test polls for it
 * instead of reading once.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { hostState, message } from '#renderer/foundation/state/testing/world.ts'
import { setPaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { activeId, button, choose, row, rowIds, showSidebar, worldOf } from '#renderer/sidebar/testing/sidebar.tsx'
import { SessionList } from './SessionList.tsx'

/**
 * The conversation given last counts as the newest, so this list reads a, b, c from the top.
 */
const three = () => worldOf({ c: {}, b: {}, a: {} })

// An ordinary section shows 6 rows until all are asked for, so g, the oldest of 7, is at first
// left out. Once g is open it stays beyond the cap: 6 rows and the open one make 7, nothing is
// left to unfold, and the button goes away.
it('folds a long section, and never the open conversation away', async () => {
  await showSidebar({ world: worldOf({ g: {}, f: {}, e: {}, d: {}, c: {}, b: {}, a: {} }) })
  await expect.poll(rowIds).toEqual([...'abcdef'])
  await button('Show all 7').click()
  await userEvent.click(row('g'))
  await button('Show less').click()
  expect(rowIds()).toEqual([...'abcdefg'])
  await expect.element(button('Show all 7')).not.toBeInTheDocument()

  // What another window chose meanwhile stays.
  writePref('sessions.shut', '{"pinned":true}')
  // Shutting the section writes only its own key into what is kept at that moment, so the pinned
  // flag written just before survives. The open conversation stays in view even in a shut section.
  await button('Idle').click()
  expect(rowIds()).toEqual(['g'])
  expect(JSON.parse(readPref('sessions.shut')!)).toMatchObject({ pinned: true, 'status:idle': true })
})

it('shuts no folder when somebody goes from there to another, and hides nothing that is found', async () => {
  writePref('sessions.grouping', 'repo')
  writePref('workspace-view.["/work",null].active', 'c')
  // Four folders are more than the two that would all start open. The first, that of a, and the
  // one with the open conversation c start open; b and d start shut.
  const inFolders = [...'dcba'].map((id) => [id, { workspace: `/${id}`, title: `quay ${id}` }])
  await showSidebar({ world: worldOf(Object.fromEntries(inFolders)) })
  await expect.poll(rowIds).toEqual(['a', 'c'])
  // Opening a takes away the reason why the folder of c was open. It must stay open all the same,
  // or rows would jump under the pointer.
  await userEvent.click(row('a'))
  await expect.poll(activeId).toBe('a')
  expect(rowIds()).toEqual(['a', 'c'])
  // What is found shows all the same.
  await button('Filter sessions').click()
  await userEvent.keyboard('quay')
  await expect.poll(rowIds).toEqual([...'abcd'])
})

it('puts what is done in a folder of an account’s project under that project', async () => {
  writePref('sessions.grouping', 'project')
  writePref('project-local-folders:local', '{"p":["/quay"]}')
  writePref('account-project-names:local', '{"p":"Harbour"}')
  // By time a would come first, as it is given last. That b leads shows that /quay/site was
  // matched to the project through its parent folder /quay.
  await showSidebar({ world: worldOf({ b: { workspace: '/quay/site' }, a: { workspace: '/pier' } }) })
  await expect.element(page.getByRole('heading', { name: 'Harbour' })).toBeVisible()
  expect(rowIds()).toEqual(['b', 'a'])
})

it('draws of a hundred projects only those near the view, and keys reach the last', async () => {
  const folders = Array.from({ length: 100 }, (_, at) => `/p${at}`)
  writePref('sessions.grouping', 'project')
  writePref('local-projects:local', JSON.stringify(folders.map((folder) => ({ folder }))))
  await showSidebar({ world: worldOf(Object.fromEntries(folders.map((workspace, at) => [`s${at}`, { workspace }]))) })
  await expect.poll(rowIds).toHaveLength(100)
  const [first, last] = [rowIds()[0]!, rowIds().at(-1)!]
  // All 100 rows are in the document, so counting them proves nothing about drawing. With this
  // option checkVisibility also answers false for content that the browser skips because of
  // content-visibility: auto.
  const isDrawn = () => row(last).checkVisibility({ contentVisibilityAuto: true })
  await expect.poll(isDrawn).toBe(false)
  row(first).focus()
  // The last row can take the focus although it isn't drawn, because it is in the document; the
  // focus brings it into view, and only then is it drawn.
  await userEvent.keyboard('{End}')
  await expect.element(row(last)).toHaveFocus()
  await expect.poll(isDrawn).toBe(true)
})

it('has a conversation from the archive again, however many are newer', async () => {
  // With 12 newer ones, the conversation from the archive comes 13th, far below the 6 rows that
  // show at first.
  const newer = Object.fromEntries(Array.from({ length: 12 }, (_, at) => [`n${at}`, {}]))
  await showSidebar({ world: worldOf({ old: { archived: true }, ...newer }) })
  // The same menu item leads into the archive and out of it, so the second call returns to the
  // ordinary list.
  const showArchive = async () => {
    await button('Organize sessions').click()
    await choose('Archived sessions')
  }
  await showArchive()
  await expect.poll(rowIds).toEqual(['old'])
  await userEvent.click(row('old'), { button: 'right' })
  await choose('Move out of archive')
  await expect.poll(rowIds).toEqual([])
  await showArchive()
  // The count of 13 is 12 newer ones and the one moved back, so it must be counted before it is
  // seen.
  await button('Show all 13').click()
  expect(rowIds()).toContain('old')
})

it('has a conversation from the archive again that was written to, however soon the work there was over', async () => {
  const world = worldOf({ old: { archived: true }, new: {} })
  await showSidebar({ world })
  await button('Organize sessions').click()
  await choose('Archived sessions')
  await userEvent.click(row('old'))
  await button('Organize sessions').click()
  await choose('Archived sessions')
  // The archived conversation is still the open one here, yet the ordinary list leaves it out.
  await expect.poll(rowIds).toEqual(['new'])
  await world.settle()
  // The Engine's own record changes first, without an event of its own. The list can learn of it
  // only by what the two turn events set off.
  world.listing('old')!.archived = false
  const turn = { id: 'turn', thread_id: 'old' }
  // Start and end come back to back, with no wait between them, so the row may not depend on
  // anybody having seen the turn in progress.
  world.tell('old', 'turn.started', { turn: { ...turn, status: 'in_progress' } })
  world.tell('old', 'turn.completed', { turn: { ...turn, status: 'completed' } })
  await expect.poll(rowIds).toEqual(['old', 'new'])
})

it('is one stop for Tab, with arrows between the rows', async () => {
  await showSidebar({ world: three() })
  await expect.poll(rowIds).toHaveLength(3)
  row('a').focus()
  // Two steps down reach c, and the third has nowhere to go: the focus stays on the last row
  // instead of wrapping round to a.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowDown}{Enter}')
  expect(activeId()).toBe('c')
  // Only the row that had the focus last can be reached by Tab; the others have -1 and are reached
  // by arrows. Tab then goes on to that row's own button, and from there out of the list.
  expect([...'abc'].map((id) => row(id).tabIndex)).toEqual([-1, -1, 0])
  await userEvent.keyboard('{ArrowUp}{Tab}')
  await expect.element(button('More for b')).toHaveFocus()
  await userEvent.tab()
  expect(document.activeElement?.closest('li')).toBeNull()
})

it('filters by words; Escape first clears them, then closes the bar', async () => {
  await showSidebar({ world: worldOf({ a: { title: 'Retry queue', model: 'tern' }, b: { title: 'Retry later' } }) })
  await button('Filter sessions').click()
  // Both words must match, in any order and whatever their case: one is found in the model, the
  // other in the title. The x typed next makes the second word "retryx", which fits nothing.
  await userEvent.keyboard('TERN retry')
  await expect.poll(rowIds).toEqual(['a'])
  await userEvent.keyboard('x')
  await expect.element(page.getByText('No matching sessions')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  expect(rowIds()).toEqual(['b', 'a'])
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('textbox')).not.toBeInTheDocument()
  await expect.element(button('Filter sessions')).toHaveFocus()
})

it('draws, finds and changes also what the window doesn’t follow', async () => {
  // The palette's state is kept in a store outside the sidebar, so it is closed again at the end,
  // or it would stay open for the next test.
  onTestFinished(() => setPaletteOverlay({ palette: false }))
  const newer = Object.fromEntries(Array.from({ length: 110 }, (_, at) => [`n${at}`, {}]))
  // Of the 112 conversations one is archived, which leaves the 111 rows expected below.
  const world = worldOf({ quay: {}, mole: { archived: true }, ...newer })
  const listed = world.answer
  world.answer = (line, request) => {
    const isSearch = request.path.includes('search=')
    // A search is answered with both conversations, the archived one too, so that the list itself
    // has to leave that one out. Other requests go to the world's usual answer.
    return isSearch ? ok(['quay', 'mole'].map((id) => world.listing(id)).filter(Boolean)) : listed(line, request)
  }
  await showSidebar({ world })
  await button('Show all 100+').click()
  await expect.poll(rowIds).toHaveLength(111)
  await button('Filter sessions').click()
  // A word that the Engine alone knows.
  await userEvent.keyboard('harbour')
  await expect.poll(rowIds).toEqual(['quay'])
  await userEvent.click(row('quay'), { button: 'right' })
  await choose('Archive')
  await expect.element(page.getByText('No matching sessions')).toBeVisible()
  await button('Show more sessions').click()
  // The words typed in the filter go along to the wider search, so that nobody has to type them
  // again.
  await expect.element(page.getByRole('combobox')).toHaveValue('harbour')
})

it('offers to filter only by what there is', async () => {
  await showSidebar({ world: worldOf({ fork: { origin: { kind: 'user' } } }) })
  await button('Organize sessions').click()
  await choose('Filter')
  // The submenu opens after the menu that it belongs to, so it is the last one on the page.
  const items = page.getByRole('menu').last().getByRole('menuitemcheckbox')
  await expect.element(items.first()).toBeVisible()
  expect(items.elements().map(({ textContent }) => textContent)).toEqual(['Recent only'])
})

it('resets a filter that an earlier version has left', async () => {
  // This older key holds one word. The view's parser reads it beside the newer "sessions.view", so
  // it can still hide conversations in the cloud.
  writePref('sessions.source', 'local')
  await showSidebar({ world: worldOf({ a: {}, far: { environment: { id: 'x', provider_kind: 'cloud' } } }) })
  await expect.poll(rowIds).toEqual(['a'])
  await button('Reset filters').click()
  expect(rowIds()).toEqual(['far', 'a'])
})

it('keeps an order that is made by key and by dragging, for each person', async () => {
  const { tell } = await showSidebar({ world: three() })
  await button('Organize sessions').click()
  await choose('Sort by')
  await expect.element(page.getByText('Your last message')).not.toBeInTheDocument()
  await choose('My own order')
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()

  row('a').focus()
  // Up does nothing to the first row, and down then swaps it with b, which gives b, a, c. The
  // focus has to go along with the moved row, or the next key would move another one.
  await userEvent.keyboard('{Alt>}{ArrowUp}{ArrowDown}{/Alt}')
  expect(rowIds()).toEqual([...'bac'])
  expect(document.activeElement).toBe(row('a'))
  // A drop 3 pixels below the upper edge of b counts as before it, so c comes to the top.
  await userEvent.dragAndDrop(row('c'), row('b'), { targetPosition: { x: 50, y: 3 } })
  expect(readPref('sessions.order:local')).toBe('["c","b","a"]')

  // Another person has another key for the order. Nothing is kept under it, so the list falls back
  // to newest first.
  tell(hostState({}, 'mara'))
  await expect.poll(rowIds).toEqual([...'abc'])
})

it('marks all as read', async () => {
  const world = worldOf({ a: {} })
  world.thread('b', { unread: true }, [message('item', 'Hello')])
  await showSidebar({ world })
  await expect.poll(() => row('b')?.dataset.fresh).toBe('')
  await button('Organize sessions').click()
  await choose('Mark all as read')
  // Exactly one request is expected: a has nothing unread, and asking for it would be wasted.
  await expect.poll(() => world.fake.asked('/read').map(({ path }) => path)).toEqual(['/v1/threads/b/read'])
  await expect.poll(() => row('b').dataset.fresh).toBeUndefined()
})

it('shows as read what is open before the person’s eyes, though the Engine doesn’t know yet', async () => {
  // Whether something counts as seen depends on the page having the focus, which a test run can't
  // promise, so the answer is fixed here.
  const focus = vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  onTestFinished(() => focus.mockRestore())
  const world = worldOf({})
  for (const id of ['b', 'a']) world.thread(id, { unread: true }, [message('item', 'Hello')])
  // The Engine refuses to mark anything as read, so its own record stays unread. Only what the
  // window knows by itself can make b look read, while a stays fresh.
  world.answer = (line) => (line.endsWith('/read') ? refusal(409) : undefined)
  await showSidebar({ world })
  await userEvent.click(row('b'))
  await expect.poll(() => world.settle().then(() => world.fake.asked('/read').length)).toBeGreaterThan(0)
  await world.settle()
  expect([...'ab'].map((id) => row(id).dataset.fresh)).toEqual(['', undefined])
})

it('waits for the Engine before it says that there is nothing, and offers folders where none is open', async () => {
  const world = worldOf({})
  world.folder = null
  const openFolder = vi.fn(async () => true)
  const host = { openFolder, recentFolders: async () => ['/scratch', '/home/mara/pier'] }
  const without = { workspace: null, scratchFolder: '/scratch' }
  const list = <SessionList onNew={() => {}} onNavigate={() => {}} />
  // While the Engine is starting, an empty list says nothing yet, so neither the text for no
  // sessions nor the recent folders may show.
  const { tell } = showInWindow(list, { world, host, state: hostState(without, null, 'starting') })
  await expect.element(page.getByText('Loading sessions…')).toBeInTheDocument()
  await expect.element(page.getByText(/No sessions yet|Recent folders/)).not.toBeInTheDocument()

  tell(hostState(without))
  await page.getByTitle('/home/mara/pier').click()
  expect(openFolder).toHaveBeenCalledWith('/home/mara/pier')
  // The scratch folder is among the recent ones that the host gives, but it is no folder that a
  // person would choose, so it isn't offered.
  await expect.element(page.getByTitle('/scratch')).not.toBeInTheDocument()
})
