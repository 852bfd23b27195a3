/*
 * Reads requests in Gemini's format and answers them as streamed events. `read` goes through the
 * turns, matches results with calls by their number, and puts each result down as something said
 * by a tool. `speak` writes whole parts, and repeats the input's token counts in each event that
 * carries candidates. The two meet in the signature: a call goes out with a seal of its name, and
 * when it comes back with another one it is refused.
 */
import { checkName, checkTools, event, type Format, type Json, Refused, type Said, seal } from './format.ts'

function read(body: Json, path: string) {
  const contents: Json[] = body.contents ?? []
  if (!contents.length) throw new Refused('* GenerateContentRequest.contents: contents is not specified')
  checkTools(
    (body.tools ?? []).flatMap((tool: Json) => (tool.functionDeclarations ?? []).map(({ name }: Json) => name)),
  )
  const said: Said[] = [{ who: 'system', text: textIn(body.systemInstruction?.parts), calls: [], images: 0 }]
  // How many calls the turn before has made. After two calls the next turn must bring exactly two
  // results, and a turn with results but no calls before it is refused as well.
  let open = 0
  for (const [at, { role, parts }] of contents.entries()) {
    if (!parts?.length)
      throw new Refused(`* GenerateContentRequest.contents[${at}].parts: contents.parts must not be empty.`)
    const calls = parts.filter((part: Json) => part.functionCall)
    const results = parts.filter((part: Json) => part.functionResponse)
    if (results.length !== open) {
      throw new Refused(
        'Please ensure that the number of function response parts is equal to the number of function call parts of the function call turn.',
      )
    }
    open = calls.length
    for (const part of parts) checkThought(part)
    for (const { functionCall, functionResponse } of [...calls, ...results])
      checkName((functionCall ?? functionResponse).name)
    for (const { functionResponse } of results) {
      said.push({ who: 'tool', text: JSON.stringify(functionResponse.response), calls: [], images: 0 })
    }
    // Calls stay among the words, so a model's turn with nothing but calls is still put down. A
    // turn with only results or thoughts adds nothing more.
    const words = parts.filter((part: Json) => !part.functionResponse && !part.thought)
    if (!words.length) continue
    said.push({
      who: role === 'model' ? 'model' : 'person',
      text: textIn(words),
      calls: calls.map(({ functionCall }: Json) => functionCall.id),
      images: words.filter((part: Json) => part.inlineData).length,
    })
  }
  if (open) throw new Refused('Please ensure that function call turn is followed by a function response turn.')
  // An instruction that is missing becomes an empty string, since `JSON.stringify` of undefined
  // gives no text and a block has to be one.
  const blocks = [body.tools ?? [], body.systemInstruction, ...contents].map((one) => JSON.stringify(one ?? ''))
  // The model stands in the path and not in the body: `models/abc:generate` gives `abc`.
  return { model: /models\/(.+):/.exec(path)?.[1] ?? '', said, blocks, marks: null }
}

const textIn = (parts: Json[] = []) => parts.map(({ text = '' }) => text).join('\n')

function checkThought({ functionCall, thoughtSignature }: Json) {
  if (!functionCall || thoughtSignature === 'skip_thought_signature_validator') return
  if (thoughtSignature && thoughtSignature !== seal(functionCall.name)) throw new Refused('Invalid thought signature.')
}

export const google: Format = {
  read,
  speak(write, modelVersion, count, body) {
    const usageMetadata = { promptTokenCount: count.input, cachedContentTokenCount: count.cached }
    const tell = (parts: object[], more: object = {}, usage: object = {}) =>
      write(
        event({
          candidates: [{ content: { role: 'model', parts }, index: 0, ...more }],
          usageMetadata: { ...usageMetadata, ...usage },
          modelVersion,
          responseId: 'r1',
        }),
      )
    return {
      begin() {},
      // Thoughts are sent only to callers who asked for them. They are counted at the end either
      // way.
      think: (text) =>
        body.generationConfig?.thinkingConfig?.includeThoughts ? tell([{ text, thought: true }]) : undefined,
      say: (text) => tell([{ text }]),
      // It comes whole or not at all.
      call(id, name, pieces, ended) {
        if (!ended) return
        const functionCall = { id, name, args: JSON.parse(pieces.join('')) }
        tell([{ functionCall, thoughtSignature: seal(name) }])
      },
      fail: () => write(event({ error: { code: 503, message: 'The model is overloaded.', status: 'UNAVAILABLE' } })),
      end(why, { output, thought }) {
        const finishReason = { done: 'STOP', calls: 'STOP', length: 'MAX_TOKENS', filter: 'SAFETY' }[why]
        // `output` includes the thoughts. With 50 in all and 20 of them thought, 30 are the
        // candidates' and 20 the thoughts', and the total adds 50 to the input, not 70.
        const tokens = { candidatesTokenCount: output - thought, thoughtsTokenCount: thought }
        tell([{ text: '' }], { finishReason }, { ...tokens, totalTokenCount: count.input + output })
      },
    }
  },
}
