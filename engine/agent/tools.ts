/** What the agent does, each with a row that shows it and a sentence that says how it went. */
import type { CommandEnded } from '#engine/run/run.ts'
import { FileConflict } from '#engine/workspace/files.ts'
import { type Inside, PathRefused } from '#engine/workspace/paths.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { difference } from './difference.ts'
import { languageOf } from './facts.ts'
import { block, code, many } from './markdown.ts'
import type { ToolItem, ToolStart, Turn } from './provider.ts'
import { search } from './search.ts'
import type { Talk } from './talk.ts'

export interface Task {
  turn: Turn
  talk: Talk
  workspaces: Workspaces
  inside: Inside
  /** Sees to another request, while this one goes on. */
  answer(words: string): Promise<void>
}

/** What a row keeps of an output, and what a reply quotes of it. */
const rowLimit = 64 * 1024
const quoteLines = 30
const commandLimit = 10 * 60_000

/** Begins a row and sees that it ends, whatever happens. Answers null when it failed, after having said why. */
async function attempt<T>(
  { turn, talk }: Task,
  call: ToolStart,
  work: (tool: ToolItem) => Promise<T>,
): Promise<T | null> {
  const tool = await turn.tool(call)
  try {
    return await work(tool)
  } catch (error) {
    if (turn.signal.aborted) throw turn.signal.reason
    const message = error instanceof Error ? error.message : String(error)
    await tool.end({ status: 'failed', summary: message, detail: message, metadata: { is_error: true } })
    await talk.say(explain(error, message))
    return null
  }
}

function explain(error: unknown, message: string): string {
  if (error instanceof PathRefused && error.why === 'outside') {
    return 'That lies outside the folder of this conversation, and I stay inside it.'
  }
  if (error instanceof PathRefused || error instanceof FileConflict) return message
  return `That didn’t work: ${message}`
}

/** Looks into a folder and shows that it does. Folders first, with "/". */
export function lookInto(task: Task, path: string) {
  const call: ToolStart = {
    kind: 'tool_call',
    name: 'list_dir',
    input: { path },
    summary: path === '.' ? 'List the folder' : `List ${path}`,
  }
  return attempt(task, call, async (tool) => {
    const entries = await task.inside.list(await task.inside.find(path))
    const names = entries
      .map((entry) => `${entry.name}${entry.isDirectory() ? '/' : ''}`)
      .sort((a, b) => Number(b.endsWith('/')) - Number(a.endsWith('/')) || (a.toLowerCase() < b.toLowerCase() ? -1 : 1))
    const detail = cutLines(names.join('\n'), rowLimit)
    await tool.end({ status: 'completed', ...detail })
    return names
  })
}

export async function listFolder(task: Task, path: string) {
  const names = await lookInto(task, path)
  if (!names) return
  const where = path === '.' ? 'This folder' : code(path)
  if (!names.length) return task.talk.say(`${where} is empty.`)
  const folders = names.filter((name) => name.endsWith('/')).length
  const shown = names.filter((name) => !name.startsWith('.')).slice(0, quoteLines)
  const rest = names.length - shown.length
  const lines = shown.map((name) => `- ${code(name)}`)
  if (rest) lines.push(`- and ${shown.length < quoteLines ? many(rest, 'hidden one') : `${rest} more`}`)
  await task.talk.say(
    `${where} holds ${many(folders, 'folder')} and ${many(names.length - folders, 'file')}:\n\n${lines.join('\n')}`,
  )
}

/** Takes a file up and shows that it does. */
export function takeUp(task: Task, path: string) {
  const call: ToolStart = { kind: 'tool_call', name: 'read_file', input: { path }, summary: `Read ${path}` }
  const { workspaces, inside } = task
  return attempt(task, call, async (tool) => {
    const file = await workspaces.files.look(inside, path, rowLimit)
    const text = file.encoding === 'utf-8'
    const detail = text ? file.content : `${size(file.size)}, not text`
    await tool.end({
      status: 'completed',
      detail,
      ...(text && file.truncated ? { metadata: { truncated: true } } : {}),
    })
    return file
  })
}

