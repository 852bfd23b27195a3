/*
 * Drives `createMind` through whole turns against a scripted model service, and checks both what
 * the person gets and what the model was sent. `createWorld` joins one service, one route and one
 * mind; its `say` runs a turn and gathers replies, status lines, usage and the error. A prompt
 * that starts with `play` is at once the message and the script for the answers, with `then`
 * between one answer and the next. Memory and route live outside `say`, so several turns in one
 * world continue the same conversation, and their order matters.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, it, onTestFinished } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { createFakeTurn } from '#engine/agent/fakeTurn.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { askForModels } from '#engine/models/lists.ts'
import type { Format, ModelFacts, ModelRoute } from '#engine/models/route.ts'
import type { ItemRecord } from '#engine/records.ts'
import type { Tool } from '#engine/tools/tool.ts'
import { type ModelService, type ModelServiceNeeds, startModelService } from '#tests/modelService/service.ts'
import { createMind, type MindNeeds } from './mind.ts'

const formats = ['chat', 'responses', 'messages', 'google'] as const
const services: ModelService[] = []
// `splice(0)` empties the list while handing it over, so a later test doesn't end these services
// again. A test that ends its service itself still leaves it listed, so `end` has to bear a second
// call.
afterEach(() => Promise.all(services.splice(0).map((service) => service.end())))

/**
 * `looksOnly` matters where the person interrupts: this tool still runs then, while a tool without
 * the mark is held back.
 */
const look: Tool = {
  name: 'look',
  description: 'Looks',
  input: { type: 'object', properties: { at: { type: 'string' } } },
  looksOnly: true,
  run: async ({ input }) => ({ text: `I see ${(input as { at: string }).at}` }),
}

/**
 * What is declared here shapes the route and the mind; the inherited rest goes to the service
 * untouched.
 */
interface World extends ModelServiceNeeds {
  format?: Format
  facts?: Partial<ModelFacts>
  /**
   * Picks the longer silence limit, 3000 ms instead of 500, and has names asked for with the whole
   * conversation.
   */
  own?: boolean
  /** Its cheapest model. */
  small?: string
  tools?: Tool[]
  /**
   * Spread last into the needs of the mind, so a `toolbox` given here replaces the whole default
   * one, and `tools` then has no effect.
   */
  mind?: Partial<MindNeeds>
}

