/** The real Engine with models that think as told, and what can go wrong between them. */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import type { Job } from '#core/engine/jobs.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import type { EngineEvent, TurnRecord } from '#engine/records.ts'
import { type Engine, startEngine } from './helpers/engine.ts'
import { placeForTest } from './helpers/forTest.ts'
import { killIfThere, until } from './helpers/processes.ts'
import { type ModelServiceNeeds, startModelService } from './modelService/service.ts'
import { nameInSettings } from './modelService/settings.ts'

/**
 * The order counts. The first format that a test names becomes the provider its settings begin
 * with, and `formats[round % 4]` in the test of killed Engines needs exactly four entries.
 */
const formats = ['responses', 'messages', 'chat', 'google'] as const

/**
 * `environment` is added to the variables of the test's place, and `formats` chooses which
 * providers the settings file names. What is left goes to the model service as it stands.
 */
interface Wanted extends ModelServiceNeeds {
  environment?: Record<string, string>
  formats?: readonly (typeof formats)[number][]
}

/**
 * The service has to run before the settings are written, because they hold its address for each
 * format. `needs` is spread after the default models, so a test can replace them. `start` is
 * handed out as a function so that a test can start one more Engine in the same place, with the
 * same settings and files.
 */
async function createWorld({ environment = {}, formats: named = formats, ...needs }: Wanted = {}) {
  const place = placeForTest()
  const service = await startModelService({ models: ['claude-opus-5', 'gpt-5.5', 'stand-in'], ...needs })
  onTestFinished(service.end)
  Object.assign(place.environment, environment)
  // A test that passes a `key` thereby gets `needs_key = true` for each provider that it names.
  // Without one, the providers are written as needing none.
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, named, { needsKey: needs.key !== undefined })
  writeFileSync(join(place.folder, 'notes.txt'), 'One\n')
  return { place, service, start: () => startEngine(place, place.folder) }
}

const isEnd = ({ event }: EngineEvent) => event === 'turn.completed'

/** Says it and waits for the end. Answers the turn with what the agent has said and done in it. */
async function run(engine: Engine, thread: string, prompt: string, more: object = {}) {
  // The random `operation_key` gives two turns with the same prompt different keys. `more` comes
  // last, so it can add images and could also replace the fields before it.
  const body = { prompt, operation_key: `vl-${Math.random()}`, client: 'desktop', ...more }
  const { turn } = await engine.request<{ turn: TurnRecord }>('POST', `/v1/threads/${thread}/turns`, body)
  // Earlier turns of the same thread have ended too, so the event must carry the id of this turn.
  // The thread is read only afterwards, when its items are complete.
  await engine.events(thread, (event) => isEnd(event) && event.turn_id === turn.id)
  const { turns, items } = await engine.thread(thread)
  const own = items.filter(({ turn_id }) => turn_id === turn.id)
  // Picks and maps in one step: an item of another kind becomes an empty list and drops out. The
  // summary stands in where an item has no detail.
  const texts = (kind: string) => own.flatMap((item) => (item.kind === kind ? [item.detail ?? item.summary] : []))
  return {
    ...turns.find(({ id }) => id === turn.id)!,
    own,
    replies: texts('agent_message'),
    lines: own.flatMap(({ kind, summary }) => (kind === 'status' ? [summary] : [])),
  }
}

