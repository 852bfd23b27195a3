/*
 * Drives one engine through its HTTP routes and event streams, and compares what readers hear of a
 * conversation with what a snapshot holds afterwards. A test makes its own threads, sends a
 * prompt, reads events up to the one it needs, acts on it, and looks at the snapshot. The words of
 * a prompt steer the agent: `say` gives a message, `ask` a question, `approve` a request for
 * permission, and `hang` keeps the turn open. Line follows line within a prompt. Only the engine
 * is shared, so a permission given for a folder outlives the test that gave it unless it is taken
 * back there.
 */
import { describe, expect, it } from 'vitest'
import type { EngineEvent, TurnRecord } from '#engine/records.ts'
import { isEnd } from '#engine/testing/client.ts'
import { engineForFile } from '#engine/testing/engineForFile.ts'

const engine = await engineForFile()

const names = (events: EngineEvent[]) => events.map((event) => event.event)
const find = (events: EngineEvent[], name: string) => events.find((event) => event.event === name)
/**
 * Works only on a list that ends with the event that carries the turn. For an empty list, or
 * another last event, it is undefined and the comparison fails.
 */
const statusOf = (events: EngineEvent[]) => (events.at(-1)?.payload.turn as TurnRecord | undefined)?.status

/**
 * A megabyte is a million bytes here, and base64 adds a third: `picture(1)` has 1,333,336 letters,
 * `picture(3)` four million. The bytes are all zero, so it is a PNG by its type alone.
 */
const picture = (megabytes: number) => ({
  mime: 'image/png',
  dataBase64: Buffer.alloc(megabytes * 1_000_000).toString('base64'),
})

/** A turn that waits for the answer to a question, and the way to give it. */
async function askedIn(thread: string) {
  // Reading stops at the question, so the turn is still open when this returns. The first event
  // gives the turn's id, the last one the question's.
  const events = await engine.run(thread, 'ask', 'user_input.required')
  const answers = [{ id: 'colour', kind: 'choice', label: 'Red', value: 'Red' }]
  const input = events.at(-1)?.payload.input_id
  return {
    turn: `/v1/threads/${thread}/turns/${events[0]?.turn_id}`,
    // A function, not a request already sent: callers put words into the turn, or stop it, before
    // they answer.
    answer: () => engine.ask('POST', `/v1/user-input/${thread}/${input}`, { answers }),
  }
}

/** The messages, in their order. */
const said = async (thread: string) =>
  (await engine.snapshot(thread)).items.flatMap(({ kind, detail }) => (kind.endsWith('_message') ? [detail] : []))

