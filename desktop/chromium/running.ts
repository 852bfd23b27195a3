/** The browser while it runs, joined with everybody who works with it; between two runs all of them hear so. */
import { createSignal, type Listen } from '#core/signal.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import { type BrowserNeeds, type Started, startBrowser } from './browser/browser.ts'
import type { Extension } from './browser/extension.ts'
import { applyPolicy, type Policy } from './network/policy.ts'
import type { Requests } from './network/requests.ts'
import { createGround } from './windows/ground.ts'
import { createOpener, type Opener } from './windows/opener.ts'

export interface Running {
  root: Session
  extension: Extension
  opener: Opener
  policy: Policy
  /** Sets what windows show until their page paints. */
  ground(color: string): Promise<void>
}

export function createRunning() {
  const events = createSignal<[event: string, ...values: unknown[]]>()
  const first: (() => Promise<void> | void)[] = []
  let running: Running | null = null

  async function start({
    requests,
    ...needs
  }: Omit<BrowserNeeds, 'connected'> & { requests: Requests }): Promise<Started> {
    const browser = await startBrowser({
      ...needs,
      connected(root, extension) {
        const opener = createOpener(root, extension, needs.clock)
        requests.listen(root, opener)
        extension.onEvent(events.tell)
        running = {
          root,
          extension,
          opener,
          policy: applyPolicy(root, extension, needs.log),
          ground: createGround(root, needs.profileFolder),
        }
      },
    })
    if ('kind' in browser) {
      running = null
      return browser
    }
    browser.onGone(() => {
      running = null
    })
    await Promise.all(first.map((run) => runFirst(run, needs.log)))
    return browser
  }

  return {
    start,
    /** Throws while there is none. */
    now(): Running {
      if (!running) throw new Error('The browser is not running.')
      return running
    },
    atStart: (run: () => Promise<void> | void) => void first.push(run),
    onExtension: events.on as Listen<[event: string, ...values: unknown[]]>,
  }
}

/** What one part can't do at the start keeps no other from it, nor the application. */
async function runFirst(run: () => Promise<void> | void, log: (line: string) => void) {
  try {
    await run()
  } catch (error) {
    log(`desktop: ${error instanceof Error ? error.message : error}`)
  }
}
