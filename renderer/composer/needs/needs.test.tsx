/*
 * Drives the needs button, its drawer and the decisions card in a real browser page against a fake
 * host. Each test sets up a conversation, waits for the button's text to show the expected count,
 * acts as a person would, and then checks either what was sent or how the count changed. Waiting
 * for the count comes first because the helper that opens the drawer needs the button to be there
 * already.
 */
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { one, showView, textOf } from '#renderer/composer/view/testing/view.tsx'
import { lost, ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { message } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const pill = () => textOf('[data-needs-you-trigger]')
const open = () => page.elementLocator(one('[data-needs-you-trigger]')!).click()

/** A conversation whose last reply leaves two decisions to the person. */
const showDecisions = () =>
  showView({
    prepare(world, id) {
      const text = 'Decisions needed:\n- Which name? I would take Tern.\n- Which day?\n\nIt waits.'
      world.thread(id, {}, [message('ask', 'Go'), message('said', text, { kind: 'agent_message' })]).turns.push({
        ...{ id: 'turn', thread_id: id, status: 'completed' },
      })
    },
  })

it('lets a command be allowed from the header, and says that it is done until one has seen it', async () => {
  const { world, askApproval, start } = await showView()
  // With nothing open and the drawer closed there is no button at all.
  expect(one('[data-needs-you-trigger]')).toBeNull()
  start()
  askApproval('a', 'npm test')
  await expect.poll(pill).toBe('1 needs you')
  await open()
  await expect.element(page.getByRole('dialog')).toHaveTextContent('npm test')
  await page.elementLocator(one('[data-needs-you-approve="a"]')!).click()
  // Polled, because the request goes out some time after the click. The body has to carry the
  // decision that was clicked.
  await expect.poll(() => world.fake.asked('POST').at(-1)?.body).toMatchObject({ decision: 'allow' })
})

it('counts the decisions of a reply, sends an answer to one, and takes it as dealt with', async () => {
  const { world, id } = await showDecisions()
  // Only the request that starts a turn gets an answer of its own here.
  world.answer = (line) =>
    line.endsWith('/turns') ? ok({ turn: { id: 'next', thread_id: id, status: 'in_progress' } }) : undefined
  await expect.poll(pill).toBe('2 need you')
  await open()
  const answer = page.getByRole('textbox', { name: translate('vuzez.inbox.reply_placeholder') })
  await answer.first().fill('Tern it is')
  // Enter submits the form around the field, so no button needs to be clicked.
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => world.fake.asked('/turns').at(-1)?.body).toMatchObject({ prompt: 'Tern it is' })
  // The answer arrived, so its decision is marked as addressed and only the other one is still
  // counted.
  await expect.poll(pill).toBe('1 needs you')
})

it('sends an answer that may have arrived under the same key', async () => {
  const { world } = await showDecisions()
  // No answer comes back, so it stays unknown whether the text has arrived. Sending the same text
  // again then has to be a repetition and not a second message.
  world.answer = (line) => (line.endsWith('/turns') ? lost : undefined)
  await expect.poll(pill).toBe('2 need you')
  await open()
  await page
    .getByRole('textbox', { name: translate('vuzez.inbox.reply_placeholder') })
    .first()
    .fill('Tern it is')
  // Gathers the distinct keys of all attempts so far; a repetition under the same key adds none.
  const keys = () => new Set(world.fake.asked('/turns').map(({ operationKey }) => operationKey))
  const send = page.getByRole('button', { name: translate('vuzez.inbox.send_reply') }).first()
  await send.click()
  await expect.poll(() => one('[data-needs-you-drawer] [data-tone="error"]')).not.toBeNull()
  // Counted before the second click, so that the check below can't be met by the attempts of the
  // first.
  const tries = world.fake.asked('/turns').length
  await send.click()
  await expect.poll(() => world.fake.asked('/turns').length).toBeGreaterThan(tries)
  // One key over all attempts shows that the unchanged text went through the kept `retry`. A fresh
  // send could have brought a second key.
  expect(keys().size).toBe(1)
})

it('hides no later need together with one that was put away', async () => {
  const elsewhere = `thr_${crypto.randomUUID()}`
  const { world } = await showView({ prepare: (world) => void world.thread(elsewhere, { title: 'Tides' }) })
  // The approval belongs to another conversation than the one in view, so it turns up here as a
  // need from elsewhere.
  const need = (approval_id: string) =>
    world.tell(elsewhere, 'approval.required', { approval_id, tool_name: 'exec_shell', input: { command: 'ls' } })
  await expect.poll(() => world.settle().then(() => world.line(elsewhere))).toBeDefined()
  need('a')
  await expect.poll(pill).toBe('1 needs you')
  await open()
  // Puts the need away in this conversation's scope and in the one for all.
  await page.elementLocator(one('[data-needs-you-dismiss]')!).click()
  await expect.poll(pill).not.toBe('1 needs you')
  world.tell(elsewhere, 'approval.decided', { approval_id: 'a', decision: 'allow' })
  need('b')
  // The second need comes from the same conversation with another approval id. If putting away
  // were remembered for the conversation as a whole, it would stay hidden.
  await expect.poll(pill).toBe('1 needs you')
})

it('marks decisions as done above the transcript, and leaves when all are', async () => {
  await showDecisions()
  await expect.poll(() => textOf('[data-vuzez-decisions]')).toContain('I would take Tern.')
  await button(translate('vuzez.inbox.mark_addressed')).first().click()
  // The settled title is struck through while the group still has an open bullet.
  await expect.poll(() => textOf('[data-vuzez-decisions] s')).toBe('Which name?')
  await expect.poll(pill).toBe('1 needs you')
  // No `first()` is needed any more, since a settled bullet has no button and one is left.
  await button(translate('vuzez.inbox.mark_addressed')).click()
  await expect.poll(() => one('[data-vuzez-decisions]')).toBeNull()
  // The drawer was never opened, so its button leaves as soon as nothing is open.
  expect(one('[data-needs-you-trigger]')).toBeNull()
})
