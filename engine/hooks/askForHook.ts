/** Whether a hook may run. The person is asked once for each that somebody else may have written, as for a command. */
import type { Turn } from '#engine/agent/provider.ts'
import type { KnownHooks } from './known.ts'
import { hooksPath, type FoundHook } from './sources.ts'

const when: Record<string, string> = {
  tool_call_before: 'before calls of tools',
  tool_call_after: 'after calls of tools',
  message_submit: 'before each message of yours',
  turn_end: 'after each answer',
}

export function createAskForHook(known: KnownHooks) {
  /** Several calls at the same time ask one question. */
  const asking = new Map<string, Promise<boolean>>()

  async function ask(turn: Turn, hook: FoundHook): Promise<boolean> {
    const { command, event, seconds, matcher, condition } = hook
    const summary = `Run a hook ${when[event] ?? `at “${event}”`}: ${command}`
    const row = await turn.tool({
      ...{ kind: 'tool_call', name: 'run_hook', input: { command }, summary },
      // It runs only later.
      tellsFiles: true,
    })
    const answer = await row.allowed({
      kind: 'command',
      summary,
      description: `It would run by itself from now on. It was written into ${hooksPath}, and not on the page of your hooks.`,
      grantKey: `hook ${JSON.stringify([event, matcher, condition, command, seconds])}`,
      trusted: true,
      makesNoRule: true,
    })
    if (answer === 'plan' || answer === 'unanswered') return false
    await known.keep(turn.workspace!, hook, answer === 'yes' ? 'allowed' : 'refused')
    if (answer === 'yes') await row.end({ status: 'completed', detail: 'From now on this hook runs by itself.' })
    return answer === 'yes'
  }

  return async (turn: Turn, hook: FoundHook): Promise<boolean> => {
    if (hook.source !== 'project') return true
    const word = await known.word(turn.workspace!, hook)
    if (word) return word === 'allowed'
    // A plan changes nothing. Where everything is allowed nobody is asked, and so nobody has said yes for later.
    if (turn.isPlanning()) return false
    if (turn.posture() === 'full_access') return true
    const key = `${turn.workspace} ${JSON.stringify(hook)}`
    const asked = asking.get(key) ?? ask(turn, hook).finally(() => asking.delete(key))
    asking.set(key, asked)
    return asked
  }
}
