/*
 * Holds a caller to the rules of the responses format and answers in its events. `read` goes
 * through the input items in order, throws `Refused` for a broken rule, and returns what was said
 * along with the blocks to count. `speak` gives the voice for one answer, which builds one output
 * item at a time and gathers the finished ones for the closing event. Ids tie the two together:
 * words and calls that follow a thought carry its id in their own, and `checkCompanion` later
 * demands that thought back.
 */
import { randomUUID } from 'node:crypto'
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

function read(body: Json) {
  const input: Json[] = body.input ?? []
  if (!input.length) throw new Refused("Missing required parameter: 'input'.")
  checkTools((body.tools ?? []).map((tool: Json) => tool.name))
  const said: Said[] = []
  const say = (who: Said['who'], content: unknown, calls: string[] = []) =>
    said.push({ who, text: textOf(content), calls, images: imagesIn(content) })
  const called = new Set<string>()
  const answered = new Set<string>()
  for (const [at, item] of input.entries()) {
    if (item.type === 'item_reference') {
      throw new Refused(`Item with id '${item.id}' not found. Items are not persisted when \`store\` is set to false.`)
    } else if (item.type === 'reasoning') {
      // A thought is judged together with the item right after it; for the last item that is
      // undefined, which is refused.
      checkThought(item, input[at + 1])
    } else if (item.type === 'function_call') {
      if (called.has(item.call_id)) throw new Refused(`Duplicate item found with id ${item.call_id}.`)
      checkName(item.name)
      // The result is dropped: this is here to throw when the arguments aren't JSON.
      JSON.parse(item.arguments)
      called.add(item.call_id)
      // Each call is an entry of its own without words, even when several were made together.
      say('model', '', [item.call_id])
    } else if (item.type === 'function_call_output') {
      // `called` fills up as the loop goes, so an output listed ahead of its call is refused as
      // well.
      if (!called.has(item.call_id)) {
        throw new Refused(`No tool call found for function call output with call_id ${item.call_id}.`)
      }
      answered.add(item.call_id)
      say('tool', item.output)
    } else say(({ user: 'person', assistant: 'model' } as const)[item.role as 'user'] ?? 'system', item.content)
    checkCompanion(item, input)
  }
  // This has to wait for the end of the loop, as several calls may come before their outputs.
  for (const id of called) if (!answered.has(id)) throw new Refused(`No tool output found for function call ${id}.`)
  const blocks = [...(body.tools ?? []), ...input].map((one) => JSON.stringify(one))
  // Nothing in this format's input is read as a cache mark, hence null instead of a list.
  return { model: body.model, said, blocks, marks: null }
}

function checkThought({ id, encrypted_content, summary }: Json, next?: Json) {
  // Must match what `sealed` in `speak` writes, prefix included. Since it is computed from the
  // summary, a changed summary is refused.
  if (encrypted_content !== `sealed:${seal(textOf(summary))}`) {
    throw new Refused(`The encrypted content for item ${id} could not be verified.`)
  }
  // A call or words of the assistant may follow a thought; a user's message or a tool's output may
  // not.
  if (!next || next.role === 'user' || next.type === 'function_call_output') {
    throw new Refused(`Item '${id}' of type 'reasoning' was provided without its required following item.`)
  }
}

/** What was said or called after a thought isn't taken without it, if it comes under its own id. */
function checkCompanion({ id, type }: Json, input: Json[]) {
  // From `msg_after_rs_12ab_99ff` this takes `rs_12ab`. An id without `_after_`, or none at all,
  // gives undefined and asks for nothing.
  const thought = /^(?:msg|fc)_after_(rs_\w+?)_/.exec(id ?? '')?.[1]
  if (thought && !input.some((one) => one.id === thought)) {
    throw new Refused(
      `Item '${id}' of type '${type}' was provided without its required 'reasoning' item: '${thought}'.`,
    )
  }
}

/**
 * The hyphens have to go: `\w` in `checkCompanion` doesn't match them, and the id of the thought
 * would not be found.
 */
const newId = () => randomUUID().replaceAll('-', '')

