/** Connectors that are programs of this computer. */
import { lstatSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import { maskedCommandLine } from './commandLine.ts'
import type { Notes } from './notes.ts'
import type { Description } from './shapes.ts'
import type { Target } from './target.ts'
import {
  expandSetupValue,
  isPrompted,
  isVariable,
  readPairs,
  readTexts,
  type SetupContext,
  variableIn,
} from './values.ts'

/**
 * Whole names without a path. 'pwsh' counts only with its ending, since PowerShell runs under that
 * bare name on other systems too.
 */
const windowsShell = /^(cmd|powershell|pwsh|wsl)\.exe$|^(cmd|powershell|wsl)$/i
/**
 * Counted on the text as it stands in the file, before variables are expanded.
 */
const longestValue = 16_384
/** All of it has to be shown: nobody says yes to what they can't see. */
const longestLine = 4096

/**
 * JSON keeps the borders between words, so one argument 'a b' differs from two, 'a' and 'b'. The
 * environment is no part of it: a server that differs in that alone counts as the same.
 */
export const commandFingerprint = (command: string, args: readonly string[]) =>
  `c:${JSON.stringify([command, ...args])}`

/**
 * After the first check it goes on past each problem, so that the notes name all of them at once.
 */
export function judgeCommand(description: Description, notes: Notes, context: SetupContext): Target {
  const { command: given, folder } = description
  const words = readTexts(description.args)
  if (typeof given !== 'string' || !words) {
    notes.add('unknown_shape')
    return { kind: 'command', target: '', fingerprint: null, server: {} }
  }
  const [command, ...args] = [given.trim(), ...words].map((word) => expandSetupValue(word, context)) as [string]
  // The Engine fills in variables of the environment, not those of a command.
  if ([command, ...args].some((word) => word.includes('${'))) notes.add('prompted_value')
  const target = maskedCommandLine(command, args)
  // An argument may be empty or hold a tab, a command may not. NUL and line breaks are refused in
  // both.
  const isSound = /^\P{Cc}{1,2048}$/u.test(command) && args.every((word) => /^[^\0\r\n]*$/.test(word))
  // Measured before the cut below. A line that is too long blocks the connector and is shown in
  // part.
  if (!isSound || target.length > longestLine) notes.add('invalid_target')
  if (folder !== undefined && folder !== null && folder !== '') notes.add('working_directory')
  const isElsewhere = context.system !== 'win32' && windowsShell.test(command)
  // A bare name such as 'npx' isn't looked up, so a missing one goes unnoticed here. The note asks
  // something of the person but doesn't block.
  if (isElsewhere || (isAbsolute(command) && !isFileOrLink(command))) notes.add('command_missing', command)
  const env = environmentOf(description, notes, context)
  return {
    ...{ kind: 'command', target: target.slice(0, longestLine), fingerprint: commandFingerprint(command, args) },
    server: { command, args, ...(Object.keys(env).length > 0 && { env }) },
  }
}

function environmentOf({ env, passedOn }: Description, notes: Notes, context: SetupContext): Record<string, string> {
  const [pairs, names] = [readPairs(env), readTexts(passedOn)]
  const carried: Record<string, string> = {}
  if (!pairs || !names) {
    notes.add('unknown_shape')
    return carried
  }
  for (const [name, text] of pairs) {
    const value = expandSetupValue(text, context)
    const variable = variableIn(value)
    if (!isVariable(name) || text.length > longestValue || text.includes('\0')) notes.add('unknown_shape')
    else if (isPrompted(value) || (variable && !isVariable(variable))) notes.add('prompted_value', name)
    else {
      // Both '$KEY' and '${env:KEY}' end as '${KEY}', which leaves the value itself out of the
      // body. Any other text is copied as expanded.
      carried[name] = variable ? `\${${variable}}` : value
      if (variable) notes.add('env_reference', variable)
      else notes.add('env_copied', name)
    }
  }
  for (const name of names) {
    if (!isVariable(name)) notes.add('unknown_shape')
    else {
      // A name that already has a value from `env` keeps it.
      carried[name] ??= `\${${name}}`
      notes.add('env_reference', name)
    }
  }
  return carried
}

/**
 * Doesn't follow links, so a link counts even when what it points to is gone. A folder doesn't
 * count, and neither does a path that can't be read.
 */
function isFileOrLink(path: string): boolean {
  try {
    const found = lstatSync(path)
    return found.isFile() || found.isSymbolicLink()
  } catch {
    return false
  }
}
