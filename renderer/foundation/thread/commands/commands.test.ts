/*
 * Drives the commands of a conversation against a fake host and a fake clock, and checks the
 * outcome, the requests that went out and the state that is left. Each test builds a page with
 * converse, sets fake.answers to what the host will say, and presses a command. Events told to the
 * store decide what the commands see: a turn, an agent or an approval has to be told before it can
 * be acted on. Where tries are spaced by pauses, the outcome is awaited through ends, which moves
 * the clock; short makes it one line to compare.
 */
import { expect, test } from 'vitest'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import {
  createFakeHost,
  type FakeHost,
  lost,
  notConnected,
  ok,
  refusal,
} from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createThreadStore } from '#renderer/foundation/thread/store.ts'
import type { CommandOutcome, ThreadAction, ThreadCommands, ThreadState } from '#renderer/foundation/thread/types.ts'
import { EngineEvent } from '#renderer/foundation/wire/events.ts'
import { read } from '#renderer/foundation/wire/fields.ts'
import { type CommandOptions, createThreadCommands } from './commands.ts'
import type { CloudComputers } from './restore.ts'

/**
 * The thread id is the store's own. Where a test spreads another one over it, the answer belongs
 * to a foreign conversation and mustn't count.
 */
const turn = (id: string, more: object = {}) => ({ id, thread_id: 'thr_1', status: 'in_progress', ...more })

/** `shared`: the revision of the people, or null before it is known. */
function converse({ shared, ...options }: { shared?: number | null } & Partial<CommandOptions> = {}) {
  const fake = createFakeHost()
  // Only undefined means a local conversation. Null and 0 are both shared, so a test for falsy
  // values would turn them into local ones.
  const conversationId = shared === undefined ? null : 'c1'
  const store = createThreadStore({ threadId: 'thr_1', conversationId, me: 'ann' })
  const reloads: number[] = []
  const notices: (string | null)[] = []
  let keys = 0
  const commands = createThreadCommands({
    ...fake,
    store,
    // Reload only notes the time and reads nothing, so the store stays as it was until a test
    // tells an event or calls setPeople.
    reload: async () => void reloads.push(fake.clock.now()),
    // Keys count up from vl-key-1 in each page, which lets a test name the key of its first
    // command in advance. The options come after these defaults and can replace them.
    mintKey: () => `vl-key-${++keys}`,
    notify: (text) => notices.push(text),
    ...options,
  })
  let seq = 0
  // Each event gets the next number, as a stream would give it. `more` is spread last and can add
  // or replace fields, such as the item_id of a dropped steer.
  const tell = (event: string, payload: object, more: object = {}) => {
    const about = { seq: ++seq, event, thread_id: 'thr_1', turn_id: 't1' }
    store.dispatch({ type: 'engine', event: read(EngineEvent, { ...about, payload, ...more })! })
  }
  const setPeople = (membershipRevision: number) => {
    const snapshot = { thread: { id: 'thr_1' }, turns: [], items: [], latest_seq: seq, pending_approvals: [] }
    store.dispatch({ type: 'hydrate', snapshot, runs: [], membershipRevision } as ThreadAction)
  }
  if (typeof shared === 'number') setPeople(shared)
  return {
    ...fake,
    fake,
    store,
    commands,
    reloads,
    notices,
    tell,
    setPeople,
    begin: () => tell('turn.started', { turn: turn('t1') }),
    /** The outcome after all pauses. */
    async ends(outcome: Promise<CommandOutcome>) {
      // Two minutes are more than the one minute that the tries of a message may take together.
      // Without this step the pauses would never pass and the awaited outcome never come.
      await fake.wait(120_000)
      return outcome
    },
  }
}

/** Answers in order; the last one stays. */
const inTurn =
  (...answers: (RequestResult | 'refused')[]): FakeHost['answers'] =>
  async () => {
    // The list shrinks with each call until one answer is left. With (lost, taken) the first
    // request is lost, and the second and all later ones are taken. 'refused' is thrown, which
    // rejects the promise as a failing host call would.
    const answer = answers.length > 1 ? answers.shift()! : answers[0]!
    if (answer === 'refused') throw new Error('Refused')
    return answer
  }

/**
 * Empty parts fall out, so { kind: 'sent', message: null, turnId: 't7' } becomes 'sent | t7'.
 * Other fields follow in their own order, and an object among them is printed as [object Object].
 */
const short = ({ kind, message, retry, ...more }: CommandOutcome) =>
  [kind, message, retry && 'again', ...Object.values(more)].filter(Boolean).join(' | ')

const taken = ok({ turn: turn('t1') })