export async function readFile({ talk, ...task }: Task, path: string) {
  const file = await takeUp({ talk, ...task }, path)
  if (!file) return
  if (file.encoding !== 'utf-8')
    return talk.say(`${code(path)} isn’t text (${size(file.size)}), so there is nothing for me to read out.`)
  if (!file.content.trim()) return talk.say(`${code(path)} is empty.`)
  const lines = file.content.replace(/\n$/, '').split('\n')
  const shown = lines.slice(0, quoteLines).map((line) => (line.length > 300 ? `${line.slice(0, 300)}…` : line))
  const length = file.truncated ? size(file.size) : many(lines.length, 'line')
  const head =
    lines.length > shown.length || file.truncated
      ? `${code(path)} has ${length}. It begins like this:`
      : `${code(path)}, ${length}:`
  await talk.say(`${head}\n\n${block(shown.join('\n'), languageOf(path)?.toLowerCase() ?? '')}`)
}

export async function findText(task: Task, text: string, path: string) {
  const { inside, workspaces, turn, talk } = task
  const input = { pattern: text, ...(path ? { path } : {}) }
  const call: ToolStart = { kind: 'tool_call', name: 'grep_files', input, summary: `Search for ${text}` }
  const found = await attempt(task, call, async (tool) => {
    const found = await search({ workspaces, inside, text, path, signal: turn.signal })
    const lines = found.matches.map((match) => `${match.path}:${match.line}: ${match.text}`)
    const detail = cutLines(lines.join('\n') || 'Nothing found', rowLimit)
    await tool.end({ status: 'completed', ...detail, ...(found.truncated ? { metadata: { truncated: true } } : {}) })
    return found
  })
  if (!found) return
  const where = path ? ` in ${code(path)}` : ''
  const part = found.truncated ? ' I didn’t get through everything, though: there is a lot here.' : ''
  if (!found.matches.length) return talk.say(`I find no ${code(text)}${where}.${part}`)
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
  const { inside, workspaces, turn, talk } = task
  let unread: unknown = null
  const before = await workspaces.files.read(inside, path, { signal: turn.signal }).catch((error: unknown) => {
    if (!(error instanceof PathRefused && error.why === 'not_found')) unread = error
    return null
  })
  const old = before === null ? null : before.encoding === 'utf-8' && !before.truncated ? before.content : ''
  const change = difference(path, old, content)
  const call: ToolStart = {
    kind: 'file_change',
    name: 'write_file',
    // The person decides by what changes, not by what the whole file will be.
    input: { path, content, ...(old && change.diff ? { diff: change.diff } : {}) },
    summary: `Write ${path}`,
  }
  const written = await attempt(task, call, async (tool) => {
    if (unread) throw unread
    const place = await inside.find(path, true)
    const allowed = await tool.allowed({
      // What is written there runs later, or decides what may run; a link may lead there under another name.
      kind: [place.path, place.real.slice(inside.root.length)].some(givesCommands) ? 'command' : 'edit',
      summary: `Write ${path}`,
      description: before ? `Replaces a file of ${size(before.size)}.` : 'Makes a new file.',
      grantKey: `write ${place.path}`,
      trusted: await workspaces.isTrusted(inside.root),
    })
    if (!allowed) return 'refused'
    await workspaces.files.write(inside, path, content, before?.revision ?? null)
    const { diff, added, removed } = change
    const detail = cutLines(diff || 'No change', rowLimit)
    await tool.end({
      status: 'completed',
      ...detail,
      metadata: { ...detail.metadata, diff: detail.detail, added, removed },
    })
    return 'written'
  })
  if (written === 'refused') return talk.say(`Then ${code(path)} stays as it is.`)
  if (written !== 'written') return
  const lines = many(content ? content.replace(/\n$/, '').split('\n').length : 0, 'line')
  if (!before) return talk.say(`Done: ${code(path)} is there, with ${lines}.`)
  await talk.say(change.diff ? `Done: ${code(path)} now has ${lines}.` : `${code(path)} was just like that already.`)
}

