/** Opening a pull request with what was done in a shared conversation. */
import { codeOf } from '#renderer/foundation/failure/failure.ts'
import type { ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { read } from '#core/records/open.ts'
import { pullRequestLink } from '#renderer/foundation/wire/links.ts'
import { RemoteOperationResult } from '#renderer/foundation/wire/remote.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { ending, type Frame } from './frame.ts'

/** Refusals that only the person can change something about. */
const refusals = new Map<string, TextKey>([
  ['publish_repository_unbound', 'publish.error.no_repository'],
  ['publish_secret_detected', 'publish.error.secret'],
  ['publish_nothing', 'publish.error.nothing'],
  ['publish_too_large', 'publish.error.too_large'],
  ['publish_default_branch_refused', 'publish.error.main_branch'],
  ['publish_base_missing', 'publish.error.no_commit'],
  ['publish_no_commit', 'publish.error.no_commit'],
  ['github_agent_disabled', 'publish.error.unavailable'],
  ['publish_unavailable', 'publish.error.unavailable'],
  ['session_computer_unavailable', 'publish.error.resting'],
  ['session_computer_changed', 'publish.error.resting'],
])
/**
 * Tested before the table above, and ended as `not_allowed` without a retry.
 */
const forOthers = ['publish_owner_only', 'environment_person_required']
/**
 * The computer didn't answer the platform. The person reads the same text as when the platform
 * itself is silent, and may try again.
 */
const silent = ['publish_computer_unreachable', 'publish_computer_timeout']

export function createPublishCommands(frame: Frame) {
  // The key comes from the caller and stays the same through both attempts and each later retry,
  // so they all name one operation. It goes into the body and beside it.
  const publish: ThreadCommands['publish'] = async (key, { title, summary } = {}) => {
    if (!frame.isShared) return ending('refused', 'publish.error.needs_cloud')
    const retry = () => publish(key, { title, summary })
    const request = {
      operation_key: key,
      ci_secrets_acknowledged: true as const,
      ...(title !== undefined && { title }),
      ...(summary !== undefined && { summary }),
    }
    return frame.carryOut({
      attempts: 2,
      request: () => frame.operate({ kind: 'publish', request }, key),
      retry,
      done({ body }) {
        const publication = read(RemoteOperationResult, body)?.result?.publication
        const link = pullRequestLink(publication?.url)
        // A yes counts only when the link can be read and agrees with the publication. A link that
        // ends in `/pull/7` with number 8 ends as `not_sent`, with a retry under the same key.
        if (!publication || link?.number !== publication.number)
          return ending('not_sent', 'publish.error.unknown', retry)
        return { kind: 'published', message: null, ...link, replayed: publication.status === 'replayed' }
      },
      // Returns an ending for every refusal it is given, so the general ones in `carryOut` don't
      // apply to publishing. Only stale membership is handled before it.
      refused(answer) {
        const code = codeOf(answer) ?? ''
        if (forOthers.includes(code) || answer.status === 401 || answer.status === 403) {
          return ending('not_allowed', 'publish.error.owner_only')
        }
        // Trying again wouldn't change these, so they offer no retry. A code that nobody lists
        // here does.
        const refusal = refusals.get(code)
        if (refusal) return ending('refused', refusal)
        return ending('not_sent', silent.includes(code) ? 'publish.error.silent' : 'publish.error.unknown', retry)
      },
      notSent: 'publish.error.silent',
    })
  }
  return { publish } satisfies Partial<ThreadCommands>
}