describe('a turn', () => {
  it('is told in order, without a gap, and read back as it was told', async () => {
    const thread = await engine.createThread({ title: 'First' })
    const events = await engine.run(thread, 'say one two\nread notes.txt')
    // The person's message is complete when the turn begins, so it has no `item.started`. The two
    // deltas belong to the agent's "one two"; the second `item.started` opens the tool call.
    expect(names(events)).toEqual([
      'turn.started',
      'item.completed',
      'item.started',
      'item.delta',
      'item.delta',
      'item.completed',
      'item.started',
      'operation.activity_started',
      'item.completed',
      'turn.usage',
      'turn.completed',
    ])
    // Numbers start at 1 for each thread, and creating the thread takes none: these eleven events
    // are 1 to 11.
    expect(events.map((event) => event.seq)).toEqual(events.map((_, at) => at + 1))
    // The first event names 0 as the one before it. By this a reader can notice that something is
    // missing between two events.
    expect(events.every((event) => event.previous_seq === event.seq - 1)).toBe(true)

    const { items, turns, latest_seq, thread: record } = await engine.snapshot(thread)
    // The snapshot names the last event that it contains, so a reader can go on with the stream
    // from there without losing or repeating one.
    expect(latest_seq).toBe(events.length)
    expect(items.map((item) => [item.kind, item.status, item.detail])).toEqual([
      ['user_message', 'completed', 'say one two\nread notes.txt'],
      ['agent_message', 'completed', 'one two'],
      ['tool_call', 'completed', 'ran notes.txt'],
    ])
    expect(turns).toMatchObject([{ status: 'completed', item_ids: items.map((item) => item.id) }])
    expect(record).toMatchObject({ title: 'First', unread: true, latest_turn_status: 'completed' })
    // Reading is marked by the last item seen; here that is the newest, so nothing unread remains.
    await engine.ask('POST', `/v1/threads/${thread}/read`, { item_id: items.at(-1)?.id })
    expect((await engine.snapshot(thread)).thread).toMatchObject({ unread: false })
  })

  it('starts once for a key, however often it is sent', async () => {
    const thread = await engine.createThread()
    // Both go out at once, so neither can count on the other having been stored. The turn hangs,
    // which keeps it open for the refusals further down.
    const [first, second] = await Promise.all([engine.send(thread, 'hang', 'k-1'), engine.send(thread, 'hang', 'k-1')])
    expect([first.status, second.status]).toEqual([200, 200])
    const { id } = first.body.turn
    expect(second.body.turn.id).toBe(id)
    // Another key means another turn, and a thread that is at work takes none.
    expect((await engine.send(thread, 'hang', 'k-2')).status).toBe(409)
    expect((await engine.ask('GET', `/v1/threads/${thread}/turn-operations/k-1`)).body).toMatchObject({
      id,
      turn: { id, thread_id: thread },
    })
    // The refused message has not used up its key: `k-2` leads nowhere yet, and the steering below
    // can still take it.
    expect((await engine.ask('GET', `/v1/threads/${thread}/turn-operations/k-2`)).status).toBe(404)

    // Words that go into the turn have their keys too.
    const steer = () =>
      engine.ask('POST', `/v1/threads/${thread}/turns/${id}/steer`, { prompt: 'left' }, { 'idempotency-key': 'k-2' })
    expect([(await steer()).status, (await steer()).status]).toEqual([200, 200])
    expect((await engine.ask('GET', `/v1/threads/${thread}/turn-operations/k-2`)).body).toMatchObject({ id })
    // Two steers with one key leave "left" in the conversation once.
    expect((await engine.snapshot(thread)).items.map(({ detail }) => detail)).toEqual(['hang', 'left'])
    // A thread can't be deleted while its turn is running.
    expect((await engine.ask('DELETE', `/v1/threads/${thread}`)).status).toBe(409)
  })

  it('fails with the same words in the turn and in its last item', async () => {
    const thread = await engine.createThread()
    const events = await engine.run(thread, 'say so far\nfail No model answers.')
    // The reason stands in two places, the turn's `error` and an item of kind `error` behind the
    // text so far. Readers of either must find the same words.
    expect(events.at(-1)?.payload.turn).toMatchObject({ status: 'failed', error: 'No model answers.' })
    expect((await engine.snapshot(thread)).items.at(-1)).toMatchObject({ kind: 'error', detail: 'No model answers.' })
  })

  it('keeps the text so far when it is stopped, and what that has used', async () => {
    const thread = await engine.createThread()
    const turn = (await engine.send(thread, 'count 100000 5')).body.turn.id
    // The stop must find text that is already being written; without this wait it could come
    // before the first delta, and there would be nothing to keep.
    await engine.eventsUntil(thread, (event) => event.event === 'item.delta')
    const stop = (key: string) =>
      engine.ask('POST', `/v1/threads/${thread}/turns/${turn}/interrupt`, {}, { 'idempotency-key': key })
    const stops = await Promise.all([stop('s-1'), stop('s-1')])
    expect(stops.map((reply) => reply.status)).toEqual([200, 200])
    const events = await engine.eventsUntil(thread, isEnd)
    // Two stops with the same key are both answered with 200, but readers are told of one.
    expect(names(events).filter((name) => name === 'turn.interrupt_requested')).toHaveLength(1)
    expect(statusOf(events)).toBe('interrupted')
    // What is stored must be exactly the deltas joined together, so that whoever listened and
    // whoever loads the thread later see the same text.
    const written = events.flatMap((event) => (event.event === 'item.delta' ? [event.payload.delta] : [])).join('')
    const { items, turns } = await engine.snapshot(thread)
    expect(items.at(-1)).toMatchObject({ status: 'interrupted', detail: written })
    expect(turns.at(-1)).toMatchObject({ usage: { output_tokens: 12 } })
    // A known key is still answered as before after the turn's end. A new one is refused, because
    // nothing is left to stop.
    expect((await stop('s-1')).status).toBe(200)
    expect((await stop('s-2')).status).toBe(409)
  })

  it.each([
    ['heard', 'turn.steered'],
    ['stopped first', 'turn.steer_dropped'],
  ])('says one thing of words that were said into it: %s', async (fate, told) => {
    const thread = await engine.createThread()
    const { turn, answer } = await askedIn(thread)
    await engine.ask('POST', `${turn}/steer`, { prompt: 'say more' })
    // The answer lets the agent go on and hear the words; the interrupt ends the turn while they
    // are still waiting.
    if (fate === 'heard') await answer()
    else await engine.ask('POST', `${turn}/interrupt`, {})
    const events = names(await engine.eventsUntil(thread, isEnd))
    // Exactly one of the two events may come. With both, or neither, a reader couldn't tell what
    // became of the words.
    expect(events.filter((name) => name.startsWith('turn.steer'))).toEqual([told])
    // `recall` answers with the person's earlier messages as the agent knows them. Dropped words
    // must be missing there too, not just in the events.
    await engine.run(thread, 'recall')
    const said = fate === 'heard' ? 'ask, say more' : 'ask'
    expect((await engine.snapshot(thread)).items.at(-1)?.detail).toBe(said)
  })

  it('hears words that came too late only once, however well it listens afterwards', async () => {
    const thread = await engine.createThread()
    const { turn, answer } = await askedIn(thread)
    await engine.ask('POST', `${turn}/steer`, { prompt: 'steers 50' })
    await answer()
    await engine.eventsUntil(thread, isEnd)
    // The words stand where they were said, before the reply to the answer, and aren't repeated at
    // the end as a new message.
    expect(await said(thread)).toEqual(['ask', 'steers 50', 'You chose Red.'])
  })

  it('goes on with words that came too late to be heard in it', async () => {
    const thread = await engine.createThread()
    const { turn, answer } = await askedIn(thread)
    const steer = await engine.ask('POST', `${turn}/steer`, { prompt: 'say more' })
    await answer()
    await engine.eventsUntil(thread, isEnd)
    // The words are carried out after the agent has finished with the answer: "more" is what `say
    // more` yields.
    expect(await said(thread)).toEqual(['ask', 'say more', 'You chose Red.', 'more'])
    const { items, turns } = await engine.snapshot(thread)
    // Late words prolong the turn in which they were said; they don't open a second one.
    expect(turns).toHaveLength(1)
    // The reply to a steer ends its `item_ids` with the new message, so the sender can find its
    // own words in the thread.
    expect((steer.body.item_ids as string[]).at(-1)).toBe(items.find(({ detail }) => detail === 'say more')?.id)
    expect((await engine.ask('POST', `${turn}/steer`, { prompt: 'too late' })).status).toBe(409)
  })

  it('takes back what it wants to be allowed once the person says something instead', async () => {
    const thread = await engine.createThread()
    const asked = (await engine.run(thread, 'approve ls', 'approval.required')).at(-1)
    await engine.ask('POST', `/v1/threads/${thread}/turns/${asked?.turn_id}/steer`, { prompt: 'say yes' })
    // The steer has already settled the request, so even a permission that follows is refused.
    const decision = await engine.ask('POST', `/v1/approvals/${asked?.payload.approval_id}`, { decision: 'allow' })
    expect(decision.status).toBe(409)
    const events = await engine.eventsUntil(thread, isEnd)
    // Readers hear of it as a denial, and `cancelled` sets it apart from one that the person
    // decided.
    expect(find(events, 'approval.decided')?.payload).toMatchObject({ decision: 'deny', cancelled: true })
    const { items, pending_approvals } = await engine.snapshot(thread)
    // The canceled call never ran and has no detail, so its summary stands in the list instead.
    expect(items.map(({ status, detail, summary }) => `${status}: ${detail ?? summary}`)).toEqual([
      ...['completed: approve ls', 'canceled: Run ls', 'completed: say yes'],
      ...['completed: Not allowed.', 'completed: yes'],
    ])
    expect(pending_approvals).toEqual([])
  })
})

