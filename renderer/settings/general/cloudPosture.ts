/** What the agent may do in the person's cloud conversations, as their account keeps it. */
import { isRecord, orElse, read, record, someWords, wordsOrEmpty } from '#core/records/open.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { z } from '#core/schema.ts'
import { redactSecrets } from '#core/secrets/redact.ts'
import { askPlatform, type CallOptions, type PlatformHost } from '#renderer/foundation/cloud/call.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { postureOptions } from '#renderer/foundation/permissions/options.ts'
import { parsePosture } from '#renderer/foundation/permissions/words.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { PickerOption } from '#renderer/kit/pickers/OptionContent.tsx'

const PolicyProfile = record(() => ({
  id: someWords,
  label: wordsOrEmpty,
  permissionPosture: wordsOrEmpty,
  summary: wordsOrEmpty,
  requiresSelfHosted: orElse(z.boolean(), false),
}))
export type PolicyProfile = z.output<typeof PolicyProfile>

/**
 * The profiles are left unchecked here, so that a single malformed one can't make the whole answer
 * unreadable.
 */
const Answer = record(() => ({
  policySettings: record(() => ({ account: record(() => ({ profile: someWords })) })),
  profiles: z.array(z.unknown()),
}))

export interface CloudPostureState {
  /** The id of the one that holds. */
  profile: string
  /**
   * Those that could be read, in the order they came. The profile that holds need not be among
   * them, as nothing here checks it against the list.
   */
  profiles: readonly PolicyProfile[]
}

export type CloudPosture = { ok: true; state: CloudPostureState } | { ok: false; message: string }

/**
 * Null when the body as a whole does not fit. Each profile is then read alone and dropped if it
 * fails: three entries with one malformed give two.
 */
export function parsePolicySettings(body: unknown): CloudPostureState | null {
  const answer = read(Answer, body)
  return (
    answer && {
      profile: answer.policySettings.account.profile,
      profiles: answer.profiles.flatMap((one) => read(PolicyProfile, one) ?? []),
    }
  )
}

const longest = 240

/** The platform's own words, in one line and without secrets; null when there are none for a person. */
export function problemMessage(body: unknown): string | null {
  if (!isRecord(body)) return null
  const { message, error } = body
  // The first text that is not blank wins: `message`, then the message inside `error`, or `error`
  // itself if it is no record. So { message: ' ', error: { message: 'No access' } } gives 'No
  // access'.
  const words = [message, isRecord(error) ? error.message : error].find(
    (one): one is string => typeof one === 'string' && one.trim() !== '',
  )
  // Secrets are taken out before the text is cut to length, since one cut in half might no longer
  // be recognised. Control characters, line breaks among them, have become spaces by then.
  const line = redactSecrets((words ?? '').replace(/[\u0000-\u001f\u007f]/g, ' ').trim())
  return line.slice(0, longest) || null
}

/**
 * Loading and saving both end here. An answer that is done but can't be read counts as a failure
 * too, and gets our own words, because its body is not an error report. The platform's words are
 * looked for only when the request was not done; with no answer at all there are none, and our own
 * stand in.
 */
function readAnswer(answer: RequestResult | null, failed: 'load_failed' | 'save_failed'): CloudPosture {
  const isAnswered = answer !== null && isDone(answer)
  const state = isAnswered ? parsePolicySettings(answer.body) : null
  if (state) return { ok: true, state }
  const own = isAnswered ? null : problemMessage(answer?.body)
  return { ok: false, message: own ?? translate(`settings.cloud_posture.${failed}`) }
}

type Account = Pick<CallOptions, 'accountId' | 'accountIncarnation'>
const path = '/api/policy-settings'

export const loadCloudPosture = async (host: PlatformHost, account: Account): Promise<CloudPosture> =>
  readAnswer(await askPlatform(host, 'GET', path, account), 'load_failed')

/**
 * The state returned is read from the answer to the PATCH itself, not put together from what was
 * sent. A save whose answer can't be read is therefore reported as failed.
 */
export async function saveCloudPosture(host: PlatformHost, profile: string, account: Account): Promise<CloudPosture> {
  const body = { scope: 'account', settings: { profile } }
  return readAnswer(await askPlatform(host, 'PATCH', path, { ...account, body }), 'save_failed')
}

/**
 * Goes by the parsed posture, not by id or label, as those are the platform's to name.
 */
export const isFullAccessProfile = ({ permissionPosture }: PolicyProfile) =>
  parsePosture(permissionPosture) === 'full_access'

/** Named as the same rights are on this computer. What the platform says of them itself comes first. */
export function cloudProfileOptions(profiles: readonly PolicyProfile[]): PickerOption[] {
  const known = postureOptions(
    profiles.map(({ permissionPosture }) => permissionPosture),
    null,
  )
  // The label is ours for the posture if there is one, then the platform's, then the id: an
  // unknown posture with a blank label and the id 'p1' is called 'p1'. For the detail, the reason
  // why a profile can't be picked goes before its summary, and that before our own description. A
  // self-hosted profile stays in the list, disabled.
  return profiles.map(({ id, label, permissionPosture, summary, requiresSelfHosted }) => {
    const posture = known.find(({ value }) => value === parsePosture(permissionPosture))
    const hindrance = requiresSelfHosted && translate('settings.cloud_posture.requires_self_hosted')
    const detail = hindrance || summary || posture?.detail
    return {
      value: id,
      label: posture?.label ?? (label.trim() || id),
      disabled: requiresSelfHosted,
      ...(detail && { detail }),
    }
  })
}
