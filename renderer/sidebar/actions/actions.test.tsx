/*
 * These tests drive a conversation's actions in the sidebar, in a real browser, against a world
 * that stands in for the Engine. An action begins from the row's menu, from a key, or straight
 * from its handler; the tests then compare the rows shown, the focus, the toasts and the requests
 * that the world has noted. Changes from elsewhere are told over a conversation's live line. Since
 * the toasts belong to the page and not to one test, they are cleared after each.
 */
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { systemClock } from '#core/clock.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { composerStore, draftScope, flushDraft } from '#renderer/foundation/kept/drafts.ts'
import { enqueue, queueStore } from '#renderer/foundation/kept/queues.ts'
import { readRecord } from '#renderer/foundation/kept/records.ts'
import { fill, requestComposerFocus } from '#renderer/foundation/slots.ts'
import { hostState, type World } from '#renderer/foundation/state/testing/world.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { runActionHandlers } from '#renderer/shell/actions/handlers.ts'
import { activeId, button, choose, row, rowIds, showSidebar, worldOf } from '#renderer/sidebar/testing/sidebar.tsx'

const toasts = () => page.getByRole('region')
const undoButton = () => page.getByRole('button', { name: 'Undo' })
const undoByKey = () => userEvent.keyboard('{ControlOrMeta>}z{/ControlOrMeta}')
/**
 * Goes past the menu and straight to the handlers, for tests where the way to the action doesn't
 * matter.
 */
const command = (name: string, id: string) => runActionHandlers(`conversation.${name}`, { id, synthetic: true })
const patches = (world: World) => world.fake.asked('PATCH').map(({ body }) => body)

afterEach(() => {
  vi.restoreAllMocks()
  // A toast left open would be found by the next test, which looks for Undo and counts toasts.
  for (const { id } of pageToasts.toaster.toasts()) pageToasts.close(id)
})

/**
 * The rows appear as a, b, c, the reverse of the order given here. `more` goes to b, the row that
 * most of the actions below are tried on.
 */
async function showThree(more = {}) {
  const world = worldOf({ c: {}, b: more, a: {} })
  await showSidebar({ world })
  await expect.poll(rowIds).toHaveLength(3)
  return world
}

function watchComposerFocus() {
  const asked = vi.fn()
  fill(requestComposerFocus, asked)
  return asked
}

async function tellLive(world: World, id: string, event: string, payload: Record<string, unknown>) {
  // The sidebar opens a conversation's line in its own time, and an event told before that would
  // have no one to hear it.
  await expect.poll(() => world.line(id)).toBeDefined()
  world.line(id)?.open()
  world.tell(id, event, payload)
}

