/** Shows in a turn what an agent program says and does, and asks the person for it. */
import type { Plan, RequestPermissionRequest, SessionUpdate, ToolCallUpdate } from '@agentclientprotocol/sdk'
import type { Clock } from '#core/clock.ts'
import type { ToolItem, Turn } from '#engine/agent/provider.ts'
import { fields } from '#engine/http/route.ts'
import { createRows } from '#engine/models/mind/rows.ts'
import { givesCommands } from '#engine/tools/deeds/change.ts'
import { cutLines, Objection, rowLimit } from '#engine/tools/deeds/deed.ts'
import { type Fence, OffLimits } from '#engine/tools/fence/fence.ts'
import { PathRefused } from '#engine/workspace/paths.ts'
import { answerFor, type Described, describe, kindOf, merged, outputOf } from './calls.ts'
import type { Listener } from './connection.ts'

export interface ShowNeeds {
  turn: Turn
  /** The program's id. */
  by: string
  fence: Fence
  clock: Clock
  allowsCommands(): boolean
}

interface Call {
  told: ToolCallUpdate
  row: Promise<ToolItem> | null
  /** When it was first told with its input; null where it was over by then. */
  toldAt: number | null
  isExpected: boolean
  /** Its row has ended. What is still told of it is nothing new, unless it asks again. */
  isOver: boolean
  /** What the row was begun with. */
  shows: string
  shownAt: number
}

/** So often the person sees what is new in an output. */
const showEvery = 500
/** A call that asks does so at once. */
const startsWithin = 100

const unfenced = 'It can do whatever you can do on this computer.'

const endOf = ({ status }: ToolCallUpdate) => (status === 'completed' || status === 'failed' ? status : null)

/** It can be told while its input is still being written. */
const hasInput = ({ rawInput }: ToolCallUpdate) => Object.keys(fields(rawInput)).length > 0

/** What some call thinking is another agent at work. */
const isHarmless = (call: ToolCallUpdate) => ['read', 'search', 'fetch'].includes(kindOf(call))

