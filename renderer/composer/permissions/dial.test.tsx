/*
 * Drives the dial in a real page: by keyboard and pointer, for new conversations and open ones, in
 * trusted and untrusted folders. `atHome` and `inConversation` bring the page to a dial that
 * stands at `ask`; the tests then act on it and compare what it shows with the requests that the
 * fake Engine received. Most answers are given by request line, and where none is given the fake
 * home answers in its own way.
 */
import { describe, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestResult } from '#core/records/requests.ts'
import { held, showHome } from '#renderer/composer/home/testing/home.tsx'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { queueStore } from '#renderer/foundation/kept/queues.ts'
import type { World } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { runActionHandlers } from '#renderer/shell/actions/handlers.ts'
import { ApprovalRulesSection } from './ApprovalRulesSection.tsx'

/**
 * Found by the beginning of its accessible name, because the label after the colon changes with
 * each turn.
 */
const dial = () => page.getByRole('button', { name: /^Permissions:/ })
const standsAt = (value: string) => expect.element(dial()).toHaveAttribute('data-dial', value)
const step = () => userEvent.keyboard('{Shift>}{Tab}{/Shift}')
const said = (text: string) => expect.element(page.getByText(text).first()).toBeInTheDocument()
const field = () => page.getByRole('textbox')

/**
 * Matches the beginning of an option's name only, so whatever follows the label doesn't matter.
 */
async function choose(name: string) {
  await dial().click()
  await page.getByRole('menuitemradio', { name: new RegExp(`^${name}`) }).click()
}

/**
 * Leaves the focus in the text field. Shift+Tab turns the dial only from there.
 */
async function atHome(answer?: World['answer']) {
  const home = showHome(answer && { answer })
  await expect.poll(home.state).toBe('ready')
  await standsAt('ask')
  await field().click()
  return home
}

/**
 * Opens thread `t`, then its line once the world has one, and waits until the dial shows the
 * thread's own posture.
 */
async function inConversation(answer?: World['answer']) {
  const home = showHome({
    ...(answer && { answer }),
    prepare: (world) => world.thread('t', { permission_posture: 'ask' }),
  })
  await expect.poll(home.state).toBe('ready')
  home.app().open('t')
  await expect.poll(() => home.world.line('t')).toBeDefined()
  home.world.line('t')?.open()
  await standsAt('ask')
  return home
}

describe('for new conversations', () => {
  it('goes round by Shift+Tab, asks before full access, and goes on when that is declined', async () => {
    const home = await atHome()
    for (const value of ['accept_edits', 'plan', 'auto_review']) {
      await step()
      await standsAt(value)
    }
    // Three steps make four writes. Going from `plan` to `auto_review` changes two settings: first
    // the mode back to `agent`, then the posture. Going to `plan` writes the mode alone.
    expect(home.sent('POST /v1/config').map(({ value }) => value)).toEqual([
      'accept-edits',
      'plan',
      'agent',
      'auto-review',
    ])
    // The fourth step arrives at full access, which opens the question instead of being set. Enter
    // then presses Cancel, which has the focus.
    await step()
    await expect.element(page.getByRole('button', { name: translate('action.cancel') })).toHaveFocus()
    await userEvent.keyboard('{Enter}')
    await expect.element(field()).toHaveFocus()
    // While a modal is open, Shift+Tab is left alone, so the next step would be lost if the dialog
    // were still there.
    await expect.poll(() => document.querySelector('[aria-modal="true"]')).toBeNull()
    // Having declined, the person isn't asked again: the dial goes past full access to `ask`.
    await step()
    await standsAt('ask')

    await choose('Full access')
    // Choosing the option has only opened the question; nothing is written until it is confirmed.
    expect(home.settings.permission_posture).toBe('ask')
    await page.getByRole('button', { name: translate('permission.full_access.confirm.enable') }).click()
    await standsAt('full_access')
  })

  it('begins with what was chosen a moment before Enter', async () => {
    const slow = held<void>()
    // Holds back each write to the settings until `slow` is released, and changes the stored value
    // only then. That gives the test time to press Enter while the choices are still on their way.
    const home: ReturnType<typeof showHome> = await atHome((line, { body }) => {
      if (line !== 'POST /v1/config') return undefined
      const { key, value } = body as Record<string, string>
      return slow.promise.then(() => {
        home.settings[key!] = value!
        return ok({ persisted: true, requires_reload: false })
      })
    })
    await field().fill('only think')
    await step()
    // The second step goes on from `accept_edits` to `plan` although the first write hasn't been
    // answered.
    await step()
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => home.element.querySelector('[data-sending]')).not.toBeNull()
    slow.release()
    // The conversation begins only after both writes, and with the mode that was chosen last.
    await expect.poll(() => home.sent('POST /v1/threads')).toMatchObject([{ mode: 'plan' }])
  })

  it('keeps the words when Plan can’t be saved, and begins as the dial says the next time', async () => {
    const home = await atHome((line) => (line === 'POST /v1/config' ? refusal(500) : undefined))
    await choose('Plan')
    await said(translate('settings.save_unconfirmed'))
    await field().fill('only think')
    // The dial is back at `ask`, which is freer than the `plan` that was wanted, so these words
    // are held back. The failure came before Enter, so it is told once more.
    await userEvent.keyboard('{Enter}')
    await said(translate('permission.failed'))
    await expect.element(field()).toHaveValue('only think')
    expect([home.problem(), home.sent('POST /v1/threads')]).toEqual([undefined, []])
    // The words have waited once for this failure. Now they go out, with the mode that the dial
    // really shows.
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => home.sent('POST /v1/threads')).toMatchObject([{ mode: 'agent' }])
  })

  it('only plans or works where the posture is set elsewhere', async () => {
    // A schema row that can't be edited is what fixes the posture. The mode isn't named in it and
    // can still be changed.
    const row = { key: 'permission_posture', value: 'ask', editable: false }
    const home = await atHome((line) => (line.includes('/schema') ? ok({ settings: [row] }) : undefined))
    // With the posture fixed, one step from `ask` leads straight to `plan` and writes only the
    // mode.
    await step()
    await expect.poll(() => home.sent('POST /v1/config')).toMatchObject([{ key: 'default_mode', value: 'plan' }])
    runActionHandlers('app.permissions')
    await said(translate('settings.set_elsewhere'))
    await expect.element(page.getByRole('menuitemradio', { name: /^Full/ })).toHaveAttribute('aria-disabled', 'true')
  })

  it('is a lock in a folder that nobody trusts, until somebody does', async () => {
    const home = showHome({ trusted: false })
    await expect.poll(home.state).toBe('trust')
    await field().click()
    await step()
    // In place of the dial stands the lock, and nothing listens for Shift+Tab: the key moves the
    // focus as it does elsewhere.
    await expect.element(field()).not.toHaveFocus()
    runActionHandlers('app.mode')
    await page.getByRole('menuitem', { name: /^Trust this folder/ }).click()
    await standsAt('ask')
    await expect.element(field()).toHaveFocus()
  })
})

