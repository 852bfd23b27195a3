/** The tools of the side browser, as this Engine's models have them: each shows a row, and asks where it must. */
import { BROWSER_TOOLS } from '#core/records/browserTools.ts'
import { deed, done, type Outcome } from '#engine/tools/deeds/deed.ts'
import { failed, plain, tell } from '#engine/tools/model/define.ts'
import type { Tool, ToolCall, ToolResult } from '#engine/tools/tool.ts'
import { browserServer, type DesktopBrowser } from './desktopBrowser.ts'
import type { Served } from './toolServer.ts'

type Kind = 'read' | 'network' | 'command'

/** What each is to the person: looking, going somewhere, or doing something in a page where they may be signed in. */
const kinds: Readonly<Record<string, Kind>> = {
  browser_read: 'read',
  browser_screenshot: 'read',
  browser_open: 'network',
  browser_history: 'network',
  ask_for_api_key: 'read',
  connect_connector: 'read',
}

/** Where the page is now. With a call, where it must still be. */
const siteKey = 'ridavuz/site'

/** A page can move on whenever the person has said yes. */
const mostTries = 4

/** `mayBrowse`: the person lets agents use the browser. What else the application offers stays. */
export function createBrowserTools(browser: Pick<DesktopBrowser, 'server'>, mayBrowse = () => true) {
  let site: string | null = null

  async function run(name: string, { id, input, turn }: ToolCall): Promise<ToolResult> {
    const server = browser.server()
    if (!server) return failed('There is no browser beside the conversation now.')
    const given = typeof input === 'object' && input !== null ? (input as Record<string, unknown>) : {}
    const kind = kinds[name] ?? 'command'
    const row = {
      kind: 'tool_call',
      name: `mcp_${browserServer}_${name}`,
      input: given,
      summary: summaryOf(name, given),
    } as const
    const outcome = await deed({ turn, callId: id }, row, async (shown): Promise<Outcome<Served>> => {
      let served: Served | null = null
      for (let tries = 0; tries < mostTries; tries++) {
        const at = name === 'browser_open' ? siteOf(given.url) : site
        const isBound = kind !== 'read' && name !== 'browser_open'
        // Without a site the browser does nothing but say which it is.
        if (!isBound || at !== null) {
          const answer = await shown.allowed({
            kind,
            summary: kind === 'command' ? `${row.summary} on ${at}` : row.summary,
            description: descriptions[kind],
            grantKey: `${kind === 'command' ? 'act' : 'visit'}@browser ${at}`,
            trusted: true,
          })
          if (answer !== 'yes') return { how: answer }
        }
        // What was allowed was allowed there. Elsewhere nothing is done, and the person is asked again.
        served = await server.call(name, given, {
          signal: turn.signal,
          ...(isBound && { about: { [siteKey]: at ?? '' } }),
        })
        const now = served.about[siteKey]
        if (typeof now === 'string' || now === null) site = now
        if (!isBound || !served.failed || site === at) break
      }
      await shown.end({
        status: served!.failed ? 'failed' : 'completed',
        detail: served!.text,
        images: served!.images,
        ...(served!.failed && { metadata: { is_error: true } }),
      })
      return done(served!)
    })
    return tell(outcome, ({ text, images, failed: isFailed }) =>
      isFailed ? failed(text) : { text: text || 'Done.', ...(images.length > 0 && { images }) },
    )
  }

  const tools = BROWSER_TOOLS.map(({ name, description, inputSchema }) => ({
    ...{ name, description, input: plain(inputSchema) },
    run: (call: ToolCall) => run(name, call),
  }))
  const others = tools.filter(({ name }) => !name.startsWith('browser_'))
  /** None without such a browser. */
  return {
    async toolsFor(): Promise<readonly Tool[]> {
      if (!browser.server()) return []
      return mayBrowse() ? tools : others
    },
  }
}

const descriptions: Readonly<Record<Kind, string>> = {
  read: 'It only looks.',
  network: 'It opens pages in the browser beside the conversation, where you may be signed in.',
  command: 'It can do there what you can, with your sign-ins.',
}

/** An address may come without its scheme, as people write it. What is allowed for one site must not open another. */
function siteOf(address: unknown): string | null {
  const text = typeof address === 'string' ? address.trim() : ''
  return URL.parse(/^https?:/i.test(text) ? text : `https://${text.replace(/^\/+/, '')}`)?.host || null
}

function summaryOf(name: string, input: Record<string, unknown>): string {
  // In the order in which the browser looks for it: nobody may read "Cancel" and allow another button.
  const where = String(input.selector ?? input.label ?? '')
  if (name === 'browser_open') return `Open ${String(input.url ?? '')}`
  if (name === 'browser_read') return 'Read the page'
  if (name === 'browser_screenshot') return 'Take a picture of the page'
  if (name === 'browser_click') return `Click “${where || String(input.text ?? '')}”`
  if (name === 'browser_type') {
    const text = String(input.text ?? '')
    const shown = text.length > 80 ? `${text.slice(0, 80)}…` : text
    return `Type “${shown}”${where && ` into “${where}”`}${input.submit === true ? ' and press Enter' : ''}`
  }
  if (name === 'browser_history') return `Go ${String(input.action ?? '')}`
  return name.replaceAll('_', ' ')
}
