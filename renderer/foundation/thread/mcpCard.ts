/** The JSON that another program's tool answered, as a small card: one record, or a list of them. */
import { parseUrl } from '#core/web.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { capitalized } from '#renderer/foundation/texts/names.ts'
import { translatePlural, translate } from '#renderer/foundation/texts/texts.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { isRecord } from '#core/records/open.ts'
import { firstOf, withoutApprovalLine } from './receiptsText.ts'
import { isErrorFlagged, isWritten, itemToolName, parseJsonText, splitMcpToolName } from './tools.ts'
import type { McpCardCell, McpCardLink, McpCardValue, McpResultCard } from './types.ts'

type Fields = Record<string, unknown>
type Source = Pick<McpResultCard, 'server' | 'tool'>

/**
 * `value` has to stay above `cell`: columnsOf measures text that is already cut to `value`, so
 * with a lower limit there prose could no longer be told from short text.
 */
export const MCP_CARD_LIMITS = {
  /** Of the whole result, in UTF-16 units, as is that of a link. */
  result: 262_144,
  url: 2048,
  key: 64,
  title: 160,
  value: 200,
  status: 32,
  fields: 8,
  columns: 6,
  rows: 50,
  /** What is longer is prose. A column of prose is left out. */
  cell: 120,
}

/** In the order in which they are looked for. */
const titleKeys = ['title', 'name', 'subject', 'summary', 'identifier', 'key', 'id']
/**
 * These keys are also kept out of the fields of a record and the columns of a list, even when
 * linkOf accepts none of their addresses.
 */
const linkKeys = ['html_url', 'url', 'web_url', 'link', 'permalink']
const statusKeys = ['state', 'status', 'priority']
const nameKeys = ['name', 'login', 'title', 'displayName', 'display_name']
const totalKeys = ['totalCount', 'total_count', 'total']

/** Tools of the protocol itself: what they answer is text for the agent. */
const withoutCard = ['mcp_read_resource', 'mcp_get_prompt']

/**
 * Null is kept too and means that the item makes no card, so such an item isn't parsed again. Only
 * undefined means that it wasn't tried yet.
 */
const cards = new WeakMap<EngineItem, McpResultCard | null>()

/** Made once for each item: an item that changes is another object. */
export function mcpCardOf(item: EngineItem): McpResultCard | null {
  let card = cards.get(item)
  if (card === undefined) cards.set(item, (card = buildCard(item)))
  return card
}

function buildCard(item: EngineItem): McpResultCard | null {
  const name = itemToolName(item) ?? ''
  const split = splitMcpToolName(name)
  if (!split || withoutCard.includes(name) || !item.detail) return null
  // An answer that was cut off, failed or is still running gets no card, since a part of the data
  // would look like the whole.
  if (item.status !== 'completed' || isErrorFlagged(item) || item.metadata?.truncated === true) return null
  const source = { server: readableServer(split.server), tool: split.tool }
  // JSON is read in two layers: first the result of the call, then, in payloadOf, the text within
  // it. Each passes the same size limit before it is parsed.
  const payload = payloadOf(parseResult(withoutApprovalLine(item.detail)))
  if (Array.isArray(payload)) return listCard(source, payload, null, payload.length)
  return isRecord(payload) ? objectCard(source, payload) : null
}

/** A plugin's server is named "plugin-", the length of the plugin's name, and then "plugin-server". */
export function readableServer(server: string): string {
  // "plugin-5-tools-search" gives the length 5 and "tools-search"; cutting 5 + 1 signs leaves
  // "search". Without a match `names` is empty, and with a length that covers everything the slice
  // is empty, so in both cases the full name is returned.
  const [, length, names = ''] = /^plugin-(\d+)-(.+)$/s.exec(server) ?? []
  return names.slice(Number(length) + 1) || server
}

const parseResult = (text: string) => (text.length <= MCP_CARD_LIMITS.result ? parseJsonText(text) : null)

function payloadOf(result: unknown): unknown {
  if (!isRecord(result) || result.isError === true) return null
  const { structuredContent, content } = result
  // Structured content wins over text. An array passes here as well and becomes a list card.
  if (typeof structuredContent === 'object' && structuredContent) return structuredContent
  // Text counts only when it is the single part; with two or more it would be unclear which one is
  // the data.
  const [part, ...more] = Array.isArray(content) ? content : []
  if (more.length || !isRecord(part) || part.type !== 'text' || typeof part.text !== 'string') return null
  return parseResult(part.text.trim())
}

