/** Does what the model has called for. */
import type { LanguageModelV3ToolResultPart } from '@ai-sdk/provider'
import type { Turn } from '#engine/agent/provider.ts'
import type { Tool, ToolResult } from '#engine/tools/tool.ts'
import { type MemoryOfTurn, resultOf } from './entries.ts'
import type { Call } from './request.ts'
import { noJson, noTool, notBegun } from './words.ts'

export interface CallNeeds {
  turn: Turn
  tools: readonly Tool[]
  memory: MemoryOfTurn
}

/** Those that only look run side by side. All others go in turn, and what came of one is kept before the next begins. */
export async function answerCalls(calls: readonly Call[], { turn, tools, memory }: CallNeeds) {
  const find = (name: string) => tools.find((tool) => tool.name === name)
  const looks = (call: Call | undefined) => call !== undefined && find(call.name)?.looksOnly === true
  async function answer(call: Call): Promise<ToolResult> {
    const tool = find(call.name)
    if (!tool)
      return failed(
        noTool(
          call.name,
          tools.map(({ name }) => name),
        ),
      )
    if (call.input === undefined) return failed(noJson)
    // They may not want this any more, or would be asked about it before they are heard.
    if (!tool.looksOnly && turn.hasSteers()) return { text: notBegun }
    return tool.run({ id: call.id, input: call.input, turn })
  }

  for (let at = 0; at < calls.length; ) {
    let end = at + 1
    if (looks(calls[at])) while (looks(calls[end])) end++
    const results = calls.slice(at, end).map(async (call) => {
      const output = outputOf(await answer(call))
      return resultOf({ toolCallId: call.id, toolName: call.name }, output)
    })
    await memory.add(...(await Promise.all(results)))
    at = end
  }
}

const failed = (text: string): ToolResult => ({ text, failed: true })

function outputOf({ text, images = [], failed }: ToolResult): LanguageModelV3ToolResultPart['output'] {
  if (failed) return { type: 'error-text', value: text }
  if (!images.length) return { type: 'text', value: text }
  return {
    type: 'content',
    value: [
      { type: 'text', text },
      ...images.map(({ mime, dataBase64 }) => ({ type: 'image-data' as const, mediaType: mime, data: dataBase64 })),
    ],
  }
}
