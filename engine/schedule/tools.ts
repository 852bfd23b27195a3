/** What the agent has of routines: a tool that makes one, and what a run has to know. */
import { longestInstructions, longestRoutineName, type ProposedRoutine, routineTool } from '#core/engine/automations.ts'
import { z } from '#core/schema.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { deed, done } from '#engine/tools/deeds/deed.ts'
import { defineTool, tell } from '#engine/tools/model/define.ts'
import type { MoreTools } from '#engine/tools/tool.ts'
import { localTime } from './overview.ts'
import type { Schedule } from './schedule.ts'

/** `schedule`: what the Engine has made of it by the time that a turn runs. */
export function createRoutineTools(schedule: () => Pick<Schedule, 'propose'>): MoreTools {
  const make = defineTool({
    name: routineTool,
    description:
      'Makes a routine: instructions that the agent carries out by itself, again and again or once at a later time. The person sees it first, and decides. It runs in this folder, reads and asks, but has no commands.',
    input: z.object({
      name: z.string().trim().min(1).max(longestRoutineName).describe('A few words'),
      instructions: z
        .string()
        .trim()
        .min(1)
        .max(longestInstructions)
        .describe(
          'What to do each time, for somebody who knows nothing of this conversation, in the person’s language',
        ),
      schedule: z
        .string()
        .describe(
          'An RRULE by the clock of this computer, such as FREQ=WEEKLY;BYDAY=FR;BYHOUR=16;BYMINUTE=0 or FREQ=HOURLY;INTERVAL=2. For a single time FREQ=ONCE;AT=2026-03-02T09:00',
        ),
      goes_on_here: z
        .boolean()
        .default(false)
        .describe('Each run goes on in this conversation. Otherwise each has a new one'),
    }),
    async run({ name, instructions: prompt, schedule: rrule, goes_on_here: isHere }, { turn, id }) {
      if (turn.workspace === null) throw new Error('A routine works in a folder, and this conversation has none.')
      const destination_thread_id = isHere ? turn.threadId : null
      const { add, routine } = await schedule().propose({
        ...{ name, prompt, rrule, folder: turn.workspace },
        ...(isHere && { destination_thread_id: turn.threadId }),
      })
      const input: ProposedRoutine = {
        name,
        prompt,
        rrule: routine.rrule,
        workspace: routine.folder,
        destination_thread_id,
      }
      const call = { kind: 'tool_call', name: routineTool, input, summary: `Make the routine “${name}”` } as const
      const outcome = await deed({ turn, callId: id }, call, async (row) => {
        const answer = await row.allowed({
          ...{ kind: 'network', summary: call.summary, makesNoRule: true },
          // Whatever else may be done here, and whatever was allowed before: this one hasn't been seen yet.
          ...{ grantKey: `make ${routine.id}`, trusted: false },
        })
        if (answer !== 'yes') return { how: answer }
        await add()
        await row.end({ status: 'completed' })
        return done(routine.next_run_at)
      })
      return tell(outcome, (next) => `It is made. It runs next on ${localTime(next!)}.`)
    },
  })
  return { toolsFor: async () => [make] }
}

export function createRunTools(schedule: () => Pick<Schedule, 'runOf' | 'overview'>): MoreTools {
  return {
    toolsFor: async () => schedule().overview,
    async before(turn: Turn) {
      const run = schedule().runOf(turn)
      if (!run) return []
      const last = run.last_run_at ? `It last ran on ${localTime(run.last_run_at)}.` : 'It has never run before.'
      return [
        `[This is the routine “${run.name}”, which has begun by itself. ${last} Nobody may be there: ask only what you can’t do without, and say at the end what is worth knowing, first the most important. You have no commands in it. git_history, git_changes and list_conversations tell what is new.]`,
      ]
    },
  }
}
