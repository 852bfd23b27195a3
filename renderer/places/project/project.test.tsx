/*
 * Checks the project place at two levels. The tests written with `it` mount the router in a
 * browser page over a scripted platform and work it by clicks and keys, while those written with
 * `test` call the loading, choosing and address functions directly. In the mounted ones a callback
 * gets the first say on a request and a table of standing answers the second, so a test scripts
 * just what differs. Such callbacks read local variables at the time of the request, which lets a
 * test change the platform's mind halfway through.
 */
import { beforeEach, expect, it, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestResult } from '#core/records/requests.ts'
import { createFakeHost, lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createProject, loadProject } from '#renderer/foundation/cloud/projects.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import '#renderer/places/frame/register.ts'
import { PlaceRouter } from '#renderer/places/frame/PlaceRouter.tsx'
import { closePlace, openPlace, PlaceOverlayStore } from '#renderer/shell/stores/place.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { button } from '#renderer/sidebar/testing/sidebar.tsx'
import { choicesFor } from './channels/ChannelWorkCard.tsx'
import { loadRoomThread, loadRoomTimeline, setRoomHeart } from './room/client.ts'
import { repositoryAddress } from './MemberComposer.tsx'
// Fetched before a test has to wait for it.
import './ProjectPlace.tsx'

/**
 * The room's id below is this one without its dashes, behind `wr_`. Change both together, for an
 * answer about another room is refused as unreadable.
 */
const id = '0b7f4b1e-3a52-4c1c-9d55-1f0c8f6f2a11'
const room = 'wr_0b7f4b1e3a524c1c9d551f0c8f6f2a11'
/**
 * Takes a single digit: 1 gives `pm_` and thirty-two ones. Two digits would double the length.
 */
const messageId = (digit: number) => `pm_${String(digit).repeat(32)}`
const root = messageId(1)
const people = ['ada', 'ben'].map((userId) => ({ userId, role: 'member', displayName: userId.toUpperCase() }))
/**
 * `more` is spread last, so it replaces defaults: the reply below swaps in its own threadId,
 * thread and author.
 */
const message = (digit: number, body: string, more: object = {}) => ({
  ...{ id: messageId(digit), workroomId: room, threadId: null, author: { kind: 'user', ref: 'ben' }, body },
  ...{ createdAt: '2026-03-10T09:12:00Z', thread: { title: body, replyCount: 1 }, reactions: [] },
  ...more,
})
/**
 * Missing from `people` on purpose of the fixture: her name can be shown only from the message's
 * own author record.
 */
const whoLeft = { kind: 'user', ref: 'eva', name: 'Eva Holm' }
const reply = message(2, 'Nine metres', { threadId: root, thread: null, author: whoLeft })
/**
 * The viewer has to be the signed-in account, `ada`, or the timeline doesn't load.
 */
const timeline = {
  ...{ viewer: { kind: 'user', ref: 'ada' }, role: 'member', people, workroomId: room, hasMore: false },
  messages: [message(1, 'How deep?')],
}
const account = { accountId: 'ada', accountIncarnation: 'one' }

// The open place lives in a store outside the rendered tree, so it is reset here rather than left
// for the next test to inherit.
beforeEach(async () => {
  closePlace()
  await page.viewport(1200, 800)
})

/** A platform with one project. `answer` comes first. */
function showProject(role: 'owner' | 'member', answer: (line: string, body: unknown) => RequestResult | undefined) {
  // A member gets an empty list of projects but can still read this one by its id, which is enough
  // for tests that open it directly.
  const world = createWorld()
  const project = { id, name: 'Harbour', instructions: 'Measure.', updatedAt: '2026-03-10T09:00:00Z' }
  const answers: Record<string, unknown> = {
    '/api/projects': { projects: role === 'owner' ? [project] : [] },
    [`/api/projects/${id}`]: { role, project },
    [`/api/projects/${id}/people`]: { role, people },
    [`/api/projects/${id}/room`]: timeline,
    [`/api/projects/${id}/room/threads/${root}`]: { root: timeline.messages[0], replies: [reply] },
    [`/api/projects/${id}/room/threads/${root}/reply-watch`]: {
      watch: { actorId: null, revision: 0, matchedId: null },
    },
  }
  // The order matters: the test's own answer wins, then a GET with a standing answer, then 404 for
  // the rest under /api/. A write that a test doesn't script is therefore refused, and other
  // requests are left to the world by returning undefined.
  world.answer = (line, { method, path, body }) => {
    const own = answer(line, body)
    if (own) return own
    return method === 'GET' && path in answers ? ok(answers[path]) : path.startsWith('/api/') ? refusal(404) : undefined
  }
  // User and incarnation are the same pair as in `account` above.
  const state = hostState({}, 'ada')
  return showInWindow(<PlaceRouter />, {
    world,
    state: { ...state, account: { ...state.account, incarnation: 'one' } },
  })
}

