/*
 * Sends messages through every kind of answer and checks what the person is told, above all
 * whether "not sent" can be said for certain. Most tests script the host with `inTurn`, let fake
 * time run with `ends`, and compare the outcome in its short form. The later ones turn to shared
 * conversations, whose answers may name a queue entry instead of a turn, and to cloud computers
 * that must be started before the message can go out again. Keys, bodies and the number of
 * requests are checked wherever a second try could double the message.
 */
import { expect, test } from 'vitest'
import type { RequestResult } from '#core/records/requests.ts'
import { lost, notConnected, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import type { CommandOutcome } from '#renderer/foundation/thread/types.ts'
import type { CloudComputers } from './cloudComputers.ts'
import { busy, converse, inTurn, notSent, short, taken, turn, unconfirmed } from './testing/converse.ts'

test('one message has one key through all its tries, and every later one', async () => {
  const { fake, commands, ends, sent, begin } = converse()
  begin()
  // The last answer, 429, would mean "not sent" if it stood alone. Three tries before it may have
  // arrived, so the outcome is unconfirmed.
  fake.answers = inTurn(lost, refusal(500), 'refused', refusal(429))
  const outcome = await ends(commands.sendMessage('hi', 'high'))
  expect(short(outcome)).toBe(
    'unconfirmed | Your message may not have sent. Check the session before sending again. | again',
  )
  // The pauses double: 400, 800 and 1600 milliseconds after the first try.
  expect(sent.map(({ at }) => at)).toEqual([0, 400, 1200, 2800])
  fake.answers = inTurn(refusal(500), taken)
  expect(await ends(outcome.retry!())).toEqual({ kind: 'sent', message: null, turnId: 't1' })
  // Four tries and the two after the retry must be equal in everything but their time, which is
  // set to 0 for the comparison.
  expect(new Set(sent.map((request) => JSON.stringify({ ...request, at: 0 })))).toHaveLength(1)
  expect(sent[0]).toMatchObject({
    path: '/v1/threads/thr_1/turns',
    operationKey: 'vl-key-1',
    body: { prompt: 'hi', operation_key: 'vl-key-1', reasoning_effort: 'high', client: 'desktop' },
  })
})

// Each row gives a name, the answers to the sending in order, the answer to the lookup by key, and
// the outcome. A 409 after a lost try may be caused by the message's own turn, so the key is
// looked up: a turn found there is "sent", a 404 means somebody else's turn, and a failed or
// foreign answer leaves it unconfirmed. The lookup is null in rows that don't need it.
test.each<[string, RequestResult[], RequestResult | null, string]>([
  ['a turn that runs', [refusal(409)], null, busy],
  ['its own turn, which a lost try had begun', [lost, refusal(409)], ok(turn('t7')), 'sent | t7'],
  ['its own turn, in the other form', [lost, refusal(409)], ok({ turn: turn('t7') }), 'sent | t7'],
  ['a turn of others after a lost try', [lost, refusal(409)], refusal(404), busy],
  ['a question that nobody answers', [lost, refusal(409)], refusal(500), unconfirmed],
  ['the turn of another conversation', [lost, refusal(409)], ok({ ...turn('t7'), thread_id: 'x' }), unconfirmed],
  ['an Engine that isn’t there', [notConnected], null, `${notSent} | again`],
  ['an Engine that went while it was asked', [lost, notConnected], null, unconfirmed],
  ['too many requests', [refusal(429)], null, `${notSent} | again`],
  [
    'the limit of an organization',
    [refusal(429, 'organization_request_limit')],
    null,
    'not_allowed | Not sent. Your organization has reached its limit for this month.',
  ],
  ['an answer for another conversation', [ok({ turn: { ...turn('t1'), thread_id: 'x' } })], null, unconfirmed],
  ['an answer that says nothing', [ok()], null, unconfirmed],
  [
    'no model',
    [refusal(422, 'no_model', 'failed to start: no model is set')],
    null,
    'not_available | Not sent: No model is set',
  ],
  [
    'too many words',
    [refusal(413, 'message_too_long', 'The message is too long.')],
    null,
    'not_available | Not sent: The message is too long.',
  ],
  ['too many words for the host', [refusal(413, 'payload_too_large')], null, notSent],
  ['an agent from outside', [refusal(400, 'needs_sign_in', 'Run `x login`.')], null, 'not_available | Run `x login`.'],
  ['nobody who may', [refusal(403)], null, 'not_allowed | You can’t do that in this session.'],
  ['a thread that has gone', [refusal(404)], null, 'not_available | This session is no longer here.'],
  ['an older Engine', [refusal(405)], null, 'not_available | Update Ridavuz to do this.'],
])('a message that meets %s', async (_, answers, found, expected) => {
  const { fake, commands, ends, begin } = converse()
  begin()
  const turns = inTurn(...answers)
  // Tells the lookup from the sending by its path, so a lookup doesn't use up an answer from the
  // list.
  fake.answers = (request, line) => (line.includes('turn-operations/vl-key-1') ? found! : turns(request, line))
  expect(short(await ends(commands.sendMessage('hi')))).toBe(expected)
})

test('an update holds new work, and the message can be sent after it', async () => {
  const { fake, commands, ends } = converse()
  // The second answer would take the message, so an outcome of "not sent" shows that a held
  // message isn't tried again by itself.
  fake.answers = inTurn(refusal(423, 'update_waiting'), taken)
  const held = await ends(commands.sendMessage('hi'))
  expect(short(held)).toMatch(/^not_sent \| Ridavuz will update after .* \| again$/)
  expect(await ends(held.retry!())).toMatchObject({ kind: 'sent' })
})

test('a key that the composer kept, or a second press on Try again, may be in its own way', async () => {
  const { fake, commands, ends, begin } = converse()
  begin()
  const found = ok(turn('t7'))
  fake.answers = (_, line) => (line.startsWith('GET') ? found : refusal(409))
  // A key handed in from outside may have been used before. Its first 409 therefore leads to a
  // lookup, where a freshly minted key would end as busy.
  expect(short(await ends(commands.sendMessage('hi', null, null, [], 'vl-kept-key')))).toBe('sent | t7')
  fake.answers = inTurn(lost)
  const first = await ends(commands.sendMessage('hi'))
  fake.answers = inTurn(notConnected)
  const second = await ends(first.retry!())
  // This try certainly didn't arrive, but the doubt from the first is carried over.
  expect(short(second), 'the first may have arrived').toBe(unconfirmed)
  fake.answers = (_, line) => (line.startsWith('GET') ? found : refusal(409))
  // The doubt lasts into the third press too, so its 409 is looked up and the turn is found.
  expect(short(await ends(second.retry!()))).toBe('sent | t7')
})

test('the next try waits until the Engine is there, and all together take a minute at most', async () => {
  const { fake, commands, wait, sent, setEngine, listening, clock } = converse()
  fake.answers = inTurn(lost, taken)
  setEngine('reconnecting')
  let outcome: CommandOutcome | null = null
  // A promise can't be asked whether it has settled, so the outcome is noted here; null means it
  // is still pending.
  const watch = (sending: Promise<CommandOutcome>) => {
    outcome = null
    void sending.then((ended) => {
      outcome = ended
    })
  }
  watch(commands.sendMessage('hi'))
  await wait(30_000)
  // Half a minute has gone by with one request: while the Engine reconnects, the second try waits
  // for it and not for the pause.
  expect([sent.length, outcome]).toEqual([1, null])
  setEngine('ready')
  await wait()
  expect([sent.length, outcome]).toEqual([2, { kind: 'sent', message: null, turnId: 't1' }])

  // It has given up: there is nothing to wait for.
  fake.answers = inTurn(notConnected)
  setEngine('unavailable')
  watch(commands.sendMessage('hi'))
  await wait(400)
  expect(outcome && short(outcome)).toBe(`${notSent} | again`)

  setEngine('ready')
  // A host that doesn't answer at all. The limit is exact: still pending at 59,999 milliseconds,
  // ended at 60,000, and unconfirmed because the request did go out.
  fake.answers = () => new Promise(() => {})
  watch(commands.sendMessage('hi'))
  await wait(59_999)
  expect(outcome).toBeNull()
  await wait(1)
  expect(outcome && short(outcome)).toBe(unconfirmed)
  // However the sending ended, it must leave no listener and no timer behind.
  expect([listening(), clock.waiting]).toEqual([0, 0])
})

test('pictures that aren’t taken stay, with the reason', async () => {
  const picture = { mime: 'image/png', dataBase64: 'YQ==' } as const
  const local = converse()
  // Of a reason with several lines, the first is shown, with a capital: "Too dark".
  local.fake.answers = () => refusal(422, 'invalid_images', 'too dark\nto see')
  const outcome = await local.ends(local.commands.sendMessage('', null, null, [picture]))
  expect(short(outcome)).toBe('not_available | Your images weren’t sent. Too dark')
  const shared = converse({ shared: 1 })
  const file = { fileId: 'f', version: 1 }
  // Pictures as data belong to local conversations and file references to shared ones. Each is
  // given to the wrong kind here and must be refused without a request; the one local request
  // counted below is the earlier picture.
  const refused = [
    shared.commands.sendMessage('hi', null, null, [picture]),
    local.commands.sendMessage('hi', null, null, [], undefined, [file]),
  ]
  expect((await Promise.all(refused)).map(short)).toEqual(
    Array(2).fill('not_available | Not sent. Your message is still here.'),
  )
  expect([shared.sent.length, local.sent.length]).toEqual([0, 1])
})

test('words that no message can hold are refused here, at once; as a steer they are an error', async () => {
  const { commands, sent, begin } = converse({ shared: 1 })
  begin()
  const long = 'x'.repeat(256_001)
  // The message gets an outcome without a retry, since the same words would fail again, whereas
  // the steer rejects.
  expect(short(await commands.sendMessage(long))).toBe(notSent)
  await expect(commands.steer(long)).rejects.toThrow()
  expect(sent).toHaveLength(0)
})

/**
 * Without a turn id the field is undefined, which is how the row with "started" lacks the proof it
 * needs.
 */
const queued = (state: string, engineTurnId?: string) =>
  ok({ threadId: 'c1', queued: { entryId: 'e', state, engineTurnId } })

// A good status isn't enough: an answer for another conversation or runtime thread, or one that
// says "started" without naming a turn, is unconfirmed. "Steered" with `t3` counts as sent in that
// turn.
test.each<[RequestResult, string]>([
  [queued('starting'), 'queued'],
  [queued('queued'), 'queued'],
  [queued('steered', 't3'), 'sent | t3'],
  [queued('started'), unconfirmed],
  [queued('dropped'), 'not_available | A queued message was dropped'],
  [ok({ threadId: 'other', queued: { entryId: 'e', state: 'queued' } }), unconfirmed],
  [ok({ runtimeThreadId: 'thr_1', result: { turn: turn('t4') } }), 'sent | t4'],
  [ok({ runtimeThreadId: 'x', result: { turn: turn('t4') } }), unconfirmed],
  [refusal(409), busy],
])('a shared message that is answered %j', async (answer, expected) => {
  const { fake, commands, ends } = converse({ shared: 1 })
  fake.answers = () => answer
  expect(short(await ends(commands.sendMessage('hi')))).toBe(expected)
})

test('only the first message of a shared conversation names its model; each try names the people as they are', async () => {
  // Null is a revision not yet known and 0 a conversation without a first message; both must name
  // the model, while 3 must not.
  for (const [shared, first] of [
    [null, true],
    [0, true],
    [3, false],
  ] as const) {
    const { fake, commands, ends, sent, setPeople, reloads } = converse({ shared, accountId: 'ann' })
    fake.answers = () => {
      // The people change while the first try is under way, so the second has to build its request
      // anew to carry 7.
      setPeople(7)
      return sent.length === 1 ? lost : refusal(428, 'membership_revision_required')
    }
    const outcome = await ends(commands.sendMessage('hi', 'high', { model: 'm' }))
    expect(short(outcome)).toMatch(/^stale \| This session changed .* \| again$/)
    const bodies = sent.map(({ body }) => body as { membershipRevision?: number; operation: { request: object } })
    // An unknown revision is left out of the body and not sent as null.
    expect(bodies.map(({ membershipRevision }) => membershipRevision)).toEqual([shared ?? undefined, 7])
    expect('model' in bodies[0]!.operation.request && 'reasoning_effort' in bodies[0]!.operation.request).toBe(first)
    expect([reloads.length, sent[0]!.accountId]).toEqual([1, 'ann'])
  }
})

/** A cloud computer that starts as a test says. */
const computersThat = (start: CloudComputers['waitForComputer'], id: string | null = 'vm1'): CloudComputers => ({
  // The default applies only when the id is left out; an explicit null stays null and stands for a
  // computer without a name.
  cloudThreadComputer: async () => id,
  waitForComputer: start,
  workLossNotice: async (_, __, { workLost }) => (workLost ? 'Work was lost.' : null),
  startWaitText: (_, phase) => (phase === 'gave_up' ? 'environment.wait_gave_up' : 'environment.waiting_computer'),
})
/**
 * A 409 with this code asks for the computer to be brought back; a plain 409 means busy.
 */
const away = refusal(409, 'computer_vm_preserving')

test('a computer that is away is brought back, once, and the message sent again', async () => {
  const keys: string[] = []
  const { fake, commands, ends, sent, notices } = converse({
    shared: 1,
    computers: computersThat(async (_, __, { operationKey, onWaiting }) => {
      keys.push(operationKey)
      // Reporting a reason changes the notice, which gives the second entry in the list below.
      onWaiting({ reason: 'limit' })
      return { kind: 'started', workLost: true }
    }),
  })
  fake.answers = inTurn(away, queued('started', 't1'))
  expect(short(await ends(commands.sendMessage('hi')))).toBe('sent | t1')
  // The start has its own key, derived from the message's, and the message goes out twice under
  // one key.
  expect([keys, sent.length, sent[0]!.operationKey]).toEqual([['vl-key-1-start'], 2, sent[1]!.operationKey])
  expect(notices.map((text) => text?.split(' ').slice(0, 3).join(' ') ?? null)).toEqual([
    ...['We’re bringing the', 'All the cloud', null, 'Work was lost.', null],
  ])
  // Now the computer is still away after its start. The message ends as busy, and two keys in
  // total show one start for each message.
  fake.answers = inTurn(away)
  expect(short(await ends(commands.sendMessage('hi')))).toBe(busy)
  expect(keys).toHaveLength(2)
})

// The computer without a name has a wait that doesn't end, so this row also shows that the wait
// isn't begun without an id.
test.each<[string, CloudComputers | undefined, RegExp]>([
  [
    'gives up',
    computersThat(async () => ({ kind: 'gave_up', reason: 'limit' })),
    /^not_sent \| All your cloud .* \| again$/,
  ],
  ['fails', computersThat(async () => ({ kind: 'failed' })), /^not_sent \| The environment didn’t start/],
  ['breaks', computersThat(() => Promise.reject(new Error())), /^not_sent \| The environment didn’t start/],
  ['has no name', computersThat(() => new Promise(() => {}), null), /^not_sent \| The environment didn’t start/],
  ['can’t be started from here', undefined, /^not_sent \| The environment didn’t start/],
])('a computer that %s leaves the message with the person', async (_, computers, expected) => {
  const { fake, commands, ends, notices } = converse({ shared: 1, ...(computers && { computers }) })
  fake.answers = () => away
  expect(short(await ends(commands.sendMessage('hi')))).toMatch(expected)
  // Whichever way it failed, the last notice must be null, so no waiting text stays behind.
  expect(notices.at(-1) ?? null).toBeNull()
})

test('the person can stop waiting for the computer at any moment', async () => {
  for (const moment of ['looking for it', 'waiting', 'sending'] as const) {
    const cancels: (() => void)[] = []
    // Ends only when its signal is aborted, so the test passes only if cancelling reaches the
    // computer's wait.
    const computers = computersThat(
      (_, __, { signal }) => new Promise((done) => signal.addEventListener('abort', () => done({ kind: 'cancelled' }))),
    )
    if (moment === 'looking for it') computers.cloudThreadComputer = () => new Promise(() => {})
    const { fake, commands, wait, ends } = converse({
      shared: 1,
      computers,
      // Replaces the usual `notify` to collect the cancel functions that come with notices.
      notify: (_, cancel) => cancel && cancels.push(cancel),
    })
    fake.answers = () => away
    const sending = commands.sendMessage('hi')
    // Cancelled before the host's first answer, when no restore has begun; the wish must still
    // hold once the 409 comes.
    if (moment === 'sending') commands.cancelRestore()
    await wait()
    // While waiting, the notice's own cancel function is used; the other moments use the command.
    if (moment === 'waiting') cancels[0]!()
    else commands.cancelRestore()
    expect(short(await ends(sending)), moment).toBe(
      'cancelled | You stopped waiting. Your message is still here to send again.',
    )
  }
})
