/*
 * Drives the conversation view in a browser page against a fake world. A test shows a view,
 * scripts answers by the request line, feeds in host states or events, and then looks at the page
 * and at what the fake was asked. An answer that must come late is held back with later() until
 * the test gives it. Expectations are polled where the page reacts in its own time, and settled
 * also lets the world go on between two looks.
 */
import { describe, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestResult } from '#core/records/requests.ts'
import { later } from '#renderer/composer/box/testing/composer.tsx'
import { requestComposerFocus } from '#renderer/composer/focus/focusReturn.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { hostState, type World } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { hasActionHandler, runActionHandlers } from '#renderer/shell/actions/handlers.ts'
import { revealNeed } from '#renderer/shell/stores/reveal.ts'
import { beginView, field, one, showView, textOf } from './testing/view.tsx'

const button = (name: string | RegExp) => page.getByRole('button', { name })
const item = (name: string | RegExp) => page.getByRole('menuitem', { name })
/**
 * The id of the conversation on the page, or 'new' when none is open yet.
 */
const shown = () => one('main')?.dataset.conversation
const heard = () => textOf('[data-ui-sdk-announcer=""]')

/** Waits for something, while the world lets in whoever connects. */
const settled = <Value,>(world: World, look: () => Value) => expect.poll(() => world.settle().then(look))

describe('opening', () => {
  it('takes words while the conversation is still being listed, in the field that stays', async () => {
    const listed = later<void>()
    const { world, id } = await beginView({
      prepare(world, id) {
        world.answer = (line) =>
          /^GET \/v1\/threads(\/summary)?\?/.test(line)
            ? listed.promise.then((): RequestResult => ok([{ id }]))
            : undefined
      },
    })
    const early = field()
    early.focus()
    // Enter adds a line here instead of sending, as the conversation isn't listed yet: the field
    // ends with 'half\na' and no POST goes out.
    await userEvent.keyboard('half{Enter}a')
    expect([one('[data-conversation-loading]') !== null, world.fake.asked('POST')]).toEqual([true, []])

    listed.give()
    await settled(world, () => textOf('main')).toContain('It waits.')
    expect([shown(), field(), document.activeElement, early.value]).toEqual([id, early, early, 'half\na'])
  })

  it('keeps the field when the conversation turns out to be a shared one, but not for somebody else', async () => {
    const listed = later<void>()
    const { world, tell } = await beginView({
      state: hostState({}, 'ann'),
      prepare(world, id) {
        // Taken from the person's own conversations and put among the groups under the same id, so
        // it only turns out to be shared once the summary is given.
        world.remove(id)
        world.groups.push({ id, title: 'Ours', role: 'owner', membershipRevision: 1 })
        world.answer = (line) =>
          line.startsWith('GET /v1/threads/summary') ? listed.promise.then(() => ok(world.groups)) : undefined
      },
    })
    const early = field()
    early.focus()
    await userEvent.keyboard('hello wor')
    listed.give()
    await settled(world, () => one('[data-conversation-loading]')).toBeNull()
    // Typed without focusing again: 'hello wor' becomes 'hello world' only if the focus and the
    // text both outlast the loading.
    await userEvent.keyboard('ld')
    expect([field(), early.value]).toEqual([early, 'hello world'])
    // Another person signs in. The field must now be a different element, so that a half-written
    // message doesn't pass from one to the other.
    tell(hostState({}, 'bea'))
    await expect.poll(() => field() === early).toBe(false)
  })

  it('asks once for the folder that the conversation works in', async () => {
    // Resolves without moving the window. The test reports the move itself in the lines after
    // showView.
    const openFolder = vi.fn(async () => true)
    const { tell, world, id } = await showView({ listing: { workspace: '/other' }, host: { openFolder } })
    world.folder = '/other'
    // Now the window is where the conversation wanted it. Were the folder asked for again on this
    // news, the mock would hold two calls.
    tell(hostState({ workspace: '/other' }))
    await world.settle()
    expect([openFolder.mock.calls, shown(), textOf('nav li span')]).toEqual([[['/other']], id, 'other'])
  })

  it('lets a viewer of a shared conversation read along, and only copy its id', async () => {
    const { world } = await beginView({
      state: hostState({}, 'ann'),
      prepare(world, id) {
        world.remove(id)
        world.groups.push({ id, title: 'Ours', role: 'viewer', membershipRevision: 1 })
        world.answer = (line) =>
          line === `GET /v1/threads/${id}`
            ? ok({ thread: { id }, membership: { role: 'viewer', revision: 1 } })
            : undefined
      },
    })
    await settled(world, () => field().placeholder).toBe(translate('groups.reading_along'))
    expect(field().disabled).toBe(true)
    await button(/Session options/).click()
    // The pattern fits any menu item that has a name, so the one text left shows that nothing else
    // is offered.
    await expect
      .poll(() =>
        item(/./)
          .elements()
          .map(({ textContent }) => textContent),
      )
      .toEqual(['CopyC'])
  })
})

