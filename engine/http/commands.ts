import { commandLines, type EngineCommand } from '#core/engine/commands.ts'
import type { z } from '#core/schema.ts'
import { answers } from './answers.ts'
import { ok } from './route.ts'

/** A command and its other names. Pages run each of them themselves, and leave out those that they have nothing for. */
const names = `
  compact | context | copy | cost tokens cache | diff | edit | effort | fork | goal | help | home | jobs | login | logout
  mode | model models | new clear | open editor finder | overview | permissions trust | pin | provider connect auth
  receipts | recycle | rename | retry | review | sessions resume | settings config setup | switch active | theme
  undo restore | update | workspace`

/** Something is meant to follow these. */
const withArguments = new Set(['compact', 'goal', 'rename', 'review'])

const commands = names
  .trim()
  .split(/[|\n]/)
  .map((line) => {
    const [name = '', ...aliases] = line.trim().split(' ')
    const takes = withArguments.has(name)
    return { name, aliases, kind: 'builtin', takes_arguments: takes, composer_wants_trailing_space: takes }
  })

/** Whatever else is called by a slash has another name. */
export const ownCommands: ReadonlySet<string> = new Set(commands.flatMap(({ name, aliases }) => [name, ...aliases]))

export interface CommandNeeds {
  /** What the person can call beside them where a conversation works. */
  more?(folder: string | null): Promise<EngineCommandSaid[]>
  /** Where conversations work that name no folder. */
  workspace: string
  threadFolder(id: string): string | null | undefined
}

type EngineCommandSaid = z.input<typeof EngineCommand>

/** What may follow a slash. */
export const commandRoutes = ({ more, workspace, threadFolder }: CommandNeeds) =>
  answers(commandLines, {
    async 'GET /v1/commands'({ query }) {
      const thread = query.get('thread_id')
      const folder = (thread === null ? undefined : threadFolder(thread)) ?? workspace
      return ok({ commands: [...commands, ...((await more?.(folder)) ?? [])] })
    },
  })