describe('permissions', () => {
  // The columns are posture, mode, deed and outcome. Postures are taken with a hyphen or an
  // underscore. Plan mode outranks even full access: an edit is refused there without a question,
  // while reading goes on.
  it.each([
    ['ask', 'agent', 'read', 'ran x'],
    ['ask', 'agent', 'edit', 'asks'],
    ['accept-edits', 'agent', 'edit', 'ran x'],
    ['accept_edits', 'agent', 'approve', 'asks'],
    ['auto_review', 'agent', 'approve', 'asks'],
    ['full_access', 'agent', 'approve', 'ran x'],
    ['full_access', 'plan', 'edit', 'refused'],
    ['full_access', 'plan', 'read', 'ran x'],
  ])('%s in %s mode: %s %s', async (permission_posture, mode, deed, outcome) => {
    const thread = await engine.createThread({ permission_posture, mode })
    await engine.send(thread, `${deed} x`)
    // Rows that ask never come to an end by themselves, so the request has to stop the waiting as
    // well.
    await engine.eventsUntil(thread, (event) => isEnd(event) || event.event === 'approval.required')
    const { items, pending_approvals } = await engine.snapshot(thread)
    const tool = items[1]
    // The order counts: a waiting call has no result yet, so the open request is looked at first.
    // Then `executed` tells a refusal, and otherwise the detail shows that it ran. The prompt is
    // item 0, the call item 1.
    const seen = pending_approvals.length ? 'asks' : tool?.metadata?.executed === false ? 'refused' : tool?.detail
    expect(seen).toBe(outcome)
  })

  it('tells all conversations in which a permission holds, so that each one’s list fits its last event', async () => {
    // The first two share the default folder; the third works in another one and must notice
    // nothing.
    const [one, two, elsewhere] = await Promise.all([{}, {}, { workspace: '/usr' }].map(engine.createThread))
    const lists = () =>
      Promise.all(
        [one, two, elsewhere].map(async (thread) => {
          const { latest_seq, approval_grants } = await engine.snapshot(thread!)
          return { latest_seq, names: approval_grants.map((grant) => grant.grant_id) }
        }),
      )
    const isAbout = ({ event }: EngineEvent) => event.startsWith('approval.grant_')
    const asked = (await engine.run(one!, 'approve all', 'approval.required')).at(-1)
    const before = await lists()
    // Listening starts behind the last known event and isn't awaited yet, since the decision that
    // brings the event is sent below.
    const told = engine.eventsUntil(two!, isAbout, before[1]?.latest_seq)
    const decision = { decision: 'allow', remember: true, remember_scope: 'workspace' }
    await engine.ask('POST', `/v1/approvals/${asked?.payload.approval_id}`, decision)
    const added = (await told).at(-1)
    // The turn must be over before the lists are read again, or its remaining events would still
    // move `latest_seq`.
    await engine.eventsUntil(one!, isEnd, asked?.seq)
    const during = await lists()
    const grant = during[0]?.names.at(-1)
    expect(added).toMatchObject({ event: 'approval.grant_added', payload: { grant: { grant_id: grant } } })
    // The second thread's last event is the very one that added the permission, so its list and
    // its number fit together.
    expect(during[1]).toEqual({ latest_seq: added?.seq, names: [...before[1]!.names, grant] })

    const taken = engine.eventsUntil(one!, isAbout, during[0]?.latest_seq)
    // Taken back by way of the second thread and heard in the first: the permission belongs to the
    // folder, not to the thread in which it was given.
    await engine.ask('DELETE', `/v1/threads/${two}/approval-grants/${grant}`)
    expect((await taken).at(-1)).toMatchObject({
      event: 'approval.grant_revoked',
      payload: { grant: { grant_id: grant } },
    })
    const after = await lists()
    expect(after.map(({ names }) => names)).toEqual(before.map(({ names }) => names))
    // The whole entry is compared, with `latest_seq`: the other folder's thread hasn't been sent a
    // single event.
    expect(after[2]).toEqual(before[2])
  })

  it('remembers for the conversation, or for every conversation in the folder, until it is taken back', async () => {
    const allow = async (thread: string, prompt: string, scope: Record<string, unknown>) => {
      const asked = (await engine.run(thread, prompt, 'approval.required')).at(-1)
      const decision = { decision: 'allow', remember: true, ...scope }
      await engine.ask('POST', `/v1/approvals/${asked?.payload.approval_id}`, decision)
      // Starts behind the request, so the result holds just what followed the decision, up to the
      // turn's end.
      return engine.eventsUntil(thread, isEnd, asked?.seq)
    }
    const [one, two] = [await engine.createThread(), await engine.createThread()]
    const decided = await allow(one, 'approve build', { remember_scope: 'workspace' })
    expect(find(decided, 'approval.decided')?.payload).toMatchObject({ remember: true, remember_scope: 'workspace' })
    expect(statusOf(await engine.run(two, 'approve build'))).toBe('completed')

    // Without a scope, `remember` holds for this conversation alone.
    await allow(one, 'approve test', {})
    const { approval_grants } = await engine.snapshot(one)
    // An exact list: a permission for this folder left over from an earlier test would show up
    // here and break it.
    expect(approval_grants.map((grant) => grant.scope)).toEqual(['workspace', 'conversation'])
    expect((await engine.snapshot(two)).approval_grants).toHaveLength(1)

    const grant = approval_grants[0]?.grant_id
    const path = `/v1/threads/${two}/approval-grants/${grant}`
    const headers = { 'idempotency-key': 'revoke-1' }
    // The key makes the second request repeat the first reply. Without a key the same path finds
    // nothing any more and gives 404.
    for (const _ of [1, 2]) {
      const reply = await engine.ask('DELETE', path, undefined, headers)
      expect(reply.body).toEqual({ ok: true, revoked: true, grant_id: grant })
    }
    expect((await engine.ask('DELETE', path)).status).toBe(404)
    // The same command has to ask again; if the permission still held, this event wouldn't come.
    await engine.run(one, 'approve build', 'approval.required')
  })

  it('tells a refusal in the words by which readers know it', async () => {
    const thread = await engine.createThread()
    const asked = await engine.run(thread, 'approve rm', 'approval.required')
    const { approval_id, tool_call_id } = asked.at(-1)?.payload ?? {}
    expect((await engine.ask('GET', `/v1/threads/summary?thread_ids=${thread}`)).body).toMatchObject([
      { id: thread, pending_attention_count: 1 },
    ])
    // `author` is read at each call, not when the function is made, so the assignment below
    // changes who decides.
    const decide = (decision: string) => engine.ask('POST', `/v1/approvals/${approval_id}`, { decision, author })
    let author = { id: 'ada', name: 'Ada' }
    expect((await decide('deny')).status).toBe(200)
    // The same decision sent again is no conflict. A different one is, and the refusal names
    // whoever was first.
    expect((await decide('deny')).status).toBe(200)
    author = { id: 'ben', name: 'Ben' }
    expect(await decide('allow')).toMatchObject({ status: 409, body: { error: { answered_by: { name: 'Ada' } } } })
    await engine.eventsUntil(thread, isEnd)
    const { items, thread: record } = await engine.snapshot(thread)
    // The call's item bears the refusal: it counts as failed, was not executed, and keeps the
    // person's decision in its metadata.
    expect(items.find((item) => item.id === tool_call_id)).toMatchObject({
      status: 'failed',
      summary: "Tool 'exec_shell' denied by user — Run rm",
      metadata: {
        executed: false,
        tool_use_id: tool_call_id,
        approval: { decision: 'denied_by_user', scope: 'once' },
      },
    })
    expect(record).toMatchObject({ pending_attention_count: 0 })
  })
})