it('sends a message only once the rights that were chosen before it hold', async () => {
  const { world } = await showView({ listing: { permission_posture: 'full_access' } })
  // Holds back the answer to the PATCH, which gives the test a moment in which the rights are
  // chosen but not yet confirmed.
  const patched = later<RequestResult>()
  world.answer = (line) => (line.startsWith('PATCH') ? patched.promise : undefined)
  field().focus()
  // Shift+Tab in the field changes the rights, and the message follows at once.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}careful{Enter}')
  await world.settle()
  // The PATCH is out and unanswered, so no turn may have been asked for. Only after the answer
  // below does one appear.
  expect([world.fake.asked('PATCH').length, world.fake.asked('/turns')]).toEqual([1, []])
  patched.give(ok({}))
  await settled(world, () => world.fake.asked('/turns').length).toBeGreaterThan(0)
})

describe('the title menu', () => {
  it('archives, and Undo brings the same conversation back', async () => {
    const { world, id } = await showView()
    await button('Why so slow?, Session options').click()
    await item(/^Archive/).click()
    await expect.poll(shown).toBe('new')
    await button('Undo').click()
    await expect.poll(shown).toBe(id)
    // One PATCH for each step, in this order: Undo takes the archiving back on the same
    // conversation and doesn't make a new one.
    expect(world.fake.asked('PATCH').map(({ body }) => body)).toEqual([{ archived: true }, { archived: false }])
  })

  it('brings back what was opened from the archive', async () => {
    const { world, id } = await showView({ listing: { archived: true } })
    await button(/Session options/).click()
    // The list with archived conversations hasn't been asked for so far, so the one request
    // counted below comes from moving this one out.
    expect(world.fake.asked('limit=100&include_archived=true')).toEqual([])
    await item(/^Move out of archive/).click()
    await settled(world, () => world.fake.asked('PATCH').map(({ body }) => body)).toEqual([{ archived: false }])
    // The list beside it hears of that.
    await settled(world, () => world.fake.asked('limit=100&include_archived=true').length).toBe(1)
    expect(shown()).toBe(id)
  })

  it('stays where it is when a fork is refused', async () => {
    const { world, id } = await showView()
    // Only the fork is refused. The page must say so and stay on the conversation it came from.
    world.answer = (line) => (line.endsWith('/fork') ? refusal(409) : undefined)
    await button(/Session options/).click()
    await item(/^Fork/).click()
    await item(/^Keep everything/).click()
    await expect.element(page.getByText(translate('sessions.not_done')).first()).toBeInTheDocument()
    expect(shown()).toBe(id)
  })
})

describe('what waits for the person', () => {
  it('gets the focus when it arrives after it was asked for, and by its command', async () => {
    const { id, start, askApproval } = await showView()
    // The handler is registered only while an approval or a question waits, and nothing does yet.
    expect(hasActionHandler('app.answer')).toBe(false)
    // Asked for before the approval exists. The request stays pending until askApproval brings
    // 'a', and then the focus goes to its Deny button.
    revealNeed({ id, approvalId: 'a' })
    start()
    askApproval('a', 'ls')
    await expect.poll(() => document.activeElement?.textContent).toBe('Deny')
    field().focus()
    // The handler moves the focus within the call, so the next line needs no polling.
    runActionHandlers('app.answer')
    expect(document.activeElement?.textContent).toBe('Deny')
    // As it is when one comes from elsewhere to what is there already.
    revealNeed({ id, approvalId: 'a' })
    // This would lead to the message box, but revealing the approval closes such a request.
    // Without that the focus would end in the field.
    requestComposerFocus()
    // Nothing is meant to change here, so there is no condition to poll for. The pause gives a
    // late focus move time to show itself.
    await new Promise((done) => setTimeout(done, 100))
    expect(document.activeElement?.textContent).toBe('Deny')
  })

  it('is where Escape leads from the empty message box, and stops nothing', async () => {
    const { start, say, world } = await showView()
    start()
    const request = { questions: [{ id: 'colour', question: 'Which colour?', options: ['Red', 'Blue'] }] }
    say('user_input.required', { input_id: 'q', request })
    // The key hint shows that the question has arrived. Escape pressed before that would have
    // nothing to lead to.
    await expect.poll(() => textOf('[data-status-line] kbd')).toBe('Ctrl+Shift+A')
    field().focus()
    await userEvent.keyboard('{Escape}')
    await expect.poll(() => document.activeElement?.matches('[data-skip]')).toBe(true)
    // A turn is running all the while, and still Escape sends no interrupt, since something waits
    // for the person.
    expect([textOf('[data-question] h3'), world.fake.asked('interrupt')]).toEqual(['Which colour?', []])
  })

  it('is spoken without its secrets, and so is the end of the turn', async () => {
    const { start, end, say, askApproval } = await showView()
    start()
    // Carries a token so the test can tell that the announcement names the command but leaves its
    // secret out.
    askApproval('a', 'curl -H "Authorization: Bearer abcdef1234567890" x')
    await expect.poll(heard).toContain('Needs you · approve a command · curl')
    expect(heard()).not.toContain('abcdef')
    say('approval.decided', { approval_id: 'a', decision: 'allow' })
    end('failed')
    // The decision and the end of the turn are heard in one text, from Allowed to Failed, and the
    // secret must stay out of this one too.
    await expect.poll(heard).toMatch(/^Allowed.* · curl .* Failed$/)
    expect(heard()).not.toContain('abcdef')
  })
})