/** A conversation with a model that thinks as told, over as many turns as a test wants. */
async function createWorld({ format = 'chat', facts, own = false, tools = [look], ...given }: World = {}) {
  const { small, mind: more, ...needs } = given
  // The needs come after the defaults, so a test can offer other models. The key must equal the
  // one that the route hands out, or requests are refused.
  const service = await startModelService({ key: 'the-key', models: ['claude-x'], ...needs })
  services.push(service)
  // One object for the life of the world. `routeTo` returns this very object, so a test that
  // assigns to it redirects the turns that follow.
  const route: ModelRoute = {
    ...{ provider: 'p', routeId: 'p', format, address: service.address(format), model: 'claude-x', own },
    key: async () => 'the-key',
    facts: { efforts: ['low', 'max'], ...facts },
  }
  // One entry for each check noted: null for success, otherwise the failure.
  const checks: unknown[] = []
  const mind = createMind({
    clock: systemClock,
    catalog: {
      routeTo: async () => route,
      // Without `small` this must return the same object, not a copy: naming compares the two by
      // identity to tell whether a second try with the conversation's own model makes sense.
      smallOf: (route) => (small ? { ...route, model: small } : route),
      noteCheck: (_, failure) => void checks.push(failure),
    },
    toolbox: { toolsFor: async () => tools, surroundings: async () => ({ text: 'Here we are.' }) },
    limits: { silenceMs: 500, ownSilenceMs: 3000, firstWaitMs: 10 },
    ...more,
  })
  // Shared by all turns of this world, which is how a later turn knows what an earlier one said.
  let memory: ReturnType<Turn['memory']['read']> = []
  const history: ItemRecord[] = []
  const digests: string[] = []
  let turns = 0
  let last: Turn | null = null

  // Runs one turn to its end. A failure comes back as `error` instead of being thrown, so a test
  // can also look at the replies and status lines of a turn that failed.
  async function say(prompt: string, change: Partial<Turn> = {}) {
    const fake = createFakeTurn({ workspace: null, prompt })
    const turnId = `turn_${++turns}`
    const lines: string[] = []
    const used: Parameters<Turn['usage']>[] = []
    // The trip through JSON leaves what a stored conversation would hold: fields that are
    // undefined vanish, and no object stays shared with the mind. Whatever must survive into the
    // next turn has to survive this.
    const add = async (messages: readonly unknown[]) =>
      void memory.push(...messages.map((message) => JSON.parse(JSON.stringify({ turn: turnId, message }))))
    const turn: Turn = {
      ...fake.turn,
      turnId,
      memory: {
        // A copy, so that messages added later don't grow a list that was already read.
        read: () => [...memory],
        add,
        // Replaces everything remembered. The old entries go first, then the new ones are added
        // under the id of the current turn. The digests are kept so that a test can count how
        // often the conversation was condensed.
        async renew(messages, digest) {
          memory = []
          if (digest) digests.push(digest)
          await add(messages)
        },
      },
      history: () => [...history],
      status: async (summary) => void lines.push(summary),
      usage: async (...one) => void used.push(one),
      ...change,
    }
    // Set before the run, so `name` can also work on a turn that failed or is still going on.
    last = turn
    const error = await mind.run(turn).then(
      () => null,
      (error: Error) => error.message,
    )
    return { ...fake, lines, used, error }
  }
  // Changes the route in place between turns. The `routeId` changes with the format, so what was
  // said before comes from another route than the one now asked.
  const use = (format: Format) => Object.assign(route, { format, routeId: format, address: service.address(format) })
  /** Of the conversation as it is now. */
  const name = async () =>
    (await mind.nameFor!(last!, { besides: null, signal: new AbortController().signal }))?.title ?? null
  // `read` is a function because `renew` puts a new array in place of the old; a plain property
  // would keep showing the first one.
  return { service, route, use, say, name, checks, digests, read: () => memory }
}

const hello = 'play\nthink Hm.\nsay Hello.'

it.each(formats)('thinks, uses tools side by side and goes on from what they say (%s)', async (format) => {
  const { service, say } = await createWorld({ format })
  // Two calls in one answer. Both results must reach the model in the next request, right behind
  // the single message that made the calls.
  const calls = ['a', 'b'].map((at) => `call look {"at":"${at}"}`).join('\n')
  const { replies, error, used } = await say(`play\nthink Hm.\nsay Let me look.\n${calls}\nthen\nsay There.`)
  expect({ error, replies }).toEqual({ error: null, replies: ['Hm.', 'Let me look.', 'There.'] })
  const [first, second] = service.asked()
  expect(second!.heard!.said.map(({ who }) => who).slice(-3)).toEqual(['model', 'tool', 'tool'])
  expect(used.map(([{ input_tokens }]) => input_tokens)).toEqual([first!.usage.input, second!.usage.input])
  // The route has no price here, so the cost is 0 and marked as not priced, rather than passed off
  // as free.
  expect(used.at(-1)![0]).toMatchObject({ output_tokens: second!.usage.output, cost: { usd: 0, usd_priced: false } })
})

it('is understood by every format after any other, with tools, thoughts and pictures from all of them', async () => {
  const photograph: Tool = {
    ...look,
    run: async () => ({ text: 'Here', images: [{ mime: 'image/png', dataBase64: 'AAAA' }] }),
  }
  const { service, say, use } = await createWorld({ tools: [photograph] })
  const images = [{ mime: 'image/png', dataBase64: 'BBBB' }]
  // Twelve turns: the formats forwards, backwards, then mixed. Each turn leaves a thought, a call
  // and pictures in the memory, which the next format has to express in its own way.
  for (const format of [...formats, ...formats.toReversed(), 'messages', 'chat', 'google', 'responses'] as const) {
    use(format)
    const { error, said } = await say('play\nthink Hm.\ncall look\nthen\nthink Ah.\nsay Seen.', { images })
    expect([format, error, said]).toEqual([format, null, expect.stringContaining('Seen.')])
  }
  // Twelve turns with one picture from the person and one from the tool make 24. The last request
  // carries the whole conversation, so none may be lost on the way.
  expect(
    service
      .asked()
      .at(-1)!
      .heard!.said.reduce((sum, { images }) => sum + images, 0),
  ).toBe(24)
})

