/**
 * A second look for secrets in what tools were given and what they answered, before it is shown. The text may be long and
 * a stranger's: no pattern here tries a run of characters again from each of its characters.
 */
import { decodeBase64 } from '#core/web.ts'
import { redactSecrets } from './redact.ts'

export const mark = '[redacted]'

export const secretWord =
  '(?:password|passwd|secret|token|authorization|credential|cookie|(?:api|access|refresh|client|private|ssh|signing|encryption)[_-]?(?:key|token))'

const secretName = new RegExp(secretWord, 'i')
const schemeAndCredential = /\b(Bearer|Basic)\s+(?!(?:Bearer|Basic)\s)([\w.~+/-]+=*)/gi
/** These headers hold several words, and any of them may be the secret: all goes, to the end of the line or the quote. */
const header = String.raw`((?:cookie|authorization)[ \t]*:[ \t]*)(?![\s"'])(?:[^\r\n"']|(?<==)"[^\r\n"]*")+`
const pair = String.raw`(${secretWord}["']?\s*[:=]\s*)(?:"(?:[^"\\]|\\[\s\S])*"|'[^']*'|[^\s,;&]+)`
const namedSecret = new RegExp(`${header}|${pair}`, 'gi')
const addressPassword = /(:\/\/[^/\s:@]+):[^/@\s]+@/g

/** "Basic usage", "bearer of news": the words that follow are no credentials. Those have digits, signs or much length. */
const isWord = (text: string) => /^(?:(?:[A-Z]?[a-z]{1,19}|[A-Z]{1,19})[.:/-]*|(?:realm|scope|error)=)$/.test(text)

/** Bytes that no text has, be it in Latin letters or in UTF-8. */
const noText = /[\0-\x1f\x7f]|(?<![\x80-\xbf\xc2-\xf4])[\x80-\x9f]/

/** A name and a password with a colon between them, in Base64. */
function isLogin(text: string): boolean {
  const digits = /^[\w+/-]+/.exec(text)?.[0] ?? ''
  // A single digit too many is what is left of a byte.
  const login = decodeBase64(digits.length % 4 === 1 ? digits.slice(0, -1) : digits)
  return login.includes(':') && !noText.test(login)
}

const isCredential = (scheme: string, text: string) => !isWord(text) && (/^bearer$/i.test(scheme) || isLogin(text))

export function redactCredentials(text: string): string {
  return redactSecrets(text)
    .replace(schemeAndCredential, (found, scheme: string, credential: string) =>
      isCredential(scheme, credential) ? `${scheme} ${mark}` : found,
    )
    .replace(namedSecret, `$1$2${mark}`)
    .replace(addressPassword, `$1:${mark}@`)
}

/** The value of a field, as it may be shown beside its name. */
export const redactNamedValue = (name: string, value: string): string =>
  secretName.test(name) ? mark : redactCredentials(value)
