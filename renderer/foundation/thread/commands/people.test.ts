/*
 * Sends each change of people to a fake host and checks the request, the outcome and the reload,
 * then how a stale change is repeated.
 */
import { expect, test } from 'vitest'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import type { CommandOutcome } from '#renderer/foundation/thread/types.ts'
import { converse, short } from './testing/converse.ts'

test('people change at the revision that the page knows, and the page knows of it before the outcome', async () => {
  const { fake, commands, ends, sent, reloads, setPeople } = converse({ shared: 4 })
  fake.answers = () => ok({ link: 'ridavuz://invite/x' })
  // All four commands start while this array is built, so `sent` holds them in the same order and
  // the loop can match them by index.
  const changes: [Promise<CommandOutcome>, Partial<RequestEnvelope>][] = [
    [
      commands.invite('a@b.c', 'member'),
      { method: 'POST', path: '/v1/threads/c1/people', body: { email: 'a@b.c', role: 'member' } },
    ],
    [
      commands.changeRole('ben', 'viewer'),
      { method: 'PATCH', path: '/v1/threads/c1/people/ben', body: { role: 'viewer' } },
    ],
    [commands.removePerson('ben'), { method: 'DELETE', path: '/v1/threads/c1/people/ben' }],
    [commands.revokeInvite('i1'), { method: 'DELETE', path: '/v1/threads/c1/invites/i1' }],
  ]
  for (const [at, [change, request]] of changes.entries()) {
    expect(await change).toEqual({ kind: 'done', message: null, link: 'ridavuz://invite/x' })
    expect(sent[at]).toMatchObject({ ...request, ifMatch: 4 })
    // These changes carry no operation key; the revision in `ifMatch` goes with them instead.
    expect(sent[at]!.operationKey).toBeUndefined()
  }
  expect(reloads).toHaveLength(4)
  fake.answers = () => refusal(409, 'membership_revision_stale')
  const stale = await ends(commands.removePerson('ben'))
  setPeople(5)
  fake.answers = () => refusal(422)
  expect(short(await ends(stale.retry!()))).toMatch(/^not_available \| Nothing was changed/)
  // The retry builds its request anew, so it goes out with revision 5 although the first try had
  // 4.
  expect(sent.at(-1)!.ifMatch).toBe(5)
  // This conversation isn't shared, so the command ends without a request.
  expect(short(await converse().commands.removePerson('ben'))).toMatch(/^not_available \| This works only/)
})
