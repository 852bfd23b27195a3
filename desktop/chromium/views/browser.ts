/**
 * The browser of one partition: a process of its own without windows, with a profile of its own. It begins with the first
 * page and ends with the last, and knows nothing of the application's pages.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { type Clock, pause } from '#core/clock.ts'
import { createSignal, type Listen } from '#core/signal.ts'
import { startProcess } from '#desktop/chromium/browser/process.ts'
import { prepareProfile } from '#desktop/chromium/browser/profile.ts'
import { connect, type Session } from '#desktop/chromium/pipe/connection.ts'
import { foreignEnvironment, foreignFlags } from './flags.ts'

export interface ForeignBrowserNeeds {
  browser: string
  environment: Readonly<Record<string, string | undefined>>
  root: boolean
  /** What the person reads, where the system says so. */
  languages: readonly string[]
  clock: Clock
  log(line: string): void
  /** How the browser that the person knows names itself. */
  userAgent(): Promise<string>
  /** How many points of the screen the application's pages have for one of theirs. */
  sharpness(): Promise<number>
}

export interface ForeignBrowser {
  readonly root: Session
  /** Where files lie while they are being downloaded. */
  readonly downloads: string
  readonly ended: boolean
  readonly sharpness: number
  /** A page was attached; it is held until it is told to run. */
  readonly onPage: Listen<[session: Session]>
  readonly onEnded: Listen
  end(): Promise<void>
}

const startPatience = 20_000
const endPatience = 4_000
/** Sharper pictures than that only cost time. */
const sharpest = 2

export async function startForeignBrowser(needs: ForeignBrowserNeeds, folder: string): Promise<ForeignBrowser> {
  const { clock, log } = needs
  // Without windows its viewer for PDFs shows nothing, so they are downloaded.
  prepareProfile(folder, { plugins: { always_open_pdf_externally: true } })
  const downloads = join(folder, 'Unfinished')
  // What an earlier run has begun is of no use to anybody.
  rmSync(downloads, { recursive: true, force: true })
  mkdirSync(downloads, { recursive: true, mode: 0o700 })
  const [userAgent, found] = await Promise.all([needs.userAgent(), needs.sharpness()])
  const sharpness = Math.max(1, Math.min(found, sharpest))
  const flags = foreignFlags({ ...needs, folder, userAgent, sharpness })
  const process = startProcess(needs.browser, flags, foreignEnvironment(needs.environment, folder), clock)
  await process.started
  const { root, onClosed } = connect(process.to, process.from, log)
  const pages = createSignal<[Session]>()
  const gone = createSignal()
  let ended = false
  root.onAttached(pages.tell)
  // Without an answer the site's own page comes, which says what is missing.
  root.on('Fetch.authRequired', ({ requestId }) =>
    root.tell('Fetch.continueWithAuth', { requestId, authChallengeResponse: { response: 'CancelAuth' } }),
  )
  onClosed(() => {
    ended = true
    gone.tell()
    void process.gone(endPatience)
  })

  const ready = Promise.all([
    // Every document that is about to load is judged first; all else goes its way without a detour.
    root.send('Fetch.enable', {
      patterns: [{ urlPattern: '*', resourceType: 'Document' }],
      handleAuthRequests: true,
    }),
    root.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    }),
    root.send('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      downloadPath: downloads,
      eventsEnabled: true,
    }),
    // Without origins it denies everything to everybody.
    root.send('Browser.grantPermissions', { permissions: [] }),
  ])
  const late = pause(clock, startPatience).then(() => Promise.reject(new Error('the browser gave no answer')))
  try {
    await Promise.race([ready, late])
  } catch (error) {
    await process.gone(0)
    throw error
  }
  late.catch(() => {})
  return {
    root,
    downloads,
    sharpness,
    get ended() {
      return ended
    },
    onPage: pages.on,
    onEnded: gone.on,
    async end() {
      root.tell('Browser.close')
      await process.gone(endPatience)
    },
  }
}
