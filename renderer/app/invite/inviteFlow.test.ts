/*
 * Runs the invite flow against a host and a platform faked by one mutable world, then looks at the
 * view, the problem, the busy state, the requests and the events. Signing in or out changes the
 * person in the world at once, but the flow learns of it only when a test calls tell. That gap
 * lets a test choose whether the window hears before or after the platform answers. The first
 * check has settled before a test gets its flow.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { HostState } from '#core/records/hostState.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { createInviteFlow, isBusy, shownProblem, shownView } from './inviteFlow.ts'

/**
 * Timers fire after pending promise callbacks, so a chain of answers that waits for nothing else
 * has run out by then.
 */
const settle = () => new Promise((settled) => setTimeout(settled, 5))

const stateOf = (id: string | null) =>
  ({ engine: {}, account: { signedIn: id !== null, person: id && { id, name: id, initials: '' } } }) as HostState

const refused = (code: string): RequestResult => ({ status: 409, body: { error: { code } } })
const joined: RequestResult = { status: 200, body: { threadId: 'talk', role: 'member', membershipRevision: 1 } }

/** A window that may have a person, a platform with one invitation, and what happens to the page. */
async function invited(person: string | null, invitation = 'pending', join = joined) {
  const world = {
    /** Whom the host has signed in; the window hears of it only through `tell`. */
    person,
    /** Who signs in next. */
    next: 'ann' as string | null,
    invitation,
    join,
    asked: [] as string[],
    events: [] as string[],
    signOutFails: false,
    /** A sign-in waits for this. */
    door: Promise.resolve(),
    /** A look at the invitation waits for this. */
    slowness: null as Promise<void> | null,
  }
  const api = {
    async request({ method, path, accountId }: { method: string; path: string; accountId?: string }) {
      // The account is written at the end of the line, so a test can see for whom a join was sent.
      world.asked.push(`${method} ${path}${accountId ? ` ${accountId}` : ''}`)
      if (path === '/api/me') return { status: 200, body: { user: { id: world.person } } }
      if (method === 'POST') return world.join
      // Holds back only the look at the invitation: the join and /api/me have returned above.
      if (world.slowness) await world.slowness
      if (world.invitation === 'gone') return { status: 404, body: null }
      return { status: 200, body: { state: world.invitation, inviter: { displayName: 'Bo' } } }
    },
    state: async () => stateOf(world.person),
    async signIn() {
      await world.door
      return stateOf((world.person = world.next))
    },
    async signOut() {
      if (!world.signOutFails) world.person = null
      return stateOf(world.person)
    },
  }
  const app = { refresh: async () => {}, open: (id: string) => void world.events.push(`open ${id}`) }
  const onDone = () => void world.events.push('done')
  const account = () => ({ signedIn: world.person !== null, id: world.person })
  const flow = createInviteFlow({ api, token: 'tok1', app, onDone } as never, account())
  // start returns its end, so the flow is stopped even when a test fails.
  onTestFinished(flow.start())
  await settle()
  return {
    world,
    flow,
    tell: () => flow.setAccount(account()),
    look: () => {
      const state = flow.store.getState()
      return [shownView(state).kind, shownProblem(state), isBusy(state)]
    },
    joins: () => world.asked.filter((line) => line.startsWith('POST')),
  }
}

const opened = ['open talk', 'done']

// Signed out, a used invitation still shows as open, since nobody can be asked about yet. Signed
// in, a used one makes the check try to join, and the refusal decides between used and
// wrong_account.
test.each([
  ['nobody', null, 'pending', joined, 'open'],
  ['nobody', null, 'used', joined, 'open'],
  ['ann', 'ann', 'pending', joined, 'open'],
  ['ann', 'ann', 'revoked', joined, 'revoked'],
  ['ann', 'ann', 'gone', joined, 'not_found'],
  ['ann, whose it was not', 'ann', 'used', refused('invite_used'), 'used'],
  ['ann, for somebody else', 'ann', 'used', refused('invite_for_another_account'), 'wrong_account'],
] as const)('for %s (%s), an invitation that is %s shows: %4$s', async (_, person, invitation, join, kind) => {
  const { look, world } = await invited(person, invitation, join)
  expect([look(), world.events]).toEqual([[kind, null, false], []])
})

