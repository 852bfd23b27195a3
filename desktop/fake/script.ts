import { createContext, runInContext } from 'node:vm'
import { copied } from './bridge.ts'

/** What scripts of the host find in every page. */
export interface ScriptPage {
  readonly url: string
  setHash(hash: string): void
  /** The document's first element. */
  readonly element: { lang: string; dataset: Record<string, string> }
}

/** Runs a function of the host, given as its source, as the page would: with JSON values and the page's own globals. */
export async function runScript(
  page: ScriptPage,
  source: string,
  values: unknown[],
  globals: Record<string, unknown>,
): Promise<unknown> {
  const location = {
    get href() {
      return page.url
    },
    get hash() {
      return page.url.replace(/^[^#]*/, '')
    },
    set hash(hash: string) {
      page.setHash(hash.replace(/^#?/, '#'))
    },
  }
  const given = JSON.stringify(JSON.stringify(values))
  const world = createContext({ location, document: { documentElement: page.element }, ...globals })
  return copied(await runInContext(`(${source}\n)(...JSON.parse(${given}))`, world))
}