it('counts a call from the moment at which it may run, however long the person thought about it', async () => {
  const thread = await engine.createThread()
  const asked = (await engine.run(thread, 'approve ls', 'approval.required')).at(-1)
  // The pause separates the moment of asking from that of allowing; without it, a start taken too
  // early might go unnoticed.
  await new Promise((thought) => setTimeout(thought, 50))
  await engine.ask('POST', `/v1/approvals/${asked?.payload.approval_id}`, { decision: 'allow', remember: true })
  const events = await engine.eventsUntil(thread, isEnd, asked?.seq)
  const call = (await engine.snapshot(thread)).items[1]
  expect(find(events, 'tool.execution_started')?.payload).toMatchObject({ item: { started_at: call?.started_at } })
  // Equal times are fine, as both can fall into one millisecond. A missing time parses to NaN,
  // which fails the comparison.
  expect(Date.parse(call?.started_at ?? '')).toBeGreaterThanOrEqual(
    Date.parse(find(events, 'approval.decided')?.timestamp ?? ''),
  )
  expect(call?.metadata?.approval).toEqual({ decision: 'approved_by_user', scope: 'conversation' })
})

it('asks questions and hands on the answers', async () => {
  const thread = await engine.createThread()
  const asked = await engine.run(thread, 'ask', 'user_input.required')
  const input = asked.at(-1)?.payload.input_id
  expect((await engine.snapshot(thread)).pending_user_inputs).toMatchObject([{ input_id: input }])
  const author = { id: 'ada', name: 'Ada' }
  const answer = (value: string) =>
    engine.ask('POST', `/v1/user-input/${thread}/${input}`, {
      answers: [{ id: 'colour', kind: 'choice', label: value, value }],
      author,
    })
  expect([(await answer('Red')).status, (await answer('Red')).status]).toEqual([200, 200])
  expect(await answer('Blue')).toMatchObject({ status: 409, body: { error: { answered_by: author } } })
  await engine.eventsUntil(thread, isEnd)
  const { items } = await engine.snapshot(thread)
  expect(items.at(-1)?.detail).toBe('You chose Red.')
  // The question's id is also the id of its item, where the name of the person who answered is
  // kept.
  expect(items.find(({ id }) => id === input)?.metadata).toMatchObject({ answered_by: author })
})

