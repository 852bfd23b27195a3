/** Lets hooks have their say around each call of a tool. */
import { resolve } from 'node:path'
import type { ToolEnd, ToolItem, ToolStart, Turn } from '#engine/agent/provider.ts'
import { Objection } from '#engine/tools/deeds/deed.ts'
import { createPerThread } from '#engine/tools/model/perThread.ts'
import type { MoreTools, Tool } from '#engine/tools/tool.ts'
import { categoryOf } from './events.ts'
import type { Hooks } from './hooks.ts'
import { nameOf, objectionOf } from './runHook.ts'

const mostLetters = 16_000

export function createToolHooks(hooks: Hooks) {
  /** What hooks have said in a turn, and its model hasn't read yet. A command can end after its call was answered. */
  const said = createPerThread((): string[] => [])

  /** The same turn, whose calls hooks hear of. */
  const heard = (turn: Turn): Turn =>
    Object.create(turn, { tool: { value: async (start: ToolStart) => withHooks(turn, start, await turn.tool(start)) } })

  function withHooks(turn: Turn, start: ToolStart, row: ToolItem): ToolItem {
    const { name, input } = start
    const tool = { name, category: categoryOf(name) }
    const { files = typeof input.path === 'string' ? [input.path] : [] } = start
    const about = {
      ...{ conversation: turn.threadId, folder: turn.workspace, tool: name, input },
      // Models name them from the folder or in full.
      files: turn.workspace === null ? [] : files.map((path) => resolve(turn.workspace!, path)),
    }
    let isOver = false

    async function begun() {
      const asked = await hooks.forCall(turn, 'tool_call_before', tool)
      let objection: string | null = null
      const isNo: Parameters<Hooks['run']>[2] = (hook, ran) => (objection = objectionOf(hook, ran)) !== null
      await hooks.run(asked, { event: 'tool_call_before', ...about }, isNo, turn.signal)
      if (objection !== null) throw new Objection(objection)
    }

    async function tell({ status, detail }: ToolEnd) {
      const told = await hooks.forCall(turn, 'tool_call_after', tool)
      const result = { result: detail ?? '', ...(status === 'failed' && { failed: true }) }
      await hooks.run(
        told,
        { event: 'tool_call_after', ...about, ...result },
        (hook, ran) => {
          const problem = objectionOf(hook, ran)
          const words = [ran.output, problem && ran.how === 'exit' ? ran.errors : problem].filter(Boolean).join('\n')
          if (words) said(turn.turnId).push(`[The hook ${nameOf(hook)} says: ${words.slice(0, mostLetters)}]`)
          return false
        },
        turn.signal,
      )
      return told.length > 0
    }

    const done: NonNullable<ToolItem['done']> = async (result) => {
      if (isOver || result.metadata?.executed === false) return false
      isOver = true
      // Also when the person stops it here, what the call has written must be kept.
      return tell(result).catch(() => true)
    }

    return {
      ...row,
      begun,
      done,
      async end(result) {
        await done(result)
        await row.end(result)
      },
    }
  }

  return {
    heard,
    around: (tool: Tool): Tool => ({
      ...tool,
      async run(call) {
        const result = await tool.run({ ...call, turn: heard(call.turn) })
        const words = said(call.turn.turnId).splice(0)
        return words.length ? { ...result, text: [result.text, ...words].join('\n\n') } : result
      },
    }),
  }
}

/** What hooks have to do with a turn beside its calls. */
export const createTurnHooks = (hooks: Hooks): MoreTools => ({
  toolsFor: async () => [],
  async before(turn) {
    await hooks.settle(turn)
    return []
  },
  condenses({ threadId: thread, workspace: folder, isPlanning }) {
    hooks.listening.tell('pre_compact', () => ({ thread, folder, mode: isPlanning() ? 'plan' : 'agent' }))
  },
})
