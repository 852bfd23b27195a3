/*
 * Checks what the commands for the cloud computer make of good answers, refusals and silence. Each
 * test gives the fake host its answers, calls commands of a conversation and compares the outcome,
 * in places also the requests that went out. A conversation made with `shared` reaches the
 * computer; one made without it stops before any request.
 */
import { expect, test } from 'vitest'
import type { RequestResult } from '#core/records/requests.ts'
import { lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { converse, inTurn, short } from './testing/converse.ts'

const pull = { status: 'replayed', url: 'https://github.com/o/r/pull/7', number: 7, repository: 'o/r' }

// An ending `again` marks the outcomes that offer a retry. The first case is believed because the
// link and the publication both say 7. With number 8, or a link to another host, the same yes
// counts as not sent.
test.each<[RequestResult, string]>([
  [ok({ result: { publication: pull } }), 'published | o/r | 7 | https://github.com/o/r/pull/7 | true'],
  [
    ok({ result: { publication: { ...pull, number: 8 } } }),
    'not_sent | Couldn’t open the pull request. Try again. | again',
  ],
  [
    ok({ result: { publication: { ...pull, url: 'https://x.y/pull/7' } } }),
    'not_sent | Couldn’t open the pull request. Try again. | again',
  ],
  [refusal(504), 'not_sent | The cloud computer didn’t answer. Try again. | again'],
  [refusal(409, 'publish_nothing'), 'refused | There are no changes to send yet.'],
  [refusal(409, 'publish_owner_only'), 'not_allowed | Only the owner of this session can open a pull request.'],
  [refusal(409, 'publish_computer_timeout'), 'not_sent | The cloud computer didn’t answer. Try again. | again'],
])('publishing that meets %j', async (answer, expected) => {
  const { fake, commands, ends, sent } = converse({ shared: 1 })
  fake.answers = () => answer
  expect(short(await ends(commands.publish('vl-publish', { title: 'Mend' })))).toBe(expected)
  // Only the 504 is tried a second time, 400 ms after the first. A 409 that reports a timeout is
  // an answer all the same, and goes out once.
  expect(sent.map(({ at }) => at)).toEqual(answer.status === 504 ? [0, 400] : [0])
})

// `kept` is the one answer that proves it. Each case below it changes a single thing: even
// `configPath: null` spoils the proof, since the mere presence of the field counts. A 403 without
// a code proves nothing either way.
test('a provider’s key counts as saved only when nothing but the memory of the session has it', async () => {
  const kept = { provider: 'p', scope: 'session', backend: 'memory', stored: false }
  const cases: [RequestResult, string][] = [
    [ok({ result: kept }), 'saved'],
    [ok({ result: { ...kept, stored: true } }), 'unconfirmed'],
    [ok({ result: { ...kept, configPath: null } }), 'unconfirmed'],
    [ok({ result: { ...kept, provider: 'q' } }), 'unconfirmed'],
    [refusal(422, 'session_computer_request_invalid'), 'rejected'],
    [refusal(422, 'membership_revision_invalid'), 'stale'],
    [refusal(401, 'auth_required'), 'not_allowed'],
    [refusal(403), 'unconfirmed'],
    [lost, 'unconfirmed'],
  ]
  for (const [answer, expected] of cases) {
    const { fake, commands, sent, store, notices } = converse({ shared: 1 })
    fake.answers = () => answer
    expect(await commands.setKey('p', 'my-secret'), JSON.stringify(answer)).toBe(expected)
    // One request even when the answer is lost: a key isn't sent again by itself.
    expect(sent).toHaveLength(1)
    expect(JSON.stringify([store.getState(), notices])).not.toContain('my-secret')
  }
  expect(await converse({ shared: 1 }).commands.setKey('p', 'two\nlines')).toBe('rejected')
  expect(await converse().commands.setKey('p', 'k')).toBe('other')
})

// Three answers serve four requests, so the last has to hold both the thread and the list. The
// thread names `a` and the list names `b`; the thread wins.
test('the providers of a sleeping computer are read once it is awake', async () => {
  const { fake, commands, wait, sent } = converse({ shared: 1 })
  // The first loses the ending of its name, the second has nothing left and falls back to its id,
  // and the third has no id and is dropped.
  const providers = [
    { id: 'a', display_name: 'Alpha (Legacy Alias) ', model_provider_id: 'ra' },
    { id: 'b', display_name: '(unavailable)' },
    { name: 'nobody' },
  ]
  const awake = ok({ result: { thread: { model_provider: 'a' }, providers, current: 'b' } })
  fake.answers = inTurn(refusal(409, 'session_computer_session_unavailable'), ok(), awake)
  const list = commands.cloudProviders()
  await wait(10_000)
  expect(await list).toEqual({
    current: 'a',
    providers: [
      { id: 'a', routeId: 'ra', name: 'Alpha', credentialState: null },
      { id: 'b', routeId: null, name: 'b', credentialState: null },
    ],
  })
  // The undefined one is the request that wakes the computer: it has no operation.
  expect(sent.map(({ body }) => (body as { operation?: { kind: string } }).operation?.kind)).toEqual([
    ...['read', undefined, 'read', 'inspect'],
  ])
  fake.answers = () => refusal(404, 'computer_not_found')
  expect(await commands.cloudProviders()).toBe('gone')
  // Without its code a 404 doesn't say that the computer is gone, so the outcome is null.
  fake.answers = () => refusal(404)
  expect(await commands.cloudProviders()).toBeNull()
})

test('files of the computer come as they are, or with its refusal', async () => {
  const { fake, commands } = converse({ shared: 1 })
  fake.answers = () => ok({ threadId: 'c1', runtimeThreadId: 't', result: { entries: [1] } })
  expect(await commands.listFiles()).toMatchObject({ status: 200, body: { entries: [1] } })
  fake.answers = () => refusal(404)
  expect(await commands.readFile('a')).toEqual(refusal(404))
  // The host would still answer 404 here, and that would come back as it is. Null shows that the
  // empty path failed before it was asked.
  expect(await commands.readFile('')).toBeNull()
  fake.answers = () => ok({ threadId: 'other', runtimeThreadId: 't', result: { skills: ['x'] } })
  expect([await commands.readFile('a'), await commands.composerTools()]).toEqual([null, null])
  // The composer's tools do without a `runtimeThreadId`; files don't.
  fake.answers = () => ok({ threadId: 'c1', result: { skills: ['x'] } })
  expect(await commands.composerTools()).toMatchObject({ skills: ['x'] })
})

test('approvals are read from the conversation’s own computer, and none are missed while that is off', async () => {
  const { fake, commands } = converse({ shared: 1 })
  const row = { approval_id: 'a1', outcome: 'allowed_once' }
  fake.answers = () => ok({ threadId: 'c1', result: [row, 'broken'] })
  expect(await commands.listApprovals(40)).toMatchObject([row])
  fake.answers = () => refusal(409, 'session_computer_unavailable')
  expect(await commands.listApprovals(40)).toBe('away')
  // Null means that nobody knows, unlike `away`: the host failed, or another conversation's
  // computer answered.
  for (const answer of [refusal(503), ok({ threadId: 'other', result: [row] })]) {
    fake.answers = () => answer
    expect(await commands.listApprovals(40)).toBeNull()
  }
})
