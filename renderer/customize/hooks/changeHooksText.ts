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

  const lines = text.split(/(?<=\n)/)
  const end = text.includes('\r\n') ? '\r\n' : '\n'
  const written = (table: TomlTable) => `${stringify({ hooks: [table] }).trimEnd()}\n`.replaceAll('\n', end)
  const ways: (() => string)[] = []
  if (at === undefined) {
    const gap = text.trim() ? (text.endsWith('\n') ? end : end + end) : ''
    ways.push(() => text + gap + written(hook!))
  } else {
    const block = blocksOf(lines)[at]
    if (block) {
      const [before, own, after] = [
        lines.slice(0, block.from),
        lines.slice(block.from, block.to),
        lines.slice(block.to),
      ]
      const around = (inside: string) => before.join('') + inside + after.join('')
      if (hook)
        ways.push(
          () => around(changeLines(own, old, hook, end)),
          () => around(written(hook)),
        )
      else ways.push(() => withoutGap(before, after))
    }
  }
  const meant = printOf(wanted)
  for (const way of ways) {
    const next = way()
    if (saysSo(next, meant)) return next.trim() ? next : ''
  }
  return Object.keys(wanted).length > 0 ? `${stringify(wanted).trimEnd()}\n`.replaceAll('\n', end) : ''
}

const header = /^\s*\[{1,2}[^[\]]+\]{1,2}\s*(#.*)?$/

/** From the header of each hook to its last line that says something: what follows may belong to the next one. */
function blocksOf(lines: readonly string[]): { from: number; to: number }[] {
  const blocks: { from: number; to: number }[] = []
  let isInside = false
  /** The quotes that end a text of several lines. */
  let open: string | null = null
  for (const [at, line] of lines.entries()) {
    const wasOpen = open !== null
    if (open !== null) {
      if (line.includes(open)) open = null
    } else {
      const [, quotes, rest = ''] = /^[^#]*?=\s*("""|''')(.*)/s.exec(line) ?? []
      if (quotes && !rest.includes(quotes)) open = quotes
    }
    if (!wasOpen && header.test(line)) {
      const isHook = /^\s*\[\[\s*(hooks|"hooks"|'hooks')\s*\]\]/.test(line)
      if (isHook) blocks.push({ from: at, to: at + 1 })
      isInside = isHook || (isInside && /^\s*\[+\s*(hooks|"hooks"|'hooks')\s*\./.test(line))
    }
    if (isInside && (wasOpen || !/^\s*(#|$)/.test(line))) blocks.at(-1)!.to = at + 1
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

/** Only the lines of what has changed, each with the comment behind it. */
function changeLines(lines: readonly string[], old: Record<string, unknown>, hook: TomlTable, end: string): string {
  const [first = '', ...own] = lines
  const values = { name: hook.name, event: hook.event, command: hook.command }
  const added: string[] = []
  for (const [key, value] of Object.entries(values)) {
    if (value === old[key]) continue
    const found = own.findIndex((line) => new RegExp(`^\\s*${key}\\s*=`).test(line))
    const text = typeof value === 'string' ? quoted(value) : null
    if (found < 0 && text) added.push(`${key} = ${text}${end}`)
    else if (found >= 0 && text === null) own.splice(found, 1)
    else if (found >= 0) own[found] = own[found]!.replace(/=\s*("(?:[^"\\]|\\.)*"|'[^']*')/, () => `= ${text}`)
  }
  if (printOf(old.condition) !== printOf(hook.condition) || old.matcher !== hook.matcher) {
    const isGone = (line: string) => /^\s*(matcher|condition)\s*=/.test(line)
    own.splice(0, own.length, ...withoutSection(own).filter((line) => !isGone(line)))
    const { condition } = hook
    if (isRecord(condition))
      added.push(`condition = { type = "tool_name", name = ${quoted(`${condition.name}`)} }${end}`)
  }
  return [first.endsWith('\n') ? first : first + end, ...added, ...own].join('')
}

function withoutSection(lines: readonly string[]): string[] {
  let isInside = false
  return lines.filter((line) => {
    if (header.test(line)) isInside = /^\s*\[\s*hooks\s*\.\s*condition\s*\]/.test(line)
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
