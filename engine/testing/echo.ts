import { setTimeout as wait } from 'node:timers/promises'
import type { Provider, Turn } from '#engine/agent/provider.ts'
import { spoken } from '#engine/agent/said.ts'

/**
 * Thinks nothing and does what a test tells it, a word a line:
 *
 *   say TEXT        streams the text word by word        count N MS    says N numbers, one every MS milliseconds
 *   approve KEY     asks to run a command                 edit, read    the same for an edit, or for reading
 *   use KEY         does what is always allowed where the tool comes from
 *   ask             asks a question                       steers MS     repeats what it hears for so long
 *   fail TEXT       throws                                hang          waits for the stop
 *   todo TASKS      writes its list, a task a word        quote JSON    streams the text in it, lines and all
 *   dictate MS JSON the same as quote, a word every MS milliseconds
 *   show WORDS      shows one after the other as what a command has written
 *   work WORDS      the same, and then the command goes on until the stop
 *   recall          says what the person has said before  get URL       says what is there
 *   picture DATA    returns pictures, each in base64      name TEXT     names the conversation so once it is asked for one
 *   told            says what it was told before all else
 */
export const echo: Provider = {
  id: 'echo',
  name: 'Echo',
  credentials: 'no_auth',
  models: [{ id: 'echo-1', name: 'Echo' }],
  async run(turn) {
    const count = () => turn.usage({ output_tokens: 12 })
    try {
      for (const line of turn.prompt.split('\n')) {
        const [word = '', ...rest] = line.split(' ')
        const deed = deeds[word]
        if (deed) await deed(turn, rest)
        else await say(turn, `You said: ${line}`)
      }
    } catch (error) {
      if (turn.signal.aborted) await count()
      throw error
    }
    await count()
  },
  async nameFor({ prompt }, { besides }) {
    const [, name] = /^name (.+)$/m.exec(prompt) ?? []
    return name ? { title: [name, besides].filter(Boolean).join(', not '), usage: { output_tokens: 3 } } : null
  },
}

async function say(turn: Turn, text: string, pause = 0) {
  const reply = turn.reply()
  for (const piece of text.split(/(?<= )/)) {
    await reply.write(piece)
    if (pause) await wait(pause, undefined, { signal: turn.signal })
  }
  await reply.end()
}

async function call(turn: Turn, kind: 'read' | 'edit' | 'command', grantKey: string, isAllowed = false) {
  const tool = await turn.tool({
    kind: kind === 'command' ? 'command_execution' : 'tool_call',
    name: kind === 'command' ? 'exec_shell' : `${kind}_file`,
    input: { command: grantKey },
    summary: `Run ${grantKey}`,
  })
  const answer = await tool.allowed({ kind, summary: `Run ${grantKey}`, grantKey, trusted: true, isAllowed })
  if (answer !== 'yes') return say(turn, 'Not allowed.')
  await tool.end({ status: 'completed', detail: `ran ${grantKey}`, metadata: { exit_code: 0 } })
}

const deeds: Record<string, (turn: Turn, words: string[]) => Promise<void>> = {
  say: (turn, words) => say(turn, words.join(' ')),
  recall: (turn) => {
    const said = turn.history().filter(({ kind }) => kind === 'user_message')
    return say(turn, said.map(({ detail }) => detail).join(', '))
  },
  told: (turn) => say(turn, turn.instructions ?? 'Nothing.'),
  get: async (turn, [address = '']) => say(turn, await (await fetch(address)).text()),
  quote: (turn, words) => say(turn, JSON.parse(words.join(' '))),
  dictate: (turn, [pause, ...words]) => say(turn, JSON.parse(words.join(' ')), Number(pause)),
  async count(turn, [count = '10', pause = '0']) {
    const reply = turn.reply()
    for (let n = 1; n <= Number(count); n++) {
      await reply.write(`${n} `)
      if (Number(pause)) await wait(Number(pause), undefined, { signal: turn.signal })
    }
    await reply.end()
  },
  approve: (turn, words) => call(turn, 'command', words.join(' ')),
  use: (turn, words) => call(turn, 'command', words.join(' '), true),
  edit: (turn, words) => call(turn, 'edit', words.join(' ')),
  read: (turn, words) => call(turn, 'read', words.join(' ')),
  async ask(turn) {
    const answers = await turn.ask([
      { id: 'colour', question: 'Which colour?', options: [{ label: 'Red' }, { label: 'Blue' }] },
    ])
    await say(turn, answers ? `You chose ${answers.map((answer) => answer.value).join(', ')}.` : 'No answer.')
  },
  async steers(turn, [pause = '100']) {
    const until = Date.now() + Number(pause)
    while (Date.now() < until) {
      for (const said of turn.takeSteers()) await say(turn, `Heard: ${spoken(said)}`)
      await wait(5, undefined, { signal: turn.signal })
    }
  },
  async todo(turn, tasks) {
    const todos = tasks.map((content) => ({ content, status: 'pending' }))
    const tool = await turn.tool({ kind: 'tool_call', name: 'todo_write', input: { todos }, summary: 'Plan' })
    await tool.end({ status: 'completed' })
  },
  async show(turn, words) {
    const tool = await turn.tool({ kind: 'command_execution', name: 'exec_shell', input: {}, summary: 'Run' })
    for (const word of words) await tool.show(word)
    await tool.end({ status: 'completed', detail: words.join(' ') })
  },
  async work(turn, words) {
    const input = { command: words.join(' ') }
    const tool = await turn.tool({ kind: 'command_execution', name: 'exec_shell', input, summary: 'Run' })
    for (const word of words) await tool.show(word)
    await deeds.hang!(turn, [])
  },
  name: (turn) => say(turn, 'Yes.'),
  async picture(turn, all) {
    const tool = await turn.tool({ kind: 'tool_call', name: 'look', input: {}, summary: 'Look' })
    await tool.end({ status: 'completed', images: all.map((dataBase64) => ({ mime: 'image/png', dataBase64 })) })
  },
  async fail(_turn, words) {
    throw new Error(words.join(' '))
  },
  hang: (turn) => wait(3_600_000, undefined, { signal: turn.signal }),
}
