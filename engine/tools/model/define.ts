import { z } from '#core/schema.ts'
import type { Outcome } from '#engine/tools/deeds/deed.ts'
import { OffLimits } from '#engine/tools/fence/fence.ts'
import type { Tool, ToolCall, ToolResult } from '#engine/tools/tool.ts'
import { FileConflict } from '#engine/workspace/files.ts'
import { PathRefused } from '#engine/workspace/paths.ts'

interface Definition<Schema extends z.ZodType> {
  name: string
  description: string
  input: Schema
  looksOnly?: true
  run(input: z.infer<Schema>, call: ToolCall): Promise<ToolResult>
}

/** A tool whose input is what its schema says, or the model hears what is wrong with it. */
export function defineTool<Schema extends z.ZodType>({ input: schema, run, ...rest }: Definition<Schema>): Tool {
  return {
    ...rest,
    input: plain(z.toJSONSchema(schema, { io: 'input' })),
    async run(call) {
      const read = schema.safeParse(call.input)
      if (!read.success) return failed(`The input doesn’t fit, so nothing was done. ${z.prettifyError(read.error)}`)
      try {
        return await run(read.data, call)
      } catch (error) {
        if (call.turn.signal.aborted) throw call.turn.signal.reason
        return failed(explain(error))
      }
    },
  }
}

const taken = ['type', 'description', 'properties', 'required', 'items', 'enum']

/** Without limits and defaults: some services refuse them, and a model learns of them when it goes too far. */
export function plain(schema: object): Record<string, unknown> {
  const entries = Object.entries(schema).filter(([name]) => taken.includes(name))
  return Object.fromEntries(
    entries.map(([name, value]) => {
      if (name === 'items') return [name, plain(value)]
      if (name !== 'properties') return [name, value]
      return [name, Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, plain(inner as object)]))]
    }),
  )
}

export const failed = (text: string): ToolResult => ({ text, failed: true })

/** What the model hears of something that an agent has tried to do. */
export function tell<Result>(outcome: Outcome<Result>, ifDone: (result: Result) => string | ToolResult): ToolResult {
  if (outcome.how === 'done') {
    const said = ifDone(outcome.result)
    return typeof said === 'string' ? { text: said } : said
  }
  return failed(outcome.how === 'failed' ? explain(outcome.error) : refusals[outcome.how])
}

const refusals = {
  denied:
    'The person doesn’t allow this, so it wasn’t done. Don’t try to get the same by another way: go on without it, or ask them what they would rather have.',
  unanswered:
    'Not done, because the person has said something instead of allowing it. Read that first. If this is still right, call it again.',
  plan: 'Nobody has refused this, but the person only wants a plan for now: until they let the work begin, no file is changed and no command runs. Look around with the other tools, and end with the plan.',
}

function explain(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error)
  if (error instanceof OffLimits) return `${message} Do without it, and don’t look for another way to it.`
  if (error instanceof FileConflict) return `${message} Read it again, then decide.`
  if (error instanceof PathRefused && error.why === 'outside') {
    return 'That lies outside the folder that you work in, and tools for files stay inside. You can read it once the person has attached it, or named it with @ themselves.'
  }
  if (error instanceof PathRefused && /^not_/.test(error.why)) return `${message} Look with list_dir what there is.`
  return message
}