it.each(formats)('goes on after made-up tools and halves of characters, with any service (%s)', async (format) => {
  // The emoji takes two UTF-16 units, and `slice(1)` keeps only the second: half a character,
  // which has no valid UTF-8 form.
  const half: Tool = { ...look, run: async () => ({ text: '😀'.slice(1) }) }
  const { say, use } = await createWorld({ format, tools: [half] })
  // The first call names a tool that doesn't exist and carries the other half of a character in
  // its input. The turn must still reach its last answer.
  const made = await say('play\nthink Hm.\ncall functions.look:0 {"at":"\\ud83d"}\ncall look\nthen\nsay Oh.')
  expect([made.error, made.replies.at(-1)]).toEqual([null, 'Oh.'])
  // The odd name and the halves stay in the memory, so each format has to send them once more.
  for (const next of formats) {
    use(next)
    expect([next, (await say(hello)).error]).toEqual([next, null])
  }
})

// Four formats by four ways to break off make sixteen cases. `full` stands apart: the answer
// reached its length, whereas the others count as failures to retry.
it.each(formats.flatMap((format) => ['cut', 'close', 'fail', 'full'].map((how) => [format, how] as const)))(
  'goes on with the same reply where it broke off (%s, %s)',
  async (format, how) => {
    const { say } = await createWorld({ format })
    // Three answers must join into one reply. The pieces meet in the middle of a word, so a space
    // or a new row between them would show.
    const broken = await say(`play\nsay The quick bro\n${how}\nthen\nsay brown fox\n${how}\nthen\nsay  jumps.`)
    expect(broken.replies).toEqual(['The quick brown fox jumps.'])
    // Two breaks, each with one line for the attempt and one for the recovery, make 4. An answer
    // that is merely full is continued without a status line.
    expect(broken.lines.length).toBe(how === 'full' ? 0 : 4)
    // Here the break comes after a thought but before any word, so there is no begun reply to
    // continue.
    const silent = await say(`play\nthink Hm.\n${how === 'full' ? '' : how}\nsay After all.`)
    expect([silent.error, silent.replies.at(-1)]).toEqual([null, 'After all.'])
  },
)

it('shows each thing that it says as one, in order', async () => {
  const { say } = await createWorld({ format: 'messages' })
  const { replies } = await say('play\nthink Hm.\nsay One.\nthink Hm, hm.\nsay Two.')
  // Thoughts and words alternate, and each stretch becomes a reply of its own; joining by kind
  // would give two replies instead of four.
  expect(replies).toEqual(['Hm.', 'One.', 'Hm, hm.', 'Two.'])
})

it('reminds a model that ends without a word, once', async () => {
  // The key is a piece of the reminder, the value the script played once the service hears it. The
  // answer thus proves that the reminder arrived.
  const { say } = await createWorld({ plays: { 'ended without a word': 'say There it is.' } })
  const late = await say('play\ncall look {"at":"it"}\nthen\nthink Hm.')
  expect([late.error, late.replies.at(-1)]).toEqual([null, 'There it is.'])
  expect((await say('play\nthink Hm.')).error).toMatch(/answered nothing/)
})

it('makes no call that lacks its end, and says so to the model', async () => {
  const { service, say } = await createWorld()
  const calls = `call look {"at":"a"}\ncall look ${JSON.stringify({ at: 'x'.repeat(50) })}`
  const { rows, replies } = await say(`play\n${calls}\nfull\nthen\nsay In parts, then.`)
  expect([rows, replies]).toEqual([[], ['In parts, then.']])
  expect(
    service
      .asked()[1]!
      .heard!.said.slice(-2)
      .map(({ text }) => text),
  ).toEqual(['I see a', expect.stringContaining('before the call of look was complete')])
})