describe('renaming', () => {
  // What is typed replaces the old title: 'b' over 'b' is no change, so nothing is sent. Spaces at
  // the ends are cut off, which makes a lone space an empty title, and that is sent. Escape sends
  // nothing.
  it.each([
    ['New name {Enter}', [{ title: 'New name' }]],
    [' {Enter}', [{ title: '' }]],
    ['b{Enter}', []],
    ['other{Escape}', []],
  ])('with the keys "%s" sends %j, and goes back to the row', async (keys, sent) => {
    const world = await showThree()
    await userEvent.click(row('b'), { button: 'right' })
    await choose('Rename')
    await expect.element(page.getByRole('textbox', { name: 'Rename' })).toHaveFocus()
    await userEvent.keyboard(keys)
    await expect.poll(() => document.activeElement === row('b')).toBe(true)
    expect(patches(world)).toEqual(sent)
  })

  it('leaves whoever was writing elsewhere where they were', async () => {
    await showThree()
    const elsewhere = document.body.appendChild(document.createElement('textarea'))
    onTestFinished(() => elsewhere.remove())
    // Saving and giving up must both return the focus to the text field, not to the row, because
    // the rename didn't begin from the row.
    for (const key of ['Enter', 'Escape']) {
      elsewhere.focus()
      command('rename', 'b')
      await expect.element(page.getByRole('textbox', { name: 'Rename' })).toHaveFocus()
      await userEvent.keyboard(`Other{${key}}`)
      expect(document.activeElement).toBe(elsewhere)
    }
  })

  it('gives way to a later name from another window', async () => {
    const world = await showThree()
    command('rename', 'b')
    await page.getByRole('textbox').fill('Mine')
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => row('b')?.textContent).toContain('Mine')
    // First comes the echo of this window's own rename, then a name from elsewhere. The second
    // must win over the title that was shown here ahead of the answer.
    for (const title of ['Mine', 'Theirs']) {
      await tellLive(world, 'b', 'thread.updated', { thread: { title }, changes: { title } })
      await expect.poll(() => row('b').textContent).toContain(title)
    }
  })

  it('keeps what is typed when the conversation begins to work', async () => {
    const world = await showThree()
    command('rename', 'b')
    await page.getByRole('textbox').fill('Half')
    // Counted before the event, so that a higher number proves the list was read again while the
    // title was half written.
    const reads = world.fake.asked('include_archived').length
    await tellLive(world, 'b', 'turn.started', { turn: { id: 'turn', thread_id: 'b', status: 'in_progress' } })
    await expect.poll(() => world.fake.asked('include_archived').length).toBeGreaterThan(reads)
    await userEvent.keyboard(' done{Enter}')
    // The turn that began has put b first. The half typed before the new reading and the rest
    // typed after it arrive as one title.
    await expect.poll(rowIds).toEqual([...'bac'])
    expect(patches(world)).toEqual([{ title: 'Half done' }])
  })

  it('keeps the menu open too, until it is closed', async () => {
    const world = await showThree()
    await userEvent.click(row('b'), { button: 'right' })
    await expect.element(page.getByRole('menu')).toBeVisible()
    const reads = world.fake.asked('include_archived').length
    await tellLive(world, 'b', 'turn.started', { turn: { id: 'turn', thread_id: 'b', status: 'in_progress' } })
    // The list has been read again by now, and the menu must still be there for the next step to
    // choose from.
    await expect.poll(() => world.fake.asked('include_archived').length).toBeGreaterThan(reads)
    await choose('Rename')
    await userEvent.keyboard('{Escape}')
    await expect.poll(rowIds).toEqual([...'bac'])
  })

  it('keeps what is typed when a newer conversation pushes the row past the fold', async () => {
    // Six rows with f as the last, so one newer conversation makes it the seventh.
    const world = worldOf({ f: {}, e: {}, d: {}, c: {}, b: {}, a: {} })
    await showSidebar({ world })
    await expect.poll(rowIds).toHaveLength(6)
    command('rename', 'f')
    await page.getByRole('textbox').fill('Half')
    world.thread('new', { title: 'new' })
    // Stands for the person coming back to the window, after which the new conversation is
    // expected in the list.
    dispatchEvent(new Event('focus'))
    await expect.poll(rowIds).toContain('new')
    await userEvent.keyboard(' done{Enter}')
    expect(patches(world)).toEqual([{ title: 'Half done' }])
  })
})

describe('a key', () => {
  const archive = () => userEvent.keyboard('{Control>}{Alt>}e{/Alt}{/Control}')

  it('means the row whose button has the focus, and not the open conversation', async () => {
    const world = await showThree()
    await userEvent.click(row('a'))
    row('b').focus()
    // Tab goes from the row to its More button. The focus is then inside row b while a is the open
    // conversation, so the two possible meanings of the key differ.
    await userEvent.tab()
    await expect.element(button('More for b')).toHaveFocus()
    await archive()
    await expect.poll(rowIds).toEqual(['a', 'c'])
    expect([patches(world), activeId()]).toEqual([[{ archived: true }], 'a'])
  })

  it('means the row whose title is being written, and keeps what is written', async () => {
    const world = await showThree()
    await userEvent.click(row('a'))
    command('rename', 'b')
    await page.getByRole('textbox').fill('Half')
    // Archiving takes the row away with its text field. What was typed has to be sent first, and
    // the order of the two requests below shows that it was.
    await archive()
    await expect.poll(rowIds).toEqual(['a', 'c'])
    expect(patches(world)).toEqual([{ title: 'Half' }, { archived: true }])
    // The focus goes to c, the row that followed b, and not to the open conversation.
    expect(document.activeElement).toBe(row('c'))
  })

  it('counts the row whose title is being written', async () => {
    await showThree()
    command('rename', 'a')
    await expect.element(page.getByRole('textbox')).toHaveFocus()
    // The key opens the first row. If a row that is being renamed weren't counted, this would open
    // b instead.
    await userEvent.keyboard('{Control>}1{/Control}')
    await expect.poll(activeId).toBe('a')
  })
})

it('stops a conversation, and nothing that waits behind its turn is sent', async () => {
  const world = await showThree()
  const queue = queueStore(draftScope(null, 'b'))
  // Waits behind the turn that starts next. The end of a turn is where a waiting message could go
  // out, so stopping must also pause the queue.
  enqueue(queue, { id: 'vl-waiting', text: 'later', images: [] })
  await tellLive(world, 'b', 'turn.started', { turn: { id: 'turn', thread_id: 'b', status: 'in_progress' } })
  await expect.element(page.getByRole('img', { name: 'Running' })).toBeVisible()
  await userEvent.click(row('b'), { button: 'right' })
  await choose('Stop')
  await expect.poll(() => world.fake.asked('POST /v1/threads/b/turns/turn/interrupt')).toHaveLength(1)
  // The message is still there for the person to send or drop; stopping doesn't throw it away.
  expect(queue.getState()).toMatchObject({ items: [{ text: 'later' }], paused: true })
})

