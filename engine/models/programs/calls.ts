/** What an agent program does, in the words of our own rows and questions. */
import { isAbsolute, relative, resolve } from 'node:path'
import type { RequestPermissionRequest, ToolCallUpdate } from '@agentclientprotocol/sdk'
import { fields } from '#engine/http/route.ts'
import type { ToolStart } from '#engine/agent/provider.ts'
import { isInside } from '#engine/run/sandbox.ts'
import { difference } from '#engine/tools/deeds/difference.ts'

export interface Described extends ToolStart {
  /** As the program names them, but from the folder on where they lie in it. */
  paths: string[]
  change: { diff: string; added: number; removed: number } | null
  /** What the person allows with it for longer than this once. */
  grantKey: string
}

/** What isn't told again stays as it was. */
export function merged(before: ToolCallUpdate | undefined, update: ToolCallUpdate): ToolCallUpdate {
  const told = Object.entries(update).filter(([, value]) => value !== undefined && value !== null)
  return { ...before, ...Object.fromEntries(told) } as ToolCallUpdate
}

export function kindOf({ kind, content }: ToolCallUpdate) {
  if (kind && kind !== 'other') return kind
  return content?.some(({ type }) => type === 'diff') ? 'edit' : 'other'
}

/** `by` is the program. */
export function describe(call: ToolCallUpdate, root: string, by: string): Described {
  const raw = fields(call.rawInput)
  const title = oneLine(call.title ?? '') || 'Work'
  const diffs = (call.content ?? []).flatMap((one) => (one.type === 'diff' ? [one] : []))
  const named = [...diffs.map(({ path }) => path), ...(call.locations ?? []).map(({ path }) => path)]
  const paths = [...new Set(named.map((path) => shorten(path, root)))]
  const shared = { callId: call.toolCallId, paths, change: null }
  const files = paths.join(', ')

  switch (kindOf(call)) {
    case 'execute': {
      const told = commandIn(raw, root)
      const command = told ?? title.replace(/^`(.*)`$/, '$1')
      return {
        ...shared,
        kind: 'command_execution',
        name: 'exec_shell',
        input: told ? { command } : { ...raw, command },
        summary: `Run ${command}`,
        // Ours run the same command in a fence.
        grantKey: `run@${by} ${told ?? `${command} ${JSON.stringify(raw)}`}`,
      }
    }
    case 'edit': {
      const changes = diffs.map(({ path, oldText, newText }) =>
        difference(shorten(path, root), oldText ?? null, newText),
      )
      const change = {
        diff: changes.map(({ diff }) => diff).join(''),
        added: changes.reduce((sum, { added }) => sum + added, 0),
        removed: changes.reduce((sum, { removed }) => sum + removed, 0),
      }
      const input = files ? { path: files, ...(change.diff && { diff: change.diff }) } : { ...raw }
      const summary = files ? `Edit ${files}` : title
      return {
        ...shared,
        change,
        kind: 'file_change',
        name: 'edit_file',
        input,
        summary,
        grantKey: files ? `edit ${files}` : keyOf(call, title, raw),
      }
    }
    case 'delete':
    case 'move':
      return {
        ...shared,
        kind: 'file_change',
        name: call.kind!,
        input: { ...raw },
        summary: title,
        grantKey: keyOf(call, title, raw),
      }
    case 'read':
      if (paths.length !== 1) break
      return {
        ...shared,
        kind: 'tool_call',
        name: 'read_file',
        input: { path: files },
        summary: title,
        grantKey: `read ${files}`,
      }
    case 'fetch':
      if (typeof raw.url !== 'string') break
      return {
        ...shared,
        kind: 'tool_call',
        name: 'web_fetch',
        input: { url: raw.url },
        summary: title,
        grantKey: `fetch ${raw.url}`,
      }
  }
  const name = call.name || (call.kind && call.kind !== 'other' ? call.kind : 'tool')
  return { ...shared, kind: 'tool_call', name, input: { ...raw }, summary: title, grantKey: keyOf(call, title, raw) }
}

/** The title alone may leave out what matters. */
const keyOf = ({ kind }: ToolCallUpdate, title: string, raw: object) =>
  `${kind ?? 'use'} ${title} ${JSON.stringify(raw)}`

/** Where it runs, and with which variables, belongs to what it does. */
function commandIn(raw: Record<string, unknown>, root: string): string | null {
  const given = raw.command ?? raw.cmd
  const words = Array.isArray(given)
    ? [given, raw.args ?? []].flat()
    : [given, ...(Array.isArray(raw.args) ? raw.args : [])]
  if (!words.length || !words.every((word) => typeof word === 'string' && word)) return null
  const command = [...variablesIn(raw.env ?? raw.environment), ...words].join(' ')
  const folder = [raw.cwd, raw.workdir, raw.directory].find((one) => typeof one === 'string' && one) as
    | string
    | undefined
  return folder && resolve(root, folder) !== root ? `cd ${folder} && ${command}` : command
}

/** As one would write them before a command. Programs name them by a record, or one after the other. */
function variablesIn(given: unknown): string[] {
  const named = Array.isArray(given)
    ? given.map((one) => [fields(one).name, fields(one).value])
    : Object.entries(fields(given))
  return named.map(([name, value]) => `${name}=${/^[\w./:,@%+-]+$/.test(`${value}`) ? value : JSON.stringify(value)}`)
}

export function outputOf({ content, rawOutput }: ToolCallUpdate): string {
  const texts = (content ?? []).flatMap((one) =>
    one.type === 'content' && one.content.type === 'text' ? [one.content.text] : [],
  )
  if (texts.length) return texts.join('\n').trimEnd()
  const { output, stdout } = fields(rawOutput)
  return [rawOutput, output, stdout].find((one): one is string => typeof one === 'string')?.trimEnd() ?? ''
}

/** It is asked anew each time: what holds for longer, the person tells us. */
export function answerFor(options: RequestPermissionRequest['options'], isAllowed: boolean): string | null {
  const kinds = isAllowed ? ['allow_once', 'allow_always'] : ['reject_once', 'reject_always']
  return kinds.flatMap((kind) => options.filter((one) => one.kind === kind))[0]?.optionId ?? null
}

const shorten = (path: string, root: string) =>
  isAbsolute(path) && isInside(path, root) ? relative(root, path) || '.' : path

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim().slice(0, 1000)
