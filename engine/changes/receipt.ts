/** What an agent has done, in Markdown: the files it changed, what it ran, what it read, and what that took. */
import { redactSecrets } from '#core/secrets/redact.ts'
import { code, many } from '#engine/agent/markdown.ts'
import type { ItemMetadata, ItemRecord, TurnRecord } from '#engine/records.ts'
import { totalsOf } from '#engine/threads/spending.ts'
import type { ChangedFile } from './records.ts'

export interface Done {
  turns: readonly TurnRecord[]
  /** Its calls, in their order. */
  items: readonly ItemRecord[]
  /** What each of them has changed, as far as that is known. */
  files: readonly ChangedFile[]
}

/**
 * Counted after secrets are redacted and white space is folded, with the ellipsis included.
 */
const longestCommand = 200

export function receiptOf({ turns, items, files }: Done): string {
  const sections = [
    section('Files', fileLines(files)),
    section('Commands', items.filter(({ kind }) => kind === 'command_execution').map(commandLine)),
    section('Web', webLines(items)),
    section('Usage', usageLines(turns)),
  ].filter(Boolean)
  // Goes by the files given, not by the lines made of them: a file that was added and then deleted
  // leaves the Files section empty, yet this sentence is left out too.
  const isQuiet = !files.length && !items.some(({ kind }) => kind === 'command_execution')
  return [...(isQuiet ? ['No file was changed, and no command ran.'] : []), ...sections].join('\n\n')
}

const section = (title: string, lines: readonly string[]) =>
  lines.length ? `### ${title}\n\n${lines.map((line) => `- ${line}`).join('\n')}` : ''

/** A line for each file, however often it was changed. */
function fileLines(files: readonly ChangedFile[]): string[] {
  // Setting a path again keeps its place in the map, so files are listed in the order in which
  // they were first changed.
  const all = new Map<string, { first: ChangedFile; last: ChangedFile; added: number | null; removed: number | null }>()
  // One unknown count makes the whole sum unknown, and it stays so whatever follows.
  const sum = (one: number | null, other: number | null) => (one === null || other === null ? null : one + other)
  for (const file of files) {
    // `first` stays from the earliest change while `last` is replaced each time, so the callers
    // must pass the changes in order.
    const { first, added, removed } = all.get(file.path) ?? { first: file, added: 0, removed: 0 }
    all.set(file.path, { first, last: file, added: sum(added, file.added), removed: sum(removed, file.removed) })
  }
  return [...all].flatMap(([path, { first, last, added, removed }]) => {
    // The first change tells whether the file was there before, the last whether it is there now.
    // Added and then deleted comes to nothing, so it gets no line.
    const isNew = first.change === 'added'
    if (last.change === 'deleted') return isNew ? [] : [`Deleted ${code(path)}`]
    // A new file shows what is left of it: 10 lines added, then 3 added and 2 removed, gives 13 -
    // 2 = 11 lines.
    if (isNew) return [`Wrote ${code(path)}${added === null ? '' : `, ${many(added - (removed ?? 0), 'line')}`}`]
    return [`Changed ${code(path)}${countsOf(added, removed)}`]
  })
}

function countsOf(added: number | null, removed: number | null): string {
  if (added === null || removed === null || !(added + removed)) return ''
  if (!removed) return `, ${many(added, 'line')} added`
  return added ? `, ${many(added, 'line')} added and ${removed} removed` : `, ${many(removed, 'line')} removed`
}

function commandLine({ status, summary, metadata = {} }: ItemRecord): string {
  // Redacting comes before the cut, since half a secret might no longer be recognised as one.
  const line = redactSecrets(String(inputOf(metadata).command ?? summary))
    .replace(/\s+/g, ' ')
    .trim()
  // A line of 250 characters becomes its first 199 and the ellipsis, 200 in all.
  const command = code(line.length > longestCommand ? `${line.slice(0, longestCommand - 1)}…` : line)
  const { approval, executed, exit_code: exit, duration_ms: ms } = metadata
  if (approval?.decision === 'denied_by_user') return `${command} didn’t run: not allowed`
  if (executed === false) return `${command} didn’t run`
  const took = ms === undefined ? '' : ` ${exit ? 'after' : 'in'} ${(ms / 1000).toFixed(1)} s`
  // A missing exit code counts as passed, like 0. With exit code 2 and 1500 ms it reads “ended
  // with exit code 2 after 1.5 s”.
  const how = status === 'completed' ? (exit ? `ended with exit code ${exit}${took}` : `passed${took}`) : 'was stopped'
  return [command, ...allowedHow(approval), how].join(', ')
}

function allowedHow(approval: ItemMetadata['approval']): string[] {
  if (!approval) return []
  if (approval.decision === 'approved_with_policy') return ['allowed before']
  return [
    { once: 'allowed once', conversation: 'allowed for this conversation', workspace: 'allowed for this folder' }[
      approval.scope ?? 'once'
    ],
  ]
}

function webLines(items: readonly ItemRecord[]): string[] {
  const pages = new Map<string, number>()
  for (const { status, metadata = {} } of items) {
    const { url } = inputOf(metadata)
    // `URL.parse` gives null for an invalid address instead of throwing, so such a call is passed
    // over.
    const host = status === 'completed' && typeof url === 'string' ? URL.parse(url)?.host : null
    if (host) pages.set(host, (pages.get(host) ?? 0) + 1)
  }
  return [...pages].map(([host, count]) => `Read ${many(count, 'page')} on ${host}`)
}

function usageLines(turns: readonly TurnRecord[]): string[] {
  const { input_tokens: read, output_tokens: written, cost_usd: cost, unpriced_turns: unpriced } = totalsOf(turns)
  if (!read && !written) return []
  const tokens = `${(read + written).toLocaleString('en')} tokens`
  if (cost === null) return [tokens]
  // Small costs keep four decimals: 0.0042 gives $0.0042 where two would show $0.00. Exactly 0
  // still gives $0.00.
  return [`${tokens}, ${unpriced ? 'at least ' : ''}$${cost < 0.01 && cost ? cost.toFixed(4) : cost.toFixed(2)}`]
}

const inputOf = ({ tool_input: text }: ItemMetadata): Record<string, unknown> => {
  try {
    // The text can be the JSON `null`, which callers could not take properties from, so that
    // becomes an empty object too.
    return JSON.parse(text ?? '{}') ?? {}
  } catch {
    return {}
  }
}
