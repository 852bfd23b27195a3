/** Links that carry a specialist to somebody else. The platform signs them for who is signed in. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { isRecord } from '#core/records/open.ts'
import { encodeVuzezTemplate, type LinkedVuzezTemplate, parseVuzezTemplateLink } from '#core/templates/link.ts'
import { normalizeVuzezTemplate, type VuzezTemplate } from '#core/templates/template.ts'
import { askPlatform } from '#renderer/foundation/cloud/call.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'

type Platform = Pick<HostApi, 'request'>
type Fields = Parameters<typeof normalizeVuzezTemplate>[0]

/**
 * `ok` says that the link could be read, not that its signature was confirmed: an unsigned link
 * comes back as ok with `verifiedSignature` false.
 */
export type VuzezTemplateCheck =
  | { ok: true; payload: LinkedVuzezTemplate; verifiedSignature: boolean }
  | { ok: false; reason: 'invalid' | 'signature_invalid' }

const place = 'ridavuz://vuzez/'
const mark = '#vuzez-template='
/** A longer link isn't opened by a click. */
const longestToken = 12_288

/**
 * The mark isn't counted, so with its 16 characters a fragment may be 12,304 long. The parser has
 * to accept it as well.
 */
const canBeOpened = (fragment: string) =>
  fragment.length - mark.length <= longestToken && parseVuzezTemplateLink(fragment) !== null

/** Letters of some scripts take three times the room of others: of long instructions only as much goes along as fits. */
function fitting(given: Fields): { template: VuzezTemplate; fragment: string } {
  const template = normalizeVuzezTemplate(given)
  // Spread by code points, so that a cut can't split a surrogate pair.
  const letters = [...(template.instructions ?? '')]
  const of = (length: number) => {
    const instructions = letters.slice(0, length).join('')
    // Both fields get the cut text, or the full one would still travel in `soul`.
    const shorter = { ...template, soul: instructions, instructions }
    return { template: shorter, fragment: encodeVuzezTemplate(shorter) }
  }
  // Lengths above `most` are ruled out, and `fits` rises only to a length that has passed. With 10
  // letters of which 6 fit, 10 fails, then 5, 8, 6 and 7 are tried and 6 is taken.
  let [fits, most] = [0, letters.length]
  if (canBeOpened(of(most).fragment)) return of(most)
  while (fits < most) {
    // Rounded up, or `fits` 3 and `most` 4 would give 3 again and the loop wouldn't end.
    const half = Math.ceil((fits + most) / 2)
    if (canBeOpened(of(half).fragment)) fits = half
    else most = half - 1
  }
  return of(fits)
}

/** What `parseVuzezTemplateLink` reads of it is what the other person gets. */
export async function buildVuzezTemplateLink(host: Platform, given: Fields, person: string | null): Promise<string> {
  // What gets signed below is the shortened template, so the signature is asked for the same
  // instructions as the unsigned link carries.
  const { template, fragment } = fitting(given)
  const unsigned = place + fragment
  if (person === null) return unsigned
  const body = {
    name: template.name,
    about: template.purpose,
    instructions: template.instructions ?? '',
    appearance: template.color,
    suggestedModel: template.suggestedModel ?? template.agent ?? null,
    suggestedRoutines: template.triggers ?? [],
  }
  const answer = await askPlatform(host, 'POST', '/api/agents/templates/sign', { body, accountId: person })
  const signed = answer && isDone(answer) && isRecord(answer.body) ? signedFragment(answer.body) : null
  // The signed token isn't the one `fitting` has measured, so it is checked again. Without a
  // usable one the unsigned link still goes out.
  return signed !== null && canBeOpened(signed) ? place + signed : unsigned
}

/**
 * A whole fragment goes before a bare token, which may hold only letters, digits, underscores,
 * dots and hyphens.
 */
function signedFragment({ fragment, token }: Record<string, unknown>): string | null {
  if (typeof fragment === 'string' && fragment.startsWith(mark)) return fragment
  return typeof token === 'string' && /^[\w.-]+$/.test(token) ? mark + token : null
}

/** `link` is what somebody has pasted or clicked. */
export async function verifyVuzezTemplateLink(
  host: Platform,
  link: string,
  person: string | null,
): Promise<VuzezTemplateCheck> {
  const own = parseVuzezTemplateLink(link)
  if (!own) return { ok: false, reason: 'invalid' }
  const unverified = { ok: true, payload: own, verifiedSignature: false } as const
  if (!own.signedToken || person === null) return unverified
  const body = { token: own.signedToken }
  const answer = await askPlatform(host, 'POST', '/api/agents/templates/verify', { body, accountId: person })
  // These four count as a refusal of the signature. Other failures, such as a 500 or no answer,
  // leave the link readable but unverified.
  if (answer && [400, 401, 403, 422].includes(answer.status)) return { ok: false, reason: 'signature_invalid' }
  if (!answer || !isDone(answer)) return unverified
  // The platform's word for it holds, not the link's.
  const theirs = isRecord(answer.body) && isRecord(answer.body.template) ? answer.body.template : null
  const words = [theirs?.instructions, theirs?.soul].find((text) => typeof text === 'string') ?? ''
  if ((words as string).trim().length > 4000) return { ok: false, reason: 'invalid' }
  // Encoded and parsed again, so that the platform's template takes the same form as one read from
  // a link.
  const payload = (theirs && parseVuzezTemplateLink(encodeVuzezTemplate(theirs))) ?? own
  return { ok: true, payload, verifiedSignature: true }
}
