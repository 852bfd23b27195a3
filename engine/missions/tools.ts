/** What agents have of missions: the tool that sends others out, and the one by which those say that they are done. */
import { z } from '#core/schema.ts'
import type { Turn } from '#engine/agent/provider.ts'
import type { Store } from '#engine/store/store.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { deed, done } from '#engine/tools/deeds/deed.ts'
import { defineTool, failed, tell } from '#engine/tools/model/define.ts'
import type { MoreTools, ToolResult } from '#engine/tools/tool.ts'
import { calledIn, lastAttempt, type Mission, missionsOf, taskOf } from './kept.ts'
import type { Missions } from './missions.ts'
import { overview } from './words.ts'

/**
 * The missions and the store are passed as functions, so the tools can be built before either
 * exists. They are called only while a tool runs, is being offered, or reports are gathered, so
 * nothing here may call them at creation.
 */
export interface MissionToolNeeds {
  /** There as soon as the Engine has its store. */
  missions(): Missions
  store(): Pick<Store, 'read'>
  /** The person lets agents send out others. */
  isOn(): boolean
}

/**
 * The schema enforces this bound on one "start", so a longer list never reaches run.
 */
const most = 16

/**
 * Trimming comes before the length checks: three spaces become an empty string and fail min(1),
 * and spaces around a name don't count towards its limit.
 */
const text = (longest: number) => z.string().trim().min(1).max(longest)

const isAtWork = ({ status }: Mission) => status === 'running'

/**
 * All three actions come together in results: "start" and "stop" do their own part first and then
 * wait and tell just as "status" does.
 */
export function createAgentTool({ missions, store, isOn }: MissionToolNeeds): MoreTools {
  /** Until all have ended, or the person says something: their words come first. */
  async function results(turn: Turn): Promise<ToolResult> {
    const all = await missions().sentOut(turn)
    // The wait can outlast the turn. Throwing here comes before noteTold, so missions aren't noted
    // as told by a turn that can no longer pass their outcome on.
    turn.signal.throwIfAborted()
    if (!all.length) return failed('You have sent out no agents since the person spoke last.')
    const stand = all.map(overview).join('\n')
    // One mission still running is enough to take this way out. It skips noteTold, so a later
    // "status" tells of all of them again, the ended ones included.
    if (all.some(isAtWork)) {
      return {
        text: `The person has said something: see to that first. The agents go on meanwhile, and haven’t heard it: what it changes in their parts, do yourself once they have ended. "status" waits for them.\n\n${stand}`,
      }
    }
    // createReports leaves out what is already told. Without this note the same outcome would come
    // up once more at the beginning of a later turn.
    await missions().noteTold(all)
    return { text: `Nobody is at work any more.\n\n${stand}` }
  }

  const tool = defineTool({
    name: 'agent',
    description:
      'Lets other agents work beside each other, each on a part of its own, in this folder. Take it when the person asks for that (also with /fleet), or when parts are large and don’t need each other’s results; what you can do in a few steps you do yourself. Look at the folder first, and share the work out so that no two change the same lines. "start" asks the person once, then waits, and tells what each has reported. Then the rest is yours: look at what they have changed, do what is missing or failed, and run all checks together. "status" waits again after the person has said something. "stop" ends them all.',
    input: z.object({
      action: z.enum(['start', 'status', 'stop']),
      name: text(80).optional().describe('For "start": what all of it is, in a few words'),
      agents: z
        .array(
          z.object({
            name: text(40).describe('One to three words that say what it does; each its own'),
            brief: text(20_000).describe(
              'All that it has to know: it has read nothing of this conversation. What to do, in which files, what to leave alone, and the command that shows whether this part is right while the others still work',
            ),
            writable_paths: z
              .array(text(1000))
              .max(50)
              .optional()
              .describe('Folders or files, from this folder, if it may change nothing else'),
          }),
        )
        .min(1)
        .max(most)
        .optional()
        .describe('For "start"'),
    }),
    // The cheap refusals come first, so the person is asked only about a call that has agents, a
    // folder and distinct names.
    async run({ action, name, agents }, { turn, id: callId }) {
      if (action === 'status') return results(turn)
      if (action === 'stop') {
        // The ids are read in one go, then the missions are stopped one after another. Each stop
        // is awaited, so results begins only when all of them have been asked to end.
        for (const { id } of store().read((sql) => calledIn(sql, turn))) await missions().stop(id)
        return results(turn)
      }
      // The schema leaves "agents" optional because "status" and "stop" have no use for it, so
      // "start" has to check for it here.
      if (!agents) return failed('Nobody was sent out: "agents" is missing.')
      if (turn.workspace === null) return failed('This conversation has no folder for them to work in.')
      const names = agents.map((one) => one.name)
      // A Set drops repeats: api, ui, api leaves 2 of 3 names, and the call fails. Names are what
      // the summary, the workers' rules and the overview tell agents apart by. The comparison is
      // exact, after trimming.
      if (new Set(names).size < names.length) return failed('Two of them have the same name, so nobody was sent out.')
      // One name gives “Let an agent work: api”, two give “Let 2 agents work: api, ui”.
      const summary = `Let ${names.length === 1 ? 'an agent' : `${names.length} agents`} work: ${names.join(', ')}`
      const call = { kind: 'tool_call', name: 'agent', input: { action, name, agents }, summary } as const
      // Permission comes first, then the call, then the end of the row. Any answer but "yes"
      // leaves before a mission is called, and if the call throws, this code doesn't mark the row
      // as completed.
      const outcome = await deed({ turn, callId }, call, async (row) => {
        const answer = await row.allowed({
          ...{ kind: 'command', summary, trusted: true, makesNoRule: true },
          grantKey: `agents ${names.join(', ')}`,
        })
        if (answer !== 'yes') return { how: answer }
        await missions().call(turn, { name: name ?? names.join(', '), agents })
        await row.end({ status: 'completed' })
        return done(null)
      })
      // The waiting happens after the deed has ended, so its row is completed once the agents are
      // sent out, however long they work. Any other outcome is put into words by tell, without
      // waiting.
      return outcome.how === 'done' ? results(turn) : tell(outcome, () => '')
    },
  })

  // isOn is asked anew for each turn's tools, so switching it takes effect without building the
  // tool again.
  return { toolsFor: async () => (isOn() ? [tool] : []) }
}

