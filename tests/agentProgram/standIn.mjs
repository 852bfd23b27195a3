#!/usr/bin/env node
// An agent program for tests. Each line of what it is told is a thing to do: "say Hello", "run ls", "edit notes.txt Two".
import { execSync } from 'node:child_process'
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Readable, Writable } from 'node:stream'
import { setTimeout as pause } from 'node:timers/promises'
import { agent, ndJsonStream, PROTOCOL_VERSION } from '@agentclientprotocol/sdk'

/**
 * One file for each session lies here, so a resumed session can read what an earlier process was
 * told.
 */
const notes = join(process.env.HOME, '.stand-in')
/**
 * `deep` has no levels, which lets tests see an option disappear with the choice of a model.
 */
const levels = { quick: ['low', 'high'], deep: [] }
/**
 * Belongs to the process, not to a session: a choice made in one session holds for the others it
 * serves.
 */
const set = { model: 'quick', level: 'low', mode: 'code' }
let cwd = ''
let stop = new AbortController()

const select = (id, category, currentValue, values) => ({
  ...{ id, category, name: id, type: 'select', currentValue },
  options: values.map((value) => ({ value, name: value.toUpperCase() })),
})
/**
 * With `quick` this gives a model and a level, with `deep` only a model. The level chosen before
 * is kept in `set` and shows again on the way back to `quick`.
 */
const configOptions = () => [
  select('model', 'model', set.model, Object.keys(levels)),
  ...(levels[set.model].length ? [select('level', 'thought_level', set.level, levels[set.model])] : []),
]

/**
 * Serves new and resumed sessions alike. The folder is shared by the process, so the session begun
 * last decides where commands run.
 */
function begin(params, sessionId) {
  cwd = params.cwd
  const availableModes = ['code', 'plan'].map((id) => ({ id, name: id }))
  return { sessionId, configOptions: configOptions(), modes: { currentModeId: set.mode, availableModes } }
}

