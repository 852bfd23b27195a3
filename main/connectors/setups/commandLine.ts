import { redactCredentials } from '#core/secrets/credentials.ts'

const mark = '••••'
const secretFlag = /^--?[\w-]*(?:key|token|secret|password|passwd|auth|credential)[\w-]*$/i
const login = /(:\/\/)[^/?#\s]+@/g

/** A command as the person may see it: with all that tells what it does, and without passwords. */
export function maskedCommandLine(command: string, args: readonly string[]): string {
  const shown = args.map((word, at) => {
    const [, flag = '', value] = /^([^=\s]+)=([\s\S]*)$/.exec(word) ?? []
    if (secretFlag.test(args[at - 1] ?? '') && !word.startsWith('-')) return mark
    if (value && secretFlag.test(flag)) return `${flag}=${mark}`
    return quoted(redactCredentials(word.replace(login, `$1${mark}@`)).replace(/\[redacted( key)?\]/g, mark))
  })
  return [quoted(command), ...shown].join(' ')
}

const quoted = (word: string) => (/^$|[\s"']/.test(word) ? JSON.stringify(word) : word)
