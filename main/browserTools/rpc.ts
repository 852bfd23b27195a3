/** What Engines can ask of the tool server, in the model context protocol. */
import { BROWSER_TOOLS } from '#core/records/browserTools.ts'
import { z } from '#core/schema.ts'

export interface RpcMessage {
  id?: unknown
  method?: unknown
  params?: unknown
}

/**
 * Carries a JSON-RPC error code to the server, which answers with it; other errors that reach the
 * server get -32603.
 */
export class RpcError extends Error {
  readonly code: number
  constructor(code: number, message: string) {
    super(message)
    this.code = code
  }
}

export type Content = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string }

export interface ToolAnswer {
  content: Content[]
  /** The site of the page that is there now. */
  site?: string | null
}

/** A failure that has a site to tell. */
export class WrongSite extends Error {
  readonly site: string | null
  constructor(site: string | null) {
    super(`The page is at ${site ?? 'no site'} now. Look at it before you go on.`)
    this.site = site
  }
}

/**
 * The same key is read from a call and written into its answer, so both directions must agree on
 * it.
 */
export const siteKey = 'ridavuz/site'

const usualVersion = '2025-06-18'

const instructions =
  'Tell the person the Ridavuz side browser could not complete the request. Stop and ask before opening another browser, including Chrome DevTools or Playwright.'

const Call = z.object({
  name: z.string(),
  arguments: z.record(z.string(), z.unknown()).optional(),
  /** For which site the person has allowed it. */
  _meta: z.object({ [siteKey]: z.string().nullable().optional() }).optional(),
})

/** `run` does what a tool is for; what it throws is told to the model. */
export type RunTool = (
  folder: string,
  name: string,
  given: unknown,
  site: string | undefined,
  signal?: AbortSignal,
) => Promise<ToolAnswer>

export async function handleBrowserToolsRpc(
  folder: string,
  { method, params }: RpcMessage,
  run: RunTool,
  signal?: AbortSignal,
) {
  if (method === 'initialize') {
    const { protocolVersion } = (params ?? {}) as { protocolVersion?: unknown }
    // The asker's version is given back as it came, whichever it is; the usual one only fills in
    // when none was sent as a string.
    return {
      protocolVersion: typeof protocolVersion === 'string' ? protocolVersion : usualVersion,
      capabilities: { tools: {} },
      serverInfo: { name: 'ridavuz-browser', version: '2' },
      instructions,
    }
  }
  if (method === 'ping') return {}
  if (method === 'tools/list') return { tools: BROWSER_TOOLS }
  if (method !== 'tools/call') throw new RpcError(-32_601, 'Method not found')
  // Parsed outside the try, so a call of the wrong shape rejects and becomes a protocol error.
  // What fails inside the try becomes an ordinary result marked with isError, which the model can
  // read.
  const { name, arguments: given = {}, _meta: meta } = Call.parse(params)
  // Undefined and null differ here: undefined leaves _meta out, while null is sent and says that
  // there is no site.
  const about = (site: string | null | undefined) => (site === undefined ? {} : { _meta: { [siteKey]: site } })
  try {
    // A site that is null in the call reaches the tool as undefined, just like one that was left
    // out.
    const { content, site } = await run(folder, name, given, meta?.[siteKey] ?? undefined, signal)
    return { content, ...about(site) }
  } catch (error) {
    // The request to stop and ask is added only for tools whose name begins with browser_.
    const text = name.startsWith('browser_') ? `${wordsOf(error)} ${instructions}` : wordsOf(error)
    const site = error instanceof WrongSite ? error.site : undefined
    return { isError: true, content: [{ type: 'text', text }], ...about(site) }
  }
}

/**
 * The message of a ZodError is a long list of issues, so one sentence replaces it. Other errors
 * speak to the model in their own words.
 */
function wordsOf(error: unknown): string {
  if (error instanceof z.ZodError) return 'Those arguments are not valid for this tool.'
  return error instanceof Error ? error.message : 'That did not work.'
}