test('one message has one key through all its tries, and every later one', async () => {
  const { fake, commands, ends, sent, begin } = converse()
  begin()
  // Four different failures, and each but the last leads to another try: no answer, a server
  // error, a rejected call and too many requests.
  fake.answers = inTurn(lost, refusal(500), 'refused', refusal(429))
  const outcome = await ends(commands.sendMessage('hi', 'high'))
  expect(short(outcome)).toBe(
    'not_sent | Your message may not have sent. Check the session before sending again. | again',
  )
  // Four tries, with pauses of 400, 800 and 1600 ms that double each time.
  expect(sent.map(({ at }) => at)).toEqual([0, 400, 1200, 2800])
  fake.answers = inTurn(refusal(500), taken)
  expect(await ends(outcome.retry!())).toEqual({ kind: 'sent', message: null, turnId: 't1' })
  // The time is set to 0 in each copy before comparing, so all six requests, four at first and two
  // by retry, must be alike down to the body.
  expect(new Set(sent.map((request) => JSON.stringify({ ...request, at: 0 })))).toHaveLength(1)
  expect(sent[0]).toMatchObject({
    path: '/v1/threads/thr_1/turns',
    operationKey: 'vl-key-1',
    body: { prompt: 'hi', operation_key: 'vl-key-1', reasoning_effort: 'high', client: 'desktop' },
  })
})

/**
 * This line and the next have the same kind, not_sent, but different words: the first stands where
 * a try may have reached the Engine, the second where the message surely wasn't taken.
 */
const unconfirmed = 'not_sent | Your message may not have sent. Check the session before sending again. | again'
const notSent = 'not_sent | Not sent. Your message is still here.'
const busy = 'busy | The vuzez is still working on the last message.'

// The columns are the answers to the message, the answer to the lookup of its turn by key, or null
// where none is expected, and the outcome. A 409 after a lost try may be the message's own turn:
// found as t7 it is 'sent', with a 404 it is busy, and with a 500 nobody can tell.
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
  // Only a line with this message's own key gets `found`; a lookup by another key would use up the
  // next answer meant for the message.
  fake.answers = (request, line) => (line.includes('turn-operations/vl-key-1') ? found! : turns(request, line))
  expect(short(await ends(commands.sendMessage('hi')))).toBe(expected)
})

test('an update holds new work, and the message can be sent after it', async () => {
  const { fake, commands, ends } = converse()
  // If the 423 were tried again by itself, the second answer would make the outcome 'sent'. That
  // it is held shows that a waiting update ends the tries at once.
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
  // A key given from outside may have been used before, so the very first 409 already leads to the
  // lookup. With a freshly minted key the same 409 is simply busy.
  expect(short(await ends(commands.sendMessage('hi', null, null, [], 'vl-kept-key')))).toBe('sent | t7')
  fake.answers = inTurn(lost)
  const first = await ends(commands.sendMessage('hi'))
  fake.answers = inTurn(notConnected)
  const second = await ends(first.retry!())
  // notConnected alone means that nothing was sent, but the earlier lost try under the same key
  // still weighs: the doubt is carried over to the retry.
  expect(short(second), 'the first may have arrived').toBe(unconfirmed)
  fake.answers = (_, line) => (line.startsWith('GET') ? found : refusal(409))
  expect(short(await ends(second.retry!()))).toBe('sent | t7')
})

test('the next try waits until the Engine is there, and all together take a minute at most', async () => {
  const { fake, commands, wait, sent, setEngine, listening, clock } = converse()
  fake.answers = inTurn(lost, taken)
  setEngine('reconnecting')
  let outcome: CommandOutcome | null = null
  // The outcome is kept in a variable, since awaiting it would stop the test from moving the
  // clock. Null means that the command is still at work.
  const watch = (sending: Promise<CommandOutcome>) => {
    outcome = null
    void sending.then((ended) => {
      outcome = ended
    })
  }
  watch(commands.sendMessage('hi'))
  await wait(30_000)
  // The pause of 400 ms is long over, yet there is still one request: while the Engine reconnects,
  // the next try is held back.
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
  // The host never answers, so only the limit can end this one: still open after 59,999 ms, ended
  // at 60,000. The request did go out, hence the unconfirmed words.
  fake.answers = () => new Promise(() => {})
  watch(commands.sendMessage('hi'))
  await wait(59_999)
  expect(outcome).toBeNull()
  await wait(1)
  expect(outcome && short(outcome)).toBe(unconfirmed)
  expect([listening(), clock.waiting]).toEqual([0, 0])
})

