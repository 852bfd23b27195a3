/*
 * A server of one tool, in the model context protocol: each message is a line of JSON. Installing a plugin runs nothing, so
 * nothing is fetched for it either, and this file is all of it. What the tool finds is drawn by `table.html`.
 */
import { readFileSync, realpathSync, statSync } from 'node:fs'
import { extname, isAbsolute, join, relative } from 'node:path'
import { createInterface } from 'node:readline'

const page = 'ui://tables/table.html'
const pageType = 'text/html;profile=mcp-app'

const largestFile = 50 * 1024 * 1024
const mostRows = 1000
const mostColumns = 60
const longestCell = 300
/** Of these the model reads the text; the rest is for the page. */
const rowsForModel = 20

const tool = {
  name: 'show_table',
  title: 'Show a file as a table',
  description:
    'Shows the person a CSV, TSV, JSON or JSON Lines file of the folder as a table that they can sort and search. ' +
    `You get its columns and first ${rowsForModel} rows. Take it when they want to look at data, not to compute with it.`,
  inputSchema: {
    type: 'object',
    properties: {
      path: { type: 'string', description: 'The file, from the folder' },
      from: { type: 'integer', minimum: 1, description: `The first row to show. There are ${mostRows} at a time.` },
    },
    required: ['path'],
  },
  annotations: { readOnlyHint: true, openWorldHint: false },
  _meta: { ui: { resourceUri: page, entrypoints: [{ type: 'inline', title: 'Table' }] } },
}

/** What is wrong with a request, in words for the model. */
class Refusal extends Error {}

const answers = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: {}, resources: {} },
    serverInfo: { name: 'tables', version: '1.0.0' },
  }),
  ping: () => ({}),
  'tools/list': () => ({ tools: [tool] }),
  'resources/list': () => ({ resources: [{ uri: page, name: 'Table', mimeType: pageType }] }),
  'resources/read': () => ({
    contents: [{ uri: page, mimeType: pageType, text: readFileSync(new URL('table.html', import.meta.url), 'utf8') }],
  }),
  'tools/call'({ arguments: given = {}, _meta: about = {} }) {
    try {
      return showTable(given, about['ridavuz/folder'])
    } catch (error) {
      return { content: [{ type: 'text', text: error.message }], isError: true }
    }
  },
}

function showTable({ path, from = 1 }, folder) {
  const table = readTable(findFile(path, folder))
  const first = Math.max(1, Math.trunc(from) || 1)
  const columns = table.columns.slice(0, mostColumns)
  const rows = table.rows
    .slice(first - 1, first - 1 + mostRows)
    .map((row) => columns.map((_, at) => cellText(row[at]).slice(0, longestCell)))
  const hidden = table.columns.length - columns.length
  if (hidden) columns.push(`… ${hidden} more`)
  const total = table.rows.length
  const lines = rows.slice(0, rowsForModel).map((row) => row.join('\t'))
  const shown = rows.length ? `rows ${first} to ${first + rows.length - 1} of ${total}` : `none of ${total} rows`
  return {
    content: [{ type: 'text', text: [`${path}: the person sees ${shown}.`, columns.join('\t'), ...lines].join('\n') }],
    structuredContent: { path, columns, rows, first, total },
  }
}

/** This program can read whatever the person can, so it keeps to the folder by itself, whatever links lie in there. */
function findFile(path, folder) {
  if (!folder) throw new Refusal('There is no folder in which to look.')
  const root = realpathSync(folder)
  let file
  try {
    file = realpathSync(isAbsolute(String(path)) ? path : join(root, String(path)))
  } catch {
    throw new Refusal(`There is no file ${path}.`)
  }
  const way = relative(root, file)
  if (!way || way.startsWith('..') || isAbsolute(way)) throw new Refusal(`${path} lies outside of the folder.`)
  if (statSync(file).size > largestFile) throw new Refusal(`${path} is larger than 50 MB.`)
  return file
}

const readers = { '.csv': fromCsv, '.tsv': fromCsv, '.json': fromJson, '.jsonl': fromLines, '.ndjson': fromLines }

function readTable(file) {
  const kind = extname(file).toLowerCase()
  const reader = readers[kind]
  if (!reader) throw new Refusal('Only .csv, .tsv, .json, .jsonl and .ndjson files are tables.')
  return reader(readFileSync(file, 'utf8').replace(/^\uFEFF/, ''), kind)
}

function fromCsv(text, kind) {
  const [names = [], ...rows] = splitCsv(text, kind === '.tsv' ? '\t' : separatorOf(text))
  // Not every column has a name.
  const width = rows.reduce((most, { length }) => Math.max(most, length), names.length)
  return { columns: Array.from({ length: width }, (_, at) => names[at] ?? ''), rows }
}

/** The one that stands most often in the first line. */
function separatorOf(text) {
  const [line] = text.replace(/"[^"]*"/g, '').split('\n', 1)
  const count = (separator) => line.split(separator).length
  return [',', ';', '\t', '|'].sort((a, b) => count(b) - count(a))[0]
}

function splitCsv(text, separator) {
  const rows = []
  let [row, cell, quoted] = [[], '', false]
  const endRow = () => {
    row.push(cell)
    // An empty line is no row.
    if (row.length > 1 || cell) rows.push(row)
    ;[row, cell] = [[], '']
  }
  for (let at = 0; at < text.length; at++) {
    const letter = text[at]
    if (quoted) {
      if (letter !== '"') cell += letter
      else if (text[at + 1] === '"') cell += text[++at]
      else quoted = false
    } else if (letter === '"' && !cell) quoted = true
    else if (letter === separator) {
      row.push(cell)
      cell = ''
    } else if (letter === '\n') endRow()
    else if (letter !== '\r') cell += letter
  }
  if (cell || row.length) endRow()
  return rows
}

function fromLines(text) {
  return fromRecords(text.split('\n').flatMap((line) => (line.trim() ? [parse(line)] : [])))
}

/** A list, or the first list in a record: that is how most services answer. */
function fromJson(text) {
  const value = parse(text)
  const list = Array.isArray(value) ? value : Object.values(value ?? {}).find(Array.isArray)
  return fromRecords(list ?? [value])
}

const stringsAndNumbers = /"[^"\\]*(?:\\.[^"\\]*)*"|-?\d+(?:\.\d+)?(?:e[+-]?\d+)?/gi

/** Long numbers as the texts that they are: read as numbers they would lose their last digits. */
function parse(text) {
  try {
    return JSON.parse(text.replace(stringsAndNumbers, (part) => (/^[^"].{15}/.test(part) ? `"${part}"` : part)))
  } catch (error) {
    throw new Refusal(`This is no JSON: ${error.message}`)
  }
}

function fromRecords(all) {
  const isRecord = (one) => typeof one === 'object' && one !== null
  const columns = [...new Set(all.flatMap((one) => (isRecord(one) ? Object.keys(one) : ['value'])))]
  return { columns, rows: all.map((one) => columns.map((name) => (isRecord(one) ? one[name] : one))) }
}

function cellText(value) {
  if (value === undefined || value === null) return ''
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params = {} } = JSON.parse(line)
  // A notice wants no answer.
  if (id === undefined) return
  const answer = answers[method]
  const said = answer
    ? { result: answer(params) }
    : { error: { code: -32601, message: `There is no method ${method}.` } }
  console.log(JSON.stringify({ jsonrpc: '2.0', id, ...said }))
})
