import { createSignal } from '#core/signal.ts'
import type { Frame, Page } from '#desktop/shell.ts'
import { createActs, type Act, type SleepingClock, soon } from './clock.ts'
import type { Arrived, FakeNetwork, RequestOptions } from './network.ts'

/** A frame inside a page. It has no bridge. */
export interface FakeFrame {
  readonly frame: Frame
  request(url: string, options?: RequestOptions): Promise<Arrived>
  /** Shows another document of the application; any other is refused, and the old one stays. */
  goTo: Act<[url: string]>
  openFrame(frame: FrameOptions): Promise<FakeFrame>
  remove(): void
}

export interface FrameOptions {
  url: string
  name?: string
}

type Held = { -readonly [Key in keyof Frame]: Frame[Key] }

export const isOurs = (url: string) => url.startsWith('app://ridavuz/')

export interface FramesNeeds {
  url: string
  page(): Page
  clock: SleepingClock
  network: FakeNetwork
  uniqueId(kind: string): string
}

/** The frames of one page: the main one, which lives as long as the page, and those that its documents open. */
export function createFakeFrames({ url, page, clock, network, uniqueId }: FramesNeeds) {
  const navigation = createSignal<Parameters<Parameters<Page['onNavigationStart']>[0]>>()
  const act = createActs(clock)
  const main = make({ url }, null)
  let inner: Held[] = []

  function make({ url, name = '' }: FrameOptions, parent: Frame | null): Held {
    return { id: uniqueId('frame'), document: uniqueId('document'), parent, name, url, detached: false }
  }

  function keep(stays: (frame: Held) => boolean) {
    for (const frame of inner) if (!stays(frame)) frame.detached = true
    inner = inner.filter(stays)
  }

  /** A frame shows a new document, and what the old one had opened is gone. */
  function show(frame: Held, url: string) {
    keep((other) => !isInside(other, frame))
    frame.document = uniqueId('document')
    frame.url = url
  }

  async function open(options: FrameOptions, parent: Frame): Promise<FakeFrame> {
    await soon()
    const frame = make(options, parent)
    inner.push(frame)
    navigation.tell({ frame, url: frame.url, main: false, sameDocument: false })
    return {
      frame,
      request: (url, options) => network.request({ page: page(), frame }, url, options),
      goTo: act((url) => {
        if (!isOurs(url)) return network.refuse(page(), 'navigation', url)
        navigation.tell({ frame, url, main: false, sameDocument: false })
        show(frame, url)
      }),
      openFrame: (options) => open(options, frame),
      remove: () => keep((other) => other !== frame && !isInside(other, frame)),
    }
  }

  return {
    main,
    /** The page is closed. */
    end() {
      keep(() => false)
      main.detached = true
    },
    all: () => [main, ...inner],
    open,
    show,
    navigation,
  }
}

function isInside(frame: Frame, outer: Frame): boolean {
  return frame.parent !== null && (frame.parent === outer || isInside(frame.parent, outer))
}
