/** What the agent does, each with a sentence that says how it went. */
import type { Clock } from '#core/clock.ts'
import { longestRoutineName } from '#core/engine/automations.ts'
import type { CommandEnded } from '#engine/run/run.ts'
import { changeFile } from '#engine/tools/deeds/change.ts'
import { beginCommand } from '#engine/tools/deeds/command.ts'
import { type Outcome, type Place, size } from '#engine/tools/deeds/deed.ts'
import * as look from '#engine/tools/deeds/look.ts'
import { FileConflict } from '#engine/workspace/files.ts'
import { PathRefused } from '#engine/workspace/paths.ts'
import { languageOf } from './facts.ts'
import { block, code, many } from './markdown.ts'
import type { Talk } from './talk.ts'
import type { Wish } from './wish.ts'

export interface Task extends Place {
  talk: Talk
  clock: Clock
  /** Sees to another request, while this one goes on. */
  answer(words: string): Promise<void>
}

const quoteLines = 30
/**
 * The answer for `time` in `outcome` says ten minutes in words, so the two have to change
 * together.
 */
const commandLimit = 10 * 60_000

/** Answers null when it came to nothing, after having said why. */
async function resultOf<Result>(
  { talk }: Task,
  doing: Promise<Outcome<Result>>,
  ifDenied = '',
): Promise<Result | null> {
  // Whatever is neither done nor failed counts as refused, and then `ifDenied` is said. Callers
  // get null in both cases and only have to return, since the person has been told already.
  const outcome = await doing
  if (outcome.how === 'done') return outcome.result
  await talk.say(outcome.how === 'failed' ? explain(outcome.error) : ifDenied)
  return null
}

function explain(error: Error): string {
  if (error instanceof PathRefused && error.why === 'outside') {
    return 'That lies outside the folder of this conversation, and I stay inside it.'
  }
  if (error instanceof PathRefused || error instanceof FileConflict) return error.message
  return `That didn’t work: ${error.message}`
}

/** Looks into a folder and shows that it does. */
export const lookInto = (task: Task, path: string) => resultOf(task, look.listFolder(task, path))

export async function listFolder(task: Task, path: string) {
  const names = await lookInto(task, path)
  // Null means that the reason has been said. An empty folder is an empty array, which passes here
  // and gets its own sentence below.
  if (!names) return
  const where = path === '.' ? 'This folder' : code(path)
  if (!names.length) return task.talk.say(`${where} is empty.`)
  const folders = names.filter((name) => name.endsWith('/')).length
  const shown = names.filter((name) => !name.startsWith('.')).slice(0, quoteLines)
  // Counts the hidden names as well as those cut off after `quoteLines`.
  const rest = names.length - shown.length
  const lines = shown.map((name) => `- ${code(name)}`)
  // With fewer than 30 shown, nothing visible was cut off, so the rest can only be names with a
  // leading dot: 12 names, 2 of them hidden, show 10 and leave 2 hidden ones. With 40 visible and
  // 3 hidden, 30 are shown and the line says 13 more.
  if (rest) lines.push(`- and ${shown.length < quoteLines ? many(rest, 'hidden one') : `${rest} more`}`)
  await task.talk.say(
    `${where} holds ${many(folders, 'folder')} and ${many(names.length - folders, 'file')}:\n\n${lines.join('\n')}`,
  )
}

/** Takes a file up and shows that it does. */
export const takeUp = (task: Task, path: string) => resultOf(task, look.readFile(task, path))

export async function readFile(task: Task, path: string) {
  const { talk } = task
  const file = await takeUp(task, path)
  if (!file) return
  if (file.encoding !== 'utf-8')
    return talk.say(`${code(path)} isn’t text (${size(file.size)}), so there is nothing for me to read out.`)
  if (!file.content.trim()) return talk.say(`${code(path)} is empty.`)
  // Without the last newline gone, `a\nb\n` would count as three lines instead of two.
  const lines = file.content.replace(/\n$/, '').split('\n')
  const shown = lines.slice(0, quoteLines).map((line) => (line.length > 300 ? `${line.slice(0, 300)}…` : line))
  // Of a truncated file only a part is here, and counting its lines would give too small a number,
  // so the size is told instead.
  const length = file.truncated ? size(file.size) : many(lines.length, 'line')
  const head =
    lines.length > shown.length || file.truncated
      ? `${code(path)} has ${length}. It begins like this:`
      : `${code(path)}, ${length}:`
  await talk.say(`${head}\n\n${block(shown.join('\n'), languageOf(path)?.toLowerCase() ?? '')}`)
}

