/** One page: its documents, its frames, its wire to the host, its health. */
import { randomBytes } from 'node:crypto'
import { type Clock, pause } from '#core/clock.ts'
import { createSignal, type Off } from '#core/signal.ts'
import { toBrowser } from '#desktop/chromium/addresses.ts'
import type { Parked } from '#desktop/chromium/bridge/parked.ts'
import { createWire, type Wire } from '#desktop/chromium/bridge/wire.ts'
import type { Extension } from '#desktop/chromium/browser/extension.ts'
import type { EditCommand } from '#desktop/chromium/inside.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { WindowIds } from '#desktop/chromium/windows/opener.ts'
import type { Page, ShellWindow } from '#desktop/shell.ts'
import { hearConsole } from './console.ts'
import { joinForeignFrames } from './foreignFrames.ts'
import { createFrames, type Frames } from './frames.ts'
import { watchHealth } from './health.ts'
import { createWorlds, type Worlds } from './worlds.ts'
import { createZoom } from './zoom.ts'

/** What the shell itself has of a page. */
export interface HeldPage {
  readonly page: Page
  readonly session: Session
  readonly wire: Wire
  readonly frames: Frames
  readonly worlds: Worlds
  edit(command: EditCommand): Promise<void>
  /** A menu was asked for where neither the page nor the host has one. */
  onBareContextMenu(hear: Parameters<Page['onContextMenu']>[0]): void
  /** The person wants to close the window; the browser asked the page, and the shell said no for now. */
  onCloseWanted(hear: () => void): void
}

export interface PageNeeds {
  root: Session
  session: Session
  extension: Extension
  clock: Clock
  parked: Parked
  id: number
  url: string
  /** How large it shows (1 by itself). */
  zoom?: number
  window: () => ShellWindow | null
  ids: Promise<WindowIds>
  /** The text of the first script, for a page with this binding and secret. */
  firstScript(binding: string, secret: string): string
}

/** How long leaving waits for a page that may be hung, and a load for its end. */
const leavePatience = 300
const loadPatience = 30_000

