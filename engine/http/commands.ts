import { commandLines } from '#core/engine/commands.ts'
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

/** What may follow a slash. This Engine has no extensions, so the list is the same for every conversation. */
export const commandRoutes = answers(commandLines, { 'GET /v1/commands': () => ok({ commands }) })