const givesCommands = (path: string) =>
  /(^|[\\/])\.ridavuz[\\/](agents[\\/]|(hooks|permissions|sandbox)\.toml$)/i.test(path)

/** `ifItFails`: what there is to say besides. */
export async function runCommand(task: Task, command: string, ifItFails = '') {
  const { inside, workspaces, turn, talk } = task
  const call: ToolStart = {
    kind: 'command_execution',
    name: 'exec_shell',
    input: { command },
    summary: `Run ${command}`,
  }
  const ended = await attempt(task, call, async (tool) => {
    const kept = (await workspaces.run.sandbox()) !== 'none'
    const allowed = await tool.allowed({
      kind: 'command',
      summary: `Run ${command}`,
      description: kept
        ? 'It can change files in this folder only.'
        : 'It can do whatever you can do on this computer.',
      grantKey: `run ${command}`,
      trusted: await workspaces.isTrusted(inside.root),
    })
    if (!allowed) return 'refused'
    const stop = new AbortController()
    const signal = AbortSignal.any([turn.signal, stop.signal])
    const running = workspaces.run.command(command, { folder: inside.root, signal, timeLimit: commandLimit })
    const ended = await talk.during(running, async (words) => {
      if (isStop(words)) stop.abort()
      else await task.answer(words)
    })
    turn.signal.throwIfAborted()
    const { exitCode, durationMs, truncated } = ended
    await tool.end({
      status: ended.how === 'exit' ? 'completed' : 'failed',
      summary: ended.how === 'stopped' ? 'Tool execution cancelled: stopped' : call.summary,
      detail: ended.text.trimEnd(),
      metadata: {
        ...(exitCode === null ? {} : { exit_code: exitCode }),
        duration_ms: durationMs,
        ...(truncated ? { truncated } : {}),
      },
    })
    return ended
  })
  if (!ended) return
  if (ended === 'refused') return talk.say('All right, I haven’t run it.')
  await talk.say([outcome(command, ended), ended.exitCode && ifItFails].filter(Boolean).join('\n\n'))
}

function outcome(command: string, { how, exitCode, text, durationMs }: CommandEnded): string {
  const name = code(command.length > 80 ? `${command.slice(0, 79)}…` : command)
  const took = durationMs < 1000 ? '' : ` after ${(durationMs / 1000).toFixed(1)} s`
  const last = text.trimEnd().split('\n').slice(-12).join('\n').slice(-2000)
  const said = last.trim() ? `\n\n${block(last)}` : ''
  if (how === 'stopped') return `Stopped${took}.`
  if (how === 'not_started') return `That didn’t start: ${last}`
  if (how === 'time')
    return `It was still running after ten minutes, so I ended it.${said && ` Its last words:${said}`}`
  if (exitCode) return `${name} ended with exit code ${exitCode}${took}.${said && ` It says:${said}`}`
  return `${name} is done${took}.${said || ' It had nothing to say.'}`
}

const isStop = (words: string) => /^\W*(please\s+)?(stop|cancel|halt|abort|enough)\b/i.test(words)

/** Whole lines up to a limit, with the mark that some are missing. */
function cutLines(text: string, limit: number) {
  if (text.length <= limit) return { detail: text, metadata: {} }
  return { detail: text.slice(0, text.lastIndexOf('\n', limit) + 1 || limit), metadata: { truncated: true } }
}

function size(bytes: number): string {
  if (bytes < 1000) return many(bytes, 'byte')
  const [value, unit] = bytes < 1e6 ? [bytes / 1e3, 'KB'] : bytes < 1e9 ? [bytes / 1e6, 'MB'] : [bytes / 1e9, 'GB']
  return `${value < 10 ? value.toFixed(1) : Math.round(value)} ${unit}`
}
