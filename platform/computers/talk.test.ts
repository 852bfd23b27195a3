/*
 * Runs real platforms against a small local HTTP server that plays the Engine and can refuse, hold
 * or cut off what it is asked. Tests speak as people through the platform's API, while the played
 * Engine numbers turns by operation key and tells their start and end over an event stream. A turn
 * stays open until a test ends it, which decides whether the next message starts, queues or goes
 * into what runs. Turn numbers therefore show whether a message was doubled, lost or overtaken.
 */
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { startPlatform } from '#platform/platform.ts'
import { callerFor, signInAs } from '#platform/testing/person.ts'

/** A computer whose Engine does what a test says, and loses answers. */
async function oddComputer() {
  // Turn ids by operation key. A key that comes again gets its old id, so a repeated message shows
  // as the same turn and a doubled one would push up the later numbers.
  const turns = new Map<string, string>()
  let events: ServerResponse | null = null
  let seq = 0
  let stop = async () => {}
  const engine = {
    die: () => stop(),
    /** What the next questions are answered with. */
    model: 200,
    turn: 200 as number | 'lost',
    /** Its conversation is packed, and waits to be fetched. */
    isHeld: false,
    turns,
    // Numbers events in one chain: the first has seq 1 and previous_seq null, the second 2 and 1.
    // It writes to the stream opened last, so the platform must have asked for events before.
    tell(event: string, turn: string, more: object = {}) {
      const told = { seq: seq + 1, previous_seq: seq || null, event, turn_id: turn, ...more }
      seq++
      events!.write(`data: ${JSON.stringify(told)}\n\n`)
    },
    end(turn: string) {
      for (const event of ['turn.started', 'turn.completed']) engine.tell(event, turn)
    },
  }
  const server = createServer(async (request, response) => {
    const say = (status: number, body: object) => response.writeHead(status).end(JSON.stringify(body))
    const refuse = (status: number) => say(status, { error: { code: 'refused_there' } })
    let text = ''
    for await (const piece of request) text += piece
    if (request.url!.includes('/events')) {
      events = response
      // The headers go out at once and the response stays open; otherwise the platform would see
      // no answer until the first event.
      return response.writeHead(200).flushHeaders()
    }
    if (request.method === 'PATCH') return engine.model === 200 ? say(200, {}) : refuse(engine.model)
    if (request.url === '/v1/threads') return say(200, { thread: { id: 'there' } })
    if (request.url!.startsWith('/v1/placements/')) {
      // A path that ends in /pack holds the conversation, and any other placement request, such as
      // /v1/placements/stay, releases it. While held, new turns get 409.
      engine.isHeld = request.url!.endsWith('/pack')
      return say(200, { parcel: {}, asks: 0 })
    }
    // Cut without an answer, so the platform can't know whether the words arrived and has to keep
    // them.
    if (request.url!.endsWith('/steer')) return response.destroy()
    // This also answers the platform's question about an earlier turn operation with 404, so it
    // sends the message again under the same key.
    if (!request.url!.endsWith('/turns')) return refuse(404)
    if (engine.isHeld) return refuse(409)
    if (typeof engine.turn === 'number' && engine.turn !== 200) return refuse(engine.turn)
    const { operation_key: key } = JSON.parse(text)
    // Counted before the key is stored: with two turns known, a new key gets turn-3.
    const turn = turns.get(key) ?? `turn-${turns.size + 1}`
    turns.set(key, turn)
    if (engine.turn === 200) return say(200, { turn: { id: turn } })
    // Loses one answer. The turn is recorded and told as over before the connection is cut, and
    // the next try finds its id under the same key.
    engine.turn = 200
    engine.end(turn)
    response.destroy()
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // Can be called again after a loss: the server and its turns stay, while `ended` and `stop` are
  // new, so `die` ends the machine launched last.
  const launch = async () => {
    let end = () => {}
    const ended = new Promise<void>((done) => (end = done))
    stop = async () => {
      // The event stream breaks first, then the machine counts as ended.
      server.closeAllConnections()
      end()
    }
    return { url, token: 'x', project: '/p', files: '/f', ended, sleep() {}, wake() {}, stop }
  }
  return { engine, launch }
}

test('no message is lost, stuck or answered by another model, whatever the computer says to it', async () => {
  const { engine, launch } = await oddComputer()
  const folder = mkdtempSync(join(tmpdir(), 'platform-'))
  const complaints: string[] = []
  const platform = await startPlatform({ folder, launch, log: (line) => complaints.push(line) })
  onTestFinished(async () => {
    await platform.stop()
    rmSync(folder, { recursive: true })
  })
  const [ada, ben] = [await callerFor('Ada', platform.url), await callerFor('Ben', platform.url)]
  const { id, computerId } = await ada('POST', '/v1/threads', {})
  await ada('POST', `/api/computers/${computerId}/start`, {})
  const operate = (who: typeof ada, kind: string, request: object) =>
    who('POST', `/v1/threads/${id}/computer`, { operation: { kind, request }, membershipRevision: 1 })
  // The prompt doubles as the operation key, so saying the same words again is a retry of one
  // message. The Engine sees the key with the person in front, as in ada:fifth.
  const say = (who: typeof ada, prompt: string, more: object = {}) =>
    operate(who, 'turn', { prompt, operation_key: prompt, ...more })

  // The refusal comes when the model is set, before any turn is asked for. So no turn number is
  // used up, and the same words may be said again under their key.
  engine.model = 422
  expect(await say(ada, 'first', { model: 'm2' })).toMatchObject({ status: 422, error: { code: 'refused_there' } })
  engine.model = 200
  // Its turn is over before anybody hears that it was taken.
  engine.turn = 'lost'
  await say(ada, 'first', { model: 'm2' })
  await expect.poll(() => say(ada, 'first')).toMatchObject({ queued: { state: 'started', engineTurnId: 'turn-1' } })
  // Starts at once, which it couldn't if turn-1 were still taken for running after its end was
  // heard before its answer.
  expect(await say(ada, 'second')).toMatchObject({ queued: { state: 'started', engineTurnId: 'turn-2' } })

  await ada('POST', `/v1/threads/${id}/people`, { email: 'ben@ridavuz.test', role: 'member' })
  const [invite] = (await ben('GET', '/v1/invites')).invites
  await ben('POST', `/v1/invites/${invite.id}/join`)
  const { queued } = await say(ben, 'third')
  expect(queued.state).toBe('queued')
  const intoAdas = { action: 'steer', entryId: queued.entryId }
  expect(await operate(ben, 'queue', intoAdas)).toMatchObject({ status: 403 })
  // Set before turn-2 ends, because that end is what sends Ben's waiting message. Nobody waits for
  // its answer by then, so the refusal is logged and the message rests for 30 seconds.
  engine.turn = 422
  engine.end('turn-2')
  await expect.poll(() => complaints.join()).toContain('refused with 422 and waits')
  engine.turn = 200
  // What the computer won't take holds up nobody else.
  expect(await say(ada, 'fourth')).toMatchObject({ queued: { state: 'started', engineTurnId: 'turn-3' } })
  engine.end('turn-3')
  // Asking again under the same key clears the rest period, so it goes out without waiting for the
  // 30 seconds.
  await expect.poll(() => say(ben, 'third')).toMatchObject({ queued: { state: 'started', engineTurnId: 'turn-4' } })

  // Said into a turn that didn't read it any more: the next message, unless somebody has stopped that turn.
  const late = (turn: string, item_id: string) => {
    const item = { metadata: { author: { id: 'ada' } } }
    engine.tell('turn.steer_dropped', turn, { item_id, payload: { input: 'hurry', reason: 'turn_ended', item } })
    engine.end(turn)
  }
  late('turn-4', 'i1')
  await expect.poll(() => engine.turns.get('ada:late:i1')).toBe('turn-5')
  engine.tell('turn.interrupt_requested', 'turn-5')
  late('turn-5', 'i2')
  // Had the words of i2 become a message of their own, they would have come first and turn-6 would
  // not be this one.
  expect(await say(ada, 'fifth')).toMatchObject({ queued: {} })
  await expect.poll(() => engine.turns.get('ada:fifth')).toBe('turn-6')

  // The answer about words for a turn gets lost, and they as well.
  const hint = (turnId: string) => {
    const operation = { kind: 'steer', request: { turnId, prompt: 'softly' } }
    const key = { 'idempotency-key': 'hint' }
    return ada('POST', `/v1/threads/${id}/computer`, { operation, membershipRevision: 1 }, key)
  }
  // Nothing is written down for a turn that is over, so the key is still free for the next call.
  expect(await hint('turn-5')).toMatchObject({ status: 409, error: { code: 'turn_not_running' } })
  // The Engine cuts this one off. The words count as accepted because they are written down, and
  // they become turn-7 once turn-6 ends without them.
  expect(await hint('turn-6')).toMatchObject({ status: 200 })
  engine.end('turn-6')
  await expect.poll(() => engine.turns.get('ada:hint')).toBe('turn-7')
  // The key is known by now, so the retry succeeds although turn-6 is over.
  expect(await hint('turn-6')).toMatchObject({ status: 200 })
  const { envelopes } = await ada('GET', `/v1/threads/${id}/envelopes`)
  const reasons = envelopes.flatMap(({ event }: { event: { event?: string; payload?: { reason: string } } }) =>
    event.event === 'turn.steer_dropped' ? event.payload!.reason : [],
  )
  // The Engine gave turn_ended both times; the record differs for the first, whose words went out
  // again as turn-5.
  expect(reasons).toEqual(['said_again', 'turn_ended'])
})

test('a computer that was lost at work starts again, also when that fails, or the platform ends meanwhile', async () => {
  const { engine, launch } = await oddComputer()
  const folder = mkdtempSync(join(tmpdir(), 'platform-'))
  const clock = createTestClock(Date.now())
  let fails = false
  let launched = 0
  let open = () => {}
  let gate = Promise.resolve()
  const start = () =>
    startPlatform({
      ...{ folder, clock, log() {} },
      async launch() {
        launched++
        await gate
        if (fails) throw new Error('No room')
        // This is the launch of oddComputer, since a method's own name isn't in scope inside it.
        // Failed tries have been counted by then.
        return launch()
      },
    })
  const first = await start()
  const { accessToken } = await signInAs('Ada', first.url)
  const ask = async (path: string, body?: object) => {
    const headers = { authorization: `Bearer ${accessToken}`, 'content-type': 'application/json' }
    const method = body ? 'POST' : 'GET'
    return (await fetch(first.url + path, { method, headers, ...(body && { body: JSON.stringify(body) }) })).json()
  }
  const { id, computerId } = await ask('/v1/threads', {})
  await ask(`/api/computers/${computerId}/start`, {})
  // This turn is never ended, so the computer still has work when it dies, which is why the
  // platform starts it again.
  const operation = { kind: 'turn', request: { prompt: 'long', operation_key: 'long' } }
  expect(await ask(`/v1/threads/${id}/computer`, { operation })).toMatchObject({ queued: { state: 'started' } })

  // Set before the machine dies, because the loss itself sets off the next launch.
  fails = true
  await engine.die()
  const listed = async () => (await ask('/api/computers')).computers[0]
  await expect.poll(listed).toMatchObject({ status: 'failed', usage: { lastFailure: { retryable: true } } })
  fails = false
  // A failed restart is tried again after 30 seconds of the platform's clock, which stands still
  // until moved here.
  await clock.advance(30_000)
  await expect.poll(listed).toMatchObject({ status: 'running' })

  gate = new Promise((done) => (open = done))
  await engine.die()
  // The first start, the failed one, the retry, and now one that hangs at the gate.
  await expect.poll(() => launched).toBe(4)
  // Not awaited until the gate is open, so that the platform is ending while a launch is still
  // under way.
  const ended = first.stop()
  open()
  await ended
  const second = await start()
  onTestFinished(async () => {
    await second.stop()
    rmSync(folder, { recursive: true })
  })
  // The second platform shares the folder and the counter, and launches the computer without being
  // asked, for the turn left unfinished.
  await expect.poll(() => launched).toBe(5)
})

test('a conversation that others have joined while it lay ready for its owner’s computer stays, and goes on', async () => {
  const { engine, launch } = await oddComputer()
  const folder = mkdtempSync(join(tmpdir(), 'platform-'))
  const platform = await startPlatform({ folder, launch, log() {} })
  onTestFinished(async () => {
    await platform.stop()
    rmSync(folder, { recursive: true })
  })
  const [ada, ben] = [await callerFor('Ada', platform.url), await callerFor('Ben', platform.url)]
  const { id, computerId } = await ada('POST', '/v1/threads', {})
  await ada('POST', `/api/computers/${computerId}/start`, {})
  const say = (prompt: string) => {
    const operation = { kind: 'turn', request: { prompt, operation_key: prompt } }
    return ada('POST', `/v1/threads/${id}/computer`, { operation, membershipRevision: 1 })
  }
  await say('one')
  // Nothing may be running when the way home is asked for, so the first turn is ended here.
  engine.end('turn-1')
  const home = { thread_id: id, to: { kind: 'this-mac' } }
  await ada('PUT', '/v1/placements/the-way-home', home)
  await expect
    .poll(async () => (await ada('GET', '/v1/placements/the-way-home')).placement.state, { timeout: 10_000 })
    .toBe('packed')
  // The words go back to whoever said them.
  expect(await say('two')).toMatchObject({ status: 409 })

  await ada('POST', `/v1/threads/${id}/people`, { email: 'ben@ridavuz.test', role: 'member' })
  const [invite] = (await ben('GET', '/v1/invites')).invites
  await ben('POST', `/v1/invites/${invite.id}/join`)
  const { placement } = await ada('POST', '/v1/placements/the-way-home/done', { worktree: '/here' })
  expect(placement).toMatchObject({ state: 'failed', problem: expect.stringContaining('other people') })
  // The same key as the message refused above, which left nothing behind that would block it. The
  // Engine has to be released from its hold first, so this can take several rounds.
  await expect.poll(() => say('two')).toMatchObject({ queued: { state: 'started' } })
  // With Ben in the conversation, a new way home is refused from the outset.
  expect(await ada('PUT', '/v1/placements/another-way', home)).toMatchObject({ status: 409 })
  expect(await ben('GET', `/v1/threads/${id}`)).toMatchObject({ status: 200 })
})