test('pictures that aren’t taken stay, with the reason', async () => {
  const picture = { mime: 'image/png', dataBase64: 'YQ==' } as const
  const local = converse()
  local.fake.answers = () => refusal(422, 'invalid_images', 'too dark\nto see')
  const outcome = await local.ends(local.commands.sendMessage('', null, null, [picture]))
  // Only the first line of the host's reason is shown, and it gets a capital: 'too dark' becomes
  // 'Too dark'.
  expect(short(outcome)).toBe('not_available | Your images weren’t sent. Too dark')
  const shared = converse({ shared: 1 })
  const file = { fileId: 'f', version: 1 }
  // Pictures can't go into a shared conversation, nor file references into a local one. Both are
  // turned down without a request; the one counted for the local page is the picture sent earlier.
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
  // sendMessage resolves with an outcome that has no retry, while steer rejects, so a caller of
  // steer must be ready for a rejection. Neither sends a request.
  const long = 'x'.repeat(256_001)
  expect(short(await commands.sendMessage(long))).toBe(notSent)
  await expect(commands.steer(long)).rejects.toThrow()
  expect(sent).toHaveLength(0)
})

/**
 * c1 is the conversation id of a shared page. An answer with another id isn't believed, as the row
 * with 'other' shows.
 */
const queued = (state: string, engineTurnId?: string) =>
  ok({ threadId: 'c1', queued: { entryId: 'e', state, engineTurnId } })

// An entry that runs must bring its turn id: 'steered' with t3 is 'sent', but 'started' without
// one stays unconfirmed. In the direct form runtimeThreadId has to be the thread of the store,
// thr_1.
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
  // With the revision unknown or 0 the message counts as the first and names model and effort; at
  // 3 they don't both go along.
  for (const [shared, first] of [
    [null, true],
    [0, true],
    [3, false],
  ] as const) {
    const { fake, commands, ends, sent, setPeople, reloads } = converse({ shared, accountId: 'ann' })
    fake.answers = () => {
      // The people change while the first try is out. The second body must then hold 7 and not the
      // number that was known at the press, so each try has to read the revision anew.
      setPeople(7)
      return sent.length === 1 ? lost : refusal(428, 'membership_revision_required')
    }
    const outcome = await ends(commands.sendMessage('hi', 'high', { model: 'm' }))
    expect(short(outcome)).toMatch(/^stale \| This session changed .* \| again$/)
    const bodies = sent.map(({ body }) => body as { membershipRevision?: number; operation: { request: object } })
    expect(bodies.map(({ membershipRevision }) => membershipRevision)).toEqual([shared ?? undefined, 7])
    expect('model' in bodies[0]!.operation.request && 'reasoning_effort' in bodies[0]!.operation.request).toBe(first)
    // The 428 ends the tries and reloads the page once; the lost try before it doesn't reload.
    expect([reloads.length, sent[0]!.accountId]).toEqual([1, 'ann'])
  }
})

/** A cloud computer that starts as a test says. */
const computersThat = (start: CloudComputers['waitForComputer'], id: string | null = 'vm1'): CloudComputers => ({
  cloudThreadComputer: async () => id,
  waitForComputer: start,
  workLossNotice: async (_, __, { workLost }) => (workLost ? 'Work was lost.' : null),
  startWaitText: (_, phase) => (phase === 'gave_up' ? 'environment.wait_gave_up' : 'environment.waiting_computer'),
})
const away = refusal(409, 'computer_vm_preserving')

test('a computer that is away is brought back, once, and the message sent again', async () => {
  const keys: string[] = []
  const { fake, commands, ends, sent, notices } = converse({
    shared: 1,
    computers: computersThat(async (_, __, { operationKey, onWaiting }) => {
      keys.push(operationKey)
      onWaiting({ reason: 'limit' })
      return { kind: 'started', workLost: true }
    }),
  })
  fake.answers = inTurn(away, queued('started', 't1'))
  expect(short(await ends(commands.sendMessage('hi')))).toBe('sent | t1')
  // The start has its own key, made from that of the message, and both sends of the message carry
  // the same one. Were the second to differ, the words could be taken twice.
  expect([keys, sent.length, sent[0]!.operationKey]).toEqual([['vl-key-1-start'], 2, sent[1]!.operationKey])
  // Only the first three words are compared. Null clears the notice: once when the computer is
  // there, and once more at the end after the lost work was told.
  expect(notices.map((text) => text?.split(' ').slice(0, 3).join(' ') ?? null)).toEqual([
    ...['We’re bringing the', 'All the cloud', null, 'Work was lost.', null],
  ])
  // The computer starts but the host still says that it is away. A second start isn't tried; the
  // message ends as busy. `keys` has two entries, one for each of the two messages.
  fake.answers = inTurn(away)
  expect(short(await ends(commands.sendMessage('hi')))).toBe(busy)
  expect(keys).toHaveLength(2)
})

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
  // The notice must not outlast the command: the last one is null, or there was none at all.
  expect(notices.at(-1) ?? null).toBeNull()
})