/** With names that are names, not parts of every object. */
const fieldsOf = (record: Fields) =>
  Object.entries(record).filter(
    ([key]) => key && key.length <= MCP_CARD_LIMITS.key && key !== '__proto__' && key !== 'constructor',
  )

/**
 * A payload with a usable title is one record, even if it also holds lists. Otherwise exactly one
 * list that isn't empty must be there: `{ issues: [3 records], totalCount: 40 }` becomes a list of
 * 3 rows with the total 40.
 */
function objectCard(source: Source, payload: Fields): McpResultCard | null {
  const titleKey = titleKeys.find((key) => titleText(payload[key]))
  if (titleKey) return recordCard(source, payload, titleKey)
  const lists = fieldsOf(payload).filter(([, value]) => Array.isArray(value) && value.length) as [string, unknown[]][]
  const [key, list] = lists[0] ?? []
  if (!key || !list || lists.length > 1) return null
  const totals = totalKeys.map((key) => payload[key]).filter((value) => typeof value === 'number')
  // A total below the number of entries at hand can't be that of this list, so the next key is
  // tried, and at last the length itself is used.
  const total = totals.find((value) => Number.isInteger(value) && value >= list.length)
  return listCard(source, list, humanizeKey(key), total ?? list.length)
}

function recordCard(source: Source, record: Fields, titleKey: string): McpResultCard {
  const statusKey = statusKeys.find((key) => statusText(record[key]))
  // Only the status key that was chosen is left out. With both `state` and `priority` present,
  // `state` becomes the status and `priority` stays a field.
  const elsewhere = [titleKey, statusKey, ...linkKeys]
  return {
    ...source,
    kind: 'record',
    title: titleText(record[titleKey])!,
    status: statusKey ? statusText(record[statusKey]) : null,
    fields: fieldsOf(record)
      .filter(([key]) => !elsewhere.includes(key))
      .flatMap(([key, value]) => cellOf(key, value) ?? [])
      .slice(0, MCP_CARD_LIMITS.fields),
    link: linkOf(record),
  }
}

/**
 * Only the first 50 entries are checked and shown, while `total` counts beyond them. One entry
 * among them that isn't a record means no card. A row may have fewer cells than there are columns,
 * so cells are matched by their key, not by position.
 */
function listCard(source: Source, list: unknown[], title: string | null, total: number): McpResultCard | null {
  const records = list.slice(0, MCP_CARD_LIMITS.rows)
  if (!records.every(isRecord)) return null
  const columns = columnsOf(records)
  if (!columns.length) return null
  return {
    ...source,
    kind: 'list',
    title,
    columns: columns.map((key) => ({ key, label: humanizeKey(key) })),
    rows: records.map((record) => ({
      cells: columns.flatMap((key) => cellOf(key, record[key]) ?? []),
      link: linkOf(record),
    })),
    total,
  }
}

/** What at least half of the rows have: first what names them, then their state, then the rest in order. */
function columnsOf(records: Fields[]): string[] {
  const counts = new Map<string, { values: number; long: number }>()
  for (const [key, value] of records.flatMap(fieldsOf)) {
    // Links and values that can't be shown don't count, so a key that is null in most rows doesn't
    // become a column.
    const shown = linkKeys.includes(key) ? null : cardValueOf(value)
    if (!shown) continue
    const { values, long } = counts.get(key) ?? { values: 0, long: 0 }
    const isLong = shown.kind === 'text' && shown.text.length > MCP_CARD_LIMITS.cell
    counts.set(key, { values: values + 1, long: long + (isLong ? 1 : 0) })
  }
  // Of 5 rows a key needs 3 values, since 2 * 2 is less than 5.
  const common = [...counts].filter(([, { values }]) => values * 2 >= records.length)
  const title = titleKeys.find((name) => common.some(([key]) => key === name))
  // A key with 4 values of which 2 are long is left out, as 4 isn't less than 4. The title is
  // exempt from this test, because it names the row.
  const short = common.filter(([key, { values, long }]) => key !== title && long * 2 < values).map(([key]) => key)
  const status = statusKeys.find((key) => short.includes(key))
  const columns = [title, status, ...short.filter((key) => key !== status)].filter((key) => key !== undefined)
  return columns.slice(0, MCP_CARD_LIMITS.columns)
}