// The first save carries the 09:00 stamp and is refused against 10:00. The editor then reads the
// project again, shows the newer words and adopts their stamp, so the same text passes on the
// second click.
it('shows what somebody else has saved meanwhile, keeps the words, and saves them over it when asked again', async () => {
  const newer = { id, name: 'Harbour', instructions: 'Measure twice.', updatedAt: '2026-03-10T10:00:00Z' }
  const sent: unknown[] = []
  showProject('owner', (line, body) => {
    if (line === `PATCH /api/projects/${id}`) {
      sent.push(body)
      // The stamp sent must equal 10:00, the time of the newer version. The project was loaded
      // with 09:00, so the first PATCH is stale.
      const isStale = (body as { expectedUpdatedAt: string }).expectedUpdatedAt !== newer.updatedAt
      if (isStale) return refusal(409, 'project_changed', 'Somebody was quicker.')
      return ok({ project: { ...newer, ...(body as object) } })
    }
    // Until a save has been tried the standing answer applies, with 'Measure.' and 09:00.
    // Answering with the newer version from the start would leave no conflict to test.
    const isReadAgain = line === `GET /api/projects/${id}` && sent.length > 0
    return isReadAgain ? ok({ role: 'owner', project: newer }) : undefined
  })
  openPlace({ kind: 'project', id })
  await button('Edit instructions').click()
  await userEvent.fill(page.getByRole('textbox', { name: 'Instructions' }), 'Measure once.')
  await button('Save').click()
  await expect.element(page.getByText(/Your text is still here. Somebody was quicker./)).toBeVisible()
  await expect.element(page.getByText('Measure twice.')).toBeVisible()
  await button('Save').click()
  await expect.element(button('Edit instructions')).toBeVisible()
  await expect.element(page.getByText('Measure once.')).toBeVisible()
  // Both attempts must carry the person's words. The bodies also hold the expected stamp, hence
  // the partial match.
  expect(sent).toMatchObject([{ instructions: 'Measure once.' }, { instructions: 'Measure once.' }])
})

// Three saves are needed here. The first still carries 09:00 from before the place was closed and
// meets 10:00; the second carries 10:00 and is stored, but its answer is lost; the third finds the
// person's own words already there and ends the editing.
it('never writes kept words over what was saved since they began, and knows its own though their answer was lost', async () => {
  let project = { id, name: 'Harbour', instructions: 'Measure.', updatedAt: '2026-03-10T09:00:00Z' }
  showProject('owner', (line, body) => {
    if (line === `GET /api/projects/${id}`) return ok({ role: 'owner', project })
    if (line !== `PATCH /api/projects/${id}`) return undefined
    const { expectedUpdatedAt, instructions } = body as { expectedUpdatedAt: string; instructions: string }
    if (expectedUpdatedAt !== project.updatedAt) return refusal(409, 'project_changed', 'Somebody was quicker.')
    // Stored before the answer is lost, as when a connection breaks after the server has done its
    // work. The stamp moves to 11:00, so a further PATCH expecting 10:00 is refused.
    project = { ...project, instructions, updatedAt: '2026-03-10T11:00:00Z' }
    return lost
  })
  openPlace({ kind: 'project', id })
  await button('Edit instructions').click()
  const field = page.getByRole('textbox', { name: 'Instructions' })
  await userEvent.fill(field, 'Measure once.')
  closePlace()
  // Waits until the editor is really gone. Otherwise the reopened place could be checked against
  // the old field, which proves nothing about kept words.
  await expect.element(field).not.toBeInTheDocument()
  // Somebody else's save while the place is closed. The callback reads this variable, so the next
  // GET already returns it.
  project = { ...project, instructions: 'Measure twice.', updatedAt: '2026-03-10T10:00:00Z' }
  openPlace({ kind: 'project', id })
  await expect.element(field).toHaveValue('Measure once.')
  // Kept words come back without taking the focus; the heading has it, as on any first opening of
  // the project.
  await expect.element(page.getByRole('heading', { level: 1, name: 'Harbour' })).toHaveFocus()
  await button('Save').click()
  await expect.element(page.getByText('Measure twice.')).toBeVisible()
  await button('Save').click()
  // Polled because the change happens in the fake platform and not on the page.
  await expect.poll(() => project.instructions).toBe('Measure once.')
  // The editor ignores a save while another is running, so the third click has to wait for the
  // second to end.
  await expect.element(button('Save')).toBeEnabled()
  await button('Save').click()
  await expect.element(button('Edit instructions')).toHaveFocus()
})