export function createShow({ turn, by, fence, clock, allowsCommands }: ShowNeeds) {
  const { root } = fence.inside
  const rows = createRows(turn, clock)
  const calls = new Map<string, Call>()
  let message: string | null = null
  let isReplying = false
  let hasReplied = false
  let tasks = ''
  let hasEnded = false

  function note(update: ToolCallUpdate, at = clock.now()): Call {
    const known = calls.get(update.toolCallId)
    const call = known ?? {
      ...{
        told: update,
        row: null,
        toldAt: null,
        isExpected: false,
        isOver: false,
        shows: '',
        shownAt: Number.NEGATIVE_INFINITY,
      },
    }
    if (!known || !hasInput(known.told)) call.toldAt = endOf(update) ? null : at
    call.told = merged(known?.told, update)
    calls.set(update.toolCallId, call)
    return call
  }

  /** The row as the call is now: nobody may decide by what it was before. */
  function rowOf(call: Call, described: Described, hasBegun = false): Promise<ToolItem> {
    const { paths: files, change: _, grantKey: __, ...start } = described
    const shows = JSON.stringify(start)
    const before = call.isOver ? null : call.row
    if (before && call.shows === shows) return before
    async function begin() {
      await rows.end()
      // Only what it is now is done: hooks hear of that alone.
      await (await before)?.end({ status: 'completed', metadata: { executed: false } })
      return turn.tool({ ...start, files, ...(hasBegun && { hasBegun: { at: call.toldAt } }) })
    }
    return Object.assign(call, { shows, isOver: false, row: begin() }).row
  }

  /** Some programs never tell that a call is at work. If it doesn't ask soon, it is. */
  function expect(call: Call) {
    if (call.isExpected || !hasInput(call.told)) return
    call.isExpected = true
    clock.after(startsWithin, () => {
      if (hasEnded || call.row) return
      // What can't be written is told by the next call of the turn itself.
      rowOf(call, describe(call.told, root, by), !isHarmless(call.told)).catch(() => {})
    })
  }

  async function follow(call: Call) {
    if (call.isOver) return
    const status = endOf(call.told)
    // Many tell only later what it is about.
    if (!status && call.told.status !== 'in_progress') return expect(call)
    const described = describe(call.told, root, by)
    const output = outputOf(call.told)
    const row = await (call.row ?? rowOf(call, described, !isHarmless(call.told)))
    if (!status) {
      if (!output || clock.elapsed() - call.shownAt < showEvery) return
      call.shownAt = clock.elapsed()
      return row.show(output.slice(-4000))
    }
    call.isOver = true
    const { change, summary, paths } = described
    const shown = cutLines(status === 'completed' && change?.diff ? change.diff : output, rowLimit)
    await row.end({
      status,
      summary,
      detail: shown.detail,
      metadata: {
        ...shown.metadata,
        ...(status === 'failed' && { is_error: true }),
        ...(change?.diff && { ...change, diff: cutLines(change.diff, rowLimit).detail }),
        external_agent: { tool_call_id: call.told.toolCallId, locations: paths.map((path) => ({ path })) },
      },
    })
  }

  async function showPlan({ entries }: Plan) {
    const todos = entries.map(({ content, status }) => ({ content, status }))
    const now = JSON.stringify(todos)
    if (now === tasks) return
    tasks = now
    await rows.end()
    const row = await turn.tool({
      kind: 'tool_call',
      name: 'todo_write',
      input: { todos },
      summary: 'Keep the list of tasks',
    })
    await row.end({ status: 'completed' })
  }

  /** How much it takes to do that without asking. Throws when it is off limits for every agent. */
  async function weigh(told: ToolCallUpdate, { paths }: Described): Promise<'read' | 'edit' | 'command' | 'network'> {
    const kind = kindOf(told)
    if (kind === 'execute' && !allowsCommands())
      throw new OffLimits('The person has switched off commands in the settings.')
    if (kind === 'fetch') return 'network'
    if (kind === 'think') return 'read'
    if (kind !== 'edit' && kind !== 'read' && kind !== 'search') return 'command'
    const isEdit = kind === 'edit'
    let isHere = paths.length > 0
    for (const path of paths) {
      try {
        const found = await fence.inside.find(path, isEdit)
        if (isEdit && [found.path, found.real.slice(root.length)].some(givesCommands)) isHere = false
      } catch (error) {
        if (!(error instanceof PathRefused) || error.why === 'closed') throw error
        isHere = false
      }
    }
    // What lies elsewhere, or isn't named, is nothing that the person has allowed with the folder.
    if (isEdit) return isHere ? 'edit' : 'command'
    return isHere ? 'read' : 'network'
  }

  return {
    async hear(update: SessionUpdate, at: number) {
      switch (update.sessionUpdate) {
        case 'agent_thought_chunk':
          if (isReplying) await rows.end()
          isReplying = false
          if (update.content.type === 'text') rows.think(update.content.text)
          return
        case 'agent_message_chunk':
          if (update.messageId && message && update.messageId !== message) await rows.end()
          message = update.messageId ?? message
          isReplying = hasReplied = true
          if (update.content.type === 'text') await rows.say(update.content.text)
          return
        case 'tool_call':
        case 'tool_call_update':
          return follow(note(update, at))
        case 'plan':
          return showPlan(update)
      }
    },

    async decide({ toolCall, options }: RequestPermissionRequest) {
      const call = note(toolCall)
      const described = describe(call.told, root, by)
      const row = await rowOf(call, described)
      const refuse = () => {
        call.isOver = true
        return answerFor(options, false)
      }
      try {
        await row.begun?.()
        const kind = await weigh(call.told, described)
        const { summary, grantKey } = described
        const description = kindOf(call.told) === 'execute' ? { description: unfenced } : {}
        const answer = await row.allowed({ kind, summary, grantKey, trusted: fence.isTrusted, ...description })
        return answer === 'yes' ? answerFor(options, true) : refuse()
      } catch (error) {
        if (!(error instanceof PathRefused || error instanceof Objection)) throw error
        const usual = error instanceof Objection ? error.message : 'off limits for agents'
        const reason = error instanceof OffLimits ? error.reason : usual
        const metadata = { is_error: true, blocked: true, reason, executed: false }
        await row.end({ status: 'failed', summary: error.message, detail: error.message, metadata })
        return refuse()
      }
    },

    /** The person has seen nothing of it but its thoughts. */
    isSilent: () => !hasReplied && !calls.size && !tasks,

    /** The program has nothing more to say. Where it has failed, calls that are still at work haven't come to their end. */
    async end(hasFailed = false) {
      hasEnded = true
      await rows.end()
      if (hasFailed) return
      for (const { row, isOver } of calls.values()) if (!isOver) await (await row)?.end({ status: 'completed' })
    },
  } satisfies Listener & { isSilent(): boolean; end(hasFailed?: boolean): Promise<void> }
}