describe('in a conversation', () => {
  it('changes the thread alone, keeps its value when that is refused, and follows what others change', async () => {
    // Read anew at each request, so the test can turn the refusal into a success halfway through.
    let patched: RequestResult = refusal(500)
    const home = await inConversation((line) => (line.startsWith('PATCH') ? patched : undefined))
    // This is where the dial already stands. The two bodies compared below show that choosing it
    // sends nothing.
    await choose('Ask first')
    await choose('Accept edits')
    await said(translate('permission.failed'))
    await standsAt('ask')

    patched = ok({ thread: { mode: 'agent', permission_posture: 'accept_edits' } })
    await choose('Accept edits')
    await standsAt('accept_edits')
    const body = { mode: 'agent', permission_posture: 'accept_edits' }
    // One PATCH was refused and one accepted, both with the same body. The defaults for new
    // conversations weren't touched.
    expect([home.sent('PATCH /v1/threads/t'), home.sent('POST /v1/config')]).toEqual([[body, body], []])

    for (const permission_posture of ['full_access', 'ask']) {
      // Changes that come from elsewhere are simply shown, full access included: the question
      // belongs to the person's own choice.
      home.world.tell('t', 'thread.updated', { thread: { permission_posture } })
      await standsAt(permission_posture)
    }
  })

  it('takes back a grant, and queues one retry for what the reviewer stopped', async () => {
    const ids = { receipt_id: 'r1', call_digest: 'd1', tool_id: 'c1', gate: 'auto_review', verdict: 'denied' }
    const block = { ...ids, tool_name: 'shell', action_summary: 'rm x', approvable: true }
    const home = await inConversation((line) => {
      if (line.endsWith('/blocks')) return ok({ thread_id: 't', blocks: [block] })
      if (line.endsWith('/approve')) return ok({ ok: true, thread_id: 't', grant: block })
      return line.startsWith('DELETE') ? ok({ ok: true, revoked: true, grant_id: 'g1' }) : undefined
    })
    // The grant carries no scope of `workspace`, so the menu lists it under this conversation and
    // not among the folder's rules.
    home.world.tell('t', 'approval.grant_added', { grant: { grant_id: 'g1', summary: 'npm test' } })
    await dial().click()
    await page.getByRole('menuitem', { name: /^Remove npm test/ }).click()
    await expect.poll(() => home.sent('DELETE /v1/threads/t/approval-grants/g1')).toHaveLength(1)

    await page.getByRole('menuitem', { name: /^Approve shell/ }).click()
    await said(translate('auto_review.status.approved'))
    const queue = queueStore(draftScope(null, 't'))
    // Approving sends nothing by itself: the retry is one item in the queue of this conversation's
    // draft.
    await expect.poll(() => queue.getState().items).toHaveLength(1)
    // Empties the queue again, so the retry isn't left behind in the store.
    queue.setState({ items: [] })
  })
})

