/*
 * Holds a caller to the rules of the messages format and answers in its events. `read` throws
 * `Refused` for a broken rule, else gives two views of the request: `said`, from which service.ts
 * finds what to play, and `blocks` with `marks` for its count of tokens. `speak` gives the voice
 * for one answer, which keeps track of the block being written: `begin` comes first, then
 * thoughts, words and calls, then `end` or `fail`. Both halves share `seal`: `close` signs a
 * thought, and `checkPart` takes it back only with that signature.
 */
import {
  checkName,
  checkTools,
  event,
  type Format,
  imagesIn,
  type Json,
  Refused,
  type Said,
  seal,
  textOf,
} from './format.ts'

const efforts = ['low', 'medium', 'high', 'xhigh', 'max']

function read(body: Json) {
  if (!body.max_tokens) throw new Refused('max_tokens: Field required')
  const { thinking, output_config: { effort = 'low' } = {} } = body
  if (!efforts.includes(effort)) throw new Refused(`output_config.effort: Input should be ${efforts.join(', ')}`)
  // A missing budget fails as well, since undefined compares false. With `max_tokens` 2000,
  // budgets from 1024 to 1999 pass.
  if (thinking?.type === 'enabled' && !(thinking.budget_tokens >= 1024 && thinking.budget_tokens < body.max_tokens)) {
    throw new Refused('`max_tokens` must be greater than `thinking.budget_tokens`, and that at least 1024')
  }
  checkTools((body.tools ?? []).map((tool: Json) => tool.name))

  const blocks: string[] = []
  const marks: number[] = []
  /** A mark is no part of what it marks. */
  const add = ({ cache_control, ...block }: Json, role: string) => {
    // The role goes in front so that the same words from user and assistant make different blocks.
    blocks.push(role + JSON.stringify(block))
    // Taken after the push, a mark counts the blocks up to and including its own: `cache_control`
    // on the third block gives 3.
    if (cache_control) marks.push(blocks.length)
  }
  // The order counts: with tools ahead of the system prompt, a change to the prompt leaves the
  // blocks before it as they were.
  for (const tool of body.tools ?? []) add(tool, 'tool')
  const system = partsOf(body.system ?? [])
  for (const block of system) add(block, 'system')
  // Who changes these loses what was remembered of the messages, but not of the tools.
  blocks.push(JSON.stringify([body.tool_choice, thinking]))

  // This entry is there even without a system prompt; service.ts looks at the first entry to tell
  // a request for a name.
  const said: Said[] = [{ who: 'system', text: textOf(system), calls: [], images: 0 }]
  const messages: { role: string; content: Json[] }[] = (body.messages ?? []).map(({ role, content }: Json) => ({
    role,
    content: partsOf(content),
  }))
  if (messages[0]?.role !== 'user') throw new Refused('messages: first message must use the "user" role')
  if (messages.at(-1)?.role !== 'user') {
    throw new Refused(
      'This model does not support assistant message prefill. The conversation must end with a user message.',
    )
  }
  const used = new Set<string>()
  let open: string[] = []
  for (const [at, { role, content }] of messages.entries()) {
    // `open` still holds the calls of the message before. It is replaced further down, so this
    // check has to come first.
    checkResults(open, content, at)
    for (const part of content) {
      add(part, role)
      checkPart(part, `messages.${at}.content`)
    }
    // Results become entries of their own, ahead of words in the same message. After a model's
    // entry, tool, tool, person moves the script on by one part, because `actsFor` counts only the
    // entry right after the model's.
    for (const { content: result } of content.filter(({ type }) => type === 'tool_result')) {
      said.push({ who: 'tool', text: textOf(result), calls: [], images: imagesIn(result) })
    }
    const calls = content.filter(({ type }) => type === 'tool_use')
    open = calls.map(({ id }) => id)
    for (const { id, name, input } of calls) {
      checkName(name)
      if (!/^[a-zA-Z0-9_-]+$/.test(id)) throw new Refused(`tool_use.id: String should match pattern '^[a-zA-Z0-9_-]+$'`)
      if (used.has(id)) throw new Refused('messages: `tool_use` ids must be unique')
      if (typeof input !== 'object') throw new Refused('tool_use.input: Input should be a valid dictionary')
      used.add(id)
    }
    const words = content.filter(({ type }) => type === 'text' || type === 'image')
    // A message with only results adds nothing here; one with only calls still adds an entry,
    // which carries their ids.
    if (words.length || open.length) {
      const who = role === 'user' ? 'person' : 'model'
      said.push({ who, text: textOf(words), calls: open, images: imagesIn(words) })
    }
  }
  checkLastThought(messages, thinking)
  if (marks.length > 4)
    throw new Refused(`A maximum of 4 blocks with cache_control may be provided. Found ${marks.length}.`)
  return { model: body.model, said, blocks, marks }
}