test('the person can stop waiting for the computer at any moment', async () => {
  for (const moment of ['looking for it', 'waiting', 'sending'] as const) {
    const cancels: (() => void)[] = []
    // This wait ends only through the signal, so a cancel that didn't abort it would leave the
    // message hanging.
    const computers = computersThat(
      (_, __, { signal }) => new Promise((done) => signal.addEventListener('abort', () => done({ kind: 'cancelled' }))),
    )
    if (moment === 'looking for it') computers.cloudThreadComputer = () => new Promise(() => {})
    const { fake, commands, wait, ends } = converse({
      shared: 1,
      computers,
      // notify gets the cancel function along with the text. The 'waiting' moment uses it, the
      // other two call cancelRestore.
      notify: (_, cancel) => cancel && cancels.push(cancel),
    })
    fake.answers = () => away
    const sending = commands.sendMessage('hi')
    if (moment === 'sending') commands.cancelRestore()
    await wait()
    if (moment === 'waiting') cancels[0]!()
    else commands.cancelRestore()
    expect(short(await ends(sending)), moment).toBe(
      'cancelled | You stopped waiting. Your message is still here to send again.',
    )
  }
})

test('a double press is one request, and a press a minute later the same change', async () => {
  const presses: [string, (commands: ThreadCommands) => Promise<CommandOutcome>][] = [
    ['interrupting', (commands) => commands.interrupt()],
    ['stopping', (commands) => commands.stopRun('w1')],
  ]
  for (const [kind, press] of presses) {
    const { fake, commands, ends, sent, begin, tell } = converse()
    begin()
    tell('agent.spawned', { agent_id: 'w1', run_id: 'run 1' })
    fake.answers = () => ok({}, 202)
    // Both presses start before the clock moves, and the second joins the first: two equal
    // outcomes, one request.
    const both = await ends(Promise.all([press(commands), press(commands)]) as never)
    expect(both).toMatchObject([{ kind }, { kind }])
    expect(sent).toHaveLength(1)
    // The first two have ended, so this one makes a request of its own, but with their key: the
    // same turn or run is meant, and stopping it twice is one change.
    await ends(press(commands))
    expect(sent.map(({ operationKey }) => operationKey)).toEqual(['vl-key-1', 'vl-key-1'])
  }
})

test('a turn that only the page knows makes it read anew', async () => {
  const { fake, commands, ends, begin, reloads, tell } = converse()
  expect(short(await commands.interrupt())).toBe('no_turn')
  begin()
  fake.answers = () => refusal(404)
  expect(short(await ends(commands.interrupt()))).toBe('no_turn')
  expect(short(await ends(commands.steer('left')))).toBe('no_turn')
  // The count is two, from the interrupt and the steer that met 404. The very first interrupt knew
  // of no turn and reloaded nothing.
  expect(reloads).toHaveLength(2)
  // And so does one that only the Engine knows.
  tell('turn.completed', { turn: turn('t1', { status: 'completed' }) })
  fake.answers = () => refusal(409)
  expect(short(await ends(commands.sendMessage('hi')))).toBe(busy)
  expect(reloads).toHaveLength(3)
})

test('words for a running turn arrive, come too late, or may have arrived', async () => {
  const { fake, commands, ends, begin, tell, store, sent } = converse()
  expect(short(await commands.steer('left'))).toBe('no_turn')
  begin()
  // A steer is kept under the last of the item ids, m2, the same id that the later event about the
  // dropped steer carries.
  fake.answers = () => ok(turn('t1', { item_ids: ['m1', 'm2'] }))
  expect(short(await ends(commands.steer('left')))).toBe('delivered')
  expect(store.getState().sentSteers).toMatchObject([{ itemId: 'm2', text: 'left' }])
  tell('turn.steer_dropped', { turn_id: 't1', input: 'left' }, { item_id: 'm2' })
  expect([commands.takeDroppedSteers(), commands.takeDroppedSteers()]).toEqual([['left'], []])

  fake.answers = () => refusal(409)
  expect(short(await ends(commands.steer('right')))).toMatch(/^dropped \| Your guidance arrived after/)
  sent.length = 0
  fake.answers = () => lost
  const outcome = await ends(commands.steer('up'))
  // One request only: a steer whose answer is lost isn't tried again by itself, unlike a message.
  // Its retry goes out under the same key.
  expect([short(outcome), sent.length]).toEqual([unconfirmed, 1])
  await ends(outcome.retry!())
  expect(new Set(sent.map(({ operationKey }) => operationKey))).toHaveLength(1)
  fake.answers = () => notConnected
  expect(short(await ends(commands.steer('down')))).toBe(`${notSent} | again`)
})

