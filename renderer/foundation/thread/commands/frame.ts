/** What all commands of a conversation stand on: the road out, keys that make a repeat harmless, and shared endings. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Clock } from '#core/clock.ts'
import type { ClientKind } from '#core/engine/turns.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import {
  type Answer,
  canTryAgain,
  isDone,
  isStaleMembership,
  type Problem,
} from '#renderer/foundation/failure/failure.ts'
import { requestWithRetry, type Tries } from '#renderer/foundation/failure/requestWithRetry.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { CommandOutcome, OperationKey, OutcomeFields, ThreadStore } from '#renderer/foundation/thread/types.ts'
import type { RemoteOperation } from '#renderer/foundation/wire/remote.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { CloudComputers } from './cloudComputers.ts'
import { computerOperationRequest } from './computerRequest.ts'

export interface CommandOptions {
  host: Pick<HostApi, 'request' | 'state' | 'onState'>
  clock: Clock
  store: ThreadStore
  /** Reads the conversation anew. */
  reload?(): Promise<void>
  /** How often a request is tried that nobody answers. */
  attempts?: number
  mintKey?(): OperationKey
  /** The signed-in person, for what is asked of a cloud computer. */
  accountId?: string | null
  client?: ClientKind
  notify?: Notify
  /** Whoever can start cloud computers. Without them one that is away stays away. */
  computers?: CloudComputers
}

/** A notice of the conversation. With `cancel` it stays until null withdraws it or the person gives up. */
export type Notify = (text: string | null, cancel?: () => void) => void

export type Retry = () => Promise<CommandOutcome>

export type Frame = ReturnType<typeof createFrame>

interface Command extends Tries {
  /** Made anew for each try. */
  request(): RequestEnvelope
  retry: Retry
  /** For an answer that says yes. Nothing when it can't be read: then nobody knows whether it was done. */
  done(answer: RequestResult): CommandOutcome | undefined | Promise<CommandOutcome | undefined>
  /** What this command makes of a refusal; the endings below are for the rest. */
  refused?(answer: RequestResult): CommandOutcome | undefined | Promise<CommandOutcome | undefined>
  /** Hears of every ending that isn't "done", before anything else happens. */
  failed?(answer: Answer): void
  /** How the person hears that it failed, and that the conversation had changed meanwhile. */
  notSent?: TextKey
  stale?: 'stale' | 'not_sent'
}

/** A page that was loaded over a plain line has no `randomUUID`. */
export const newOperationKey = (): OperationKey => `vl-${crypto.randomUUID?.() ?? randomHex()}`

const randomHex = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, '0')).join('')

export function createFrame(options: CommandOptions) {
  const { host, clock, store, attempts = 4, mintKey = newOperationKey, accountId = null } = options
  const { threadId, conversationId } = store.getState()
  const isShared = conversationId !== null
  const running = new Map<string, Promise<CommandOutcome>>()
  const keys = new Map<string, OperationKey>()

  const send = (request: () => RequestEnvelope, tries?: Tries) =>
    requestWithRetry({ host, clock }, request, { attempts, ...tries })

  const account = accountId ? { accountId } : {}

  /** Completes with the conversation as it is now, or when that can't be had. */
  const reload = async () => {
    await options.reload?.().catch(() => {})
  }

  /** Who asks again while the first is under way waits for its ending. */
  function join(name: string, run: Retry): Promise<CommandOutcome> {
    const known = running.get(name)
    if (known) return known
    const own = run().finally(() => running.delete(name))
    running.set(name, own)
    return own
  }

  return {
    ...options,
    mintKey,
    threadId,
    isShared,
    send,
    reload,
    join,
    underWay: (name: string) => running.get(name),

    operate: (operation?: RemoteOperation, operationKey?: OperationKey) =>
      computerOperationRequest(store.getState(), operation, { ...account, ...(operationKey && { operationKey }) }),

    /** For what a person may repeat on the same thing: every repeat is the same change, with the same key. */
    runKeyed(name: string, run: (key: OperationKey, again: Retry) => Promise<CommandOutcome>) {
      const key = keys.get(name) ?? mintKey()
      keys.set(name, key)
      const again = () => join(name, () => run(key, again))
      return again()
    },

    /** One command from its request to its ending. */
    async carryOut(command: Command): Promise<CommandOutcome> {
      const { request, retry, done, refused, failed = () => {}, notSent = 'outcome.not_sent', ...tries } = command
      const { answer } = await send(request, tries)
      if (answer && isDone(answer)) {
        const outcome = await done(answer)
        if (outcome) return outcome
      }
      failed(answer)
      if (answer && isShared && isStaleMembership(answer)) {
        await reload()
        return ending(command.stale ?? 'stale', 'outcome.stale', retry)
      }
      const own = answer && !isDone(answer) && (await refused?.(answer))
      if (own) return own
      if (answer?.status === 401 || answer?.status === 403) return ending('not_allowed', 'outcome.not_allowed')
      return ending('not_sent', notSent, canTryAgain(answer) ? retry : undefined)
    },
  }
}

/** The endings that say nothing but what became of it. */
type PlainKind = {
  [Kind in keyof OutcomeFields]: object extends OutcomeFields[Kind] ? Kind : never
}[keyof OutcomeFields]

export function ending(kind: PlainKind, key: TextKey | null = null, retry?: Retry): CommandOutcome {
  return { kind, message: key && translate(key), ...(retry && { retry }) }
}

export const problemEnding = ({ kind, message, canTryAgain }: Problem, retry: Retry): CommandOutcome => ({
  kind,
  message,
  ...(canTryAgain && { retry }),
})