it('ends what waits for the person when the turn is stopped', async () => {
  const thread = await engine.createThread()
  const asked = (await engine.run(thread, 'ask', 'user_input.required')).at(-1)
  await engine.ask('POST', `/v1/threads/${thread}/turns/${asked?.turn_id}/interrupt`, {})
  const events = await engine.eventsUntil(thread, isEnd, asked?.seq)
  const late = { answers: [{ id: 'colour', kind: 'choice', label: 'Red', value: 'Red' }] }
  // An answer after the stop gets a code of its own, so the page can tell that the question is
  // over.
  expect(await engine.ask('POST', `/v1/user-input/${thread}/${asked?.payload.input_id}`, late)).toMatchObject({
    status: 409,
    body: { error: { code: 'ask_over' } },
  })
  // First the question is withdrawn, then its item ends, and the turn comes last, so nothing is
  // left open when readers see the end.
  expect(names(events)).toEqual([
    'turn.interrupt_requested',
    'user_input.canceled',
    'item.interrupted',
    'turn.completed',
  ])
})

it.each([
  ['nothing', { prompt: ' ' }, 422, 'empty_message'],
  ['too much', { prompt: 'x'.repeat(9_000_000) }, 413, 'message_too_long'],
  ['a drawing', { prompt: 'x', images: [{ mime: 'image/svg+xml', dataBase64: 'AAAA' }] }, 422, 'invalid_images'],
  ['large pictures', { prompt: 'x', images: Array(2).fill(picture(3)) }, 413, 'images_too_large'],
])('refuses a message with %s, and says why', async (_, message, status, code) => {
  const thread = await engine.createThread()
  const reply = await engine.ask('POST', `/v1/threads/${thread}/turns`, message)
  expect(reply).toMatchObject({ status, body: { error: { code, message: expect.any(String) } } })
  // A refused message leaves no trace: not even a failed turn is written down.
  expect((await engine.snapshot(thread)).turns).toEqual([])
})