test('who has joined before gets to the conversation at once', async () => {
  expect((await invited('ann', 'used')).world.events).toEqual(opened)
})

// The check for ann hangs on the slow look while her join fails, so the view is still loading. The
// flow has to begin another check, or the problem would have no page to stand on.
test('a join that fails before the invitation was read for the new account says so, and can be tried again', async () => {
  const { flow, tell, world, look } = await invited(null, 'pending', { status: 503, body: null })
  let answer = () => {}
  world.slowness = new Promise((done) => (answer = done))
  const joining = flow.join()
  // One turn is enough for the fake sign-in to have set ann, while the join is still on its way.
  await Promise.resolve()
  tell()
  await joining
  answer()
  await expect.poll(look).toEqual(['open', expect.any(String), false])
})

// The first press records its action before it waits for anything, so the second finds the flow
// busy and returns.
test('pressed twice, it joins once', async () => {
  const { flow, joins, world } = await invited('ann')
  await Promise.all([flow.join(), flow.join()])
  expect([joins(), world.events]).toEqual([['POST /v1/invites/tok1/join ann'], opened])
})

test.each(['before', 'after'])(
  'signing in on the way: the window hears of it %s the platform has answered',
  async (when) => {
    const { flow, joins, tell, world, look } = await invited(null)
    const joining = flow.join()
    expect(look()[2]).toBe(true)
    if (when === 'before') {
      await Promise.resolve()
      tell()
    }
    await joining
    if (when === 'after') {
      // The platform has accepted the join, but the window is still nobody's: the conversation is
      // kept until tell brings ann.
      expect(world.events).toEqual([])
      tell()
    }
    await settle()
    expect([joins(), world.events]).toEqual([['POST /v1/invites/tok1/join ann'], opened])
  },
)

// The finished join is kept for ann. When cleo arrives instead, it is let go, and her own check of
// a pending invitation joins nothing.
test('a join that waits for one person is dropped when another arrives', async () => {
  const { flow, tell, world } = await invited(null)
  await flow.join()
  world.person = 'cleo'
  tell()
  await settle()
  expect(world.events).toEqual([])
})

test('a join that failed says so, and to nobody else', async () => {
  const { flow, tell, world, look } = await invited('ann', 'pending', { status: 500, body: null })
  await flow.join()
  expect(look()).toEqual(['open', 'Couldn’t confirm that you joined. Try again.', false])
  world.person = 'cleo'
  tell()
  await settle()
  // The problem was noted at revision 0 for ann; cleo makes it revision 1, so it no longer shows.
  expect(look()).toEqual(['open', null, false])
})

test('another account of the same person can take it', async () => {
  const { flow, tell, world, look, joins } = await invited('ann', 'pending', refused('invite_for_another_account'))
  await flow.join()
  expect(look()[0]).toBe('wrong_account')

  world.signOutFails = true
  await flow.switchAccount()
  expect(look()).toEqual(['wrong_account', 'Couldn’t sign out. Try again.', false])

  world.signOutFails = false
  world.next = 'cleo'
  world.join = joined
  let arrive = () => {}
  // The door keeps the second sign-in open, so that the window can be seen between the two
  // accounts.
  world.door = new Promise((open) => (arrive = open))
  const switching = flow.switchAccount()
  await settle()
  tell()
  await settle()
  // The switch began at revision 0 and signing out made it 1. A switch stays busy through that one
  // change as long as nobody is signed in.
  expect(look()).toEqual(['open', null, true])
  arrive()
  await switching
  tell()
  await settle()
  expect(look()).toEqual(['open', null, false])
  await flow.join()
  expect([joins().at(-1), world.events]).toEqual(['POST /v1/invites/tok1/join cleo', opened])
})

test('what is answered after the page has gone changes nothing', async () => {
  const { flow, world } = await invited('ann')
  // The flow was already started; starting again is how the test gets hold of an end to call in
  // the middle of the join.
  const end = flow.start()
  const joining = flow.join()
  end()
  await joining
  expect(world.events).toEqual([])
})