async function work({ sessionId, prompt }, client) {
  const heard = prompt.map(({ text }) => text).join('')
  mkdirSync(notes, { recursive: true })
  // Written before the work starts, so `heard` repeats the present prompt as well as the earlier
  // ones.
  appendFileSync(join(notes, sessionId), `${heard}\n`)
  const tell = (update) => client.notify('session/update', { sessionId, update })
  const say = (text, kind = 'message') =>
    tell({ sessionUpdate: `agent_${kind}_chunk`, content: { type: 'text', text } })

  /** Asks, then does it. `first` is what it says of it before. */
  async function use(call, deed, first = { status: 'pending', ...call }) {
    const toolCallId = `call_${Math.random()}`
    // Told before the question, so the client knows the call by its id when it is asked for
    // permission.
    await tell({ sessionUpdate: 'tool_call', toolCallId, ...first })
    const options = ['allow_always', 'allow_once', 'reject_once'].map((kind) => ({ kind, optionId: kind, name: kind }))
    const toolCall = { toolCallId, ...call }
    const { outcome } = await client.request('session/request_permission', { sessionId, toolCall, options })
    // Only `allow_once` lets the deed happen. Any other choice is reported by name, as in
    // "refused: allow_always", which shows a test what the client answered.
    const isAllowed = outcome.optionId === 'allow_once'
    const text = isAllowed ? deed() : `refused: ${outcome.optionId}`
    // What the call showed from the start, such as the diff of an edit, is sent again together
    // with the result.
    const content = [...(call.content ?? []), { type: 'content', content: { type: 'text', text } }]
    await tell({ sessionUpdate: 'tool_call_update', toolCallId, status: isAllowed ? 'completed' : 'failed', content })
    if (!isAllowed) await say(text)
  }

  // By the first word of a line, what to do with the rest of it. A line is done when the promise
  // of its deed settles.
  const deeds = {
    think: (words) => say(words, 'thought'),
    say: async (words) => {
      // Splits after each space and keeps it: "Once upon a" goes out as "Once ", "upon " and "a",
      // so the client has to join the pieces.
      for (const word of words.split(/(?<= )/)) await say(word)
    },
    settings: () => say(`${set.model} ${levels[set.model].length ? set.level : 'none'}`),
    mode: () => say(set.mode),
    heard: () => say(readFileSync(join(notes, sessionId), 'utf8')),
    async read(path) {
      let text = 'nothing'
      try {
        text = readFileSync(path, 'utf8')
      } catch {}
      await say(text)
    },
    /** A message without an end. */
    flood() {
      // Writes past the protocol straight to the output. Without a line break, a reader of JSON
      // lines never gets to the end of a message.
      const part = 'x'.repeat(1024 * 1024)
      const write = () => {
        // Writes until the buffer is full, then goes on when it has drained.
        while (process.stdout.write(part));
        process.stdout.once('drain', write)
      }
      write()
      // Never settles, so the turn stays open.
      return new Promise(() => {})
    },
    environment: () => say(JSON.stringify(process.env)),
    plan: (tasks) =>
      tell({
        sessionUpdate: 'plan',
        entries: tasks.split(', ').map((content) => ({ content, priority: 'medium', status: 'pending' })),
      }),
    run: (command) =>
      use({ title: 'Terminal', kind: 'execute', rawInput: { command } }, () => execSync(command, { cwd }).toString()),
    /** Says only with its question what it is about. */
    rush: (command) =>
      use({ title: 'Terminal', kind: 'execute', rawInput: { command } }, () => execSync(command, { cwd }).toString(), {
        status: 'in_progress',
        title: 'Terminal',
        kind: 'execute',
      }),
    edit(words) {
      // "notes.txt Two" gives the name `notes.txt` and the text `Two`; the name can't contain a
      // space.
      const [, name, newText] = /^(\S+) (.*)$/.exec(words)
      const path = join(cwd, name)
      // Null marks a file that is new. The old text is read before the question, and the file is
      // written only once that is allowed.
      const oldText = existsSync(path) ? readFileSync(path, 'utf8') : null
      const content = [{ type: 'diff', path, oldText, newText: `${newText}\n` }]
      return use({ title: `Edit ${name}`, kind: 'edit', locations: [{ path }], content }, () => {
        writeFileSync(path, `${newText}\n`)
        return 'Done'
      })
    },
    /** Asks nobody. Each of "a.txt One, b.txt Two" is a call, told of only once it is over. */
    async write(all) {
      for (const one of all.split(', ')) {
        const [, name, text] = /^(\S+) (.*)$/.exec(one)
        const path = join(cwd, name)
        // The file has changed before the client hears of the call, which arrives already
        // completed.
        writeFileSync(path, `${text}\n`)
        const call = { title: `Edit ${name}`, kind: 'edit', locations: [{ path }], status: 'completed' }
        await tell({ sessionUpdate: 'tool_call', toolCallId: `call_${Math.random()}`, ...call })
      }
    },
    /** Nor does this ask. */
    async just(command) {
      const toolCallId = `call_${Math.random()}`
      const call = { title: command, kind: 'execute', rawInput: { command } }
      await tell({ sessionUpdate: 'tool_call', toolCallId, status: 'pending', ...call })
      // Blocks the whole process until the command ends, so a cancel that comes meanwhile is not
      // heard before that.
      const content = [{ type: 'content', content: { type: 'text', text: execSync(command, { cwd }).toString() } }]
      await tell({ sessionUpdate: 'tool_call_update', toolCallId, status: 'completed', content })
    },
    /** Goes on once there is such a file. */
    async until(path) {
      while (!existsSync(path)) await pause(20)
    },
    // A cancel aborts the signal, the pause rejects, and the prompt ends as cancelled.
    wait: () => pause(600_000, null, { signal: stop.signal }),
    /** Doesn't hear a stop either. */
    ignore: () => pause(600_000),
    die: () => process.exit(3),
  }
  // Lines are done one after another. "say Hello" gives the verb `say` and the words `Hello`; an
  // empty line or an unknown verb is passed over.
  for (const line of heard.split('\n')) {
    const [, verb, words] = /^(\w+) ?(.*)$/.exec(line) ?? []
    // Asks for own properties, so a word like "toString" isn't taken for a deed.
    if (Object.hasOwn(deeds, verb)) await deeds[verb](words)
  }
}

agent({ name: 'stand-in' })
  .onRequest('initialize', () => ({
    protocolVersion: PROTOCOL_VERSION,
    agentInfo: { name: 'stand-in', version: '1.2.3' },
    agentCapabilities: { sessionCapabilities: { resume: {} } },
  }))
  .onRequest('session/new', ({ params }) => begin(params, `session-${Date.now()}-${process.pid}`))
  .onRequest('session/resume', ({ params }) => begin(params, params.sessionId))
  .onRequest('session/set_config_option', ({ params: { configId, value } }) => {
    set[configId] = value
    // Answers the whole list, because another model can add or remove the level.
    return { configOptions: configOptions() }
  })
  .onRequest('session/set_mode', ({ params }) => {
    set.mode = params.modeId
    return {}
  })
  .onNotification('session/cancel', () => stop.abort())
  .onRequest('session/prompt', async ({ params, client }) => {
    // An aborted controller stays aborted, so each prompt needs a new one.
    stop = new AbortController()
    try {
      await work(params, client)
      return { stopReason: 'end_turn' }
    } catch (error) {
      // Once a cancel was heard, any error counts as its consequence. Without one, such as when a
      // command fails, the error goes back to the client.
      if (stop.signal.aborted) return { stopReason: 'cancelled' }
      throw error
    }
  })
  .connect(ndJsonStream(Writable.toWeb(process.stdout), Readable.toWeb(process.stdin)))