const askFor = ({ tell }: ReturnType<typeof converse>, more: object = {}) =>
  tell('approval.required', { approval_id: 'a1', tool_name: 'exec_shell', ...more })
const approval = ({ store }: { store: { getState(): ThreadState } }) => store.getState().approvals.get('a1')!

test('an approval is answered once; only the Engine’s word settles it', async () => {
  const page = converse({ client: 'desktop' })
  const { commands, ends, sent, wait } = page
  askFor(page)
  const [first, second] = [commands.decideApproval('a1', 'allow'), commands.decideApproval('a1', 'deny')]
  expect(approval(page).sending).toBe('allow')
  expect([short(await ends(first)), short(await second)]).toEqual(['sent', 'already | Already answered'])
  expect([sent.length, approval(page)]).toMatchObject([1, { sending: 'allow', sent: true, state: 'waiting' }])
  expect(short(await commands.decideApproval('a1', 'allow'))).toBe('already | Already answered')
  page.tell('approval.decided', { approval_id: 'a1', decision: 'deny', author: { id: 'b', name: 'Ben' } })
  expect(short(await commands.decideApproval('a1', 'allow'))).toBe(
    'already | Already answered by Ben | [object Object]',
  )
  expect(short(await commands.decideApproval('unknown', 'allow'))).toBe('already | Already answered')
  await wait()
  expect(sent).toHaveLength(1)
})

test.each<[object | undefined, 'allow' | 'deny', object]>([
  [undefined, 'allow', { decision: 'allow', remember: false }],
  [{ remember: true }, 'allow', { decision: 'allow', remember: true }],
  [{ rememberScope: 'workspace' }, 'allow', { decision: 'allow', remember: true, remember_scope: 'workspace' }],
  [{ remember: true, rememberScope: 'workspace' }, 'deny', { decision: 'deny', remember: false }],
])('an answer with %j to %s is sent as it is meant', async (options, decision, body) => {
  const page = converse()
  askFor(page)
  await page.ends(page.commands.decideApproval('a1', decision, options))
  expect(page.sent[0]).toMatchObject({ path: '/v1/approvals/a1', operationKey: 'vl-key-1' })
  // An exact match: a scope sent along with a denial, or a key inside the body, would fail here.
  expect(page.sent[0]!.body).toEqual(body)
})

test.each<
  [RequestResult, string, Partial<ThreadState['approvals'] extends ReadonlyMap<string, infer One> ? One : never>]
>([
  [lost, `${notSent} | again`, { state: 'waiting', sending: null }],
  [refusal(403), 'not_allowed | You can’t do that in this session.', { state: 'waiting', sending: null }],
  [refusal(418), notSent, { state: 'waiting', sending: null }],
  [refusal(404), 'already | Already answered', { state: 'closed', refused: true }],
  [
    { status: 409, body: { details: { answeredBy: { id: 'b', name: 'Ben' } } } },
    'already | Already answered by Ben | [object Object]',
    { state: 'closed', refused: true, refusedBy: { id: 'b', name: 'Ben' } },
  ],
])('an answer that meets %j leaves the approval as it is', async (answer, expected, state) => {
  const page = converse()
  askFor(page)
  page.fake.answers = () => answer
  const outcome = await page.ends(page.commands.decideApproval('a1', 'allow'))
  expect(short(outcome)).toBe(expected)
  // A failed answer sets `sending` back to null, so the person can answer again; 404 and 409 close
  // the approval instead.
  expect(approval(page)).toMatchObject(state)
  if (!outcome.retry) return
  page.fake.answers = () => ok()
  expect(short(await page.ends(outcome.retry()))).toBe('sent')
  // Failed tries and retry together have one key, so an answer that did arrive isn't taken for a
  // second one.
  expect(new Set(page.sent.map(({ operationKey }) => operationKey))).toHaveLength(1)
  page.tell('approval.timeout', { approval_id: 'a1' })
  expect(short(await outcome.retry())).toBe('already | Already answered')
})

