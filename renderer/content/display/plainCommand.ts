/**
 * Reads a command of the plainest kind: programs with their words, one after the other. Whatever lets a word be read
 * a second time (a variable, a substitution, a here-document, a shell within the shell) makes it no plain command, and
 * so does everything that isn't understood here.
 */

export interface CommandPiece {
  text: string
  /** For an argument, whose it is; empty for a variable that is set. Null for all that the shell runs, opens or expands. */
  givenTo: string | null
}

const quoted = String.raw`'[^']*'|"(?:[^"\\]|\\[\s\S])*"|\\[\s\S]`
const pieces = new RegExp(
  [
    String.raw`(?<blank>[ \t]|\\\n)`,
    String.raw`(?<redirection>\d*(?:>[>&|]?|<(?!<)[>&]?))`,
    String.raw`(?<end>[;&|\n])`,
    String.raw`(?!#)(?:${quoted}|[^ \t\n;&|<>()'"\\])+`,
  ].join('|'),
  'gy',
)

/** Of the shell's own language, or known to run what they are given. */
const runners = new Set(
  [
    'if then elif else while until for select case do function coproc time',
    '. source eval exec command builtin alias trap hash let',
    'sh bash dash zsh ksh env sudo doas xargs nohup nice timeout watch',
  ].flatMap((names) => names.split(' ')),
)

const isAssignment = (word: string) => /^[A-Za-z_]\w*=/.test(word)
const isExpanded = (word: string) => /[*?[{~]/.test(word.replace(new RegExp(quoted, 'g'), ''))
const isPlainProgram = (word: string) => /^[\w./+-]+$/.test(word) && !runners.has(word.split('/').pop()!)

/** The whole command in pieces; null when it isn't plain. */
export function readPlainCommand(command: string): CommandPiece[] | null {
  if (/[$`]/.test(command)) return null
  const read: CommandPiece[] = []
  let length = 0
  let program = ''
  let awaitsFile = false
  for (const { 0: text, groups = {} } of command.matchAll(pieces)) {
    let isGiven = false
    if (groups.end) program = ''
    else if (groups.redirection) awaitsFile = true
    else if (!groups.blank) {
      if (awaitsFile) awaitsFile = false
      else if (program || isAssignment(text)) isGiven = !isExpanded(text)
      else if (isPlainProgram(text)) program = text
      else return null
    }
    read.push({ text, givenTo: isGiven ? program : null })
    length += text.length
  }
  return length === command.length ? read : null
}