it('goes by the folder in which the open conversation works, which may be another than the window’s', async () => {
  const folders: Record<string, string> = { home: '/scratch', away: '/away' }
  const trusted = new Set<string>()
  const home = showHome({
    prepare: (world) => {
      world.thread('home', { permission_posture: 'full_access' })
      world.thread('away', { permission_posture: 'ask' })
    },
    answer(line) {
      // Splits off the conversation that a request is about. A line without one gets an empty id
      // and so falls back to `/work`, the window's folder.
      const [name, id = ''] = line.split('?thread_id=')
      const folder = folders[id] ?? '/work'
      if (line === 'GET /v1/runtime/info') return ok({ capabilities: { thread_scoped_reads: true } })
      if (name === 'GET /v1/workspace/status') return ok({ workspace: folder, workspace_trusted: trusted.has(folder) })
      if (name === 'POST /v1/workspace/trust') {
        trusted.add(folder)
        return ok({ workspace_trusted: true })
      }
      // The rule carries its folder as command and as token, so the menu's text and the removal
      // request both show which folder was read.
      const rule = { tool: 'shell', command: folder, action: 'allow', removal_token: folder }
      return name?.includes('/permissions/rules') ? ok({ status: 'ok', rules: [rule] }) : undefined
    },
  })
  // The window's own folder, `/work`, isn't trusted, so the page begins by asking about it.
  await expect.poll(home.state).toBe('trust')

  // Nobody is asked about the scratch folder.
  home.app().open('home')
  await standsAt('full_access')
  await dial().click()
  await page.getByRole('menuitem', { name: 'Remove shell: /scratch' }).click()
  await expect
    .poll(() => home.sent('POST /v1/permissions/rules/remove?thread_id=home'))
    .toMatchObject([{ token: '/scratch' }])
  await userEvent.keyboard('{Escape}')

  home.app().open('away')
  await page.getByRole('button', { name: translate('permission.trust_locked') }).click()
  await page.getByRole('menuitem', { name: /^Trust this folder/ }).click()
  await standsAt('ask')
  // Trust went to the folder of the open conversation alone; `/work` wasn't trusted along with it.
  expect([...trusted]).toEqual(['/away'])
})

describe('saved rules', () => {
  const rule = (at: number) => ({ tool: 'shell', command: `make ${at}`, action: 'allow', removal_token: `r${at}` })

  it('lists eight in the menu, and removes one at a time', async () => {
    const removal = held<RequestResult>()
    // Ten entries: the first lacks a command, an action and a token, and is left out, as the token
    // `r1` below shows. Of the nine whole ones the menu draws eight.
    let rules: object[] = [{ tool: 'broken' }, ...[1, 2, 3, 4, 5, 6, 7, 8, 9].map(rule)]
    const home = await atHome((line) => {
      if (line === 'GET /v1/permissions/rules') return ok({ status: 'ok', rules })
      return line.endsWith('/rules/remove') ? removal.promise : undefined
    })
    const items = () => [...document.querySelectorAll<HTMLElement>('[data-permission-rule]')]
    await dial().click()
    await expect.poll(items).toHaveLength(8)
    // Both clicks fall in one loop while the first removal is still held open. Only `r1` may be
    // sent.
    for (const item of items().slice(0, 2)) item.click()
    // What the next reading of the rules answers. The menu coming down to one entry shows that it
    // read them again after the removal.
    rules = [rule(2)]
    removal.release(ok())
    await expect.poll(items).toHaveLength(1)
    expect(home.sent('POST /v1/permissions/rules/remove')).toEqual([{ token: 'r1', client: 'desktop' }])
    // The clicked entry is gone by now, yet the focus is still inside the menu, because it was
    // moved there before the removal began.
    expect(document.activeElement?.closest('[role="menu"]')).not.toBeNull()
  })

  it('keeps a rule in the settings whose removal failed, and says when they are unreadable', async () => {
    let rules: object = { status: 'ok', rules: [rule(1)] }
    const home = await atHome((line) => {
      if (line === 'GET /v1/permissions/rules') return ok(rules)
      return line.endsWith('/rules/remove') ? refusal(500) : undefined
    })
    home.show(<ApprovalRulesSection />)
    await page.getByRole('button', { name: 'Remove shell: make 1' }).click()
    await said(translate('permission.failed'))
    // The rule's layer is still named after the refusal, so the entry hasn't been taken off the
    // list.
    await said(translate('permission.layer.workspace'))
    rules = { status: 'unavailable' }
    // Coming back to the window makes the section read the rules again, and this time the answer
    // is `unavailable`.
    dispatchEvent(new Event('focus'))
    await said(translate('permission.rules_unreadable'))
  })
})
