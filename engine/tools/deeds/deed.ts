/** What an agent does, each with a row that shows it. What is said about it is for whoever thinks. */
import type { Refusal, ToolItem, ToolStart, Turn } from '#engine/agent/provider.ts'
import type { Fence } from '#engine/tools/fence/fence.ts'
import { OffLimits } from '#engine/tools/fence/fence.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { between } from './cut.ts'

export interface Place {
  turn: Turn
  workspaces: Workspaces
  fence: Fence
  /** The model's own name for the call. */
  callId?: string
}

export type Outcome<Result> = { how: 'done'; result: Result } | { how: Refusal } | { how: 'failed'; error: Error }

export const done = <Result>(result: Result): Outcome<Result> => ({ how: 'done', result })

/** What a row keeps of an output. */
export const rowLimit = 64 * 1024

/** One of the person's hooks says no, and why. */
export class Objection extends Error {}

/** Begins a row and sees that it ends, whatever happens. Rejects only when the turn is over. */
export async function deed<Result>(
  { turn, callId }: Pick<Place, 'turn' | 'callId'>,
  call: ToolStart,
  work: (row: ToolItem) => Promise<Outcome<Result>>,
): Promise<Outcome<Result>> {
  const row = await turn.tool({ ...call, ...(callId === undefined ? {} : { callId }) })
  try {
    await row.begun?.()
    return await work(row)
  } catch (thrown) {
    if (turn.signal.aborted) throw turn.signal.reason
    const error = thrown instanceof Error ? thrown : new Error(String(thrown))
    const { message } = error
    await row.end({
      status: 'failed',
      summary: message,
      detail: message,
      metadata: {
        is_error: true,
        ...(error instanceof OffLimits && { blocked: true, reason: error.reason, executed: false }),
        ...(error instanceof Objection && { blocked: true, reason: message, executed: false }),
      },
    })
    return { how: 'failed', error }
  }
}

/** Whole lines up to a limit, with the mark that some are missing. */
export function cutLines(text: string, limit: number) {
  if (text.length <= limit) return { detail: text, metadata: {} }
  return {
    detail: text.slice(0, text.lastIndexOf('\n', limit) + 1 || between(text, limit)),
    metadata: { truncated: true },
  }
}

export function size(bytes: number): string {
  if (bytes < 1000) return bytes === 1 ? '1 byte' : `${bytes || 'no'} bytes`
  const [value, unit] = bytes < 1e6 ? [bytes / 1e3, 'KB'] : bytes < 1e9 ? [bytes / 1e6, 'MB'] : [bytes / 1e9, 'GB']
  return `${value < 10 ? value.toFixed(1) : Math.round(value)} ${unit}`
}
