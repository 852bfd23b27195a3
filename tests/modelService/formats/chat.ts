/*
 * Reads requests in the chat completions format and answers them as a stream of chunks. `read`
 * checks the messages in order, refuses what breaks the rules between tool calls and their
 * results, and turns the rest into the common form. `speak` gives a voice whose methods each write
 * events at once; the caller has to begin and end it, as the last chunk, the usage and `[DONE]`
 * come from `end`.
 */
import { checkName, checkTools, event, type Format, imagesIn, type Json, Refused, type Said, textOf } from './format.ts'

const roles = { system: 'system', developer: 'system', user: 'person', assistant: 'model', tool: 'tool' } as const

function read(body: Json) {
  const messages: Json[] = body.messages ?? []
  if (!messages.length) throw new Refused("Invalid 'messages': empty array.")
  checkTools((body.tools ?? []).map((tool: Json) => tool.function?.name))
  // Ids of calls that still wait for a result. After calls `a` and `b`, a result for `a` leaves
  // `b`; if a person speaks next, the request is refused and names `b`. A second result for `a` is
  // refused too, as it is no longer open.
  let open: string[] = []
  const said = messages.map((message, at): Said => {
    const who = roles[message.role as keyof typeof roles]
    if (!who) throw new Refused(`Invalid value: '${message.role}'. Supported values are: 'system', 'assistant', …`)
    const calls: string[] = (message.tool_calls ?? []).map((call: Json) => call.id)
    if (who === 'tool') {
      if (!open.includes(message.tool_call_id)) {
        throw new Refused("messages with role 'tool' must be a response to a preceeding message with 'tool_calls'.")
      }
      if (typeof message.content !== 'string' && imagesIn(message.content)) {
        throw new Refused(`Invalid 'messages[${at}]'. Image URLs are only allowed for messages with role 'user'.`)
      }
      open = open.filter((id) => id !== message.tool_call_id)
    } else {
      refuseOpen(open)
      open = calls
    }
    if (who === 'model' && !message.content && !calls.length) {
      throw new Refused(`Invalid value for 'content': expected a string, got null. (messages[${at}])`)
    }
    for (const call of message.tool_calls ?? []) {
      checkName(call.function.name)
      JSON.parse(call.function.arguments)
    }
    return { who, text: textOf(message.content), calls, images: imagesIn(message.content) }
  })
  // The messages may also end with calls unanswered, which no later message would bring to light.
  refuseOpen(open)
  const blocks = [...(body.tools ?? []), ...messages].map((one) => JSON.stringify(one))
  return { model: body.model, said, blocks, marks: null }
}

function refuseOpen(open: string[]) {
  if (!open.length) return
  throw new Refused(
    `An assistant message with 'tool_calls' must be followed by tool messages responding to each 'tool_call_id'. The following tool_call_ids did not have response messages: ${open.join(', ')}`,
  )
}

export const chat: Format = {
  read,
  speak(write, model, count, body) {
    const send = (more: object) =>
      write(event({ id: 'chatcmpl-1', object: 'chat.completion.chunk', created: 1, model, choices: [], ...more }))
    const tell = (delta: object, finish_reason: string | null = null) =>
      send({ choices: [{ index: 0, delta, finish_reason }] })
    // Counts the calls of this answer. The pieces of a call carry no id, so the index is what ties
    // them to their beginning.
    let calls = 0
    return {
      begin: () => tell({ role: 'assistant', content: '' }),
      think: (reasoning_content) => tell({ reasoning_content }),
      say: (content) => tell({ content }),
      call(id, name, pieces) {
        const index = calls++
        tell({ tool_calls: [{ index, id, type: 'function', function: { name, arguments: '' } }] })
        for (const piece of pieces) tell({ tool_calls: [{ index, function: { arguments: piece } }] })
      },
      fail: () =>
        write(
          event({
            error: { message: 'The server had an error while processing your request.', type: 'server_error' },
          }),
        ),
      end(why, { output, thought }) {
        tell({}, { done: 'stop', calls: 'tool_calls', length: 'length', filter: 'content_filter' }[why])
        const usage = {
          prompt_tokens: count.input,
          completion_tokens: output,
          total_tokens: count.input + output,
          prompt_tokens_details: { cached_tokens: count.cached },
          completion_tokens_details: { reasoning_tokens: thought },
        }
        // Usage comes only if it was asked for, in a chunk of its own with empty `choices`, after
        // the reason for the end and before `[DONE]`.
        if (body.stream_options?.include_usage) send({ usage })
        write(event('[DONE]'))
      },
    }
  },
}
