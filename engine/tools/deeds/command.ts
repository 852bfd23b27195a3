import { type Clock, pause } from '#core/clock.ts'
import type { ToolItem } from '#engine/agent/provider.ts'
import type { CommandEnded, RunningCommand } from '#engine/run/run.ts'
import { OffLimits } from '#engine/tools/fence/fence.ts'
import { between } from './cut.ts'
import { deed, done, type Outcome, type Place } from './deed.ts'

/** So often the person sees what is new, and so much of it. */
const showEvery = 500
const newest = 4000

export interface Begun {
  command: RunningCommand
  /** It has ended, and so has its row. Rejects once the turn is over, whether it runs on or not. */
  ended: Promise<CommandEnded>
}

export interface CommandWay {
  clock: Clock
  timeLimit?: number
  /** It waits for what the person types in its terminal. Else it finds no input, and doesn't wait. */
  personTypes?: boolean
}

/** Begins a command, if the person lets it. Its row stays with it to its end, whoever waits for that. */
export function beginCommand(
  place: Place,
  line: string,
  { clock, timeLimit, personTypes = false }: CommandWay,
): Promise<Outcome<Begun>> {
  const { turn, workspaces, fence } = place
  const { signal } = turn
  const summary = `Run ${line}`
  const call = { kind: 'command_execution', name: 'exec_shell', input: { command: line }, summary } as const

  /** Rejects when the turn is over. */
  async function follow(row: ToolItem, command: RunningCommand): Promise<CommandEnded> {
    let shown = 0
    let isOver = false
    const over = command.ended.then(() => {
      isOver = true
    })
    for (;;) {
      await Promise.race([over, pause(clock, showEvery)])
      // It goes on without the turn, and then nobody shows it there.
      signal.throwIfAborted()
      if (isOver) break
      if (command.written === shown) continue
      shown = command.written
      // The command is none the worse for what can't be shown.
      await row.show(newestLines(command.output())).catch(() => {})
    }
    const ended = await command.ended
    signal.throwIfAborted()
    const { how, exitCode, durationMs, truncated } = ended
    await row.end({
      status: how === 'exit' ? 'completed' : 'failed',
      summary: how === 'stopped' ? 'Tool execution cancelled: stopped' : summary,
      detail: ended.text.trimEnd(),
      metadata: {
        ...(exitCode === null ? {} : { exit_code: exitCode }),
        duration_ms: durationMs,
        ...(truncated ? { truncated } : {}),
      },
    })
    return ended
  }

  return deed(place, call, async (row) => {
    if (!workspaces.allowsCommands()) throw new OffLimits('The person has switched off commands in the settings.')
    const { description, verb } = await whatItCanDo(place)
    // Nothing would keep it to its part, so the person looks at each.
    const isLoose = place.fence.bounds?.writable && (await workspaces.run.sandbox()) === 'none'
    const answer = await row.allowed({
      kind: 'command',
      summary,
      description,
      grantKey: isLoose ? `${verb}:${row.id} ${line}` : `${verb} ${line}`,
      trusted: fence.isTrusted && !isLoose,
      ...(isLoose && { makesNoRule: true }),
    })
    if (answer !== 'yes') return { how: answer }
    const reach = await fence.reach(signal)
    const { command, isNew } = await workspaces.terminals.begin(turn.threadId, line, {
      ...{ folder: fence.inside.root, reach, isFree: fence.isFree, signal: turn.stopped, takesInput: personTypes },
      ...(timeLimit === undefined ? {} : { timeLimit }),
    })
    workspaces.commands.add(row.id, { turn: turn.turnId, folder: fence.inside.root, began: clock.now(), command })
    // Pages look for terminals when the conversation has news.
    if (isNew) await row.show('').catch(() => {})
    const ended = follow(row, command)
    // Whoever doesn't wait for it any more need not hear of it.
    ended.catch(() => {})
    return done({ command, ended })
  })
}

/**
 * What the person is told, and the verb of what they allow by that: it doesn't hold once the command could do other things.
 * No agent program, whose verbs are alike, has a colon in its id.
 */
async function whatItCanDo({ workspaces, fence: { isFree, rules, bounds } }: Place) {
  if ((isFree && !bounds?.writable) || (await workspaces.run.sandbox()) === 'none') {
    return { description: 'It can do whatever you can do on this computer.', verb: 'run@:free' }
  }
  if (bounds?.writable) {
    return { description: `It can change files in ${bounds.writable.join(', ')} only.`, verb: 'run@:part' }
  }
  const profile = rules.extends === 'off' ? 'workspace' : (rules.extends ?? 'workspace')
  const reach = {
    strict: 'It sees nothing of your files but this folder, and can change them.',
    'read-only': 'It can read files, but change none.',
    workspace: 'It can change files in this folder only.',
  }[profile]
  if (rules.restrict_network) return { description: `${reach} It has no network.`, verb: `run@:${profile}:offline` }
  return { description: reach, verb: profile === 'workspace' ? 'run' : `run@:${profile}` }
}

const newestLines = (text: string) => {
  const end = text.trimEnd()
  const from = end.length - newest
  return from <= 0 ? end : end.slice(end.indexOf('\n', from) + 1 || between(end, from))
}
