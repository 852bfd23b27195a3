/** Who takes part in a shared conversation. Each change names the people as the page knows them, and is sent once. */
import type { RequestEnvelope } from '#core/records/requests.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import type { CommandOutcome, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { isRecord } from '#core/records/open.ts'
import { InviteBody, RoleBody } from '#renderer/foundation/wire/platform.ts'
import { ending, type Frame } from './frame.ts'

type Change = Pick<RequestEnvelope, 'method' | 'path' | 'body'>

export function createPeopleCommands(frame: Frame) {
  const { store, isShared } = frame

  // The change is fixed once, so a retry repeats the same method, path and body. Only the revision
  // may differ.
  async function changePeople(change: Change): Promise<CommandOutcome> {
    if (!isShared) return ending('not_available', 'groups.needs_cloud')
    return frame.carryOut({
      attempts: 1,
      request() {
        // Read at sending, not when the command was made: after a stale answer and a reload, the
        // retry names the new revision. Without a known revision `ifMatch` is left out.
        const { membershipRevision } = store.getState()
        return { target: 'platform', ...change, ...(membershipRevision !== null && { ifMatch: membershipRevision }) }
      },
      retry: () => changePeople(change),
      async done({ body }) {
        // Awaited before the outcome, so that a change made right after it already finds the new
        // revision in the store.
        await frame.reload()
        const link = isRecord(body) && typeof body.link === 'string' ? body.link : null
        return { kind: 'done', message: null, link }
      },
      // A 409 for stale membership never gets here, as `carryOut` deals with it first. These
      // endings offer no retry.
      refused: ({ status }) =>
        [404, 409, 422].includes(status) ? ending('not_available', 'people.not_changed') : undefined,
    })
  }

  // Each part is encoded before joining, so that the slashes between them stay: `people` and `ben`
  // in `c1` give `/v1/threads/c1/people/ben`.
  const path = (...below: string[]) =>
    ['/v1/threads', ...[store.getState().conversationId ?? '', ...below].map(encodePathSegment)].join('/')

  return {
    // Being async, it turns a throw from `parse` into a rejected promise.
    invite: async (email, role) =>
      changePeople({ method: 'POST', path: path('people'), body: InviteBody.parse({ email, role }) }),
    changeRole: async (personId, role) =>
      changePeople({ method: 'PATCH', path: path('people', personId), body: RoleBody.parse({ role }) }),
    removePerson: (personId) => changePeople({ method: 'DELETE', path: path('people', personId) }),
    revokeInvite: (inviteId) => changePeople({ method: 'DELETE', path: path('invites', inviteId) }),
  } satisfies Partial<ThreadCommands>
}