/** What has ended since the last words, without having been called for. */
export const createReports = ({ missions, store }: Pick<MissionToolNeeds, 'missions' | 'store'>): MoreTools => ({
  // This one adds no tool: it only puts words before a turn.
  toolsFor: async () => [],
  async before({ threadId }) {
    // Three conditions hold together: the mission has begun, it no longer runs, and nobody was
    // told. One that never started is therefore not reported, whatever its status.
    const ended = store()
      .read((sql) => missionsOf(sql, threadId))
      .filter((mission) => mission.started_at && !isAtWork(mission) && !mission.is_told)
    if (!ended.length) return []
    // Noted before the words are handed over, so the next turn of this thread doesn't get them
    // again.
    await missions().noteTold(ended)
    return ended.map((mission) => `[What other agents have reported of “${mission.name}”:\n${overview(mission)}]`)
  },
})

/**
 * Everything here hangs on find: whether the tool is offered, whether a call of it is taken, and
 * whether a report is still owed.
 */
export function createWorkerTools({ missions, store }: Pick<MissionToolNeeds, 'missions' | 'store'>): MoreTools {
  /** The task of a worker's turn; null where the person talks with it after that. */
  const find = ({ threadId, turnId }: Pick<Turn, 'threadId' | 'turnId'>) =>
    store().read((sql) => {
      // A thread that helps no other has no leader. That gives null, so ordinary conversations
      // never see finish_task.
      const leader = loadThread(sql, threadId)?.helps?.thread
      const found = leader === undefined ? null : taskOf(sql, leader, threadId)
      // The last attempt must belong to this very turn. If it ran in turn t1 and the person writes
      // to the worker in t2, find gives null for t2, and the worker simply answers.
      return found && lastAttempt(found.task)?.turn === turnId ? found : null
    })

  const finish = defineTool({
    name: 'finish_task',
    description: 'Says how your part has ended: call it when all of it is done, or when you can’t go on.',
    input: z.object({
      done: z.boolean().describe('True only if all of your brief is done'),
      summary: text(4000).describe(
        'What is there now and where, and what whoever puts the parts together has to know. If it isn’t done: what is missing, and why',
      ),
      check: text(4000)
        .optional()
        .describe(
          'The command that proves it, exactly as you have run it with exec_shell. It counts if it ran after your last change and ended with exit code 0',
        ),
    }),
    async run({ done: isDone, summary, check }, { turn, id: callId }) {
      // Looked up again although toolsFor has done so: the task may have got another attempt since
      // the tool was offered.
      const found = find(turn)
      if (!found) return failed('Your part has ended already. Just answer.')
      const input = { done: isDone, summary, ...(check && { check }) }
      const call = { kind: 'tool_call', name: 'finish_task', input, summary: 'Report how it went' } as const
      const outcome = await deed({ turn, callId }, call, async (row) => {
        // What report gives back is about the check, and the answer below is chosen by it. find
        // doesn't look at whether a report exists, so a worker told to call again in the same turn
        // isn't turned away for having reported once.
        const known = await missions().report(found.mission.id, found.task.id, { is_done: isDone, summary, check })
        await row.end({ status: 'completed' })
        return done(known)
      })
      return tell(outcome, (known) => {
        // A check matters only for a part said to be done; otherwise the report is taken without a
        // word about it.
        if (!isDone || !check) return 'Noted.'
        if (!known) return 'Noted, but no such command has run here: run it, then call this again with the same words.'
        if (known.passed) return 'Noted, and the check counts.'
        return 'Noted, but the check doesn’t count: it has failed, or something was changed after it. Mend that, run it again, then call this again.'
      })
    },
  })

  return {
    toolsFor: async (turn) => (find(turn) ? [finish] : []),
    // The reminder lasts until the last attempt has a report. An empty string means that nothing
    // is owed.
    owed: (turn) =>
      find(turn) && !lastAttempt(find(turn)!.task)?.report
        ? '[You haven’t said yet how your part has ended: call finish_task. Your last words are known, so don’t repeat them.]'
        : '',
  }
}