test('one conversation goes through all formats, with a tool and a picture, and counts what each has used', async () => {
  const { place, service, start } = await createWorld()
  const engine = await start()
  const thread = await engine.begin(place.folder)
  const images = [{ mime: 'image/png', dataBase64: 'iVBORw0KGgo=' }]
  const models = { responses: 'gpt-5.5', messages: 'claude-opus-5', chat: 'stand-in', google: 'stand-in' }
  // Six turns in one thread. `messages` and `responses` come a second time, so they also have to
  // take over turns that were made in the other formats.
  for (const format of [...formats, 'messages', 'responses'] as const) {
    // The service counts requests over the whole test. Cutting at the length before the turn
    // leaves just this turn's requests: two, as `then` splits the script into the answer with the
    // call and the one after its result.
    const before = service.asked().length
    const model = models[format]
    await engine.request('PATCH', `/v1/threads/${thread}`, { model, model_provider: format, model_provider_id: format })
    const call = 'call read_file {"path":"notes.txt"}'
    const turn = await run(engine, thread, `play\nthink Hm.\n${call}\nthen\nsay It says One.`, { images })
    const asked = service.asked().slice(before)
    // A turn's usage has to be the sum over its requests. If the two had 100 and 150 input tokens,
    // the turn must report 250.
    const sum = (name: 'input' | 'output' | 'cached') => asked.reduce((all, { usage }) => all + usage[name], 0)
    expect(asked.map(({ status, heard }) => [status, heard?.model])).toEqual([
      [200, model],
      [200, model],
    ])
    expect(turn).toMatchObject({
      ...{ status: 'completed', replies: ['It says One.'], effective_provider: format, effective_model: model },
      usage: { input_tokens: sum('input'), output_tokens: sum('output'), prompt_cache_hit_tokens: sum('cached') },
    })
  }
  // A copy remembers the same, and so does whoever starts later.
  const copy = await engine.request<{ thread: { id: string } }>('POST', `/v1/threads/${thread}/fork`, {})
  // Without `play` the message is no script, and the service answers with what it has heard. The
  // copy is continued by another Engine than the one that made it, so it has to come from what is
  // stored.
  expect((await run(await start(), copy.thread.id, 'And?')).replies[0]).toMatch(/^I heard/)
  const { heard, usage } = service.asked().at(-1)!
  // One picture went along with each of the six turns, and the copy's own message has none.
  expect(heard!.said.reduce((sum, { images }) => sum + images, 0)).toBe(6)
  // Of 1000 input tokens, more than 800 have to be counted as cached.
  expect(usage.cached).toBeGreaterThan(usage.input * 0.8)
})

test('a wait that the service asks for is told once, and an answer that broke off goes on, never as finished', async () => {
  const { place, start } = await createWorld({ environment: { RIDAVUZ_MODEL_PATIENCE: '0.05' } })
  const engine = await start()
  const thread = await engine.begin(place.folder)
  // The 1 in the script is the wait that the service asks for, and comes back as "waiting 1s".
  // `toMatchObject` compares the length of lists too, so a second line about the same wait would
  // fail here.
  const late = await run(engine, thread, 'play\nrefuse 429 1\nsay Here I am.')
  expect(late).toMatchObject({
    ...{ status: 'completed', replies: ['Here I am.'] },
    lines: ['Retry attempt: HTTP rate limited, waiting 1s', 'Retry recovery: HTTP'],
  })
  // The answer breaks off inside a word. The next one has to be joined to it without a gap and
  // within the same reply: "The quick bro" and "wn fox." make one entry, not two.
  const broken = await run(engine, thread, 'play\nsay The quick bro\ncut\nthen\nsay wn fox.')
  expect(broken).toMatchObject({ status: 'completed', replies: ['The quick brown fox.'] })
  // Two broken answers are followed by a refusal that ends the turn. It counts as failed but keeps
  // what has arrived, down to the last space, and the next turn shows that the thread can still be
  // used.
  const lost = await run(engine, thread, 'play\nsay One \ncut\nthen\nsay two \ncut\nthen\nrefuse 400 0 99')
  expect(lost).toMatchObject({ status: 'failed', replies: ['One two '] })
  expect((await run(engine, thread, 'play\nsay On we go.')).replies).toEqual(['On we go.'])
})