export function createPage(needs: PageNeeds): HeldPage {
  const { session, root, clock } = needs
  const targetId = session.target!.targetId
  const secret = randomBytes(16).toString('hex')
  const binding = `_${randomBytes(8).toString('hex')}`

  const loaded = createSignal()
  const crash = createSignal<[{ reason: string; exitCode: number | null }]>()
  const closed = createSignal()
  const context = createSignal<[{ x: number; y: number; editable: boolean; selection: string }]>()
  const bareContext: typeof context = createSignal()
  const closeWanted = createSignal()
  let loading = true
  let crashed = false
  let leaving = false

  const frames = createFrames(session, needs.url)
  const isMain = (number: number) => {
    const world = frames.world(session, number)
    return !!world?.own && world.frame === frames.main
  }
  // Nothing here waits for an answer: some come only when the page runs, and the page runs after the last of them.
  session.tell('Page.enable')
  session.tell('Runtime.enable')
  session.tell('Inspector.enable')
  const wire = createWire({ clock, session, binding, secret, parked: needs.parked, page: frames, isMain })
  const worlds = createWorlds(session, frames, wire)
  const onConsole = hearConsole(session, secret)
  const zoom = createZoom({
    clock,
    extension: needs.extension,
    ids: needs.ids,
    factor: needs.zoom ?? 1,
    onDocument: (hear) => frames.onDocument((frame) => frame === frames.main && hear()),
    onEnded: session.onEnded,
  })
  const health = watchHealth(session, root, clock, () => crashed)
  const source = needs.firstScript(binding, secret)
  session.tell('Runtime.addBinding', { name: binding })
  session.tell('Page.addScriptToEvaluateOnNewDocument', { source })
  joinForeignFrames({ session, frames, wire, binding, secret, source })

  frames.onDocument((frame) => {
    if (frame !== frames.main) return
    leaving = false
    crashed = false
    // The browser asks only pages that the person has touched whether they may be closed.
    session.tell('Runtime.evaluate', { expression: '0', userGesture: true })
  })
  frames.onNavigationStart(({ main, sameDocument }) => {
    if (main && !sameDocument) loading = true
  })
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId === targetId) loading = false
  })
  session.on('Page.loadEventFired', () => {
    loading = false
    loaded.tell()
  })
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    const leave = type === 'beforeunload' && leaving
    session.tell('Page.handleJavaScriptDialog', { accept: leave })
    if (type === 'beforeunload' && !leave) closeWanted.tell()
  })
  const unhear = root.on('Target.targetCrashed', ({ targetId: id, status, errorCode }) => {
    if (id !== targetId || crashed) return
    crashed = true
    loading = false
    crash.tell({ reason: status, exitCode: errorCode })
  })
  session.onEnded(() => {
    // The browser's session outlives the page, and would keep all of it.
    unhear()
    closed.tell()
  })
  wire.onShell((what, [value]) => {
    if (what !== 'context') return
    const asked = value as Parameters<typeof context.tell>[0]
    if (context.listeners) context.tell(asked)
    else bareContext.tell(asked)
  })

  /**
   * Takes the page elsewhere, without the question that guards its window, and waits until it has arrived. `go` answers
   * 'on the way', or 'arrived' when the document stayed the same.
   */
  async function leave(go: () => Promise<'on the way' | 'arrived'>) {
    leaving = true
    if (!crashed) await Promise.race([wire.allowLeaving(true).catch(() => {}), pause(clock, leavePatience)])
    const offs: Off[] = []
    const arrival = new Promise<'arrived'>((done) => {
      const end = () => done('arrived')
      // The old document may still be loading.
      let begun = false
      offs.push(frames.onDocument((frame) => (begun ||= frame === frames.main)))
      offs.push(loaded.on(() => begun && end()))
      offs.push(closed.on(end), crash.on(end), clock.after(loadPatience, end))
    })
    try {
      if ((await Promise.race([go(), arrival])) === 'on the way') await arrival
    } finally {
      for (const off of offs) off()
      // A new document stands guarded; one that stayed must be again.
      leaving = false
      wire.allowLeaving(false).catch(() => {})
    }
  }

  async function load(url: string) {
    const moved = new Promise<void>((done) => {
      const offs = [frames.onNavigationStart(({ main }) => main && end()), clock.after(leavePatience, end)]
      function end() {
        for (const off of offs) off()
        done()
      }
    })
    const { loaderId, errorText } = await session.send('Page.navigate', { url: toBrowser(url) })
    if (loaderId && !errorText) return 'on the way'
    // Within one document the browser answers before it tells of the step.
    if (!errorText) await moved
    return 'arrived'
  }

  const page: Page = {
    id: needs.id,
    get window() {
      return needs.window()
    },
    get url() {
      return frames.main.url
    },
    get loading() {
      return loading
    },
    get crashed() {
      return crashed
    },
    get closed() {
      return session.ended
    },
    mainFrame: frames.main,
    frames: frames.all,
    load: (url) => leave(() => load(url)),
    reload: () => leave(() => session.send('Page.reload').then(() => 'on the way')),
    push: (channel, ...values) => wire.push(channel, values),
    room: wire.room,
    call: (text, values = [], world = 'page') =>
      world === 'page' ? worlds.inPage(text, values) : worlds.call(`(_, ...values) => (${text})(...values)`, ...values),
    async hasGesture() {
      const silence = pause(clock, 1_000).then(() => Number.POSITIVE_INFINITY)
      const since = await Promise.race([wire.sincePress().catch(() => Number.POSITIVE_INFINITY), silence])
      return since <= 5_000
    },
    get zoom() {
      return zoom.factor
    },
    setZoom: zoom.set,
    onZoom: zoom.onChange,
    async picture() {
      const { data } = await session.send('Page.captureScreenshot', { format: 'png' })
      return Buffer.from(data, 'base64')
    },
    async crash() {
      session.tell('Page.crash')
    },
    async openDeveloperTools() {
      health.ignore()
      await root.send('Target.openDevTools', { targetId })
    },
    onNavigationStart: frames.onNavigationStart,
    onLoaded: loaded.on,
    onCrashed: crash.on,
    onHung: health.onHung,
    onAnswering: health.onAnswering,
    onConsole,
    onContextMenu: context.on,
    onClosed: closed.on,
  }

  return {
    page,
    session,
    wire,
    frames,
    worlds,
    onCloseWanted: (hear) => void closeWanted.on(hear),
    onBareContextMenu: (hear) => void bareContext.on(hear),
    async edit(command) {
      // The browser runs the command as if its key had been pressed, clipboard included.
      await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })
      session.tell('Input.dispatchKeyEvent', { type: 'keyUp' })
    },
  }
}
