/**
 * Takes keys, tokens and passwords out of a text by their looks. The text may be long and a stranger's, so no shape may
 * try a run of characters again from each of its characters: a megabyte that nearly fits would hold everything up.
 */

/** What stands in front of the platform's own keys: `ridavuz_key_…`, `ridavuz_refresh_…`. */
export const platformTokenPrefix = 'ridavuz'

/** Tried in this order. What `keep` names stays in front of the marker. */
export const SECRET_PATTERNS: readonly { shape: RegExp; keep?: string }[] = [
  // A signed web token, `eyJ….….…`. The group leads to it from where its run of characters begins.
  { shape: /(?<![\w-])((?:(?!\beyJ)[\w-])*)\beyJ[\w-]{6,}\.[\w-]{6,}\.[\w-]{6,}/g, keep: '$1' },
  // Keys of model providers and payment services: secret, publishable, restricted.
  { shape: /\b[spr]k-[\w-]{12,}/g },
  { shape: /\b[spr]k_(?:live|test)_[A-Za-z0-9]{12,}/g },
  // Code hosts and registries.
  { shape: /\bgh[pousr]_\w{16,}/g },
  { shape: /\bgithub_pat_\w{20,}/g },
  { shape: /\bglpat-[\w-]{16,}/g },
  { shape: /\bnpm_[A-Za-z0-9]{20,}/g },
  { shape: new RegExp(`\\b${platformTokenPrefix}_(?:key|refresh|entry)_[\\w-]{16,}`, 'g') },
  // Chat, cloud.
  { shape: /\bxox[abpors]-[A-Za-z0-9-]{10,}/g },
  { shape: /\bxapp-\d-[A-Za-z0-9-]+/g },
  { shape: /\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/g },
  { shape: /\bAIza[\w-]{30,}/g },
  { shape: /\bBearer\s+[\w.~+/=-]{16,}/gi, keep: 'Bearer ' },
]

const keyBegin = '-----BEGIN [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----'
const keyEnd = '-----END [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----'
/** From the first line of a key to its last; without a last line, all that follows. */
const privateKey = new RegExp(`${keyBegin}(?:[\\s\\S]*?(${keyEnd})|[\\s\\S]*)`, 'g')
/** A key that was cut off: its first line, and what is left of its body. */
const cutKey = new RegExp(`${keyBegin}(?:(?:\\s|\\\\[nr])+[A-Za-z0-9+/=]{16,})*`, 'g')

const urlPassword = /(?<=[A-Za-z][A-Za-z0-9+.-]*:\/\/)[^/\s:@]*:([^/\s@]+)@/g

const secretNames =
  'API_KEY|SECRET_KEY|ACCESS_KEY|CLIENT_SECRET|AUTH_TOKEN|ACCESS_TOKEN|REFRESH_TOKEN|PRIVATE_KEY|PASSWORD|PASSWD|DB_PASS'
/** `MY_API_KEY = "value"`: a name that is one of these or ends with one. */
const assignment = new RegExp(`(?<![A-Za-z0-9])(${secretNames}) *([:=]) *(["']?)([^\\s"'#]{6,})\\3`, 'gi')

/** Values that are no secrets: examples, references to a variable, and what was redacted before. */
const placeholder = /^(?:\[?redacted|\$|<|your[_-]|example|placeholder|changeme|dummy|xxx|\**$)/i

function redact(text: string, marker: string, keyMarker: string) {
  let clean = text.replace(privateKey, (found, end) => (end ? keyMarker : found.replace(cutKey, keyMarker)))
  for (const { shape, keep = '' } of SECRET_PATTERNS) clean = clean.replace(shape, keep + marker)
  return clean
    .replace(urlPassword, (found, password) => (placeholder.test(password) ? found : `${marker}@`))
    .replace(assignment, (found, name, sign, quote, value) =>
      placeholder.test(value) ? found : name + sign + quote + marker + quote,
    )
}

export const redactSecrets = (text: string) => redact(text, '[redacted]', '[redacted key]')

/** For texts that are shared with others. */
export const redactSecretsUpper = (text: string) => redact(text, '[REDACTED]', '[REDACTED]')

/** What kind of secret a text holds, if any. */
export function classifySecret(text: string) {
  if (new RegExp(keyBegin).test(text)) return 'private key block'
  return redactSecrets(text) === text ? null : 'token credential'
}
