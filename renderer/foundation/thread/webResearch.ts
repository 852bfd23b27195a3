/** Finds what an item brought along from the web: searches, sources, pages, files, and a provider's refusal. */
import { parseUrl } from '#core/web.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { isRecord } from '#core/records/open.ts'
import { clip } from './clip.ts'
import { isRefusalReason, parseJsonText } from './tools.ts'
import type { Refusal, WebFile, WebPage, WebResearch, WebSource } from './types.ts'

type Fields = Record<string, unknown>

/**
 * These names must match exactly, case included, unlike those of calls inside content blocks,
 * which #addCall matches by parts.
 */
const searchTools = new Set([
  'brellum_web_search',
  'web_search',
  'web_search_call',
  'web.run',
  'web_run',
  'server_tool_use',
])
const fetchTools = new Set(['brellum_read_url', 'fetch_url', 'web.fetch', 'web_fetch'])
/**
 * A JSON answer is walked as a whole only if its type is listed here. Otherwise any object with a
 * title and an address would pass for a source.
 */
const answerTypes = new Set([
  'web_fetch_result',
  'web_fetch_tool_result',
  'web_search_tool_result',
  'web_search_call',
  'web_search_result_location',
  'server_tool_calls',
  'refusal',
])

/**
 * Also narrows the type, so callers may use the research without a null check. Empty lists and no
 * refusal count as nothing.
 */
export const hasWebResearch = (research: WebResearch | null | undefined): research is WebResearch =>
  Boolean(
    research &&
      (research.queries.length ||
        research.sources.length ||
        research.pages.length ||
        research.files.length ||
        research.refusal),
  )

/**
 * Reads the metadata first and the parsed answer second. The order matters: where both name the
 * same page or source, the values found first stay. Returns null when neither brings anything.
 */
export function extractWebResearch(item: EngineItem): WebResearch | null {
  const { metadata, detail, status } = item
  const answer = parseJsonText(detail) ?? parseJsonText(item.summary)
  // Most messages are words and nothing else.
  if (!metadata && !answer) return null

  const found = new Findings()
  const meta = metadata ?? {}
  const tool = written(meta.tool_name) ?? ''
  const fetches = fetchTools.has(tool)
  // The input may come as an object or as JSON text; everything else counts as empty.
  const given = typeof meta.tool_input === 'string' ? parseJsonText(meta.tool_input) : meta.tool_input
  const input = isRecord(given) ? given : {}

  if (searchTools.has(tool)) found.addQueries(input)
  if (fetches) {
    // Only plain text of a completed fetch is the page's words. JSON is left for addPageOf below,
    // which fills the title and excerpt that stay null here.
    const words = status === 'completed' && !parseJsonText(detail) ? written(detail) : null
    found.addPage(input.url ?? inner(input, 'action').url, null, words && clip(words, excerptLength))
  }
  for (const key of ['content_blocks', 'server_blocks', 'blocks', 'runtime_file_content']) found.walk(meta[key])
  for (const source of [...records(meta.citations), ...records(meta.sources)]) found.addSource(source)
  for (const file of [...records(meta.files), ...records(meta.input_files), ...records(meta.uploaded_files)]) {
    found.addFile(file)
  }
  // The metadata may itself describe a single file. Only a file_id shows that; a mere id or name
  // doesn't.
  if (written(meta.file_id)) found.addFile(meta)
  // Any one of the three signs is enough. The reason is the first one written, else
  // 'content_filter'.
  if (written(meta.refusal) || isRefusalReason(meta.stop_reason) || meta.content_filter_refusal === true) {
    const reason = written(meta.stop_reason) ?? written(meta.reason) ?? 'content_filter'
    found.noteRefusal({ reason, message: written(meta.refusal) })
  }

  if (isRecord(answer)) {
    if (answerTypes.has(written(answer.type) ?? '')) found.walk(answer)
    // These lists are read whatever the answer's type is. What was already met in the walk above
    // merges by its key.
    for (const key of ['results', 'sources', 'citations', 'content']) {
      if (Array.isArray(answer[key])) found.walk(answer[key])
    }
    if (isRecord(answer.page)) found.addPageOf(answer.page)
    if (fetches) found.addPageOf(answer)
  } else found.walk(answer)
  return found.all()
}