// The name is typed once. After Cancel and reopening it must still be there, and the request must
// repeat its key so that a platform can recognise the same creation.
it('makes one project, though its answer was lost and the person has left the dialog', async () => {
  const keys: unknown[] = []
  showProject('owner', (line, body) => {
    if (line !== 'POST /api/projects') return undefined
    keys.push((body as { operationKey: string }).operationKey)
    // The key is pushed before the count is read, so a length of 1 means the first request, whose
    // answer is lost.
    return keys.length === 1 ? lost : ok({ project: { id, name: 'Autumn' } })
  })
  openPlace({ kind: 'projects' })
  await button('New project').click()
  await userEvent.fill(page.getByLabelText('What are you working on?'), 'Autumn')
  await button('Create project').click()
  await expect.element(page.getByRole('dialog').getByRole('alert')).toBeVisible()
  await button('Cancel').click()
  await button('New project').click()
  await button('Create project').click()
  // Arriving in the project takes the second answer, so by here two requests were made and the
  // single key below isn't the trivial result of one.
  await expect.poll(() => PlaceOverlayStore.getState()).toEqual({ place: { kind: 'project', id }, creating: false })
  expect(new Set(keys).size).toBe(1)
})

// Membership ends between two requests; the page learns of it from the refusal of the next thing
// the person does.
it('shows nothing more to whoever was sent away while they read, says so, and leads on', async () => {
  let isIn = true
  // While `isIn` holds, the standing answers apply. Afterwards each path that contains the
  // project's id gets 404, but the plain list of projects doesn't contain it and still loads, so
  // there is somewhere to go.
  showProject('member', (line) => (isIn || !line.includes(id) ? undefined : refusal(404)))
  openPlace({ kind: 'project', id, roomThread: root })
  await expect.element(page.getByText('Nine metres')).toBeVisible()
  await expect.element(page.getByText('Eva Holm')).toBeVisible()
  isIn = false
  await button('Heart').first().click()
  await expect.element(page.getByText(/you are no longer a member/).first()).toBeVisible()
  await expect.element(page.getByText('Nine metres')).not.toBeInTheDocument()
  // The button that was pressed has gone with the thread, so the focus must have been moved to the
  // way forward.
  await expect.element(button('Try again')).toHaveFocus()
  await button('Projects').click()
  expect(PlaceOverlayStore.getState().place).toEqual({ kind: 'projects' })
})

// The button changes its meaning under the person's finger: the same key starts the waiting and
// then stops it, and each time the focus must land on what replaced the pressed control.
it('keeps the keyboard where somebody waits for an answer, and stops waiting', async () => {
  let watch = { actorId: null as string | null, revision: 0, matchedId: null }
  showProject('member', (line, body) => {
    if (!line.startsWith('PUT') || !line.endsWith('/reply-watch')) return undefined
    // The revision comes after the body in the spread, so the platform's own count wins: 0 becomes
    // 1 on starting and 2 on stopping.
    watch = { ...watch, ...(body as { actorId: string | null }), revision: watch.revision + 1 }
    return ok({ watch })
  })
  openPlace({ kind: 'project', id, roomThread: root })
  await expect.element(button('Tell me once when they reply')).toBeVisible()
  // Focused without a click, so that Enter alone does the work.
  button('Tell me once when they reply').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Stop waiting')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('combobox', { name: 'Person' })).toHaveFocus()
})

// The thread is opened directly, with no earlier places to return to. The steps must follow from
// where the person is and not from a history.
it('goes back step by step: from the thread to the project, to all of them, and out', async () => {
  showProject('member', () => undefined)
  openPlace({ kind: 'project', id, roomThread: root })
  await expect.element(button('Back')).toHaveFocus()
  const kinds = []
  // Three presses of Escape. Each is awaited by the heading that takes the focus, or by the empty
  // store at the end, before the next is sent.
  for (const heading of ['Harbour', 'Projects', null]) {
    await userEvent.keyboard('{Escape}')
    if (heading) await expect.element(page.getByRole('heading', { level: 1, name: heading })).toHaveFocus()
    else await expect.poll(() => PlaceOverlayStore.getState().place).toBeNull()
    kinds.push(PlaceOverlayStore.getState().place)
  }
  // The first step keeps the project and drops just the thread.
  expect(kinds).toEqual([{ kind: 'project', id }, { kind: 'projects' }, null])
})