test('a server of one’s own may be off, and silent for longer than others, and is asked once', async () => {
  const { place, service, start } = await createWorld({
    environment: { RIDAVUZ_MODEL_PATIENCE: '0.02' },
    formats: ['chat'],
  })
  const engine = await start()
  const thread = await engine.begin(place.folder)
  // The service is silent far longer than the short patience of this test would suggest. Together
  // with the count below, this shows that the silence led to no second request.
  expect((await run(engine, thread, 'play\nwait 3000\nsay Loaded.')).replies).toEqual(['Loaded.'])
  expect(service.asked()).toHaveLength(1)
  // The settings file keeps the address that was written at the beginning. The later service
  // therefore has to listen on the same port, or the Engine wouldn't find it.
  const port = Number(new URL(service.url).port)
  await service.end()
  const off = await run(engine, thread, 'play\nsay Never.')
  expect(off).toMatchObject({ status: 'failed', error: expect.stringContaining('doesn’t answer') })
  const again = await startModelService({ port, models: service.models })
  onTestFinished(again.end)
  // What nobody has answered is heard with the next message.
  expect((await run(engine, thread, 'And now?')).replies).toEqual(['Never.'])
  // The new service counts from zero. The script that failed and the new message reached it in a
  // single request, which is why the reply is "Never.".
  expect(again.asked()).toHaveLength(1)
})

test('a long conversation goes on with a summary, by itself and when the person wants it', async () => {
  const { place, service, start } = await createWorld({ window: 8000, tellsWindow: true })
  const engine = await start()
  const thread = await engine.begin(place.folder)
  const made = (own: { kind: string; detail?: string }[]) => own.filter(({ kind }) => kind === 'context_compaction')
  // A line has 21 characters, so the file has 4200, and reading it eight times brings 33,600 into
  // a conversation whose window is 8000. At least one summary has to be made within the turn.
  writeFileSync(join(place.folder, 'long.txt'), 'All of this is long.\n'.repeat(200))
  const long = await run(engine, thread, `play\n${'call read_file {"path":"long.txt"}\nthen\n'.repeat(8)}say All read.`)
  expect([long.status, long.replies]).toEqual(['completed', ['All read.']])
  expect(made(long.own).length).toBeGreaterThan(0)
  // A request that was refused on the way would show here, even if the turn recovered from it and
  // completed.
  expect(service.asked().every(({ status }) => status === 200)).toBe(true)

  const context = () => engine.request<{ input_tokens: number }>('GET', `/v1/threads/${thread}/context`)
  const before = await context()
  // A summary that the person asks for is a turn of its own, so its end is awaited by its id like
  // that of others.
  const asked = await engine.request<{ turn: TurnRecord }>('POST', `/v1/threads/${thread}/compact`, {
    reason: 'the end',
  })
  await engine.events(thread, (event) => isEnd(event) && event.turn_id === asked.turn.id)
  const { items } = await engine.thread(thread)
  // Eight calls, each followed by `then`, and the closing `say` make nine parts. The summary must
  // know of them all, though the thread was already summarized on the way.
  expect(made(items).at(-1)).toMatchObject({ turn_id: asked.turn.id, detail: 'I have played 9 parts.' })
  expect((await context()).input_tokens).toBeLessThan(before.input_tokens / 2)
  expect(service.asked().at(-1)!.heard!.said.at(-1)!.text).toContain('the end')
  // Who says the last message again means their own.
  const again = await engine.request<{ thread: { id: string } }>('POST', `/v1/threads/${thread}/retry`, { depth: 0 })
  await engine.events(again.thread.id, isEnd)
  // The summary was the latest turn, yet the new thread begins with the script, which is the last
  // message that the person wrote.
  expect((await engine.thread(again.thread.id)).items[0]!.detail).toMatch(/^play/)
})