describe('the queue card', () => {
  it('reorders by keyboard, and gives a message back to the composer', async () => {
    const { start } = await showView()
    // The first child of a row holds the message. The whole row would add the text of its buttons.
    const queued = () => [...document.querySelectorAll('[data-queue] > li')].map((row) => row.firstChild?.textContent)
    start()
    for (const text of ['one', 'two']) {
      field().focus()
      // Control+Enter puts the message behind the running turn. Each row is awaited before the
      // next is typed, which settles the order as one, two.
      await userEvent.keyboard(`${text}{Control>}{Enter}{/Control}`)
      await expect.poll(() => queued().at(-1)).toBe(text)
    }
    // The first such button on the page, which belongs to 'one'. Enter moves that message below
    // 'two', and the focus must go along with the button so the keyboard can carry on.
    const down = one('[data-queue-down]')!
    down.focus()
    await userEvent.keyboard('{Enter}')
    expect([queued(), document.activeElement]).toEqual([['two', 'one'], down])
    // Tab goes on to the control that gives the message back: 'one' leaves the queue for the field
    // and 'two' stays.
    await userEvent.keyboard('{Tab}{Enter}')
    await expect.poll(() => [queued(), field().value]).toEqual([['two'], 'one'])
  })
})

it('sends what waits behind a turn also when the window goes to another folder meanwhile', async () => {
  const { world, id, start, end, tell } = await showView()
  start()
  field().focus()
  await userEvent.keyboard('later{Control>}{Enter}{/Control}')
  await expect.poll(() => textOf('[data-queue]')).toContain('later')
  world.folder = '/other'
  // The window leaves for another folder and shows a new conversation while the old turn still
  // runs. The queued message must outlive that.
  tell(hostState({ workspace: '/other' }))
  await settled(world, shown).toBe('new')
  expect(world.fake.asked('/turns')).toEqual([])
  end()
  // The path carries the id of the conversation it was queued in, although that one is no longer
  // shown.
  await settled(world, () => world.fake.asked('/turns')).toMatchObject([{ path: `/v1/threads/${id}/turns` }])
})

describe('a broken connection', () => {
  it('keeps the conversation readable when the Engine is given up, and says why', async () => {
    const reload = vi.fn(async () => {})
    const { tell } = await showView({ host: { reload } })
    // Only the engine's state and message differ from the usual host state. ENOSPC in the message
    // is what turns the notice into the one about a full disk.
    tell(
      hostState({
        engine: { ...hostState().engine, state: 'unavailable', message: 'ENOSPC: no space left on device' },
      }),
    )
    await expect.poll(() => textOf('[data-connection-blocked]')).toContain(translate('notice.out_of_disk'))
    expect(textOf('main')).toContain('It waits.')
    await button('Try again').click()
    expect(reload).toHaveBeenCalledOnce()
  })

  it('reads a blocked conversation anew on Reconnect', async () => {
    const { world, id } = await showView()
    // A 403 that may not be retried blocks the connection, and the view then offers Reconnect
    // instead of trying again by itself.
    world.line(id)?.error({ status: 403, retryable: false })
    await expect.poll(() => textOf('[data-connection-blocked]')).toContain('Disconnected')
    expect(textOf('[data-status-line]')).toBe('')
    // The button is used by keyboard and goes away with the notice, so the focus needs a new
    // place: the message box.
    one('[data-connection-reconnect]')?.focus()
    await userEvent.keyboard('{Enter}')
    await settled(world, () => one('[data-connection-blocked]')).toBeNull()
    expect(document.activeElement).toBe(field())
  })
})
