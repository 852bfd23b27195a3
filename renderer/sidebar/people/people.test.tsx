/*
 * Checks the inbox in a real browser page against a fake world, and `sendInvite` against bare
 * answers. The first test is one continuous story in which each step builds on the state before
 * it: decline, look again, join, then a malformed list. The second goes through the refusals one
 * by one and compares the text key each one yields.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { InvitesInbox } from './InvitesInbox.tsx'
import { sendInvite } from './invites.ts'

/**
 * Puts the id of the active session into the page, where the test can read it.
 */
const Active = () => <output data-active>{useApp(({ activeId }) => activeId)}</output>

test('an invitation that was declined here stays away, and the one that is joined opens', async () => {
  const world = createWorld()
  const asked: string[] = []
  const invite = (id: string, name: string) => ({ id, threadId: `talk-${id}`, inviter: { displayName: name } })
  // The first invitation has no usable thread, so declining it must work without any request. The
  // second can be joined.
  let invites: object[] = [{ ...invite('1', 'Bo'), threadId: '' }, invite('2', 'Cy')]
  world.answer = (_line, { method, path }) => {
    if (path === '/v1/invites') return ok({ invites })
    if (path === '/api/me') return ok({ user: { id: 'ann' } })
    // The list itself is answered above, so `asked` collects just the joins and withdrawals.
    if (path.startsWith('/v1/invites') || path.includes('/invites/')) asked.push(`${method} ${path}`)
    if (path !== '/v1/invites/2/join') return undefined
    // The group exists before the join is answered, so the refresh that follows can find it.
    world.groups.push({ id: 'talk-2', title: 'Talk', role: 'member', membershipRevision: 1 })
    return ok({ threadId: 'talk-2', role: 'member', membershipRevision: 1 })
  }
  showInWindow(
    <>
      <InvitesInbox heading="Groups" onNavigate={() => {}} />
      <Active />
    </>,
    { world, state: hostState({}, 'ann') },
  )
  const words = () => [...document.querySelectorAll('[data-invites] p')].map((row) => row.textContent)
  await expect.poll(words).toEqual(['Bo invited you to a session.', 'Cy invited you to a session.'])
  await page.getByRole('button', { name: /^Decline · Bo/ }).click()
  await expect.poll(words).toEqual(['Cy invited you to a session.'])
  // Coming back to the window loads the list again. The world still lists '1', so its absence
  // shows that the refusal was remembered.
  dispatchEvent(new Event('focus'))
  await world.settle()
  expect([words(), asked]).toEqual([['Cy invited you to a session.'], []])

  await page.getByRole('button', { name: /^Join · Cy/ }).click()
  await expect.poll(() => document.querySelector('[data-active]')?.textContent).toBe('talk-2')
  expect([words(), asked]).toEqual([[], ['POST /v1/invites/2/join']])

  // The second entry has no id, which spoils the whole list, so not even Di's invitation is shown.
  invites = [invite('3', 'Di'), { inviter: null }]
  dispatchEvent(new Event('focus'))
  await world.settle()
  expect(words()).toEqual([])
})

test.each([
  [null, '', 'outcome.not_sent'],
  [500, '', 'outcome.not_sent'],
  [422, 'invalid_invitation', 'groups.email_invalid'],
  [409, 'membership_revision_stale', 'outcome.stale'],
  [403, 'not_allowed', 'outcome.not_allowed'],
  [400, 'conversation_share_requires_cloud', 'groups.needs_cloud'],
  [400, 'full', 'groups.invite_refused'],
])('an invitation that is answered with %s %s says what is wrong', async (status, code, problem) => {
  // A null status stands for a request that throws, and it must end like a server failure.
  const request = async () => {
    if (status === null) throw new Error('Nobody answers')
    return { status, body: { error: { code } } }
  }
  const sending = { conversationId: 'talk', email: 'bo@a.b', role: 'member', revision: 1, invites: [] } as const
  expect(await sendInvite({ request }, { ...sending, reload: async () => [] })).toEqual({ problem })
})
