import { maskedAddress } from './address.ts'

const mark = '••••'
const secretFlag = /^--?[\w-]*(?:key|token|secret|password|passwd|auth|credential)[\w-]*$/i
const login = /(:\/\/)[^/?#\s]+@/g

/** The arguments of a command as they may be seen: with all that tells what it does, and without passwords. */
export const maskedArguments = (args: readonly string[]): string[] =>
  args.map((word, at) => {
    const [, flag = '', value] = /^([^=\s]+)=([\s\S]*)$/.exec(word) ?? []
    if (secretFlag.test(args[at - 1] ?? '') && !word.startsWith('-')) return mark
    if (value && secretFlag.test(flag)) return `${flag}=${mark}`
    return maskedAddress(word.replace(login, `$1${mark}@`)).replace(/\[redacted( key)?\]/g, mark)
  })
