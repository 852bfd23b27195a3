/**
 * A second look for secrets in what tools were given and what they answered, before it is shown. The text may be long and
 * a stranger's: no pattern here tries a run of characters again from each of its characters.
 */
import { redactSecrets } from '#core/secrets/redact.ts'

export const mark = '[redacted]'

export const secretWord =
  '(?:password|passwd|secret|token|authorization|credential|cookie|(?:api|access|refresh|client|private|ssh|signing|encryption)[_-]?(?:key|token))'

const secretName = new RegExp(secretWord, 'i')
const schemeAndCredential = /\b(Bearer|Basic)\s+[\w.~+/-]+=*/gi
/** These headers hold several words, and any of them may be the secret: all goes, to the end of the line or the quote. */
const header = String.raw`((?:cookie|authorization)[ \t]*:[ \t]*)(?![\s"'])(?:[^\r\n"']|(?<==)"[^\r\n"]*")+`
const pair = String.raw`(${secretWord}["']?\s*[:=]\s*)(?:"(?:[^"\\]|\\[\s\S])*"|'[^']*'|[^\s,;&]+)`
const namedSecret = new RegExp(`${header}|${pair}`, 'gi')
const addressPassword = /(:\/\/[^/\s:@]+):[^/@\s]+@/g

export function redactCredentials(text: string): string {
  return redactSecrets(text)
    .replace(schemeAndCredential, `$1 ${mark}`)
    .replace(namedSecret, `$1$2${mark}`)
    .replace(addressPassword, `$1:${mark}@`)
}

/** The value of a field, as it may be shown beside its name. */
export const redactNamedValue = (name: string, value: string): string =>
  secretName.test(name) ? mark : redactCredentials(value)
