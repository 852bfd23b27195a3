/**
 * Hides the secrets of a command that somebody is asked to allow. Its writer may be hostile and name anything like a
 * secret, and a secret on one's own screen is the lesser harm: so only a part of a single word goes, never a quote, and
 * in doubt nothing.
 */
import { mark, redactCredentials, secretWord } from '#core/secrets/credentials.ts'
import { redactSecrets } from '#core/secrets/redact.ts'
import { readPlainCommand } from './plainCommand.ts'

/** Their words are headers and bodies. To any other program, a word with blanks in it may be a script. */
const webClients = ['curl', 'wget']

/** Which file is read, sent or overwritten must be seen: `token=@key.pem`, `token=/../..`. */
const namesFile = /^["']?\.?\/|\.\.|=["']?(?:[@<]|\.?\/)/

/** Also ends at the signs that begin something new on Windows, where single quotes quote nothing. */
const stretch = String.raw`[^"'\\&|<>]+`
const quotedValue = new RegExp(String.raw`(${secretWord}\\?["']?\s*[:=]\s*\\?["'])${stretch}`, 'gi')

const inRequest = (word: string) =>
  word.replace(quotedValue, `$1${mark}`).replace(new RegExp(stretch, 'g'), redactCredentials)

const setting = new RegExp(String.raw`^(["']?[\w.-]*${secretWord}=["']?)[\w.+/=:@%!#^*-]+(["']?)$`, 'i')

const inAnyWord = (word: string) =>
  word
    .replace(setting, `$1${mark}$2`)
    .replace(/(:\/\/[\w.%+-]*:)[\w.%+!^*-]+@/g, `$1${mark}@`)
    .replace(/[\w.-]{12,}/g, redactSecrets)

export function redactCommand(command: string): string {
  const shown = readPlainCommand(command)?.map(({ text, givenTo }) => {
    if (givenTo === null || namesFile.test(text)) return text
    return webClients.includes(givenTo) ? inRequest(text) : inAnyWord(text)
  })
  return shown?.join('') ?? command
}
