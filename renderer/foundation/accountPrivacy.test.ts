/*
 * Runs the account page's store against a host made of plain functions. `open` builds host and
 * store for the person `ann`, and each test replaces just the calls it is about. The tests read
 * the outcome from `snapshot()`: whether something is under way, which deletion is known and what
 * the person is told. They cover reading a deletion, scheduling one, exporting the data and
 * signing in anew.
 */
import { expect, test } from 'vitest'
import type { HostState } from '#core/records/hostState.ts'
import {
  createAccountPrivacyStore,
  deletionAction,
  deletionStatusKey,
  type PrivacyHost,
  signInAgain,
} from './accountPrivacy.ts'
import { ok, refusal } from './failure/testing/fakeHost.ts'

/**
 * The record belongs to `ann`, the person the store is made for, unless `more` brings another
 * `userId`.
 */
const deletion = (status: string, more: object = {}) => ok({ deletion: { userId: 'ann', status, ...more } })
const signedIn = (is: boolean) => ({ account: { signedIn: is } }) as HostState

/**
 * By default requests are refused, signing out works, and changing a deletion or exporting can't
 * be done at all. `begun` is filled by the default `signIn` only, so it stays empty for a test
 * that brings its own.
 */
function open(host: Partial<PrivacyHost>) {
  const begun: object[] = []
  const api: PrivacyHost = {
    request: async () => refusal(503),
    signOut: async () => signedIn(false),
    signIn: async (request) => {
      begun.push(request)
      return signedIn(false)
    },
    ...host,
  }
  return { api, begun, store: createAccountPrivacyStore(api, 'ann') }
}

// A code that is blank or no string reads as if there were none, while an unfamiliar code gets the
// general sentence. A record of somebody else, or with an unfamiliar status, counts as unknown and
// allows no action.
test.each([
  ['executing', { blockerCode: 'account_chat_cleanup_pending' }, 'privacy.executing_work', null],
  ['executing', { blockerCode: 'something_new' }, 'privacy.executing_other', null],
  ['executing', { blockerCode: ' ' }, 'privacy.executing', null],
  ['executing', { blockerCode: 7 }, 'privacy.executing', null],
  ['completed', {}, 'privacy.completed', null],
  ['scheduled', { hardDeleteAt: '2026-01-01T00:00:00+01:00' }, 'privacy.scheduled', 'cancel'],
  ['failed', {}, 'privacy.failed', 'schedule'],
  ['scheduled', { userId: 'ben' }, 'privacy.unknown', null],
  ['lost', {}, 'privacy.unknown', null],
] as const)('a deletion that is %s with %j reads %s', async (status, more, key, action) => {
  const { store } = open({ request: async () => deletion(status, more) })
  const reading = store.refresh()
  // Looked at before the wait: the store must be busy as soon as `refresh` is called.
  expect(store.snapshot().busy).toBe(true)
  await reading
  const state = store.snapshot()
  expect([state.busy, deletionStatusKey(state.deletion), deletionAction(state.deletion)]).toEqual([false, key, action])
})

// A valid record in the answer is believed, even if it says that nothing was scheduled. Without
// one the store reads the state again and judges by that, so a refused or broken call can still
// end as scheduled. Null means the person took it back: nothing is read and no note appears.
test.each([
  ['is confirmed', deletion('scheduled'), 'scheduled', null],
  ['has no effect', deletion('not_scheduled'), 'not_scheduled', 'privacy.unconfirmed'],
  ['is answered without a record, and is there', ok(), 'scheduled', null],
  ['breaks', 'broken', 'scheduled', null],
  ['is refused', refusal(401), 'scheduled', null],
  ['the person takes back', null, 'not_scheduled', null],
] as const)('scheduling that %s', async (_, answer, status, note) => {
  let now = deletion('not_scheduled')
  const { store } = open({
    request: async () => now,
    async changeAccountDeletion(person, action) {
      expect([person, action]).toEqual(['ann', 'schedule'])
      // Changed before the answer is chosen, so that a second read finds the deletion scheduled
      // even when the call itself throws.
      now = deletion('scheduled')
      if (answer === 'broken') throw new Error()
      return answer
    },
  })
  await store.refresh()
  // The second call finds the store busy and returns without doing anything.
  await Promise.all([store.change(), store.change()])
  expect(store.snapshot()).toMatchObject({ busy: false, deletion: { status }, note })
})

test.each([
  ['saved', null],
  ['cancelled', null],
  ['failed', 'privacy.export_failed'],
  ['reauth', 'session.reauth_required'],
  ['broken', 'privacy.export_failed'],
])('an export that is %s', async (result, note) => {
  const exportAccountData = async () => {
    if (result === 'broken') throw new Error()
    return result as 'saved'
  }
  // Nothing is refreshed here, so `deletion` stays null throughout. An export the person cancels
  // leaves no note, just like one that was saved.
  const { store } = open({ exportAccountData })
  await store.download()
  expect(store.snapshot()).toEqual({ busy: false, deletion: null, note })
})

test('a new sign-in begins only once the old one has ended', async () => {
  // This host still reports a signed-in person after signing out, so no sign-in may begin and the
  // store is free again.
  const { api, begun, store } = open({ signOut: async () => signedIn(true) })
  expect(await signInAgain(api)).toBe(false)
  await store.signIn()
  expect([begun, store.snapshot().busy]).toEqual([[], false])
  // The store doesn't wait for the sign-in, and its failure is swallowed. Once signing out has
  // worked, the store therefore stays busy.
  const next = open({ signIn: () => Promise.reject(new Error()) })
  await next.store.signIn()
  expect(next.store.snapshot().busy).toBe(true)
  expect(await signInAgain(open({ signOut: () => Promise.reject(new Error()) }).api)).toBe(false)
})