describe('archiving', () => {
  it('moves the focus on, and is taken back by one key without a second offer', async () => {
    const world = await showThree()
    await userEvent.click(row('b'))
    const askedForComposer = watchComposerFocus()
    command('archive', 'b')
    // The second command comes while the row is already on its way out. It must neither send
    // another request nor make another offer, as the single `archived: true` and the empty list of
    // toasts show.
    command('archive', 'b')
    await expect.poll(rowIds).toEqual(['a', 'c'])
    // The focus belongs to the next row here; a request for the composer would pull it out of the
    // sidebar, although the open conversation was the one archived.
    expect(askedForComposer).not.toHaveBeenCalled()
    expect(document.activeElement).toBe(row('c'))
    await undoByKey()
    await expect.poll(rowIds).toEqual([...'abc'])
    expect(patches(world)).toEqual([{ archived: true }, { archived: false }])
    expect(pageToasts.toaster.toasts()).toEqual([])
  })

  it.each([
    [500, 'That didn’t work. Try again.'],
    [409, 'This session is still working, so it was kept.'],
  ])('leaves the row where the Engine refuses by %i', async (status, message) => {
    const world = await showThree()
    // Just the change itself is refused, so the sidebar still loads as usual.
    world.answer = (line) => (line.startsWith('PATCH') ? refusal(status) : undefined)
    command('archive', 'b')
    await expect.element(toasts().getByText(message)).toBeVisible()
    // A row that is leaving is marked on its parent element. If the mark stayed after a refusal,
    // the row would still count as leaving.
    expect(row('b').parentElement?.dataset.exiting).toBeUndefined()
  })

  it('offers to remove the worktree, and shows the conversation in the archive until it comes back', async () => {
    const path = '/work/.ridavuz/worktrees/w'
    const worktree = { path, branch: 'fix', head: null, main: false, managed: true, locked: false, prunable: false }
    const world = await showThree({ workspace: path })
    world.answer = (line) => {
      // Has to be asked before the next line, whose shorter prefix fits this request too.
      if (line.startsWith('GET /v1/worktrees/ignored')) return ok({ files: ['.env'] })
      if (line.startsWith('GET /v1/worktrees')) return ok({ repository: '/work', worktrees: [worktree] })
      return line.startsWith('POST /v1/worktrees/remove') ? ok({ ok: true, path, branch: 'fix' }) : undefined
    }
    command('archive', 'b')
    await expect.element(toasts().getByText('The worktree of fix isn’t used anymore.')).toBeVisible()
    await expect.element(toasts().getByText('Removing it also deletes files that Git ignores: .env')).toBeVisible()
    await toasts()
      .getByRole('button', { name: /worktree/i })
      .click()
    // The request names the conversation and repeats the ignored files that the toast listed, so
    // what is deleted is what the person was shown.
    expect(world.fake.asked('/v1/worktrees/remove')).toMatchObject([
      { path: '/v1/worktrees/remove?thread_id=b', body: { path, ignored: ['.env'] } },
    ])
    await button('Organize sessions').click()
    await choose('Archived sessions')
    // The archive holds b although its worktree has been removed, and it can still be opened from
    // there.
    await expect.poll(rowIds).toEqual(['b'])
    await userEvent.click(row('b'))
    await expect.poll(activeId).toBe('b')
    await userEvent.click(row('b'), { button: 'right' })
    await choose('Move out of archive')
    await expect.element(page.getByText('No archived sessions yet')).toBeVisible()
  })
})