// Two chats are tried: one whose selection moves from revision 1 to 5 behind the card's back, and
// one whose link disappears.
it('changes no chat that was changed elsewhere, and drops one that is gone, without stopping the others', async () => {
  // Swaps the last character of the project's id: link(2) ends in 2a12.
  const link = (digit: number) => `${id.slice(0, -1)}${digit}`
  const destinations = [2, 3].map((digit) => ({
    ...{ channel: 'slack', linkId: link(digit), actorId: `chat ${digit}`, botUsername: 'bot', projectId: id },
    ...{ agentId: 'vuzez', agentName: 'Vuzez', workspaceLabel: null },
  }))
  const target = { projectId: id, rootId: root, runId: link(8), threadId: link(8), agentId: 'vuzez' }
  const own = { id: link(8), projectId: id, agentId: 'vuzez' }
  const thread = { ...own, title: 'Depth', userId: 'ada', kind: 'session' }
  // Doubles as the list of living links: deleting an entry takes the chat out of the destinations
  // and makes its work request fall through to the default answer.
  const selections = new Map(destinations.map(({ linkId }) => [linkId, { revision: 1, work: null as object | null }]))
  const sent: unknown[] = []
  showProject('owner', (line, body) => {
    if (line.endsWith('/work-destinations')) {
      return ok({ destinations: destinations.filter(({ linkId }) => selections.has(linkId)) })
    }
    if (line.endsWith('/room/sessions')) return ok({ sessions: { threads: { [root]: own.id } } })
    if (line.endsWith(`/api/runs/${own.id}`)) return ok({ run: { ...own, threadId: own.id, title: '' } })
    if (line.endsWith(`/v1/threads/${own.id}`)) return ok({ thread, membership: { role: 'owner', revision: 0 } })
    // Picks the link out of a path ending in `connect/<link>/work`. Other paths give an empty
    // link, which the map doesn't hold, so they are left to the standing answers.
    const [, linkId = ''] = /connect\/(.+)\/work$/.exec(line) ?? []
    const selection = selections.get(linkId)
    if (!selection) return undefined
    if (line.startsWith('PUT')) {
      sent.push(body)
      // A PUT is accepted whatever revision it names. The fake thus can't hide a careless write
      // behind a refusal; it would show up in `sent`.
      Object.assign(selection, { revision: selection.revision + 1, work: { ...target, status: 'idle' } })
    }
    // Null as long as no work is selected, and the command follows it. Afterwards both are set
    // together with the work.
    const selectionId = selection.work && link(9)
    const command = selectionId && `open-work ${selectionId}`
    return ok({ configurationRevision: selection.revision, selectionId, work: selection.work, command })
  })
  openPlace({ kind: 'project', id })
  const card = (digit: number) => page.getByRole('listitem').filter({ hasText: `chat ${digit}` })
  // By then it knows how it stood.
  await expect.element(card(2).getByText('No available work is selected.')).toBeVisible()
  async function choose(digit: number) {
    await card(digit).getByRole('combobox').click()
    await page.getByRole('option', { name: 'Depth' }).click()
    await card(digit).getByRole('button', { name: 'Save' }).click()
  }
  // The card has read revision 1 by now; the platform moves on without telling it.
  selections.get(link(2))!.revision = 5
  await choose(2)
  await expect.element(page.getByText('The selection changed. Review it and choose again.').first()).toBeVisible()
  // Nothing was written, so the card must have noticed the change by reading first.
  expect(sent).toEqual([])
  await choose(2)
  await expect.element(page.getByText('Selected: Depth')).toBeVisible()
  // The second choice is made on the version just shown, so it names revision 5. The previous
  // selection is null because nothing had been selected.
  expect(sent).toEqual([{ configurationRevision: 5, previousSelectionId: null, target }])
  // Gone from the list as well as from its own address, so the card of chat 3 has to vanish while
  // that of chat 2 stays usable.
  selections.delete(link(3))
  await choose(3)
  await expect.element(page.getByText('chat 3')).not.toBeInTheDocument()
  await expect.element(page.getByText('Couldn’t load all your private conversations.').first()).toBeVisible()
  await expect.element(card(2).getByRole('button', { name: 'Clear selection' })).toBeEnabled()
})