test('who lets another company search says which, and hears when that wasn’t kept', async () => {
  const search = { version: 1, providers: [{ id: 'brave' }, { id: 'No!' }] }
  const asked = { approval_kind: 'third_party_search', input: { third_party_search: search } }
  const cases = [
    ['allow', 'brave', ok(), { decision: 'allow', search_provider: 'brave' }, 'sent'],
    ['allow', 'any', ok(), { decision: 'allow' }, 'sent'],
    ['deny', 'brave', ok(), { decision: 'deny' }, 'sent'],
    [
      'allow',
      'brave',
      refusal(400, 'invalid_search_provider'),
      undefined,
      "refused | This search provider isn't available. Choose another one.",
    ],
    [
      'allow',
      'brave',
      refusal(500, 'search_provider_persist_failed'),
      undefined,
      "not_sent | Couldn't save this search provider. Choose Any or try again. | again",
    ],
  ] as const
  for (const [decision, searchProvider, answer, body, expected] of cases) {
    const page = converse()
    page.store.dispatch({ type: 'search_consent', supported: true })
    askFor(page, asked)
    page.fake.answers = () => answer
    const outcome = await page.ends(page.commands.decideApproval('a1', decision, { searchProvider, remember: true }))
    expect(short(outcome)).toBe(expected)
    expect(page.sent).toHaveLength(1)
    if (body) expect(page.sent[0]!.body).toEqual(body)
  }
})

const answers = [{ id: 'q1', kind: 'choice', label: 'A', value: 'A' }] as const

test.each<[RequestResult, string]>([
  [ok(), 'sent'],
  [lost, 'not_sent | Couldn’t send your answer. It is still here. Try again. | again'],
  [refusal(409), 'already | Already answered'],
  [refusal(401), 'not_allowed | You can’t do that in this session.'],
])('an answer to a question that meets %j', async (answer, expected) => {
  const { fake, commands, ends, sent } = converse()
  fake.answers = () => answer
  const both = [commands.answerQuestion('q/1', answers), commands.answerQuestion('q/1', answers)]
  expect((await ends(Promise.all(both) as never)) as never).toMatchObject([{}, {}])
  expect(short(await both[0]!)).toBe(expected)
  expect(sent[0]).toMatchObject({ path: '/v1/user-input/thr_1/q%2F1', body: { answers } })
  expect(sent[0]!.operationKey).toBeUndefined()
  expect(sent).toHaveLength(answer === lost ? 4 : 1)
})

const grant = { receipt_id: 'r1', call_digest: 'd1', tool_name: 'exec_shell', action_summary: 'Delete it' }

test('a stopped call is let through, and the agent asked for it again', async () => {
  const prompt = 'I approve this: Delete it. Try it again.'
  const letThrough = (line: string) =>
    line.endsWith('approve') ? ok({ ok: true, thread_id: 'thr_1', grant }) : undefined
  const page = converse()
  page.begin()
  page.fake.answers = (_, line) => letThrough(line) ?? (line.endsWith('steer') ? refusal(409) : taken)
  expect(await page.ends(page.commands.approveAutoReviewBlock(' r1 '))).toMatchObject({ kind: 'approved', grant })
  expect(page.sent.map(({ path }) => path.split('/').at(-1))).toEqual(['approve', 'steer', 'turns'])
  expect(page.sent.slice(1).map(({ body }) => (body as { prompt: string }).prompt)).toEqual([prompt, prompt])
  const heard: string[] = []
  const outcome = page.commands.approveAutoReviewBlock('r1', (text) => {
    heard.push(text)
    throw new Error('The composer has gone')
  })
  expect([await page.ends(outcome), heard]).toMatchObject([{ kind: 'approved' }, [prompt]])
  expect(page.sent).toHaveLength(4)
})

// The last column is the block's `approved` afterwards. The host's own words decide between two
// rows: a 409 that says 'Already approved' marks the block as approved, and the same 409 without
// them doesn't.
test.each<[RequestResult, string, boolean]>([
  [lost, `${notSent} | again`, false],
  [
    refusal(409, 'not_in_auto_review'),
    'not_in_auto_review | This session no longer uses Auto. Approve the step when it asks.',
    false,
  ],
  [refusal(409, 'x', 'It was Already approved'), 'already | You have already approved this.', true],
  [refusal(409, 'x'), 'not_allowed | This can’t be approved.', false],
  [refusal(404), 'not_available | There is nothing left to approve here.', false],
])('letting a call through that meets %j', async (answer, expected, approved) => {
  const { fake, commands, ends, store } = converse()
  const block = { ...grant, tool_id: '', gate: '', verdict: 'denied', reason: '', approved: false, approvable: true }
  store.dispatch({ type: 'auto_review.blocks', blocks: [block] })
  fake.answers = (_, line) => (line.endsWith('blocks') ? ok({ thread_id: 'thr_1', blocks: [] }) : answer)
  const outcome = commands.approveAutoReviewBlock('d1')
  // The mark is there before anything is awaited, and under the name that was pressed, the digest
  // d1, not the receipt r1.
  expect([...store.getState().autoReviewApproving]).toEqual(['d1'])
  expect(short(await ends(outcome))).toBe(expected)
  expect(store.getState().autoReviewApproving.size).toBe(0)
  expect(store.getState().autoReviewBlocks.map((one) => one.approved)).toEqual(answer.status === 404 ? [] : [approved])
})

