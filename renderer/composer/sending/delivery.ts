/** Handing a message to the Engine, and knowing that it works on it before the conversation says so. */
import type { MessageImage } from '#core/records/images.ts'
import { effortFor } from '#renderer/foundation/engine/modelChoice.ts'
import { namedFiles } from '#renderer/foundation/attachments/prompt.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import type { ComposerResult, Draft } from '#renderer/foundation/kept/draft.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { findSentTurn } from '#renderer/foundation/thread/commands/turns.ts'
import type { CommandOutcome, OperationKey } from '#renderer/foundation/thread/types.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { OutboxParts } from './types.ts'

export interface Message {
  text: string
  images: readonly MessageImage[]
  key: OperationKey
}

export type Delivery = ReturnType<typeof createDelivery>

const unfinished = ['queued', 'in_progress', 'running']

/**
 * For the words of a draft on their way into a running turn. If that is over they become a message, which has the draft's own
 * key: no Engine may take the two for one request.
 */
export const guidanceKey = (key: OperationKey): OperationKey => `${key}-steer`

export const isTaken = ({ kind }: CommandOutcome): boolean => kind === 'sent' || kind === 'queued'

export const refusal = (key: TextKey): ComposerResult => ({ kind: 'error', message: translate(key) })

export function createDelivery({ person, session, host, clock, isAgent }: OutboxParts) {
  const { store, commands } = session
  const { threadId } = store.getState()
  /** The turn that the last message began. */
  let begun: string | null = null

  const findBy = (key: OperationKey) => findSentTurn({ host: host.getState().api, clock }, threadId, key)

  /** Which turn the words with that key have begun, or gone into: see `findSentTurn`. */
  async function find(key: OperationKey) {
    const [message, guidance] = await Promise.all([findBy(key), findBy(guidanceKey(key))])
    if (typeof message === 'object') begun = message.turnId
    return message === 'none' ? guidance : message
  }

  async function attempt(run: () => Promise<CommandOutcome>): Promise<CommandOutcome> {
    const outcome = await run()
    if (outcome.kind === 'sent') begun = outcome.turnId ?? null
    const { retry } = outcome
    return retry ? { ...outcome, retry: () => attempt(retry) } : outcome
  }

  return {
    find,
    /** The agent may read the files that the person has named, wherever they lie. The message doesn't depend on it. */
    async nameFiles({ text, items }: Draft) {
      const paths = namedFiles(text, items, store.getState().workspace)
      const line = 'POST /v1/threads/{id}/named-files'
      if (paths.length > 0) await ask(host.getState().api, line, { params: { id: threadId }, body: { paths } })
    },
    send(
      { text, images, key }: Message,
      effort = isAgent() ? null : effortFor(person, threadId),
    ): Promise<CommandOutcome> {
      return attempt(() => commands.sendMessage(text, effort, null, images, key))
    },
    /** A turn runs, or has been begun and will be told of in a moment. */
    isBusy(): boolean {
      const { activeTurnId, turns } = store.getState()
      return activeTurnId !== null || (begun !== null && unfinished.includes(turns.get(begun)?.status ?? 'queued'))
    },
  }
}
