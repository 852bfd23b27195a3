/** Starts the browser and keeps watch over it until nothing of it is left. */
import { rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { type Clock, pause } from '#core/clock.ts'
import { createSignal, type Listen } from '#core/signal.ts'
import { connect, type Session } from '#desktop/chromium/pipe/connection.ts'
import type { GoneReason, StartOutcome } from '#desktop/shell.ts'
import { createExtension, type Extension } from './extension.ts'
import {
  controlFailure,
  folderFailure,
  goneReason,
  type HelperLoss,
  helperLosses,
  noBrowser,
  startFailure,
} from './failures.ts'
import { browserEnvironment, browserFlags, type FlagNeeds } from './flags.ts'
import { holding } from './hold.ts'
import { startProcess } from './process.ts'
import { prepareProfile } from './profile.ts'

export interface Browser {
  readonly root: Session
  readonly extension: Extension
  /** Name and version, as "Chromium/156.0.8078.159". */
  readonly version: string
  /** Where test tools can attach, if that was asked for. */
  readonly debugAddress: string | null
  /** It ended without being asked to. */
  readonly onGone: Listen<[why: GoneReason]>
  readonly onHelperLost: Listen<[loss: HelperLoss]>
  /** Ends it and waits until none of its processes is left. */
  end(): Promise<void>
}

export interface BrowserNeeds extends FlagNeeds {
  browser: string
  extensionFolder: string
  clock: Clock
  log(line: string): void
  /** Called before the browser can open anything: the moment to listen to its root session. */
  connected(root: Session, extension: Extension): void
  /** Ends the start at any moment. */
  ended: AbortSignal
}

const answerPatience = 20_000

/** How long the browser of a host that just ended may still hold the folder. */
const holdPatience = 3_000

export type Started = Browser | Extract<StartOutcome, { kind: 'failed' }>

export function startBrowser(needs: BrowserNeeds): Promise<Started> {
  const { clock, ended } = needs
  const end = clock.elapsed() + holdPatience
  return holding(async () => {
    for (;;) {
      const started = await tryBrowser(needs)
      const held = 'kind' in started && started.reason === 'profile_in_use'
      if (!held || ended.aborted || clock.elapsed() > end) return started
      await pause(clock, 200)
    }
  })
}

async function tryBrowser(needs: BrowserNeeds): Promise<Started> {
  const { clock, profileFolder } = needs
  try {
    prepareProfile(profileFolder)
    // Here the browser keeps our helper's script, and after an update of ours it would go on running the old one.
    rmSync(join(profileFolder, 'Default', 'Service Worker'), { recursive: true, force: true })
  } catch (error) {
    return folderFailure(profileFolder, error)
  }
  const process = startProcess(needs.browser, browserFlags(needs), browserEnvironment(needs), clock)
  try {
    await process.started
  } catch (error) {
    return noBrowser(needs.browser, (error as NodeJS.ErrnoException).code)
  }

  const connection = connect(process.to, process.from, needs.log)
  const { root } = connection
  const gone = createSignal<[GoneReason]>()
  const helperLost = createSignal<[HelperLoss]>()
  let ending = false
  let up = false
  async function end() {
    ending = true
    // It closes its pages and writes its storage; then nothing of it may stay, whatever it does. Before it is up it has
    // nothing to write, and no ear for the order.
    if (up) root.tell('Browser.close')
    await process.gone(up ? 4_000 : 0)
  }
  const abort = () => void end()
  needs.ended.addEventListener('abort', abort)
  if (needs.ended.aborted) abort()

  const extension = createExtension(root, clock)
  needs.connected(root, extension)
  const died = process.exit.then((exit) => ({ exit }))
  // All in one go: the browser takes them in order, and each answer waited for would cost a turn.
  const answers = Promise.all([
    root.send('Browser.getVersion'),
    // The browser's own pages (developer tools) go on loading from the browser.
    root.send('Fetch.enable', { patterns: [{ urlPattern: 'http://*' }, { urlPattern: 'https://*' }] }),
    root.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }, { type: 'service_worker' }],
    }),
    root.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] }),
    root.send('Extensions.loadUnpacked', { path: needs.extensionFolder }),
    extension.ready,
  ])
  const outcome = await Promise.race([
    answers.then(
      ([version]) => ({ version }),
      (error: Error) => ({ error }),
    ),
    died,
    pause(clock, answerPatience).then(() => ({ error: new Error('no answer') })),
  ])

  if (!('version' in outcome)) {
    // A refusal is often only the first word of an end.
    const exit = 'exit' in outcome ? outcome.exit : await Promise.race([process.exit, pause(clock, 500)])
    await end()
    if (exit) return startFailure(exit, process.lastWords())
    return controlFailure(profileFolder, (outcome as { error: Error }).error.message)
  }
  up = true
  void process.exit.then(async (exit) => {
    needs.ended.removeEventListener('abort', abort)
    if (ending) return
    await process.gone(0)
    gone.tell(goneReason(exit, process.lastWords()))
  })
  process.onWords((words) => {
    if (!ending) for (const loss of helperLosses(words)) helperLost.tell(loss)
  })
  return {
    root,
    extension,
    version: outcome.version.product,
    debugAddress: needs.debugPort === null ? null : await debugAddress(profileFolder, clock),
    onGone: gone.on,
    onHelperLost: helperLost.on,
    end,
  }
}

async function debugAddress(folder: string, clock: Clock): Promise<string | null> {
  for (let tries = 0; tries < 200; tries++) {
    const port = (await readFile(join(folder, 'DevToolsActivePort'), 'utf8').catch(() => '')).split('\n')[0]
    if (port) return `http://127.0.0.1:${port}`
    await pause(clock, 10)
  }
  return null
}