test.each<[RequestResult, string]>([
  [ok({ ok: true, revoked: true, grant_id: 'g1' }), 'revoked'],
  [ok({ ok: true, revoked: true, grant_id: 'g2' }), `${notSent} | again`],
  [refusal(404), 'gone'],
])('taking back a permission that meets %j', async (answer, expected) => {
  const { fake, commands, ends, reloads } = converse()
  fake.answers = () => answer
  expect(short(await ends(commands.revokeApprovalGrant('g1')))).toBe(expected)
  expect(reloads).toHaveLength(expected.startsWith('not') ? 0 : 1)
})

const run = { spec: { worker_id: 'w1', run_id: 'run1' }, status: 'cancelled', owner_session_id: 'thr_1' }

// A local stop needs the run in the answer: the empty 204 isn't enough and offers a retry. In a
// shared conversation an accepted request is only 'stopping', and a run that is no longer running
// counts as stopped.
test.each<[number | undefined, RequestResult, string]>([
  [undefined, ok(run), 'stopped'],
  [undefined, ok({}, 204), `${notSent} | again`],
  [undefined, refusal(409), 'elsewhere | Stop it from the session that started it.'],
  [undefined, refusal(404), 'unknown | This agent is no longer running here.'],
  [1, ok(), 'stopping'],
  [1, refusal(409, 'stop_target_not_running'), 'stopped'],
  [1, refusal(422), 'unknown | This agent is no longer running here.'],
])('stopping an agent (people: %s) that meets %j', async (shared, answer, expected) => {
  const { fake, commands, ends, tell, sent } = converse({ shared })
  expect(short(await commands.stopRun('w1'))).toBe('unknown | This agent is no longer running here.')
  tell('agent.spawned', { agent_id: 'w1', run_id: 'run1' })
  fake.answers = () => answer
  expect(short(await ends(commands.stopRun('w1')))).toBe(expected)
  sent.length = 0
  // After the completed event the page knows the end itself, so the outcome is 'stopped' without a
  // request, whatever the host would say.
  tell('agent.completed', { agent_id: 'w1', worker_status: 'completed' })
  expect([short(await commands.stopRun('w1')), sent.length]).toEqual(['stopped', 0])
})

// The last column is the agents in the store. One without an id yet stands there as 'start:' and
// the key of the command. It stays when the answer was lost, as the agent may have been started,
// and goes when the host answers 404.
test.each<[RequestResult, string, string[]]>([
  [ok({ agent_id: 'w7' }), 'started | w7', ['w7']],
  [ok({}, 202), 'queued', ['start:vl-key-1']],
  [lost, `${notSent} | again`, ['start:vl-key-1']],
  [refusal(404), 'not_available | Update Ridavuz to do this.', []],
])('an agent that is started and meets %j', async (answer, expected, agents) => {
  const { fake, commands, ends, store } = converse()
  fake.answers = () => answer
  const member = { memberId: 'm', displayName: 'Scout', prompt: 'Go', fleet: {} }
  expect(short(await ends(commands.startMember(member)))).toBe(expected)
  expect([...store.getState().agents.keys()]).toEqual(agents)
  await expect(commands.startMember({ ...member, prompt: '' })).rejects.toThrow()
})

test('what an agent found is given when it is this conversation’s, and not without end', async () => {
  const local = converse()
  // One character above the 64,000 that are kept, so the text is cut and truncated is true. A null
  // error becomes an empty string.
  local.fake.answers = () => ok({ ...run, result_summary: 'x'.repeat(64_001), error: null })
  expect(await local.commands.memberOutput('run1')).toEqual({ text: 'x'.repeat(64_000), error: '', truncated: true })
  expect(await local.commands.memberOutput('other')).toBeNull()
  const shared = converse({ shared: 1, accountId: 'ann' })
  const member = { id: 'w1', runId: 'run1', result: 'Found', resultTruncated: false, error: '' }
  const answer = { threadId: 'c1', runtimeThreadId: 'thr_9', result: { thread_id: 'thr_9', member } }
  shared.fake.answers = () => ok(answer)
  expect(await shared.commands.memberOutput('w1')).toEqual({ text: 'Found', error: '', truncated: false })
  // In a shared answer the two thread ids must agree with each other: thr_9 twice is taken
  // although the store began with thr_1, while thr_9 and thr_8 give null.
  answer.result.thread_id = 'thr_8'
  expect(await shared.commands.memberOutput('w1')).toBeNull()
})