export const responses: Format = {
  read,
  speak(write, model, count, body) {
    /** Thoughts come back sealed only to who asked for that. */
    const sealed = (text: string) =>
      body.include?.includes('reasoning.encrypted_content') ? { encrypted_content: `sealed:${seal(text)}` } : {}
    // Counts every event of the answer from 0, so all of them have to go through `tell`.
    let number = 0
    const tell = (type: string, more: object) => write(event({ type, sequence_number: number++, ...more }, type))
    const answer = { id: 'resp_1', object: 'response', created_at: 1, model, status: 'in_progress', output: [] }
    // Holds finished items only, so its length is the index of the item being written.
    const output: object[] = []
    let lastThought = ''
    // Without an earlier thought the middle part is empty. After one, all further words and calls
    // name it until the next thought begins.
    const idFor = (kind: 'msg' | 'fc') => `${kind}_${lastThought && `after_${lastThought}_`}${newId()}`
    /** What is being written: a thought or words. */
    let open: { id: string; kind: 'thought' | 'words'; text: string } | null = null

    const at = (id: string) => ({ item_id: id, output_index: output.length })
    const add = (item: object) => tell('response.output_item.added', { output_index: output.length, item })
    // The event goes out before the push, because the push moves `output.length` on to the next
    // item.
    const finish = (item: object) => {
      tell('response.output_item.done', { output_index: output.length, item })
      output.push(item)
    }

    // Ends from the inside out: the text, the part around it, then the item, which `finish` puts
    // into `output`.
    function close() {
      if (!open) return
      const { id, kind, text } = open
      open = null
      if (kind === 'thought') {
        const part = { type: 'summary_text', text }
        tell('response.reasoning_summary_text.done', { ...at(id), summary_index: 0, text })
        tell('response.reasoning_summary_part.done', { ...at(id), summary_index: 0, part })
        return finish({ type: 'reasoning', id, summary: [part], ...sealed(text) })
      }
      const part = { type: 'output_text', text, annotations: [], logprobs: [] }
      tell('response.output_text.done', { ...at(id), content_index: 0, text, logprobs: [] })
      tell('response.content_part.done', { ...at(id), content_index: 0, part })
      finish({ type: 'message', id, status: 'completed', role: 'assistant', content: [part] })
    }

    // Only a change of kind starts a new item, so pieces in a row grow one text, which `close`
    // sends again as a whole.
    function write_(kind: 'thought' | 'words', delta: string) {
      if (open?.kind !== kind) {
        close()
        if (kind === 'thought') {
          // Set before anything else is written, so that what comes after this thought gets its id
          // from `idFor`.
          lastThought = `rs_${newId()}`
          open = { id: lastThought, kind, text: '' }
          const part = { type: 'summary_text', text: '' }
          add({ type: 'reasoning', id: open.id, summary: [], ...sealed('') })
          tell('response.reasoning_summary_part.added', { ...at(open.id), summary_index: 0, part })
        } else {
          open = { id: idFor('msg'), kind, text: '' }
          const part = { type: 'output_text', text: '', annotations: [] }
          add({ type: 'message', id: open.id, status: 'in_progress', role: 'assistant', content: [] })
          tell('response.content_part.added', { ...at(open.id), content_index: 0, part })
        }
      }
      open.text += delta
      if (kind === 'thought') tell('response.reasoning_summary_text.delta', { ...at(open.id), summary_index: 0, delta })
      else tell('response.output_text.delta', { ...at(open.id), content_index: 0, delta, logprobs: [] })
    }

    return {
      begin() {
        tell('response.created', { response: answer })
        tell('response.in_progress', { response: answer })
      },
      // Without being asked for a summary it thinks in silence.
      think: (piece) => (body.reasoning?.summary ? write_('thought', piece) : undefined),
      say: (piece) => write_('words', piece),
      call(call_id, name, pieces, ended) {
        close()
        const item = { type: 'function_call', id: idFor('fc'), call_id, name, arguments: '', status: 'in_progress' }
        add(item)
        for (const delta of pieces) tell('response.function_call_arguments.delta', { ...at(item.id), delta })
        // A call cut short keeps the pieces it got and its place in `output`, but is `incomplete`
        // and gets no `arguments.done`. `{"path":"a.txt"}` comes in pieces of 12 and 4 characters;
        // cut short, only `{"path":"a.t` is left.
        const whole = { ...item, arguments: pieces.join(''), status: ended ? 'completed' : 'incomplete' }
        if (ended) tell('response.function_call_arguments.done', { ...at(item.id), arguments: whole.arguments })
        finish(whole)
      },
      fail: () =>
        tell('error', {
          code: 'server_error',
          message: 'The server had an error while processing your request.',
          param: null,
        }),
      // `close` comes first so that the last words or thought are in `output` when the final event
      // lists it.
      end(why, tokens) {
        close()
        // Cached tokens stay part of `input_tokens` here, unlike in the messages format: 100 in,
        // 60 of them cached, and 20 out make 100 and a total of 120.
        const usage = {
          input_tokens: count.input,
          input_tokens_details: { cached_tokens: count.cached },
          output_tokens: tokens.output,
          output_tokens_details: { reasoning_tokens: tokens.thought },
          total_tokens: count.input + tokens.output,
        }
        // `done` and `calls` have no entry, so they give undefined and the answer counts as
        // completed.
        const reason = { length: 'max_output_tokens', filter: 'content_filter' }[why as 'length']
        if (reason) {
          const incomplete_details = { reason }
          const response = { ...answer, status: 'incomplete', incomplete_details, output, usage }
          tell('response.incomplete', { response })
        } else tell('response.completed', { response: { ...answer, status: 'completed', output, usage } })
      },
    }
  },
}