// The project and its context are separate requests: losing the second must not report the project
// as failed, or the person would make it again.
test('a new project is sent only when all of it can be taken, and is there though its context isn’t', async () => {
  const made = { project: { id, name: 'Harbour' } }
  const fake = createFakeHost((_, line) => (line.endsWith('/notes') ? lost : ok(made)))
  // A blank name, then one character over each limit: 80 for the name, 280 for the goal, 2000 for
  // the context.
  const wrong = [
    ...[{ name: ' ' }, { name: 'n'.repeat(81) }, { name: 'n', goal: 'g'.repeat(281) }],
    { name: 'n', context: 'c'.repeat(2001) },
  ]
  for (const one of wrong) {
    expect(await createProject(fake.host, one)).toMatchObject({ ok: false, refusal: { code: 'invalid' } })
  }
  expect(fake.sent).toEqual([])
  // 82 characters with the spaces, 80 without: it passes only if trimming comes before measuring.
  // The blank goal must be left out of the body, and the context belongs to the request for the
  // note.
  const given = { name: ` ${'n'.repeat(80)} `, goal: ' ', context: 'Deep' }
  const answer = await createProject(fake.host, given, 'operation-one')
  expect(answer).toMatchObject({ value: { contextSaved: false, project: { id } } })
  expect(fake.sent[0]).toMatchObject({ operationKey: 'operation-one' })
  expect(fake.sent[0]!.body).toEqual({ name: 'n'.repeat(80), operationKey: 'operation-one' })
})

// Broken parts are treated by what they put at risk. The note without content is dropped and
// `threads: 7` becomes an empty list, but an unknown role makes the project unreadable, since what
// may be shown depends on it.
test('one bad note costs nobody the others, and a role that isn’t known the whole project', async () => {
  const project = { id, name: 'Harbour' }
  const notes = [{ id: 'a', content: 'Deep' }, { id: 'b' }]
  const read = async (role: string) =>
    loadProject(createFakeHost(() => ok({ role, project, notes, threads: 7 })).host, id)
  expect(await read('owner')).toMatchObject({ value: { notes: [{ id: 'a', content: 'Deep' }], threads: [] } })
  expect(await read('viewer')).toMatchObject({ refusal: { code: 'unreadable' } })
})

// Well-formed answers are refused when they concern something other than what was asked for.
test('what is about another room, thread or person is never shown', async () => {
  const host = (body: object) => createFakeHost(() => ok(body)).host
  const unreadable = { ok: false, refusal: { code: 'unreadable' } }
  // Each case spoils one thing in a good timeline: the kind of viewer, the viewer's id, a thread's
  // reply among the room's own messages, and the room.
  for (const other of [
    { viewer: { kind: 'agent', ref: 'ada' } },
    { viewer: { kind: 'user', ref: 'ben' } },
    { messages: [reply] },
    { workroomId: 'wr_other' },
  ])
    expect(await loadRoomTimeline(host({ ...timeline, ...other }), account, id), JSON.stringify(other)).toMatchObject(
      unreadable,
    )
  const [first] = timeline.messages
  // The root offered as its own reply: it has no threadId, so it doesn't belong to the thread.
  expect(await loadRoomThread(host({ root: first, replies: [first] }), account, id, root)).toMatchObject(unreadable)
  expect(await setRoomHeart(host({ message: reply }), account, id, root, true)).toMatchObject(unreadable)
  // The counterpart that succeeds, so that the refusals above can't come from a check that refuses
  // everything.
  expect(await setRoomHeart(host({ message: first }), account, id, root, true)).toMatchObject({ ok: true })
})

// Three works share a title. The one of the other agent is left out before numbering, so the
// remaining two get 1 and 2 without a gap.
test('names work that is called alike by its place, and only what the chat’s agent does', () => {
  const work = (digit: number, agentId = 'vuzez') => ({
    target: { projectId: id, rootId: messageId(digit), runId: id, threadId: id, agentId },
    ...{ title: 'Depth', updatedAt: null },
  })
  // Keeps the last digit of each root, enough to tell which work got which number. They went in as
  // 3, 2 and must come out as 2, 3.
  const labels = choicesFor([work(3), work(1, 'other'), work(2)], 'vuzez').map(({ label, target }) => [
    ...[label, target.rootId.at(-1)],
  ])
  expect(labels).toEqual([
    ['Depth (1)', '2'],
    ['Depth (2)', '3'],
  ])
})

// A slash in a branch stays a slash while the space becomes %20. Without a branch the address is
// that of the repository, and a third path segment or an unknown provider gives none.
test.each([
  ['github', 'pier/site', 'fix/the quay', 'https://github.com/pier/site/tree/fix/the%20quay'],
  ['github', 'pier/site', '', 'https://github.com/pier/site'],
  ['github', 'pier/site/more', '', undefined],
  ['other', 'pier/site', '', undefined],
])('%s %s %s has the address %s', (defaultRepoProvider, defaultRepo, defaultBranch, address) => {
  expect(repositoryAddress({ defaultRepoProvider, defaultRepo, defaultBranch })).toBe(address)
})
