/**
 * Changes one hook in the text of a file and leaves all other lines as they are, comments too. The result is read back: when
 * it doesn't say what it should, less of the text is kept, until it does.
 */
import { stringify, type TomlTable } from 'smol-toml'
import { isRecord } from '#core/records/open.ts'
import { type HookForm, type HooksDocument, hooksOf, readDocument, withForm } from './hooksFile.ts'

/** `at`: the hook's place in the file; without one it is new. Without a form it goes. */
export type HookChange = { at?: undefined; form: HookForm } | { at: number; form?: HookForm }

export function changeHooksText(text: string, { at, form }: HookChange): string {
  const document = readDocument(text)
  const hooks = [...hooksOf(document)]
  const old = at === undefined ? {} : hooks[at]
  if (!isRecord(old)) throw new Error('There is no such hook.')
  const hook = form && withForm(old, form)
  hooks.splice(at ?? hooks.length, at === undefined ? 0 : 1, ...(hook ? [hook] : []))
  const wanted = { ...document, hooks } as HooksDocument
  if (hooks.length === 0) delete wanted.hooks

  const statements = statementsOf(text)
  const end = text.includes('\r\n') ? '\r\n' : '\n'
  const written = (...hooks: TomlTable[]) => `${stringify({ hooks }).trimEnd()}\n`.replaceAll('\n', end)
  const addedTo = (before: string, ...hooks: TomlTable[]) => {
    const gap = before.trim() ? (before.endsWith('\n') ? end : end + end) : ''
    return before + gap + written(...hooks)
  }
  const ways: (() => string)[] = []
  const block = at === undefined ? undefined : blocksOf(statements)[at]
  if (at === undefined) ways.push(() => addedTo(text, hook!))
  else if (block) {
    const [before, own, after] = [
      statements.slice(0, block.from),
      statements.slice(block.from, block.to),
      statements.slice(block.to),
    ]
    const around = (inside: string) => before.join('') + inside + after.join('')
    if (hook)
      ways.push(
        () => around(changeStatements(own, old, hook, end)),
        () => around(written(hook)),
      )
    else ways.push(() => withoutGap(before, after))
  }
  // They may stand in one list, whose place is at the top.
  const others = statements.filter((statement) => !list.test(statement)).join('')
  ways.push(() => (wanted.hooks ? addedTo(others, ...(wanted.hooks as TomlTable[])) : others))
  const meant = printOf(wanted)
  for (const way of ways) {
    const next = way()
    if (saysSo(next, meant)) return next.trim() ? next : ''
  }
  return Object.keys(wanted).length > 0 ? `${stringify(wanted).trimEnd()}\n`.replaceAll('\n', end) : ''
}

const words = /"""(?:\\.|[^\\])*?"""|'''.*?'''|"(?:\\.|[^"\\])*"|'[^']*'/s.source
/** Brackets and ends of lines mean nothing in texts and comments. */
const tokens = new RegExp(String.raw`${words}|#[^\n]*|[[\]{}\n]`, 'gs')

/** The lines of the text. A value that goes on over several of them is one with its first. */
function statementsOf(text: string): string[] {
  const statements: string[] = []
  let from = 0
  let depth = 0
  for (const { 0: token, index } of text.matchAll(tokens)) {
    if (token === '[' || token === '{') depth++
    else if (token === ']' || token === '}') depth--
    else if (token === '\n' && depth === 0) {
      statements.push(text.slice(from, index + 1))
      from = index + 1
    }
  }
  return from < text.length ? [...statements, text.slice(from)] : statements
}

const header = /^\s*\[/
const hookHeader = /^\s*\[\[\s*(hooks|"hooks"|'hooks')\s*\]\]/
const sectionOfHook = /^\s*\[+\s*(hooks|"hooks"|'hooks')\s*\./
const list = /^\s*(hooks|"hooks"|'hooks')\s*=/
const saysNothing = /^\s*(#|$)/

/** From the header of each hook to the last that is said of it: what follows may belong to the next one. */
function blocksOf(statements: readonly string[]): { from: number; to: number }[] {
  const blocks: { from: number; to: number }[] = []
  let isInside = false
  for (const [at, statement] of statements.entries()) {
    if (header.test(statement)) {
      const isHook = hookHeader.test(statement)
      if (isHook) blocks.push({ from: at, to: at + 1 })
      isInside = isHook || (isInside && sectionOfHook.test(statement))
    }
    if (isInside && !saysNothing.test(statement)) blocks.at(-1)!.to = at + 1
  }
  return blocks
}

/** Where something was taken out, one empty line is enough. */
function withoutGap(before: readonly string[], after: readonly string[]): string {
  const isEmpty = (line: string | undefined) => line === undefined || !line.trim()
  const rest = isEmpty(before.at(-1)) && isEmpty(after[0]) ? after.slice(1) : after
  return before.join('') + rest.join('')
}

const quoted = (text: string) => JSON.stringify(text)
const value = new RegExp(String.raw`=\s*(${words})`, 's')

/** Only what has changed, each with the comment behind it. */
function changeStatements(
  statements: readonly string[],
  old: Record<string, unknown>,
  hook: TomlTable,
  end: string,
): string {
  const [first = '', ...rest] = statements
  const sections = rest.findIndex((statement) => header.test(statement))
  const own = sections < 0 ? rest : rest.slice(0, sections)
  let others = sections < 0 ? [] : rest.slice(sections)
  const added: string[] = []
  for (const key of ['name', 'event', 'command']) {
    const text = hook[key]
    if (text === old[key]) continue
    const found = own.findIndex((statement) => new RegExp(`^\\s*(${key}|"${key}"|'${key}')\\s*=`).test(statement))
    if (found < 0) added.push(`${key} = ${quoted(`${text}`)}${end}`)
    else if (text === undefined) own.splice(found, 1)
    else own[found] = own[found]!.replace(value, () => `= ${quoted(`${text}`)}`)
  }
  const { condition } = hook
  if (printOf(old.condition) !== printOf(condition) || old.matcher !== hook.matcher) {
    const kept = own.filter((statement) => !/^\s*(matcher|condition)\s*=/.test(statement))
    own.splice(0, own.length, ...kept)
    others = withoutCondition(others)
    if (isRecord(condition))
      added.push(`condition = { type = "tool_name", name = ${quoted(`${condition.name}`)} }${end}`)
  }
  return [first.endsWith('\n') ? first : first + end, ...added, ...own, ...others].join('')
}

function withoutCondition(statements: readonly string[]): string[] {
  let isInside = false
  return statements.filter((statement) => {
    if (header.test(statement)) isInside = /^\s*\[\s*hooks\s*\.\s*condition\s*\]/.test(statement)
    return !isInside
  })
}

function saysSo(text: string, meant: string): boolean {
  try {
    return printOf(readDocument(text)) === meant
  } catch {
    return false
  }
}

/** The same for whatever means the same, in whichever order it stands. */
function printOf(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(printOf).join()}]`
  if (value instanceof Date) return `date ${value.toISOString()}`
  if (!isRecord(value)) return `${typeof value} ${JSON.stringify(String(value))}`
  const fields = Object.entries(value).map(([key, field]) => `${JSON.stringify(key)}:${printOf(field)}`)
  return `{${fields.sort().join()}}`
}
