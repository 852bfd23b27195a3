/** Where a connector is: a command on this computer, or an address. Both are written in one field. */
import type { McpServerDetail } from '#core/engine/connectors.ts'

export const CONNECTOR_KINDS = ['command', 'http', 'sse'] as const
export type ConnectorKind = (typeof CONNECTOR_KINDS)[number]

export interface Destination {
  command: string | null
  args: string[]
  url: string | null
  transport: string | null
}

type Stored = Pick<McpServerDetail, 'command' | 'args' | 'url' | 'transport'>

export function connectorKind({ url, transport }: Pick<Stored, 'url' | 'transport'>): ConnectorKind {
  // The address decides first: without one it is a command, whatever `transport` says.
  if (!url) return 'command'
  return transport === 'sse' ? 'sse' : 'http'
}

export function quoteCommandArg(word: string): string {
  // An empty word needs quotes too, or it would vanish when the line is split again.
  if (word && !/[\s"']/.test(word)) return word
  // A word with both kinds of quotes can't be written either way; `canWriteTarget` finds that out
  // by reading the line back.
  return word.includes('"') ? `'${word}'` : `"${word}"`
}

/** Quotes hold a whole word together; within one they mean nothing. */
export const splitCommandLine = (line: string): string[] =>
  [...line.matchAll(/"([^"]*)"|'([^']*)'|(\S+)/g)].map(([, double, single, bare]) => double ?? single ?? bare!)

export const connectorTargetText = ({ url, command, args }: Stored): string =>
  url || [command ?? '', ...args].map(quoteCommandArg).join(' ')

/** Some commands can't be written in one line, so a keystroke there would break them. */
export function canWriteTarget(stored: Stored): boolean {
  if (stored.url) return true
  const words = [stored.command ?? '', ...stored.args]
  const read = splitCommandLine(connectorTargetText(stored))
  // Line breaks are checked apart, because a quoted one would survive the splitting but not a
  // field of one line.
  return !words.some((word) => /[\r\n]/.test(word)) && isSameList(words, read)
}

export function destinationFromTarget(kind: ConnectorKind, text: string, current?: Stored): Destination {
  if (kind === 'command') {
    // A blank text splits into no words, so `command` becomes null.
    const [command, ...args] = splitCommandLine(text.trim())
    return { command: command ?? null, args, url: null, transport: null }
  }
  // A connector that stays an `http` address keeps its transport, such as `streamable-http`. One
  // that was `sse` or a command starts with null.
  const kept = current?.url && current.transport !== 'sse' ? (current.transport ?? null) : null
  return { command: null, args: [], url: text.trim(), transport: kind === 'sse' ? 'sse' : kept }
}

export const sameDestination = (one: Stored, other: Stored): boolean =>
  (['command', 'url', 'transport'] as const).every((part) => (one[part] ?? null) === (other[part] ?? null)) &&
  isSameList(one.args, other.args)

const isSameList = (one: readonly string[], other: readonly string[]) =>
  one.length === other.length && one.every((word, at) => word === other[at])

export const isTargetValid = (kind: ConnectorKind, text: string): boolean =>
  kind === 'command' ? !!splitCommandLine(text.trim())[0] : /^https?:\/\/\S+$/i.test(text.trim())
