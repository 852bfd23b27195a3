import { modeLines } from '#core/engine/modes.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem } from '#engine/http/route.ts'

/** The types of conversation that can be begun. Others would bring tools that this Engine doesn't have. */
const modes = [{ id: 'standard', name: 'Standard', description: 'The usual agent with its tools.', available: true }]

export const modeRoutes = answers(modeLines, { 'GET /v1/modes': () => ok({ default: 'standard', modes }) })

/** A conversation is never called something that it isn't. */
export function refuseUnknownMode(preset: unknown): Answer<never> | null {
  const isKnown = preset === undefined || modes.some(({ id }) => id === preset)
  return isKnown ? null : problem(422, 'unknown_mode', 'There is no such type of conversation.')
}
