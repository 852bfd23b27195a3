/** What a person looks up and sets on the cloud computer of a shared conversation, beside its turns. */
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { type Answer, codeOf, isDone } from '#renderer/foundation/failure/failure.ts'
import type { KeyOutcome, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { read } from '#core/records/open.ts'
import { CloudProvider, RemoteApprovals, RemoteOperationResult } from '#renderer/foundation/wire/remote.ts'
import type { Frame } from './frame.ts'

/**
 * The status alone isn't enough. A 404 with any other code, or with none, leaves open whether the
 * computer still exists.
 */
const isGone = (answer: Answer) =>
  answer?.status === 404 && ['computer_not_found', 'environment_not_found'].includes(codeOf(answer) ?? '')

/** Refusals of a key, by status and code. All others leave open what became of it. */
const keyRefusals = new Map<string, KeyOutcome>([
  ['422 session_computer_request_invalid', 'rejected'],
  ['409 membership_revision_stale', 'stale'],
  ['428 membership_revision_required', 'stale'],
  ['422 membership_revision_invalid', 'stale'],
  ['409 session_computer_unavailable', 'other'],
  ['401 auth_required', 'not_allowed'],
  ['401 auth_session_revoked', 'not_allowed'],
  ['403 api_key_scope_denied', 'not_allowed'],
])

/**
 * Files, tools, approvals and keys go straight to the host, once. Only the providers go through
 * `frame.send`, which may try again.
 */
export function createComputerCommands(frame: Frame) {
  const { host, store, isShared } = frame

  /** What the computer answered, when it is the one of this conversation. */
  function resultOf({ status, body }: RequestResult) {
    const answer = status === 200 ? read(RemoteOperationResult, body) : null
    // The id is compared when the answer is in, not when it was asked for. An answer about another
    // conversation counts as none.
    return answer?.threadId === store.getState().conversationId ? answer : null
  }

  // A refusal comes back whole, so that the caller can tell why. Null stands for the rest: not
  // shared, no answer, a request that breaks its rules, or an answer that can't be used.
  async function readPath(resource: 'files' | 'file', path: string): Promise<RequestResult | null> {
    if (!isShared) return null
    try {
      // Inside the `try` because `operate` throws on a request that it can't accept, such as an
      // empty path for a file.
      const answer = await host.request(frame.operate({ kind: 'inspect', request: { resource, path } }))
      if (answer.status !== 200) return answer
      // In this block `read` is the answer and hides the imported function of that name.
      const read = resultOf(answer)
      return read?.runtimeThreadId && read.result ? { status: 200, body: read.result } : null
    } catch {
      return null
    }
  }

  // Replaces the frame's own number of attempts by two. The answer is empty when neither try got
  // one.
  const askTwice = async (request: () => RequestEnvelope) => (await frame.send(request, { attempts: 2 })).answer

  return {
    async composerTools() {
      if (!isShared) return null
      const request = frame.operate({ kind: 'inspect', request: { resource: 'composer' } })
      const answer = await host.request(request).catch(() => null)
      return (answer && resultOf(answer)?.result) ?? null
    },
    async listApprovals(limit) {
      if (!isShared) return 'away'
      const request = frame.operate({ kind: 'inspect', request: { resource: 'approvals', limit } })
      // A request that failed leaves `status` undefined, which ends as null below and not as
      // `away`.
      const { status, body } = (await host.request(request).catch(() => null)) ?? {}
      if (status === 404 || status === 409) return 'away'
      const told = status === 200 ? read(RemoteApprovals, body) : null
      // Approvals have a shape of their own, so `resultOf` can't read them and its check of the
      // conversation is repeated here.
      return told?.threadId === store.getState().conversationId ? told.result : null
    },
    listFiles: (path = '') => readPath('files', path),
    readFile: (path) => readPath('file', path),

    async cloudProviders() {
      if (!isShared) return null
      const readThread = () => askTwice(() => frame.operate({ kind: 'read', request: {} }))
      let choice = await readThread()
      // Only this refusal is worth waking the computer for. The thread is then read a second time,
      // as the first reading brought nothing; any other refusal goes on to the checks below.
      if (choice?.status === 409 && codeOf(choice) === 'session_computer_session_unavailable') {
        const woken = await askTwice(() => frame.operate())
        if (isGone(woken)) return 'gone'
        if (!woken || !isDone(woken)) return null
        choice = await readThread()
      }
      if (isGone(choice)) return 'gone'
      if (!choice || !isDone(choice)) return null
      const list = await askTwice(() => frame.operate({ kind: 'inspect', request: { resource: 'providers' } }))
      if (isGone(list)) return 'gone'
      const offered = list && isDone(list) ? read(RemoteOperationResult, list.body)?.result : null
      if (!offered?.providers) return null

      const thread = read(RemoteOperationResult, choice.body)?.result?.thread
      // What the thread uses comes before what the list calls current. With `a` in the thread and
      // `b` in the list, `current` is `a`.
      return {
        current:
          thread?.model_provider_id ?? thread?.model_provider ?? offered.current_provider_id ?? offered.current ?? null,
        providers: offered.providers.flatMap((one) => {
          // An entry that can't be read is left out, and the rest of the list still counts.
          const provider = read(CloudProvider, one)
          if (!provider) return []
          const { id, model_provider_id, display_name, credentialState } = provider
          // Takes off one such ending, whatever its case: `X (unavailable) (legacy alias)` becomes
          // `X (unavailable)`. If nothing remains, the id serves as the name.
          const name = (display_name ?? '').replace(/\s*\((?:unavailable|legacy alias)\)\s*$/i, '')
          return [
            { id, routeId: model_provider_id ?? null, name: name || id, credentialState: credentialState ?? null },
          ]
        }),
      }
    },

    /** The key goes into this one request and nowhere else. */
    async setKey(provider, key) {
      if (!isShared) return 'other'
      let request: RequestEnvelope
      try {
        // The key is checked while the request is built. One that breaks the rules throws here and
        // is rejected before anything is sent.
        request = frame.operate({ kind: 'key', request: { provider, key } })
      } catch {
        return 'rejected'
      }
      // Goes past `frame.send` on purpose of a single try: when the answer is lost, the key may
      // have arrived, and the outcome is `unconfirmed`.
      const answer = await host.request(request).catch(() => null)
      if (!answer) return 'unconfirmed'
      if (!isDone(answer)) {
        // Looks up status and code together, as in `409 membership_revision_stale`. A known code
        // under another status isn't found and stays `unconfirmed`.
        const refusal = keyRefusals.get(`${answer.status} ${codeOf(answer)}`) ?? 'unconfirmed'
        // The next request takes its membership revision from the store, so the conversation is
        // read anew before the person hears of it.
        if (refusal === 'stale') await frame.reload()
        return refusal
      }
      const kept = read(RemoteOperationResult, answer.body)?.result
      // A yes isn't enough: the answer must name this provider and say outright that the key is in
      // the session's memory and not stored. A missing `stored` fails as well.
      const isInMemory =
        kept?.provider === provider &&
        kept.scope === 'session' &&
        kept.backend === 'memory' &&
        kept.stored === false &&
        !('configPath' in kept)
      return isInMemory ? 'saved' : 'unconfirmed'
    },
  } satisfies Partial<ThreadCommands>
}
