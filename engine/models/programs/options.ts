/** What can be set on an agent program: which model, and how hard it thinks. */
import type { SessionConfigOption } from '@agentclientprotocol/sdk'
import { type Connection, ProgramTrouble } from './connection.ts'

export interface Session {
  id: string
  options: readonly SessionConfigOption[]
}

export interface Choices {
  /** The program's own name for it. */
  id: string
  name: string
  current: string
  choices: { value: string; name: string }[]
}

export type Control = 'model' | 'thought_level'

/**
 * Null stands both for a program without such a select option and for one whose list of choices is
 * empty, so callers have one case to check.
 */
export function choicesOf({ options }: Session, control: Control): Choices | null {
  const option = options.find((one) => one.category === control && one.type === 'select')
  if (option?.type !== 'select') return null
  // Choices may come loose or in groups. A group holding a and b followed by a loose c becomes a,
  // b, c, and the group's own name is dropped.
  const choices = option.options
    .flatMap((one) => ('options' in one ? one.options : [one]))
    .map(({ value, name }) => ({ value, name }))
  return choices.length ? { id: option.id, name: option.name, current: option.currentValue, choices } : null
}

/** With another model there may be other levels. */
export async function choose(connection: Connection, session: Session, control: Control, value: string): Promise<void> {
  const offered = choicesOf(session, control)
  if (!offered?.choices.some((one) => one.value === value)) {
    const what = control === 'model' ? 'The model' : 'The thinking'
    throw new ProgramTrouble('choice_not_offered', `${what} “${value}” isn’t offered any more. Choose another.`)
  }
  // Spares the program a request when nothing would change.
  if (offered.current === value) return
  const { configOptions } = await connection.ask((agent) =>
    agent.request('session/set_config_option', { sessionId: session.id, configId: offered.id, value }),
  )
  // The answer replaces the whole list, so the next choicesOf on this session sees the levels of
  // the new model. setUp relies on this when it picks a level after the model.
  session.options = configOptions
}