// Columns: script, status lines, expected error, number of requests. `refuse` takes the status,
// the seconds to wait and how many times, so `refuse 503 0 2` means two refusals and a third
// request that succeeds. A wait of 4000 seconds is not sat out: the turn fails after one request.
it.each([
  ['refuse 429 0.2 1', ['Retry attempt: HTTP rate limited, waiting 0.2s', 'Retry recovery: HTTP'], null, 2],
  ['refuse 503 0 2', ['Retry attempt: HTTP upstream 503, waiting 0s', '…', 'Retry recovery: HTTP'], null, 3],
  ['refuse 429 0 9 insufficient_quota', [], /^Authorization failed: /, 1],
  ['refuse 429 4000 9', [], /^Rate limited: /, 1],
  ['refuse 400 0 9', [], /refused the request: /, 1],
  ['say I won’t.\nfilter', [], /provider stop reason `content_filter`/, 1],
  ['silent', ['Retry attempt: transport no connection, waiting 0.1s', 'Retry recovery: HTTP'], null, 2],
])('waits for what passes, and only for that (%s)', async (how, expected, trouble, requests) => {
  const { service, say } = await createWorld()
  const { lines, error, replies } = await say(`play\n${how}\nsay At last.`)
  expect(lines.length).toBe(expected.length)
  // Only the count, the first and the last line are compared, which is why "…" can fill the middle
  // of a row.
  expect([lines[0], lines.at(-1)]).toEqual([expected[0], expected.at(-1)])
  if (trouble) expect(error).toMatch(trouble)
  else expect([error, replies]).toEqual([null, ['At last.']])
  expect(service.asked()).toHaveLength(requests)
})