it.each(['', '/usage', '/context', '/vive-dizevi/blocks'])(
  'reads nothing%s of a conversation that is gone',
  async (part) => {
    // The same path must first work for a living thread. Otherwise a mistyped route would give 404
    // too, and the next line would prove nothing.
    expect((await engine.ask('GET', `/v1/threads/${await engine.createThread()}${part}`)).status).toBe(200)
    expect((await engine.ask('GET', `/v1/threads/thr_gone${part}`)).status).toBe(404)
  },
)

it('gives the pictures of a message back, and refuses to work where there is no folder', async () => {
  const thread = await engine.createThread()
  // An empty prompt is accepted with a picture, though blank words alone are refused.
  await engine.ask('POST', `/v1/threads/${thread}/turns`, { prompt: '', images: [picture(1)] })
  await engine.eventsUntil(thread, isEnd)
  const { items } = await engine.snapshot(thread)
  const shown = [{ image_url: { url: `data:image/png;base64,${picture(1).dataBase64}` } }]
  // Compared as a whole: without a sender or author the metadata holds the pictures and nothing
  // else.
  expect(items[0]?.metadata).toEqual({ runtime_image_content: shown })

  // A thread can be created for a folder that doesn't exist; the message is what gets refused.
  const lost = await engine.createThread({ workspace: '/not/there' })
  expect(await engine.send(lost, 'say x')).toMatchObject({
    status: 422,
    body: { error: { code: 'workspace_missing' } },
  })
})

