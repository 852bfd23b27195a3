/** The web browser beside a window's conversation. */
import { z } from '#core/schema.ts'
import { count, text } from './fields.ts'

export const TabId = z.string().regex(/^[A-Za-z0-9_.:-]{1,64}$/)

const Zoom = z.number().min(0.25).max(5)
const Pixels = z.number().min(0).max(16_384)
const WebAddress = text(1, 2048)

export const BrowserCommand = z.discriminatedUnion('op', [
  z.strictObject({ op: z.enum(['state', 'back', 'forward', 'reload', 'stop']), tabId: TabId.optional() }),
  /** What the person typed: an address, or nearly one. */
  z.strictObject({ op: z.literal('navigate'), input: WebAddress, tabId: TabId.optional() }),
  /** Where the pane lies in the window. */
  z.strictObject({
    op: z.literal('bounds'),
    x: Pixels,
    y: Pixels,
    width: Pixels,
    height: Pixels,
    zoomFactor: Zoom.optional(),
  }),
  z.strictObject({ op: z.literal('visible'), visible: z.boolean() }),
  z.strictObject({ op: z.literal('selectTab'), tabId: TabId, url: WebAddress.nullable().optional() }),
  z.strictObject({ op: z.literal('closeTab'), tabId: TabId }),
  /** To what a page asks. `silence`: it shall ask no more. */
  z.strictObject({
    op: z.literal('answer'),
    question: text(1, 64),
    accept: z.boolean(),
    text: text(0, 20_000).optional(),
    silence: z.boolean().optional(),
  }),
])
export type BrowserCommand = z.infer<typeof BrowserCommand>

const BrowserTabLabel = z.strictObject({ id: TabId, url: text(0, 2048).nullable(), title: text(0, 200) })
export type BrowserTabLabel = z.infer<typeof BrowserTabLabel>

/** The pane asks it in the page's place. A page that has asked by a dialog stands still until it is answered. */
const BrowserQuestion = z.strictObject({
  id: text(1, 64),
  /**
   * `downloads`: it gives one file after another, and nobody has pressed anything. `resend`: it is the result of a form, which
   * would be sent once more. `colour`: the answer is one.
   */
  kind: z.enum(['alert', 'confirm', 'prompt', 'colour', 'downloads', 'resend']),
  /** The site that asks. */
  from: text(0, 255),
  message: text(0, 2000),
  /** What the page suggests as the answer. */
  text: text(0, 20_000),
  /** It isn't the first in a row. */
  again: z.boolean(),
})
export type BrowserQuestion = z.infer<typeof BrowserQuestion>

export const BrowserState = z.strictObject({
  url: z.string().nullable(),
  title: z.string(),
  loading: z.boolean(),
  canGoBack: z.boolean(),
  canGoForward: z.boolean(),
  problem: z.enum(['invalid', 'blocked', 'unreachable', 'download']).nullable(),
  /** Another one for each folder of the window; a command of an older one is ignored. */
  generation: z.int().min(0),
  tabId: TabId.nullable().optional(),
  /** Tabs that the agent or a page has opened. The pane lists them among its own for as long as they stand here. */
  opened: z.array(BrowserTabLabel).optional(),
  /** What has come of the pages in the person's other tabs, as far as they are there. */
  behind: z.array(BrowserTabLabel).optional(),
  errorCode: z.int().nullable().optional(),
  errorDescription: text(0, 500).nullable().optional(),
  devtoolsOpen: z.boolean().optional(),
  permissionDenied: z
    .strictObject({ permission: text(0, 64), url: text(0, 512) })
    .nullable()
    .optional(),
  zoomFactor: Zoom.optional(),
  question: BrowserQuestion.nullable().optional(),
  download: z
    .strictObject({
      id: text(0, 64),
      name: text(0, 255),
      state: z.enum(['progress', 'done', 'failed', 'refused']),
      percent: count(0, 100).nullable(),
    })
    .nullable()
    .optional(),
})
export type BrowserState = z.infer<typeof BrowserState>

export const ConsoleEntry = z.strictObject({
  id: text(1, 64),
  kind: z.enum(['console', 'load']),
  level: z.enum(['debug', 'info', 'warning', 'error']),
  message: text(0, 2000),
  source: text(0, 512),
  line: z.int().min(0),
  timestamp: z.int().min(0),
})
export type ConsoleEntry = z.infer<typeof ConsoleEntry>

export const ConsoleList = z.strictObject({ tabId: TabId.nullable(), entries: z.array(ConsoleEntry) })
export type ConsoleList = z.infer<typeof ConsoleList>

export const BrowserCapture = z.discriminatedUnion('ok', [
  z.strictObject({
    ok: z.literal(true),
    mime: z.enum(['image/png', 'image/jpeg']),
    dataBase64: z.string().min(1),
  }),
  z.strictObject({ ok: z.literal(false) }),
])
export type BrowserCapture = z.infer<typeof BrowserCapture>

const UrlPatterns = z.array(text(1, 256)).max(200)

/** Where the agent may take the browser. */
export const AgentRules = z.strictObject({ allow: UrlPatterns, deny: UrlPatterns })
export type AgentRules = z.infer<typeof AgentRules>

export const BrowserPrefs = z.strictObject({
  openLinksIn: z.enum(['external', 'builtin']),
  downloadDir: z.string().max(4096).nullable(),
  agentRules: AgentRules,
})
export type BrowserPrefs = z.infer<typeof BrowserPrefs>
/** The download folder is chosen in a dialog of the host, never by a page. */
export const BrowserPrefsPatch = BrowserPrefs.omit({ downloadDir: true }).partial()
export type BrowserPrefsPatch = z.infer<typeof BrowserPrefsPatch>
