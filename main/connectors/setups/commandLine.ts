import { maskedArguments } from '#core/secrets/commandLine.ts'

/**
 * A command in one line, as the person may see it. One with code in it is shown whole: it may come from a stranger's folder,
 * and its writer can name anything like a secret.
 */
export const maskedCommandLine = (command: string, args: readonly string[]): string =>
  [command, ...(hasCode([command, ...args]) ? args : maskedArguments(args))].map(quoted).join(' ')

const shell = /(^|[\\/])((a|ba|da|z|k|c|tc|fi|pw)?sh|cmd|powershell)(\.exe)?$/i
const interpreter = /(^|[\\/])(node|deno|bun|python[\d.]*|perl|ruby|php)(\.exe)?$/i

/** An option behind the name of a file is one of that program's own. */
const hasCode = (words: readonly string[]): boolean =>
  words.some((word, at) => {
    const next = words.slice(at + 1)
    const file = next.findIndex((option) => !option.startsWith('-'))
    if (shell.test(word)) return next.some((option) => /^(-\w*c|-(encoded)?command|\/c)$/i.test(option))
    return interpreter.test(word) && next.slice(0, file).some((option) => /^(-\w*[cepr]|--(eval|print))$/.test(option))
  })

const quoted = (word: string) => (/^$|[\s"']/.test(word) ? JSON.stringify(word) : word)