describe('deleting', () => {
  /** Answers what lets the time for taking it back run out. */
  async function deleteRow(id: string) {
    command('delete', id)
    await expect.element(button('Cancel')).toHaveFocus()
    // Set just before the click, to catch the timers that the deletion starts. The spy still calls
    // the real clock, so the results hold what the clock returned.
    const after = vi.spyOn(systemClock, 'after')
    await button('Delete').click()
    // Picks out the 6000 ms timer, the time in which the deletion can be taken back, from any
    // others started by the click. Were there none, the index would be -1 and the next line would
    // throw.
    const wait = after.mock.calls.findIndex(([ms]) => ms === 6000)
    // Calls off the real timer, so the deletion can't also happen by itself in a slow test. Its
    // callback goes to the caller, who decides when the time is over.
    after.mock.results[wait]!.value()
    return after.mock.calls[wait]![1]
  }

  it('sends nothing while it can be taken back, and then opens the conversation again', async () => {
    const world = await showThree()
    await userEvent.click(row('b'))
    const askedForComposer = watchComposerFocus()
    await deleteRow('b')
    expect(askedForComposer).not.toHaveBeenCalled()
    // The row is gone and no conversation is open, though the Engine hasn't been asked for
    // anything yet.
    expect([rowIds(), activeId(), document.activeElement]).toEqual([['a', 'c'], '', row('c')])
    await undoButton().click()
    expect([rowIds(), activeId()]).toEqual([[...'abc'], 'b'])
    expect(world.fake.asked('DELETE')).toEqual([])
  })

  it('takes what was written for the conversation with it', async () => {
    const world = await showThree()
    const scope = draftScope(null, 'b')
    composerStore(scope).setState({ text: 'unsent' })
    // Writes the draft now, so that the test begins with a stored record that can disappear.
    await flushDraft(scope)
    // A missing record has no JSON text, and the empty string keeps the comparisons below working
    // on text.
    const stored = async () => JSON.stringify(await readRecord(`draft:${scope}`)) ?? ''
    await expect.poll(stored).toContain('unsent')
    const runOut = await deleteRow('b')
    // Until here the draft had to survive, since the deletion could be taken back; now the
    // conversation and its draft go together.
    runOut()
    await expect.poll(stored).not.toContain('unsent')
    expect(world.fake.asked('DELETE')).toHaveLength(1)
    await expect.element(undoButton()).not.toBeInTheDocument()
  })

  it('brings back a conversation that has begun to work', async () => {
    const world = await showThree()
    const runOut = await deleteRow('a')
    // Set after the deletion has been confirmed: the refusal meets the request that goes out when
    // the time is over, by which point the row has left the list.
    world.answer = (line) => (line.startsWith('DELETE') ? refusal(409) : undefined)
    runOut()
    await expect.element(toasts().getByText('This session is still working, so it was kept.')).toBeVisible()
    await expect.poll(rowIds).toEqual([...'abc'])
  })

  it('goes back to the row when the question is dismissed', async () => {
    await showThree()
    command('delete', 'b')
    await expect.element(button('Cancel')).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    await expect.poll(() => document.activeElement === row('b')).toBe(true)
  })
})

describe('a shared conversation', () => {
  async function showShared() {
    const world = worldOf({})
    // The person is a viewer of this group, which is enough to hide it and not enough to archive
    // it.
    world.groups = [{ id: 'g', title: 'Ours', role: 'viewer' }]
    const { answer } = world
    // Answers for the one shared conversation and passes every other request on to the answer that
    // was there before.
    world.answer = (line, request) =>
      line === 'GET /v1/threads/g'
        ? { status: 200, body: { thread: { id: 'g' }, membership: { role: 'viewer', revision: 1 } } }
        : answer(line, request)
    const shown = await showSidebar({ world, state: hostState({}, 'mara') })
    await expect.poll(rowIds).toEqual(['g'])
    return shown
  }

  async function hide() {
    await userEvent.click(row('g'), { button: 'right' })
    await choose('Hide from sidebar')
  }

  it('is hidden for one person, whose undo goes with them', async () => {
    const { tell } = await showShared()
    await hide()
    await expect.poll(rowIds).toEqual([])
    await expect.element(undoButton()).toBeVisible()
    // Another person takes over the same window. The conversation is there for them, since the
    // hiding was Mara's, and her offer to undo must not be left for them to press.
    tell(hostState({}, 'jon'))
    await expect.poll(rowIds).toEqual(['g'])
    await expect.element(undoButton()).not.toBeInTheDocument()
  })

  it('stays, and says so, when that can’t be kept', async () => {
    await showShared()
    // Makes the browser's storage refuse, as when it is full. The mocks are restored after each
    // test, so later ones can store again.
    vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new Error('full')
    })
    await hide()
    // The one toast tells of the failure. It offers no Undo, because nothing was hidden.
    await expect.poll(() => pageToasts.toaster.toasts()).toHaveLength(1)
    await expect.element(undoButton()).not.toBeInTheDocument()
    expect(rowIds()).toEqual(['g'])
  })

  it('is archived only by its owner', async () => {
    const { world } = await showShared()
    // Goes to the handler directly, so the rule has to hold there and not just in what the menu
    // shows.
    command('archive', 'g')
    expect(patches(world)).toEqual([])
  })
})