const partsOf = (content: string | Json[]): Json[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : content

function checkResults(open: string[], content: Json[], at: number) {
  const results = content.filter(({ type }) => type === 'tool_result').map((part) => part.tool_use_id)
  const missing = open.filter((id) => !results.includes(id))
  // With n results, the first n parts must be those results: result, text, result is refused
  // although no id is missing.
  const comeFirst = content.slice(0, results.length).every(({ type }) => type === 'tool_result')
  if (missing.length || (open.length && !comeFirst)) {
    throw new Refused(
      `messages.${at - 1}: \`tool_use\` ids were found without \`tool_result\` blocks immediately after: ${missing.join(', ')}. Each \`tool_use\` block must have a corresponding \`tool_result\` block in the next message.`,
    )
  }
  // Only calls of the message directly before count, so a result that comes a turn late is refused
  // here.
  const stray = results.filter((id) => !open.includes(id))
  if (stray.length) throw new Refused(`messages.${at}: unexpected \`tool_use_id\` found in \`tool_result\`: ${stray}`)
}

function checkPart(part: Json, place: string) {
  if (part.type === 'text' && !part.text.trim()) throw new Refused('messages: text content blocks must be non-empty')
  // The signature depends on the text, so a thought that was changed on its way back no longer
  // fits it.
  if (part.type === 'thinking' && part.signature !== seal(part.thinking)) {
    throw new Refused(`${place}: Invalid \`signature\` in \`thinking\` block`)
  }
  if (part.type === 'thinking' && part.cache_control) throw new Refused(`${place}: thinking can't be cached`)
}

/** While tools are at work, the thought that called them has to be there. */
function checkLastThought(messages: { role: string; content: Json[] }[], thinking?: Json) {
  const last = messages.findLast(({ role }) => role === 'assistant')?.content ?? []
  // `read` has already refused an empty list, so there is a last message. Once it brings no
  // results, the thought may be left out.
  const goesOn = messages.at(-1)!.content.some(({ type }) => type === 'tool_result')
  if (thinking?.type !== 'enabled' || !goesOn || last[0]?.type === 'thinking') return
  throw new Refused(
    'Expected `thinking` or `redacted_thinking`, but found `tool_use`. When `thinking` is enabled, a final `assistant` message must start with a thinking block.',
  )
}

export const messages: Format = {
  read,
  speak(write, model, count, body) {
    const tell = (type: string, more: object = {}) => write(event({ type, ...more }, type))
    let index = -1
    let open: 'thinking' | 'text' | null = null
    let thought = ''
    // The three input counts don't overlap here: of 100 tokens with 60 cached and 30 written,
    // `input_tokens` is 10.
    const input_tokens = count.input - count.cached - count.written
    const cache = { cache_creation_input_tokens: count.written, cache_read_input_tokens: count.cached }

    // Does nothing when no block is open, so `call` and `end` can call it freely. A thought's
    // signature has to go out before its block stops.
    function close() {
      if (!open) return
      if (open === 'thinking')
        tell('content_block_delta', { index, delta: { type: 'signature_delta', signature: seal(thought) } })
      tell('content_block_stop', { index })
      open = null
    }
    // Pieces of one kind in a row share a block; a change of kind closes it and starts the next
    // index.
    function add(kind: 'thinking' | 'text', piece: string) {
      if (open !== kind) {
        close()
        open = kind
        // Starts afresh for each block, or the signature would cover earlier text too.
        thought = ''
        const content_block =
          kind === 'text' ? { type: 'text', text: '' } : { type: 'thinking', thinking: '', signature: '' }
        tell('content_block_start', { index: ++index, content_block })
      }
      thought += piece
      const delta = kind === 'text' ? { type: 'text_delta', text: piece } : { type: 'thinking_delta', thinking: piece }
      tell('content_block_delta', { index, delta })
    }

    return {
      begin() {
        const message = { id: 'msg_1', type: 'message', role: 'assistant', model, content: [] }
        const usage = { input_tokens, ...cache, output_tokens: 1 }
        tell('message_start', { message: { ...message, stop_reason: null, stop_sequence: null, usage } })
        tell('ping')
      },
      // Nobody is shown a thought that they didn't ask for.
      think: (piece) => (body.thinking && body.thinking.type !== 'disabled' ? add('thinking', piece) : undefined),
      say: (piece) => add('text', piece),
      // A call's block starts and stops in here and never becomes `open`, so a later `close`
      // doesn't stop it twice.
      call(id, name, pieces) {
        close()
        tell('content_block_start', { index: ++index, content_block: { type: 'tool_use', id, name, input: {} } })
        // The empty piece in front gives even a call without pieces one delta.
        for (const partial_json of ['', ...pieces])
          tell('content_block_delta', { index, delta: { type: 'input_json_delta', partial_json } })
        tell('content_block_stop', { index })
      },
      fail: () => tell('error', { error: { type: 'overloaded_error', message: 'Overloaded' } }),
      // This `thought` is a number of tokens and hides the text of the same name. It counts
      // thoughts that `think` held back, too.
      end(why, { output, thought }) {
        close()
        const stop_reason = { done: 'end_turn', calls: 'tool_use', length: 'max_tokens', filter: 'refusal' }[why]
        const output_tokens_details = { thinking_tokens: thought }
        tell('message_delta', {
          delta: { stop_reason, stop_sequence: null },
          usage: { input_tokens, ...cache, output_tokens: output, output_tokens_details },
        })
        tell('message_stop')
      },
    }
  },
}