it('asks a server of one’s own once, however long it is silent, and never one that is off', async () => {
  const { service, say, checks } = await createWorld({ own: true })
  // 900 ms of silence would break the usual limit of 500, but stays within the 3000 for a server
  // of one's own.
  expect((await say('play\nwait 900\nsay Loaded.')).replies).toEqual(['Loaded.'])
  // Longer than the 3000 ms limit and yet answered: the limit is on silence, not on the whole
  // request.
  expect((await say('play\nkeep 3500\nsay Read.')).replies).toEqual(['Read.'])
  const lost = await say('play\nsilent\nsay Never.')
  expect(lost).toMatchObject({ lines: [], error: expect.stringContaining('Nothing was heard for 3 seconds') })
  // Three turns, three requests: the silent one was not tried again.
  expect(service.asked()).toHaveLength(3)
  await service.end()
  expect((await say(hello)).error).toMatch(/^Server error .*doesn’t answer \(connect ECONNREFUSED/)
  // One check for each of the four turns, with null for the two that succeeded.
  expect(checks).toEqual([null, null, expect.objectContaining({ category: 'unreachable' }), expect.anything()])
})

it('never repeats the key that a service quotes, and follows nobody elsewhere', async () => {
  const { service, say, checks, route } = await createWorld()
  service.revoke()
  const { error } = await say(hello)
  expect(error).toMatch(/^Authentication failed: Incorrect API key provided: …/)
  expect(checks).toEqual([{ category: 'authentication', message: expect.not.stringContaining('the-key') }])

  const heard: unknown[] = []
  // Sends each request on to the real service. Status 307 asks for the same method and body again,
  // so a client that followed would deliver the whole conversation, and the count at the service
  // would rise.
  const elsewhere = createServer((request, response) => {
    heard.push(request.headers)
    response.writeHead(307, { location: service.address('chat') }).end()
  })
  // Port 0 lets the system choose a free one, so the address is known only after listening has
  // begun.
  await new Promise<void>((done) => elsewhere.listen(0, '127.0.0.1', done))
  const before = service.requests.length
  Object.assign(route, { address: `http://127.0.0.1:${(elsewhere.address() as AddressInfo).port}` })
  expect(await say(hello)).toMatchObject({ lines: [], error: expect.stringContaining('another address') })
  expect([heard.length, service.requests.length]).toEqual([1, before])
  elsewhere.close()
})

const json = 'application/json'
const events = 'text/event-stream'
// The reason may stand in a page title, plain text, JSON of several shapes or an event. The last
// three rows come with status 200, so success can't be judged by the status alone.
it.each([
  [502, 'text/html', '<html><title>No route to it</title><p>nginx</p>', 'No route to it'],
  [403, 'text/plain', 'Closed by the company', 'Closed by the company'],
  [400, json, '{"error":"It has no tools"}', 'It has no tools'],
  [422, json, '{"detail":[{"loc":["body"],"msg":"Extra field"}]}', 'Extra field'],
  [200, 'text/html; charset=utf-8', '<title>Sign in</title>', 'A web page came instead'],
  [200, events, 'data: {"error":{"message":"No credits","code":402}}\n\n', /^Authorization failed: No credits/],
  [
    200,
    events,
    'data: {"error":"Context size has been exceeded."}\n\n',
    /longer than the model can take: Context size/,
  ],
])('gives the reason wherever it stands (%s, %s, %s)', async (status, type, body, reason) => {
  const server = createServer((_, response) => response.writeHead(status, { 'content-type': type }).end(body))
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const { say, route } = await createWorld({ own: true })
  // The route now leads to the bare server above; the world's own service gets no request.
  Object.assign(route, { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` })
  expect((await say(hello)).error).toMatch(reason)
  server.close()
})

it.each([
  [200, 'one line', 'data: ', 'x'.repeat(65_536), /^The answer was stopped: .* far too much/],
  [200, 'short lines', '', ': wait\n'.repeat(10_000), /^The answer was stopped: .* far too much/],
  [500, 'one text', 'Out of paper. ', 'x'.repeat(65_536), /^Server error \(500\): Out of paper/],
])('hangs up on a service that never stops (%s, %s)', async (status, _, head, more, error) => {
  // Counts roughly what the server could send before the client hung up.
  let written = 0
  const server = createServer((_, response) => {
    response.writeHead(status, { 'content-type': events }).write(head)
    // `write` returns false once the buffer is full; the loop then rests until `drain` calls it
    // again. Without the look at `destroyed` it would have no end after the client has gone.
    const write = () => {
      while (!response.destroyed && response.write(more)) written += more.length
    }
    response.on('drain', write)
    write()
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  // Registered before the checks, so the endless stream ends even if one fails. `close` alone
  // would wait for connections that are still open.
  onTestFinished(() => void server.close().closeAllConnections())
  const { say, route } = await createWorld({ own: true })
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  Object.assign(route, { address })
  expect((await say(hello)).error).toMatch(error)
  expect(written).toBeLessThan(100_000_000)
  // The list of models is asked from the same endless server, so that request too must give up by
  // itself.
  expect(await askForModels({ format: 'chat', address }, null, { clock: systemClock })).toEqual({ kind: 'away' })
})

it('does without what a service doesn’t take', async () => {
  const { service, say } = await createWorld({ plain: true })
  const images = [{ mime: 'image/png', dataBase64: 'AAAA' }]
  expect((await say('play\nthink Hm.\ncall look {"at":"it"}\nthen\nsay Seen.', { images })).error).toBe(null)
  expect((await say(hello, { images })).error).toBe(null)
  // The first turn pays with two refusals, each followed by a request that passes. The second turn
  // passes at once, because what a service doesn't take is remembered by the mind and outlives the
  // turn.
  expect(service.asked().map(({ status }) => status)).toEqual([400, 200, 400, 200, 200])
})

it('tells the model what the person says meanwhile, before it changes anything more', async () => {
  const done: unknown[] = []
  const words: string[] = []
  const change: Tool = {
    ...{ name: 'change', description: '', input: { type: 'object' } },
    async run({ input }) {
      done.push(input)
      // The person speaks while the first change is running, so the second call of the same answer
      // is already waiting.
      words.push('Stop that!')
      return { text: 'Done' }
    },
  }
  const { service, say } = await createWorld({ tools: [look, change] })
  const calls = 'call change {"at":1}\ncall change {"at":2}\ncall look {"at":"it"}'
  const { error } = await say(`play\n${calls}\nthen\nsay All right.`, {
    // `hasSteers` only looks, while `takeSteers` empties the list. Were both to empty it, the
    // words would be lost before the model hears them.
    hasSteers: () => words.length > 0,
    takeSteers: () => words.splice(0).map((text) => ({ text })),
  })
  expect([error, done]).toEqual([null, [{ at: 1 }]])
  // Each call gets a result, in the order of the calls, even the one that was not begun. The
  // person's words come after them all.
  expect(
    service
      .asked()[1]!
      .heard!.said.slice(-4)
      .map(({ text }) => text),
  ).toEqual(['Done', expect.stringMatching(/^Not begun/), 'I see it', 'Stop that!'])
})

it('is reminded once of tasks that it has left open, and needn’t answer again', async () => {
  const toolbox = {
    toolsFor: async () => [look],
    surroundings: async () => ({ text: '' }),
    openTasks: () => ['Test it'],
  }
  const { service, say } = await createWorld({
    mind: { toolbox },
    plays: { 'still open: Test it.': 'call look {"at":"it"}\nthen' },
  })
  const { error, replies } = await say('play\nsay Done.')
  // Three requests: "Done." brings the reminder, the reminder brings a call, and after its result
  // comes silence. That silence is accepted, because the question was already answered and each
  // reminder is given only once.
  expect([error, replies, service.asked().length]).toEqual([null, ['Done.'], 3])
})

it.each(formats)('breaks off at the end of a paragraph to hear the person (%s)', async (format) => {
  const { service, say } = await createWorld({ format })
  const words = ['Shorter!']
  // The escaped line breaks keep the script on one line. The break after "two." ends no paragraph,
  // the double one does, and some 16,000 characters follow that should not be waited for.
  const long = `One,\\nor two.\\n\\nThree. ${'And on. '.repeat(2000)}`
  const { error, replies, used } = await say(`play\npace 1\nsay ${long}\nthen\nsay I hear.`, {
    hasSteers: () => words.length > 0,
    takeSteers: () => words.splice(0).map((text) => ({ text })),
  })
  expect([error, replies]).toEqual([null, ['One,\nor two.\n\n', 'I hear.']])
  expect(used[0]![0].request_ms).toBeLessThan(60_000)
  const [first, second] = service.asked()
  expect(first!.left).toBe(true)
  const heard = second!.heard!.said.map(({ text }) => text).join('\n')
  // The model sees its own answer up to the paragraph, then a note on why it ends there, then what
  // the person said.
  expect(heard).toMatch(/or two\.\s+\[Your answer ends here because [^\]]+\]\s+Shorter!$/)
})

it('counts what was used by answers that were left before their end', async () => {
  const price = { input: 1, output: 10, source: 'settings' } as const
  const { service, say } = await createWorld({ facts: { price } })
  const { used: broken } = await say('play\nsay Begun and\ncut\nthen\nsay done.')
  const stop = new AbortController()
  const { used: stopped } = await say(`play\npace 1\nsay One.\\n\\n${'And on. '.repeat(2000)}`, {
    signal: stop.signal,
    // Serves as a hook into the running answer: it stops the turn from within and reports no
    // steer, so the stop alone ends the answer.
    hasSteers() {
      stop.abort()
      return false
    },
  })
  const used = [...broken, ...stopped].map(([usage]) => usage)
  // The ratio is multiplied by ten and rounded, so 10 means a guess within about 5 % of the
  // service's own count.
  const counted = service.asked().map(({ usage }) => usage.input)
  // A guess, but a near one.
  expect(used.map(({ input_tokens }, at) => Math.round((10 * input_tokens!) / counted[at]!))).toEqual([10, 10, 10])
  // Below 10 although the script would go on for thousands of words: only what came before the
  // break is counted.
  expect(used.every(({ cost, output_tokens }) => cost!.usd_priced && output_tokens > 0 && output_tokens < 10)).toBe(
    true,
  )
})

it('hears what the person says while it waits for the service', async () => {
  const { service, say } = await createWorld()
  const words = ['And back.']
  const { replies } = await say('play\nrefuse 503 0 1\nsay Counted.', {
    // Gives the words once. They are fetched between two tries, so the repeated request already
    // contains them.
    takeSteers: () => words.splice(0).map((text) => ({ text })),
  })
  expect(replies).toEqual(['Counted.'])
  expect(service.asked().map(({ heard }) => heard!.said.at(-1)!.text.includes('And back.'))).toEqual([
    false,
    true,
    true,
  ])
})

it.each(formats)('keeps to what holds in the conversation (%s)', async (format) => {
  const { service, say } = await createWorld({ format })
  await say(hello, { instructions: 'Answer as a pirate.' })
  // Each format puts instructions elsewhere, so the whole body is searched as text. JSON escapes
  // line breaks, which lets `.*` run across them.
  expect(JSON.stringify(service.asked()[0]!.body)).toMatch(/You are a coding agent.*Answer as a pirate\./)
})

it.each(formats)('names a conversation by a small question to a small model (%s)', async (format) => {
  // The title goes through `titleIn`: the first line with a letter is taken, stars and quotes fall
  // off both ends, the double space becomes one and the final dot goes, which leaves "Der neue
  // Hafen".
  const needs = { format, models: ['claude-x', 'claude-s'], small: 'claude-s', title: '**“Der neue  Hafen.”**\n\nSo.' }
  const { service, say, name } = await createWorld(needs)
  await say(hello)
  expect(await name()).toBe('Der neue Hafen')
  expect(service.named()).toMatchObject([{ status: 200, heard: { model: 'claude-s', said: { length: 2 } } }])
})

it('names it with its own model where the key isn’t good for another', async () => {
  const { service, say, name } = await createWorld({ small: 'claude-s', title: 'The harbour' })
  await say(hello)
  expect(await name()).toBe('The harbour')
  // The service offers only `claude-x`, so the small model gives 404 and the conversation's own
  // model is asked next.
  expect(service.named().map(({ status }) => status)).toEqual([404, 200])
})

it('has a server of one’s own read nothing else for a name, and lets go of that for the next message', async () => {
  const { service, say, name } = await createWorld({ own: true, title: 'The harbour' })
  await say(hello)
  expect(await name()).toBe('The harbour')
  const [asked, named] = [service.asked()[0]!, service.named()[0]!]
  // The request for a name must begin with the same blocks as the last message, so that the server
  // can reuse what it has read.
  expect(named.heard!.blocks.slice(0, asked.heard!.blocks.length)).toEqual(asked.heard!.blocks)

  // Deliberately not awaited: the name is still being asked for when the next turn starts, and
  // that turn aborts it.
  const silent = name()
  const next = say(hello)
  await expect(silent).rejects.toThrow()
  expect((await next).replies).toEqual(['Hm.', 'Hello.'])
})

it('hears when a plan is wanted, and when no longer', async () => {
  const { service, say } = await createWorld()
  for (const planning of [false, true, true, false]) await say('Well?', { isPlanning: () => planning })
  const said = service
    .asked()
    .at(-1)!
    .heard!.said.filter(({ who }) => who === 'person')
  // Only changes are announced: "want" when planning begins, nothing while it lasts, "over" when
  // it ends. The surroundings appear in the first message alone.
  expect(said.map(({ text }) => text.match(/Here|want|over|Well/g))).toEqual([
    ['Here', 'Well'],
    ['want', 'Well'],
    ['Well'],
    ['over', 'Well'],
  ])
})

it.each([{ facts: { contextTokens: 3000 } }, {}])(
  'goes on with a summary when it gets too long (%o)',
  async (known) => {
    // 1800 characters for each result, so twelve of them far exceed the window of 3000 tokens
    // together with the rest of what is sent.
    const far: Tool = { ...look, run: async () => ({ text: 'far away '.repeat(200) }) }
    const { service, say, digests, read } = await createWorld({ window: 3000, tools: [far], ...known })
    const { error, replies, used } = await say(`play\n${'call look\nthen\n'.repeat(12)}say All seen.`)
    expect([error, replies]).toEqual([null, ['All seen.']])
    expect(digests.length).toBeGreaterThan(1)
    // Uncondensed, twelve calls with their results would already make 24 entries.
    expect(read().length).toBeLessThan(16)
    // Twelve answers with a call, the final one, and one more request for each summary.
    expect(used).toHaveLength(12 + 1 + digests.length)
    // It is refused only where nobody has told how much the model takes.
    expect(service.asked().every(({ status }) => status === 200)).toBe('facts' in known)

    // With `makeRoom` set, the turn condenses and ends before its prompt is heard, hence no reply.
    const asked = await say('', { makeRoom: 'the plan' })
    expect([asked.error, asked.replies]).toEqual([null, []])
    expect(read()).toHaveLength(2)
  },
)
