/** The frames of a page, told together from its own session and from those of frames that live in other processes. */
import type { Protocol } from 'devtools-protocol'
import { createSignal, type Listen } from '#core/signal.ts'
import { toHost } from '#desktop/chromium/addresses.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Frame } from '#desktop/shell.ts'

/** A script world of a frame, as the browser numbers them within a session. */
export interface World {
  frame: Held
  /** The page's own world, where its code runs. */
  own: boolean
}

/**
 * One object per frame, changed in place on every navigation, so whoever keeps a `Held` reads its
 * current address and name. Nothing here sets `detached` back to false.
 */
export interface Held extends Frame {
  parent: Held | null
  document: string
  name: string
  url: string
  detached: boolean
  children: Set<Held>
}

export interface Frames {
  readonly main: Held
  all(): Frame[]
  find(id: string): Held | null
  /** Joins the session of a frame in another process. */
  join(session: Session): void
  /**
   * Null for a session that was not joined or has ended, for a context that is gone, and for one
   * whose frame was unknown when the context was created.
   */
  world(session: Session, context: number): World | null
  readonly onNavigationStart: Listen<[{ frame: Frame; url: string; main: boolean; sameDocument: boolean }]>
  /** A frame shows a new document. */
  readonly onDocument: Listen<[frame: Frame]>
}

export function createFrames(page: Session, url: string): Frames {
  const start = createSignal<[{ frame: Frame; url: string; main: boolean; sameDocument: boolean }]>()
  const changed = createSignal<[Frame]>()
  // Frames are shared by all sessions under their ids, while worlds are kept per session, because
  // two processes may both number a context 3.
  const frames = new Map<string, Held>()
  const worlds = new Map<Session, Map<number, World>>()
  // The page's target id doubles as the id of its main frame, so later events for that id find
  // this object.
  const main = add(page.target!.targetId, null)
  main.url = url

  // A known id gives back the existing object and ignores `parent`, so a frame announced twice
  // keeps its identity and its place.
  function add(id: string, parent: Held | null): Held {
    const known = frames.get(id)
    if (known) return known
    const frame = { id, parent, document: '', name: '', url: '', detached: false, children: new Set<Held>() }
    frames.set(id, frame)
    parent?.children.add(frame)
    return frame
  }

  function remove(frame: Held) {
    for (const child of [...frame.children]) remove(child)
    frame.detached = true
    frame.parent?.children.delete(frame)
    frames.delete(frame.id)
  }

  function navigated({ id, parentId, loaderId, name, url, urlFragment }: Protocol.Page.Frame) {
    // A frame not heard of before hangs under its parent, or under `main` if that is unknown too.
    const frame = frames.get(id) ?? add(id, frames.get(parentId ?? '') ?? main)
    // The old document's frames go before `changed` tells, so listeners never find them beside the
    // new document.
    for (const child of [...frame.children]) remove(child)
    frame.document = loaderId
    frame.name = name ?? ''
    frame.url = toHost(url + (urlFragment ?? ''))
    changed.tell(frame)
  }

  // Call this before `Runtime.enable` is sent on the session: the browser answers that with the
  // contexts that already exist, and they would be missed.
  function join(session: Session) {
    const own = new Map<number, World>()
    worlds.set(session, own)
    session.onEnded(() => void worlds.delete(session))
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData as { frameId?: string; isDefault?: boolean }
      const frame = frameId === undefined ? undefined : frames.get(frameId)
      if (frame) own.set(context.id, { frame, own: !!isDefault })
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => void own.delete(executionContextId))
    session.on('Runtime.executionContextsCleared', () => own.clear())

    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      const parent = frames.get(parentFrameId)
      if (parent) add(frameId, parent)
    })
    session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
      const frame = frames.get(frameId)
      // Steps within a document are told when they have happened.
      if (!frame || /SameDocument$/i.test(navigationType)) return
      // Here `frame.url` still holds the address being left; `navigated` replaces it once the new
      // document is there.
      start.tell({ frame, url: toHost(url), main: frame === main, sameDocument: false })
    })
    session.on('Page.frameNavigated', ({ frame }) => navigated(frame))
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = frames.get(frameId)
      if (!frame) return
      frame.url = toHost(url)
      start.tell({ frame, url: frame.url, main: frame === main, sameDocument: true })
    })
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      // On a swap the object stays in the map, so the session of the new process finds it by the
      // same id.
      const frame = frames.get(frameId)
      // A frame that moves to another process is the same frame.
      if (frame && reason !== 'swap') remove(frame)
    })
  }

  join(page)
  // Frames are only marked here, not removed: `all` and `find` still give them after the page has
  // ended.
  page.onEnded(() => {
    for (const frame of frames.values()) frame.detached = true
  })
  return {
    main,
    all: () => [...frames.values()],
    find: (id) => frames.get(id) ?? null,
    join,
    world: (session, context) => worlds.get(session)?.get(context) ?? null,
    onNavigationStart: start.on,
    onDocument: changed.on,
  }
}
