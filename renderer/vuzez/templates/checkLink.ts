/*
 * Decides whether a template link may be previewed, and maps each refusal to the text that
 * explains it.
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { type VuzezTemplateCheck, verifyVuzezTemplateLink } from '#renderer/vuzez/crew/templateLinks.ts'

type Checked = Extract<VuzezTemplateCheck, { ok: true }>
type Refusal = { ok: false; reason: 'invalid' | 'signature_invalid' | 'signature_unverified' }

/** A signature that nobody could look at counts for nothing. */
export async function checkVuzezTemplateLink(
  host: Pick<HostApi, 'request'>,
  link: string,
  person: string | null,
): Promise<Checked | Refusal> {
  const check = await verifyVuzezTemplateLink(host, link, person)
  // A payload with a signature but no verified one is refused instead of passing as unsigned;
  // otherwise a tick would be enough to accept it. With neither signedToken nor signature the
  // check passes through unchanged, ok but unverified.
  const isOpen = check.ok && !check.verifiedSignature && Boolean(check.payload.signedToken || check.payload.signature)
  return isOpen ? { ok: false, reason: 'signature_unverified' } : check
}

/**
 * The satisfies clause makes a new refusal reason a type error until it has a text here.
 */
const problems = {
  signature_invalid: 'vuzez.template.signature_invalid',
  signature_unverified: 'vuzez.mode.template_signature_unverified',
  invalid: 'vuzez.template.invalid',
} as const satisfies Record<Refusal['reason'], TextKey>

export const templateProblemKey = (reason: Refusal['reason']): TextKey => problems[reason]
