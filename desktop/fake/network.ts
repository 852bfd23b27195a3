/*
 * Carries the requests of pages to the host and brings back its answers, without a real
 * connection. `request` brings a page's wish into the form the host expects, and `answer` picks
 * who decides: the handler given to `serve` for `app:` addresses, the rule given to `filter` for
 * web addresses. Each of the two holds one function at a time, and a later one replaces it.
 * `refuse` stands apart: it only tells the listeners of `onRefused`, which a refused request
 * doesn't do.
 */
import { createSignal } from '#core/signal.ts'
import type { AppScheme, Frame, Page, PageAnswer, PageNetwork, PageRequest } from '#desktop/shell.ts'

export interface RequestOptions {
  method?: string
  headers?: Record<string, string>
  body?: string | Uint8Array
  /** What the browser wants it for. */
  kind?: string
}

/** What a page gets: the host's answer, or 'refused', which a page sees as a failed connection. */
export type Arrived = { status: number; headers: Record<string, string>; body: Uint8Array; text: string } | 'refused'

type Rule = Parameters<PageNetwork['filter']>[0]

export interface FakeNetwork {
  readonly scheme: AppScheme
  readonly network: PageNetwork
  request(from: { page: Page | null; frame: Frame | null }, url: string, options?: RequestOptions): Promise<Arrived>
  refuse(page: Page, what: 'navigation' | 'window' | 'download', url: string): void
}

const bytes = (body: string | Uint8Array) => (typeof body === 'string' ? new TextEncoder().encode(body) : body)

export function createFakeNetwork(): FakeNetwork {
  let serve: ((request: PageRequest) => Promise<PageAnswer> | PageAnswer) | null = null
  let rule: Rule | null = null
  const refused = createSignal<[{ page: Page; what: 'navigation' | 'window' | 'download'; url: string }]>()

  async function answer(request: PageRequest & { kind: string }): Promise<PageAnswer | 'refuse'> {
    const { protocol } = new URL(request.url)
    if (protocol === 'app:') {
      // `kind` is for the filter only; the application's own handler isn't given it.
      const { kind: _, ...asked } = request
      return serve ? serve(asked) : { status: 404 }
    }
    // Without a rule the web is closed, and other protocols such as `file:` are refused whatever
    // the rule says.
    return /^(https?|wss?):$/.test(protocol) && rule ? rule(request) : 'refuse'
  }

  return {
    scheme: {
      serve: (answer) => {
        serve = answer
      },
    },
    network: {
      filter: (given) => {
        rule = given
        return () => {
          // After `filter(a)` and `filter(b)`, taking back `a` leaves `b` in force.
          if (rule === given) rule = null
        }
      },
      onRefused: refused.on,
    },
    async request(from, url, { method = 'GET', headers = {}, body, kind = 'fetch' } = {}) {
      // Puts the host's answer off until the caller's own code has run on, as with a real browser.
      await Promise.resolve()
      const given = await answer({
        url,
        method,
        headers: Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value])),
        body: body === undefined ? null : bytes(body),
        kind,
        ...from,
      })
      if (given === 'refuse') return 'refused'
      // An answer without a body arrives as zero bytes and an empty text.
      const arrived = bytes(given.body ?? '')
      return {
        status: given.status,
        headers: given.headers ?? {},
        body: arrived,
        text: new TextDecoder().decode(arrived),
      }
    },
    refuse: (page, what, url) => refused.tell({ page, what, url }),
  }
}