it('is back from the archive with the next message, and stays while it works', async () => {
  const thread = await engine.createThread()
  const archive = () => engine.ask('PATCH', `/v1/threads/${thread}`, { archived: true })
  const isArchived = async () => (await engine.snapshot(thread)).thread.archived
  expect((await archive()).status).toBe(200)
  // The message itself fetches the thread back, as `beginTurn` clears `archived`. The turn then
  // hangs, so the next attempt to archive it meets a working thread.
  await engine.send(thread, 'hang')
  expect(await isArchived()).toBe(false)
  expect((await archive()).status).toBe(409)
  expect(await isArchived()).toBe(false)
})

it('changes settings, tells readers, and takes a conversation away with its stream', async () => {
  const before = { model: 'a', model_provider: 'one', model_provider_id: 'one-2' }
  const thread = await engine.createThread({ title: 'Old', permission_posture: 'ask', ...before })
  const path = `/v1/threads/${thread}`
  expect((await engine.ask('PATCH', path, { permission_posture: 'whatever' })).status).toBe(422)
  await engine.ask('PATCH', path, { title: '', permission_posture: 'full-access', archived: true })
  // The first event is already the accepted change, so the refused posture before it has told
  // readers nothing.
  const [event] = await engine.eventsUntil(thread, () => true)
  expect(event).toMatchObject({
    event: 'thread.updated',
    payload: { thread: { title: '', permission_posture: 'full_access', auto_approve: true, ...before } },
  })
  // Another provider isn't reached by the entry of the one before. Readers hear all that holds now.
  await engine.ask('PATCH', path, { model: 'b', model_provider: 'two' })
  const [, changed] = await engine.eventsUntil(thread, ({ seq }) => seq === 2)
  // The provider's entry is cleared along with the provider, and goes out as an empty text because
  // a missing one would mean "as before". The posture wasn't part of this change but is told all
  // the same.
  const after = { model: 'b', model_provider: 'two', model_provider_id: '', permission_posture: 'full_access' }
  expect(changed?.payload).toMatchObject({ thread: { id: thread, ...after } })
  const { thread: record } = await engine.snapshot(thread)
  expect(record).toMatchObject({ permission_posture: 'full_access', archived: true })
  // Readers got an empty text for the cleared title; the stored record has none at all.
  expect(record.title).toBeUndefined()

  // With an event the stream is surely open.
  const stream = engine.events(thread, 1)
  await stream.next()
  const headers = { 'idempotency-key': 'delete-1' }
  // The second deletion finds no thread any more, but its key still gets the first answer.
  for (const _ of [1, 2]) expect((await engine.ask('DELETE', path, undefined, headers)).status).toBe(200)
  // Open streams are closed with a last event, and `retryable: false` tells readers that
  // connecting again is of no use.
  expect((await stream.next()).value).toMatchObject({ event: 'stream.end', retryable: false })
  expect((await engine.ask('GET', path)).status).toBe(404)
})