test('people change at the revision that the page knows, and the page knows of it before the outcome', async () => {
  const { fake, commands, ends, sent, reloads, setPeople } = converse({ shared: 4 })
  fake.answers = () => ok({ link: 'ridavuz://invite/x' })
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
    expect(sent[at]!.operationKey).toBeUndefined()
  }
  expect(reloads).toHaveLength(4)
  fake.answers = () => refusal(409, 'membership_revision_stale')
  const stale = await ends(commands.removePerson('ben'))
  // The revision moves between the failed change and its retry. The retry must send 5; with the
  // number kept from the first press it would be stale again.
  setPeople(5)
  fake.answers = () => refusal(422)
  expect(short(await ends(stale.retry!()))).toMatch(/^not_available \| Nothing was changed/)
  expect(sent.at(-1)!.ifMatch).toBe(5)
  expect(short(await converse().commands.removePerson('ben'))).toMatch(/^not_available \| This works only/)
})

/**
 * Number, link and repository belong together: the link ends in /7. With number 8, or a link to
 * another host, the answer isn't believed.
 */
const pull = { status: 'replayed', url: 'https://github.com/o/r/pull/7', number: 7, repository: 'o/r' }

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
  // Only the 504 is tried again by itself, once after 400 ms. The timeout told with a 409 offers a
  // retry but leaves it to the person.
  expect(sent.map(({ at }) => at)).toEqual(answer.status === 504 ? [0, 400] : [0])
})

test('a provider’s key counts as saved only when nothing but the memory of the session has it', async () => {
  // Each of these fields counts: stored: true, an extra configPath even if null, or another
  // provider turns the outcome to 'unconfirmed'.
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
    // Even a lost answer isn't followed by a second try, so the key is sent once.
    expect(sent).toHaveLength(1)
    expect(JSON.stringify([store.getState(), notices])).not.toContain('my-secret')
  }
  expect(await converse({ shared: 1 }).commands.setKey('p', 'two\nlines')).toBe('rejected')
  expect(await converse().commands.setKey('p', 'k')).toBe('other')
})

test('the providers of a sleeping computer are read once it is awake', async () => {
  const { fake, commands, wait, sent } = converse({ shared: 1 })
  // The suffixes go from the names: '(unavailable)' has nothing left, so the id b is shown, and
  // the entry without an id is left out.
  const providers = [
    { id: 'a', display_name: 'Alpha (Legacy Alias) ', model_provider_id: 'ra' },
    { id: 'b', display_name: '(unavailable)' },
    { name: 'nobody' },
  ]
  // The model provider of the thread, a, wins over `current`, b.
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
  // The first read finds the computer asleep, the request without an operation wakes it, and the
  // second read is followed by an inspect. That one gets the last answer again, since inTurn keeps
  // it.
  expect(sent.map(({ body }) => (body as { operation?: { kind: string } }).operation?.kind)).toEqual([
    ...['read', undefined, 'read', 'inspect'],
  ])
  fake.answers = () => refusal(404, 'computer_not_found')
  expect(await commands.cloudProviders()).toBe('gone')
  // The code computer_not_found is what means 'gone'; a bare 404 says nothing about the computer
  // and gives null.
  fake.answers = () => refusal(404)
  expect(await commands.cloudProviders()).toBeNull()
})

test('files of the computer come as they are, or with its refusal', async () => {
  const { fake, commands } = converse({ shared: 1 })
  // The wrapper with the thread ids is taken off, and the caller gets the `result` as the body.
  fake.answers = () => ok({ threadId: 'c1', runtimeThreadId: 't', result: { entries: [1] } })
  expect(await commands.listFiles()).toMatchObject({ status: 200, body: { entries: [1] } })
  fake.answers = () => refusal(404)
  expect(await commands.readFile('a')).toEqual(refusal(404))
  expect(await commands.readFile('')).toBeNull()
  fake.answers = () => ok({ threadId: 'other', runtimeThreadId: 't', result: { skills: ['x'] } })
  expect([await commands.readFile('a'), await commands.composerTools()]).toEqual([null, null])
  fake.answers = () => ok({ threadId: 'c1', result: { skills: ['x'] } })
  expect(await commands.composerTools()).toMatchObject({ skills: ['x'] })
})