function cellOf(key: string, value: unknown): McpCardCell | null {
  const shown = cardValueOf(value)
  return shown && { key, label: humanizeKey(key), value: shown }
}

/**
 * Null means that there is nothing to show, and callers drop the cell. Records are reduced to
 * their name, lists to their length. Zero and false are kept as values.
 */
function cardValueOf(value: unknown): McpCardValue | null {
  if (typeof value === 'number') return isExact(value) ? { kind: 'number', value } : null
  if (typeof value === 'boolean') return { kind: 'flag', value }
  if (Array.isArray(value)) return value.length ? { kind: 'count', count: value.length } : null
  // Only text that begins with an address is dropped; a sentence with a link further in stays.
  const isAddress = typeof value === 'string' && /^\s*[a-z][a-z0-9+.-]*:\/\//i.test(value)
  const text = isAddress ? '' : clean(typeof value === 'string' ? value : nameOf(value), MCP_CARD_LIMITS.value)
  return text ? { kind: 'text', text } : null
}

/** What a record within a record is called. */
const nameOf = (value: unknown) => (isRecord(value) ? nameKeys.map((key) => value[key]).find(isWritten) : null) ?? ''

/** Long ids lose their last digits when they are read as numbers. Better none than another one. */
const isExact = (value: number) => Number.isFinite(value) && (Number.isSafeInteger(value) || !Number.isInteger(value))

/**
 * An id such as 9007199254740993 is read as another number and gives an empty string here, so the
 * search goes on with the next title key.
 */
function titleText(value: unknown): string {
  if (typeof value === 'number') return isExact(value) ? String(value) : ''
  return typeof value === 'string' ? clean(value, MCP_CARD_LIMITS.title) : ''
}

/**
 * A status that is too long is refused, not shortened, and the next status key gets its turn. A
 * bare number gives null too, so a `priority` of 2 is shown as a field.
 */
function statusText(value: unknown): string | null {
  const text = (typeof value === 'string' ? value : nameOf(value)).trim()
  return firstOf(text, MCP_CARD_LIMITS.status) === text ? clean(text, MCP_CARD_LIMITS.status) || null : null
}

function linkOf(record: Fields): McpCardLink | null {
  for (const value of linkKeys.map((key) => record[key])) {
    const url = typeof value === 'string' && value.length <= MCP_CARD_LIMITS.url ? parseUrl(value) : null
    // An address that isn't https, or that carries a user name or password, is passed over, and
    // the next key may still give the link.
    if (url?.protocol !== 'https:' || !url.hostname || url.username || url.password) continue
    return { url: url.href, host: url.host }
  }
  return null
}

/** Signs that don't show, or turn the text around them, become blanks. */
const unseen = /[\0-\x1f\x7f-\x9f\u200b-\u200f\u202a-\u202e\u2060-\u2069\ufeff]/g

/**
 * Blanks replace the unseen signs before runs of blanks are merged, so no double gaps remain. A
 * cut text gives up one more sign to make room for the ellipsis.
 */
function clean(text: string, length: number): string {
  const line = text.replace(unseen, ' ').replace(/\s+/g, ' ').trim()
  return firstOf(line, length) === line ? line : `${firstOf(line, length - 1)}…`
}

/** "html_url" and "displayName" as words: "Html url", "Display name". */
export function humanizeKey(key: string): string {
  // Case has to be lowered last, because the first step finds word borders by it. A run of
  // capitals isn't split: "userID" becomes "user id", but "HTMLUrl" becomes "htmlurl".
  const words = key
    .replace(/([a-z0-9])([A-Z])/g, '$1 $2')
    .replace(/[_.-]+/g, ' ')
    .trim()
    .toLowerCase()
  return capitalized(words)
}

export function cardValueText(value: McpCardValue): string {
  switch (value.kind) {
    case 'text':
      return value.text
    case 'number':
      return formatNumber(value.value)
    case 'flag':
      return value.value ? translate('card.yes') : translate('card.no')
    case 'count':
      return translatePlural('card.items', value.count)
  }
}

export const mcpCardToolLabel = ({ tool }: Pick<McpResultCard, 'tool'>) => humanizeKey(tool)