test('a server that the agent has begun lives on, until somebody ends it', async () => {
  const { place, service, start } = await createWorld()
  const engine = await start()
  const page = join(place.folder, 'port')
  // Port 0 lets the system choose a free one. The server writes it to `port` only once it listens,
  // so the file tells both where it is and that it's ready.
  writeFileSync(
    join(place.folder, 'serve.mjs'),
    `import { createServer } from 'node:http'
     import { writeFileSync } from 'node:fs'
     const server = createServer((_, response) => response.end('up')).listen(0, '127.0.0.1', () => writeFileSync('port', String(server.address().port)))`,
  )
  const serve = 'call exec_shell {"command":"node serve.mjs","wait_seconds":0}'
  // A refused connection counts as down. A missing file would throw instead, so whoever waits for
  // the start checks `existsSync` first. The file outlives its server, which lets `isDown` go on
  // asking the old port.
  const isUp = () =>
    fetch(`http://127.0.0.1:${readFileSync(page, 'utf8')}`).then(
      (answer) => answer.text().then((text) => text === 'up'),
      () => false,
    )
  const isDown = async () => !(await isUp())
  async function begin() {
    // The port of the server before would otherwise be taken for the new one. `force` lets the
    // first round pass, when there is no such file yet.
    rmSync(page, { force: true })
    const thread = await engine.begin(place.folder)
    const turn = await run(engine, thread, `play\n${serve}\nthen\nsay It runs.`)
    await until('the server is up', () => existsSync(page) && isUp())
    return { thread, row: turn.own.find(({ kind }) => kind === 'command_execution')! }
  }

  const { thread, row } = await begin()
  expect(row).toMatchObject({ status: 'completed', metadata: { left_running: true } })
  const { jobs } = await engine.request<{ jobs: Job[] }>('GET', `/v1/threads/${thread}/jobs`)
  expect(jobs).toMatchObject([
    { job_id: row.id, command: 'node serve.mjs', status: 'Running', owner: 'agent', here: true },
  ])
  // The agent calls the command by its number in the conversation, while the route for the
  // person's side, used below, takes the id of the item.
  const looks = 'call exec_shell_wait {"command":1,"wait_seconds":0}'
  await run(engine, thread, `play\n${looks}\nthen\nsay It still does.`)
  expect(service.asked().at(-1)!.heard!.said.at(-1)!.text).toMatch(/^Command 1 is still running/)
  expect(await isUp()).toBe(true)
  await engine.request('POST', `/v1/threads/${thread}/jobs/${row.id}/kill`)
  await until('it has ended', isDown)
  // The model took no part in the ending, so the next request has to tell it. The whole of what it
  // heard is searched, as the note may stand in any message.
  await run(engine, thread, 'Does it run?')
  expect(JSON.stringify(service.asked().at(-1)!.heard)).toContain('this has ended since: node serve.mjs (stopped)')

  const deleted = await begin()
  await engine.request('DELETE', `/v1/threads/${deleted.thread}`)
  await until('it has ended with its conversation', isDown)

  rmSync(page)
  const stopped = await engine.begin(place.folder)
  // `silent` keeps the turn open, so that there is a reply to interrupt. `run` would wait for its
  // end, hence `say`, which answers the id of the turn.
  const turn = await engine.say(stopped, `play\n${serve}\nthen\nsilent`)
  await until('the server is up', () => existsSync(page) && isUp())
  await engine.request('POST', `/v1/threads/${stopped}/turns/${turn}/interrupt`)
  await until('it has ended with its reply', isDown)

  await begin()
  process.kill(engine.pid, 'SIGTERM')
  await until('it has ended with the Engine', isDown)
})

test('a revoked key fails the turn, lies nowhere, and the next message goes on with a new one', async () => {
  const key = 'sk-revoked-key-0123456789'
  const { place, service, start } = await createWorld({ key, formats: ['messages'] })
  const engine = await start()
  const keep = (key: string) =>
    engine.request('PUT', '/v1/providers/messages/key', { key, scope: 'session' }).then(() => true)
  // `catch(String)` turns the expected refusal into text for the pattern. An accepted key would
  // give a value that doesn't match.
  expect(await engine.request('POST', '/v1/providers/messages/key/check', { key: 'wrong' }).catch(String)).toMatch(
    /422/,
  )
  await keep(key)
  const thread = await engine.begin(place.folder)
  expect((await run(engine, thread, 'play\nsay Hello.')).replies).toEqual(['Hello.'])
  service.revoke('another-key')
  const refused = await run(engine, thread, 'Are you there?')
  expect(refused).toMatchObject({ status: 'failed', error: expect.stringMatching(/^Authentication failed/) })
  const keyState = async () => {
    const { providers } = await engine.request<{ providers: EngineProvider[] }>('GET', '/v1/providers')
    return providers.find(({ id }) => id === 'messages')?.credentialState
  }
  // Whoever says something to a cloud computer is asked for a key only where one is missing.
  await expect.poll(keyState).toBe('missing')
  await keep('another-key')
  await run(engine, thread, 'And now?')
  // The message that was refused isn't lost: it reaches the service with the next one, joined by a
  // line break.
  expect(
    service
      .asked()
      .at(-1)!
      .heard!.said.map(({ text }) => text)
      .join(),
  ).toContain('Are you there?\nAnd now?')
  const files = readdirSync(place.root, { recursive: true, withFileTypes: true }).filter((file) => file.isFile())
  // Guards the loop below, which would pass without looking at anything if the folder were empty
  // or the wrong one.
  expect(files.length).toBeGreaterThan(3)
  for (const { parentPath, name } of files) {
    expect(readFileSync(join(parentPath, name)).includes(key), name).toBe(false)
  }
})

