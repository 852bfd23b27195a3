/*
 * Feeds raw values to the readers of links, platform records, platform events and remote
 * operations, and compares what comes back. A refusal shows as null, or as undefined where a field
 * is looked up on a refused result. Tables of cases cover the events, the links and the
 * publications; the other tests walk through one record each, starting from a valid value and
 * changing a part of it. The cases share only constants, so they don't depend on their order.
 */
import { expect, test } from 'vitest'
import { read } from '#core/records/open.ts'
import { normalizeRepositoryName, parseCodeHostLink } from './links.ts'
import { ConversationEnvelope, Membership, PublicationRecord, readErrorBody, readGroupListings } from './platform.ts'
import { normalizePlatformEvent } from './platformEvents.ts'
import { RemoteOperation, RemoteOperationResult } from './remote.ts'

const ann = { id: 'ann', name: 'Ann' }
/**
 * Knows one person only: "ann" has a name, and any other id gets null. The actor is nobody unless
 * a case passes one, which the approval answers need.
 */
const normalize = (raw: object, actor = null as typeof ann | null) =>
  normalizePlatformEvent(raw, actor, (id) => (id === 'ann' ? 'Ann' : null))

// Each row holds a raw event and the part of the payload it should give, or null for no event.
// Among the refusals are an owner who joins, a steering message in the queue, and a type that
// isn't known. The dispatched issue has a number but no url, so it becomes null while the rest of
// the event survives.
test.each([
  [{ type: 'member.joined', userId: 'ben', role: 'owner' }, null],
  [
    { type: 'member.joined', userId: 'ben', role: 'member', invitedBy: 'ann' },
    { member: { id: 'ben', name: '', role: 'member' }, invited_by: ann },
  ],
  [{ type: 'member.joined', userId: 'ben', role: 'member', invitedBy: 'eve' }, { invited_by: null }],
  [{ type: 'member.left', userId: 'ben' }, { member_id: 'ben' }],
  [{ type: 'member.left' }, null],
  [
    { type: 'member.role_changed', userId: 'ben', to: 'viewer' },
    { member_id: 'ben', role: 'viewer' },
  ],
  [
    { type: 'queue.added', entryId: 'm1', author: { userId: 'ben', displayName: ' Ben ' } },
    { message: { id: 'm1', text: '', author: { id: 'ben', name: 'Ben' } } },
  ],
  [{ type: 'queue.added', entryId: 'm1', author: ann, kind: 'steer' }, null],
  [
    { type: 'stop.requested', kind: 'turn', targetId: 't1' },
    { kind: 'turn', target_id: 't1' },
  ],
  [{ type: 'agent.dispatched', agentId: 'w1', dispatch: [] }, null],
  [
    {
      type: 'agent.dispatched',
      agentId: 'w1',
      dispatch: { title: ' Fix ', environment: { name: 'Big' }, issue: { number: 3 } },
    },
    { title: 'Fix', dispatch: { title: 'Fix', environment: 'Big', cloud: true, issue: null } },
  ],
  [{ type: 'never.heard' }, null],
  [{ event: 'member.removed', payload: { member_id: 'ben' } }, { member_id: 'ben' }],
])('The platform’s %o is read', (raw, payload) => {
  const { event } = normalize(raw)
  // toMatchObject compares only the listed fields, so a row needn't spell out those that come back
  // as null.
  if (payload) expect(event?.payload).toMatchObject(payload)
  else expect(event).toBeNull()
})

test('Who began a turn or answered an approval is told beside the event', () => {
  const started = { type: 'queue.started', entryId: 'm1', engineTurnId: 't1', author: ann }
  expect(normalize(started)).toMatchObject({ event: { payload: { turn_id: 't1' } }, turn: { id: 't1', author: ann } })
  // With the mode "steer" no turn is reported, although the author and the turn id are both there.
  expect(normalize({ ...started, mode: 'steer' }).turn).toBeUndefined()
  const answered = { type: 'approval.answered', approvalId: 'a1', decision: 'allow', state: 'confirmed' }
  expect(normalize(answered, ann)).toEqual({
    event: null,
    answer: { approvalId: 'a1', decision: 'allow', author: ann },
  })
  // Only a confirmed answer counts. While it is pending the same input gives neither an event nor
  // an answer.
  expect(normalize({ ...answered, state: 'pending' }, ann)).toEqual({ event: null })
})

test('An envelope names its predecessor, even if that is nobody', () => {
  const envelope = { cursor: '12', membership_revision: 1, source: 'platform', event: {} }
  // The key previous_cursor is missing here, which is refused; null, in the next case, is a valid
  // value that says there is no predecessor.
  expect(read(ConversationEnvelope, envelope)).toBeNull()
  const first = { ...envelope, previous_cursor: null }
  expect(read(ConversationEnvelope, first)).toEqual(first)
  expect(read(ConversationEnvelope, { ...first, actor: { userId: 'ann', displayName: 'Ann' } })?.actor).toEqual(ann)
  // An actor that can't be read becomes null and doesn't cost the envelope.
  expect(read(ConversationEnvelope, { ...first, actor: 'Ann' })?.actor).toBeNull()
  // One character more than the 256 that a cursor may have.
  expect(read(ConversationEnvelope, { ...first, cursor: 'x'.repeat(257) })).toBeNull()
})

const github = 'https://github.com'