export async function findText(task: Task, text: string, path: string) {
  const { talk } = task
  // The text is meant literally, so what has a meaning in a pattern is escaped: `a.b` becomes
  // `a\.b` and doesn't match `axb`.
  const pattern = new RegExp(text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'), 'i')
  const found = await resultOf(task, look.findText(task, { pattern, text, path }))
  if (!found) return
  const where = path ? ` in ${code(path)}` : ''
  const part = found.truncated ? ' I didn’t get through everything, though: there is a lot here.' : ''
  if (!found.matches.length) return talk.say(`I find no ${code(text)}${where}.${part}`)
  // Counted over all matches, while only the first twelve are listed below.
  const files = new Set(found.matches.map((match) => match.path)).size
  const shown = found.matches.slice(0, 12)
  const lines = shown.map(
    (match) => `- ${code(`${match.path}:${match.line}`)} ${code(match.text.trim().slice(0, 120))}`,
  )
  if (found.matches.length > shown.length) lines.push(`- and ${found.matches.length - shown.length} more`)
  const times = many(found.matches.length, 'line')
  await talk.say(
    `${code(text)} stands on ${found.truncated ? 'at least ' : ''}${times} in ${many(files, 'file')}${where}:\n\n${lines.join('\n')}`,
  )
}

export async function writeFile(task: Task, path: string, content: string) {
  const writing = changeFile(task, { tool: 'write_file', path, make: () => content })
  const change = await resultOf(task, writing, `Then ${code(path)} stays as it is.`)
  if (!change) return
  const { talk } = task
  // Splitting an empty string still gives one element, hence the separate zero. `a\n` counts as
  // one line.
  const lines = many(content ? content.replace(/\n$/, '').split('\n').length : 0, 'line')
  if (change.isNew) return talk.say(`Done: ${code(path)} is there, with ${lines}.`)
  await talk.say(change.diff ? `Done: ${code(path)} now has ${lines}.` : `${code(path)} was just like that already.`)
}

/** `make`: asks the person, and answers when it runs next. */
export async function beginRoutine(
  task: Task,
  wish: Wish | { rrule: null },
  make: (routine: { name: string; prompt: string; rrule: string }) => Promise<Outcome<string>>,
) {
  if (wish.rrule === null) {
    return task.talk.say(`Tell me when, and what to do then: ${code('every Friday at 16:00: find TODO')}`)
  }
  // Both ends of the slice count from the start of the prompt, so the first letter and the rest
  // together stay within `longestRoutineName`.
  const name = wish.prompt.slice(0, 1).toUpperCase() + wish.prompt.slice(1, longestRoutineName)
  const next = await resultOf(task, make({ name, ...wish }), 'All right, then it doesn’t happen.')
  if (next) await task.talk.say(`It is set. It runs next on ${next}, and you find it under **Automations**.`)
}

/** `ifItFails`: what there is to say besides. */
export async function runCommand(task: Task, command: string, ifItFails = '') {
  const { talk, clock } = task
  const beginning = beginCommand(task, command, { clock, timeLimit: commandLimit })
  const begun = await resultOf(task, beginning, 'All right, I haven’t run it.')
  if (!begun) return
  // Stopping doesn't leave this function. `during` goes on until the command has ended, and the
  // sentence below then comes from how it did. Other words are seen to while the command runs.
  const ended = await talk.during(begun.ended, async (words) => {
    if (isStop(words)) begun.command.stop()
    else await task.answer(words)
  })
  // An exit code of zero, or none, drops `ifItFails` from the message.
  await talk.say([outcome(command, ended), ended.exitCode && ifItFails].filter(Boolean).join('\n\n'))
}

function outcome(command: string, { how, exitCode, text, durationMs }: CommandEnded): string {
  const name = code(command.length > 80 ? `${command.slice(0, 79)}…` : command)
  const took = durationMs < 1000 ? '' : ` after ${(durationMs / 1000).toFixed(1)} s`
  // First the last twelve lines, then at most 2000 characters of them, since a single line can be
  // very long.
  const last = text.trimEnd().split('\n').slice(-12).join('\n').slice(-2000)
  const said = last.trim() ? `\n\n${block(last)}` : ''
  // `how` is asked before the exit code, so a command that was stopped or ran out of time isn't
  // reported as failed, whatever code it left.
  if (how === 'stopped') return `Stopped${took}.`
  if (how === 'not_started') return `That didn’t start: ${last}`
  if (how === 'time')
    return `It was still running after ten minutes, so I ended it.${said && ` Its last words:${said}`}`
  if (exitCode) return `${name} ended with exit code ${exitCode}${took}.${said && ` It says:${said}`}`
  return `${name} is done${took}.${said || ' It had nothing to say.'}`
}

/**
 * Only the beginning counts: "please stop" and "Stop, that will do" end the command, while "don't
 * stop" goes on to `answer`. The word boundary keeps "stopwatch" out.
 */
const isStop = (words: string) => /^\W*(please\s+)?(stop|cancel|halt|abort|enough)\b/i.test(words)
