/** What the agent has of routines: a tool that makes one, and what a run has to know. */
import { longestInstructions, longestRoutineName, type ProposedRoutine, routineTool } from '#core/engine/automations.ts'
import { z } from '#core/schema.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { deed, done, type Outcome, type Place } from '#engine/tools/deeds/deed.ts'
import { defineTool, tell } from '#engine/tools/model/define.ts'
import type { MoreTools } from '#engine/tools/tool.ts'
import type { Routine } from './kept.ts'
import { localTime } from './overview.ts'
import type { Schedule } from './schedule.ts'

/** Asks the person first. Answers when it runs next, in words. */
export async function makeRoutine(
  schedule: Pick<Schedule, 'propose'>,
  { turn, callId }: Pick<Place, 'turn' | 'callId'>,
  { isHere = false, ...given }: Pick<Routine, 'name' | 'prompt' | 'rrule'> & { isHere?: boolean },
): Promise<Outcome<string>> {
  const { workspace: folder, threadId } = turn
  const failed = (error: unknown) => ({ how: 'failed', error: error as Error }) as const
  if (folder === null) return failed(new Error('An automation works in a folder, and this conversation has none.'))
  const proposal = await schedule
    .propose({ ...given, folder, ...(isHere && { destination_thread_id: threadId }) })
    .catch(failed)
  if ('how' in proposal) return proposal
  const { add, routine } = proposal
  const { name, prompt, rrule } = routine
  const input: ProposedRoutine = {
    ...{ name, prompt, rrule, workspace: routine.folder },
    destination_thread_id: isHere ? threadId : null,
  }
  const call = { kind: 'tool_call', name: routineTool, input, summary: `Make the automation “${name}”` } as const
  return deed({ turn, ...(callId !== undefined && { callId }) }, call, async (row) => {
    const answer = await row.allowed({
      ...{ kind: 'network', summary: call.summary, makesNoRule: true },
      // Whatever else may be done here, and whatever was allowed before: this one hasn't been seen yet.
      ...{ grantKey: `make ${routine.id}`, trusted: false },
    })
    if (answer !== 'yes') return { how: answer }
    const { next_run_at: next } = await add()
    await row.end({ status: 'completed' })
    return done(localTime(next!))
  })
}

/** `schedule`: what the Engine has made of it by the time that a turn runs. */
export function createRoutineTools(schedule: () => Pick<Schedule, 'propose'>): MoreTools {
  const make = defineTool({
    name: routineTool,
    description:
      'Makes an automation: instructions that the agent carries out by itself, again and again or once at a later time. The person is shown it and decides. Its runs can read this folder’s files and history, and see which conversations wait; they have no commands, and ask before they change anything. Only the person changes, pauses and deletes them, under “Automations”.',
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
          'An RRULE by the clock of this computer, such as FREQ=WEEKLY;BYDAY=FR;BYHOUR=16;BYMINUTE=0 or FREQ=HOURLY;INTERVAL=2. For a single time FREQ=ONCE;AT=2026-03-02T09:00, or FREQ=ONCE;IN=20 for twenty minutes from now',
        ),
      goes_on_here: z
        .boolean()
        .default(false)
        .describe('Each run goes on in this conversation. Otherwise each has a new one'),
    }),
    async run({ name, instructions: prompt, schedule: rrule, goes_on_here: isHere }, { turn, id: callId }) {
      const outcome = await makeRoutine(schedule(), { turn, callId }, { name, prompt, rrule, isHere })
      return tell(outcome, (next) => `It is made. It runs next on ${next}.`)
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
      const last = run.last_done_at
        ? `It last ran to its end on ${localTime(run.last_done_at)}.`
        : 'It has never run to its end before.'
      return [
        `[This is the automation “${run.name}”, which has begun by itself. ${last} Nobody may be there: ask only what you can’t do without, and say at the end what is worth knowing, first the most important. You have no commands in it. git_history, git_changes and list_sessions tell what is new.]`,
      ]
    },
  }
}
