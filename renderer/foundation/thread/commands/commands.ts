/*
 * Builds one frame from the options and hands it to each factory, so that the groups share its
 * commands under way and its keys, then merges what they return. Turns and steering come first,
 * because the review commands talk to the agent through them.
 */
import type { ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { createAnswerCommands } from './answers.ts'
import { createComputerCommands } from './computer.ts'
import { type CommandOptions, createFrame } from './frame.ts'
import { createPeopleCommands } from './people.ts'
import { createPublishCommands } from './publish.ts'
import { createReviewCommands } from './review.ts'
import { createRunCommands } from './runs.ts'
import { createSteerCommands } from './steering.ts'
import { createTurnCommands } from './turns.ts'

export type { CommandOptions, Notify } from './frame.ts'
export { findSentTurn } from './turns.ts'

/** Everything that a person can do to one conversation. Those that it doesn't know answer so without a request. */
export function createThreadCommands(options: CommandOptions): ThreadCommands {
  // Whether the conversation is shared is read from the store here, once. Later changes of its id
  // don't alter that.
  const frame = createFrame(options)
  const turns = createTurnCommands(frame)
  const steers = createSteerCommands(frame)
  return {
    ...createComputerCommands(frame),
    ...createRunCommands(frame),
    ...turns,
    ...createPublishCommands(frame),
    ...steers,
    ...createAnswerCommands(frame),
    ...createReviewCommands(frame, { ...turns, ...steers }),
    ...createPeopleCommands(frame),
  }
}
