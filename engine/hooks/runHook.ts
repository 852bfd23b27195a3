/** Runs one hook: those of the person with all that they can reach, all others behind the fence of the folder. */
import type { Clock } from '#core/clock.ts'
import type { HookEnded } from '#engine/run/run.ts'
import { enterFenced } from '#engine/tools/fence/fence.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { FoundHook } from './sources.ts'

export const usualSeconds = 30

export interface Told {
  event: string
  conversation: string
  folder: string | null
  [more: string]: unknown
}

export type Ran = Pick<HookEnded, 'how' | 'exitCode' | 'output' | 'errors'>

export function createRunHook({ workspaces, clock }: { workspaces: Workspaces; clock: Clock }) {
  async function begin({ command, source, plugin }: FoundHook, told: Told, timeLimit: number, signal?: AbortSignal) {
    const { run } = workspaces
    const environment: Record<string, string> = plugin === null ? {} : { RIDAVUZ_PLUGIN_FOLDER: plugin }
    const given = {
      ...{ timeLimit, environment, told: `${JSON.stringify(told)}\n` },
      ...(signal && { signal }),
    }
    if (source === 'global') return run.hook(command, { ...given, folder: told.folder ?? run.home, reach: null })
    const fence = await enterFenced(workspaces, told.folder!, 'ask')
    const reach = await fence.reach(signal ?? new AbortController().signal)
    const shown = [...(reach.shown ?? []), ...(plugin === null ? [] : [plugin])]
    return run.hook(command, { ...given, folder: fence.inside.root, reach: { ...reach, shown } })
  }

  /** Never rejects, and takes no longer than the hook may: one that doesn't want to end is ended while others go on. */
  return (hook: FoundHook, told: Told, signal?: AbortSignal): Promise<Ran> => {
    const timeLimit = (hook.seconds ?? usualSeconds) * 1000
    return new Promise((done) => {
      const late: Ran = { how: 'time', exitCode: null, output: '', errors: '' }
      const cancel = clock.after(timeLimit, () => done(late))
      begin(hook, told, timeLimit, signal)
        .catch((error): Ran => ({ how: 'not_started', exitCode: null, output: '', errors: (error as Error).message }))
        .then((ran) => {
          cancel()
          done(ran)
        })
    })
  }
}

export const nameOf = ({ name, command }: Pick<FoundHook, 'name' | 'command'>) =>
  `“${name ?? (command.length > 60 ? `${command.slice(0, 60)}…` : command)}”`

/** Why it says no, for whoever wanted something; null when it doesn't. */
export function objectionOf(hook: FoundHook, { how, exitCode, output, errors }: Ran): string | null {
  if (how === 'exit' && exitCode === 0) return null
  const words = errors || output
  if (how === 'time') return `The hook ${nameOf(hook)} hasn’t answered within ${hook.seconds ?? usualSeconds} s.`
  if (how === 'not_started') return `The hook ${nameOf(hook)} didn’t start: ${words}`
  return words ? `${words}\n\n(The hook ${nameOf(hook)} refuses it.)` : `The hook ${nameOf(hook)} refuses it.`
}