/** The newer copy of a message adds to the older one and fills its gaps; of two refusals the newer counts. */
export function mergeWebResearch(
  older: WebResearch | null | undefined,
  newer: WebResearch | null | undefined,
): WebResearch | null {
  // With at most one side filled there is nothing to merge, and that side is returned as it is.
  if (!hasWebResearch(older)) return hasWebResearch(newer) ? newer : null
  if (!hasWebResearch(newer)) return older
  const found = new Findings()
  // The older copy must go in first, because put keeps the values that came first.
  for (const research of [older, newer]) found.addAll(research)
  return { ...found.all()!, refusal: newer.refusal ?? older.refusal }
}

/**
 * The longest that a snippet or an excerpt gets, in characters.
 */
const excerptLength = 240
/** Deeper than any answer is, and shallow enough that one made to do harm does none. */
const deepest = 50

/**
 * Collects under keys that make duplicates meet: lower-case query, normalised address, file id or
 * name. Maps keep the order of first discovery, which is the order of the lists in the result.
 */
class Findings {
  #queries = new Map<string, string>()
  #sources = new Map<string, WebSource>()
  #pages = new Map<string, WebPage>()
  #files = new Map<string, WebFile>()
  #refusal: Refusal | null = null

  all(): WebResearch | null {
    const research = {
      queries: [...this.#queries.values()],
      sources: [...this.#sources.values()],
      pages: [...this.#pages.values()],
      files: [...this.#files.values()],
      refusal: this.#refusal,
    }
    return hasWebResearch(research) ? research : null
  }

  addAll({ queries, sources, pages, files }: WebResearch) {
    for (const query of queries) this.addQuery(query)
    for (const source of sources) put(this.#sources, source.url, source)
    for (const page of pages) put(this.#pages, page.url, page)
    for (const file of files) put(this.#files, fileKey(file), file)
  }

  /**
   * Case matters only for display: after 'Cats', 'cats' adds nothing and 'Cats' is shown.
   */
  addQuery(value: unknown) {
    const query = written(value)
    if (query && !this.#queries.has(query.toLowerCase())) this.#queries.set(query.toLowerCase(), query)
  }

  addQueries(from: Fields) {
    this.addQuery(written(from.query) ?? from.q)
    // An entry is either the query itself or a record that holds it under q or query.
    for (const key of ['queries', 'search_queries', 'search_query']) {
      for (const one of list(from[key])) this.addQuery(isRecord(one) ? (written(one.q) ?? one.query) : one)
    }
    const { action } = from
    // The inner action is set to null, so this goes one level down and no further.
    if (isRecord(action)) this.addQueries({ ...action, action: null })
  }

  /**
   * Without a usable web address nothing is added, however much else is known.
   */
  addSource(from: Fields) {
    const url = webAddress(from.url)
    if (!url) return
    const snippet = firstWritten(from, ['cited_text', 'snippet', 'description', 'summary'])
    put(this.#sources, url, {
      url,
      title: written(from.title),
      snippet: snippet && clip(snippet, excerptLength),
      siteName: written(from.site_name) ?? written(from.siteName),
    })
  }

  addPage(address: unknown, title: string | null, excerpt: string | null) {
    const url = webAddress(address)
    if (url) put(this.#pages, url, { url, title, excerpt })
  }

  addPageOf(from: Fields) {
    // The first field that is there decides, even if no words can be taken from it; the excerpt is
    // then null.
    const content = from.content ?? from.text ?? from.snippet ?? from.excerpt
    const words = isRecord(content)
      ? firstWritten(content, ['text', 'markdown', 'snippet', 'summary'])
      : written(content)
    this.addPage(from.url, written(from.title), words && clip(words, excerptLength))
  }

  /**
   * An id or a name is needed, since one of them becomes the key.
   */
  addFile(from: Fields) {
    const fileId = written(from.file_id) ?? written(from.id)
    const filename = written(from.filename) ?? written(from.name)
    if (!fileId && !filename) return
    const { bytes } = from
    const file = {
      fileId,
      filename,
      purpose: written(from.purpose),
      bytes: typeof bytes === 'number' && Number.isFinite(bytes) && bytes >= 0 ? bytes : null,
      status: written(from.status),
    }
    put(this.#files, fileKey(file), file)
  }

  /**
   * Here the later value wins, unlike in put; a null part leaves the earlier one in place.
   */
  noteRefusal({ reason, message }: Refusal) {
    this.#refusal = {
      reason: reason ?? this.#refusal?.reason ?? null,
      message: message ?? this.#refusal?.message ?? null,
    }
  }

  /** Goes through whatever models and their providers put beside a message. */
  walk(value: unknown, depth = 0) {
    // The outermost value has depth 0, so 51 levels are looked at and anything deeper is ignored
    // without an error.
    if (depth > deepest) return
    if (Array.isArray(value)) for (const one of value) this.walk(one, depth + 1)
    if (!isRecord(value)) return
    const content = value.content
    // Types are compared in lower case. A record without a type lands in the default case.
    switch (written(value.type)?.toLowerCase()) {
      case 'web_search_result_location':
        this.addSource(value)
        break
      case 'web_fetch_result':
        this.addPageOf(value)
        break
      // The content is a list or a single record. In a list, fetched pages go to the pages and
      // everything else to the sources.
      case 'web_search_tool_result':
        for (const result of records(content)) {
          if (result.type === 'web_fetch_result') this.addPageOf(result)
          else this.addSource(result)
        }
        if (isRecord(content)) this.addSource(content)
        break
      case 'web_fetch_tool_result':
        for (const result of isRecord(content) ? [content] : records(content)) this.addPageOf(result)
        break
      case 'web_search_call':
        this.addQueries(value)
        for (const source of records(value.sources)) this.addSource(source)
        // A call that brought no page may still name the address it opened.
        if (isRecord(value.page)) this.addPageOf(value.page)
        else this.addPage(inner(value, 'action').url, null, null)
        break
      case 'server_tool_use':
        this.#addCall(written(value.name)?.toLowerCase() ?? '', inner(value, 'input'))
        break
      case 'server_tool_calls':
        for (const step of records(value.steps)) {
          this.addQueries(step)
          this.addPage(step.url, written(step.title), null)
        }
        break
      case 'citations_delta':
        // The depth grows here too, so citations wrapped in one another also reach the limit.
        this.walk(value.citation, depth + 1)
        break
      case 'file':
      case 'input_file':
      case 'document':
        this.addFile(value)
        break
      case 'refusal': {
        const message = firstWritten(value, ['refusal', 'text', 'message'])
        this.noteRefusal({ reason: written(value.reason) ?? 'refusal', message })
        break
      }
      default:
        // An unknown block counts as a source if it has one of these keys, and addSource still
        // asks for an address. A block of plain text brings nothing.
        if (['cited_text', 'snippet', 'site_name', 'title'].some((key) => key in value)) this.addSource(value)
    }
  }

  /**
   * Expects the name in lower case. A name that holds both 'search' and 'fetch' adds queries and a
   * page.
   */
  #addCall(tool: string, input: Fields) {
    if (tool.includes('search')) this.addQueries(input)
    if (tool.includes('fetch') || tool.includes('read_url')) this.addPage(input.url, null, null)
  }
}

/** What was found first stays; what is found later fills its gaps. */
function put<Found extends object>(all: Map<string, Found>, key: string, found: Found) {
  const first = all.get(key)
  // Nulls of the first are left out so that the later values show through: title 'A' without a
  // site name, met by 'Again' with 'A.dev', gives 'A' and 'A.dev'.
  const known = Object.entries(first ?? {}).filter(([, value]) => value !== null)
  all.set(key, { ...found, ...Object.fromEntries(known) })
}

/**
 * The prefix keeps a file known only by name apart from one whose id reads the same.
 */
const fileKey = ({ fileId, filename }: WebFile) => fileId ?? `name:${filename}`

function webAddress(value: unknown): string | null {
  const url = written(value) ? parseUrl(value as string) : null
  return url && /^https?:$/.test(url.protocol) ? url.href : null
}

/**
 * Blank text becomes null, so that ?? moves on to the next field.
 */
const written = (value: unknown) => (typeof value === 'string' ? value.trim() || null : null)
const firstWritten = (from: Fields, keys: string[]) => keys.map((key) => written(from[key])).find(Boolean) ?? null
/**
 * A value of the wrong shape becomes an empty list, so callers can loop without checking.
 */
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const records = (value: unknown) => list(value).filter(isRecord)
const inner = (from: Fields, key: string): Fields => (isRecord(from[key]) ? from[key] : {})