test('an Engine killed at any moment of its work leaves a conversation that goes on', async () => {
  const { place, service, start } = await createWorld()
  const file = join(place.folder, 'notes.txt')
  // Round 0 writes entry 1 and round 19 writes entry 20, so 21 contents are possible. They are
  // long and end in a different number, so a file that was written halfway equals none of them.
  const contents = ['One\n', ...Array.from({ length: 20 }, (_, at) => `${'x'.repeat(20_000)}${at}\n`)]
  let engine = await start()
  const thread = await engine.begin(place.folder)
  for (let round = 0; round < 20; round++) {
    const write = `call write_file ${JSON.stringify({ path: 'notes.txt', content: contents[round + 1] })}`
    const looks = 'call read_file {"path":"notes.txt"}\ncall exec_shell {"command":"sleep 0.05; echo done"}'
    const script = `play\npace 2\nthink Let me see what is there.\nsay I look and change it.\n${looks}\nthen\n${write}\nthen\nsay Changed, as you wanted it to be.`
    const format = formats[round % 4]!
    await engine.request('PATCH', `/v1/threads/${thread}`, { model: 'stand-in', model_provider: format })
    const asked = service.asked().length
    await engine.say(thread, script)
    // A new Engine first loads what speaks to models. Most shall die later than that.
    if (round % 4) await until('the model is asked', () => service.asked().length > asked)
    // Anything from 0 to just under 600 ms. The moment stands in the message of the check below,
    // so that a failure tells when the Engine died.
    const moment = Math.random() * 600
    await pause(moment)
    // The word may come too late for the turn, and a refusal is then ignored. What counts at the
    // end is which words the thread holds as completed.
    await engine
      .request('POST', `/v1/threads/${thread}/turns/${(await engine.thread(thread)).turns.at(-1)!.id}/steer`, {
        prompt: `Word ${round}.`,
        client: 'desktop',
      })
      .catch(() => {})
    killIfThere(engine.pid)
    // The file has to be whole, with the old content or the new. It's read before the next Engine
    // starts, which could go on writing.
    expect(contents, `round ${round}, after ${moment} ms`).toContain(readFileSync(file, 'utf8'))
    engine = await start()
    await until('the turn has ended', async () => (await engine.thread(thread)).turns.at(-1)!.status !== 'in_progress')
  }
  const last = await run(engine, thread, 'play\nsay All is well.')
  expect(last).toMatchObject({ status: 'completed', replies: ['All is well.'], lines: [] })
  // A refusal here would mean that an Engine, after a kill, sent a conversation that the service
  // doesn't accept.
  expect(service.asked().filter(({ status }) => status !== 200 && status !== 0)).toEqual([])
  // Each word that was heard is known once.
  const { items } = await engine.thread(thread)
  const heard = items.filter(
    ({ kind, status, detail }) => kind === 'user_message' && status === 'completed' && /^Word/.test(detail!),
  )
  // One text may carry several messages on lines of their own, so the pattern works by line. If
  // the words of rounds 3 and 7 were heard, both lists must be "Word 3." and "Word 7.", in this
  // order and without repeats.
  const known = service
    .asked()
    .at(-1)!
    .heard!.said.flatMap(({ who, text }) => (who === 'person' ? (text.match(/^Word \d+\.$/gm) ?? []) : []))
  expect(known).toEqual(heard.map(({ detail }) => detail))
}, 300_000)