test.each([
  [
    `${github}/ann/app/pull/12?w=1#x`,
    { kind: 'pull', repo: 'ann/app', number: 12, url: `${github}/ann/app/pull/12?w=1#x` },
  ],
  [
    ' https://GitHub.com/ann/a.p_p/issues/3/ ',
    { kind: 'issue', repo: 'ann/a.p_p', number: 3, url: `${github}/ann/a.p_p/issues/3` },
  ],
  [`${github}:8080/ann/app/pull/12`, null],
  ['https://ann@github.com/ann/app/pull/12', null],
  ['http://github.com/ann/app/pull/12', null],
  [`${github}.evil.dev/ann/app/pull/12`, null],
  [`${github}/ann/app/pull/012`, null],
  [`${github}/-ann/app/pull/12`, null],
  [`${github}/ann/app/pull/12/files`, null],
  ['no link', null],
])('The link %s', (text, link) => {
  expect(parseCodeHostLink(text)).toEqual(link)
})

test('Repositories have one name, whatever form it comes in', () => {
  const forms = [
    'git@github.com:ann/app.git',
    'SSH://git@GitHub.com/ann/app',
    `${github}/ann/app.git`,
    ' ann/app ',
    { full_name: 'ann/app' },
    { owner: { login: 'ann' }, name: 'app' },
    { owner: 'ann', name: 'app' },
  ]
  // A set with a single member proves that the seven forms agree and that none of them gave null.
  expect(new Set(forms.map(normalizeRepositoryName))).toEqual(new Set(['ann/app']))
  // Too many parts, too few, an address with an owner only, no value, and a record that doesn't
  // name its owner.
  expect(['ann/app/more', 'app', `${github}/ann`, null, { name: 'app' }].map(normalizeRepositoryName)).toEqual([
    null,
    null,
    null,
    null,
    null,
  ])
})

// Undefined stands for a record without a pull request. The number "12" contradicts the link
// because it is text, while "ANN/app" agrees with "ann/app" because case is ignored. In the last
// row html_url is no link, so url decides and gives 13.
test.each([
  [{}, 12],
  [{ repository: 'ANN/app', number: 12, draft: true, head_sha: 'A'.repeat(40) }, 12],
  [{ number: '12' }, undefined],
  [{ repository: 'ben/app' }, undefined],
  [{ html_url: 'elsewhere', url: `${github}/ann/app/pull/13` }, 13],
])('A publication with %o is pull request %s', (fields, number) => {
  // Comes before the spread of fields below, so a row can replace it.
  const html_url = `${github}/ann/app/pull/12`
  expect(read(PublicationRecord, { kind: 'git.draft_pr', html_url, ...fields })?.pull_request?.number).toBe(number)
})

test('A refusal tells its code, its people revision, and who was quicker', () => {
  const body = {
    error: { code: '', membership_revision: 7, answered_by: ann },
    details: { code: 'membership_revision_stale' },
  }
  // The empty code under error is passed over for the one under details.
  expect(readErrorBody(body)).toEqual({ code: 'membership_revision_stale', answeredBy: ann, revision: 7 })
  expect(readErrorBody('down')).toEqual({ code: null, answeredBy: null, revision: null })
})

test('Lists of conversations leave out what is broken or archived; people fail as a whole', () => {
  const listed = [{ id: 'c1', role: 'boss' }, { id: 5 }, { id: 'c2', archivedAt: '2026-01-01' }]
  // The first entry stays although its role is unknown, the second falls out for its id, and the
  // third because it is archived.
  expect(readGroupListings({ threads: listed })).toEqual([{ id: 'c1', role: null }])
  expect(readGroupListings(listed)).toHaveLength(1)
  expect(readGroupListings({ error: 'down' })).toBeNull()
  const people = [{ userId: 'ann', displayName: ' Ann ', role: 'owner' }]
  expect(read(Membership, { membershipRevision: 3, people })).toEqual({
    revision: 3,
    people: [{ ...ann, role: 'owner' }],
    invites: null,
  })
  // One person with an unknown role fails the whole membership, even though ann is readable.
  expect(read(Membership, { membershipRevision: 3, people: [...people, { userId: 'ben', role: 'boss' }] })).toBeNull()
})

test('A computer is asked only for what it knows; its answer keeps a whole conversation', () => {
  const ok = { kind: 'steer', request: { turnId: 't1', prompt: 'Go' } }
  // Each differs from what is accepted in one respect: an empty prompt, a field too many, a line
  // break in a key, an empty path, an unknown kind.
  const refused = [
    { ...ok, request: { ...ok.request, prompt: '' } },
    { ...ok, request: { ...ok.request, more: 1 } },
    { kind: 'key', request: { provider: 'p', key: 'a\nb' } },
    { kind: 'inspect', request: { resource: 'file', path: '' } },
    { kind: 'format', request: {} },
  ]
  expect(read(RemoteOperation, ok)).toEqual(ok)
  for (const operation of refused) expect(read(RemoteOperation, operation), operation.kind).toBeNull()
  const result = { thread: { id: 'thr_1', title: 'T' }, items: [], latest_seq: 3, member: 'broken' }
  // The broken member is dropped, and the thread, its items and latest_seq are kept.
  expect(read(RemoteOperationResult, { result })?.result).toEqual({ ...result, member: undefined })
})
