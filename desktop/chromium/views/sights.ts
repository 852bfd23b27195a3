/**
 * What application pages see of foreign ones. A page asks for what is newer than what it has, and its request waits until
 * there is something: at rest nothing is sent.
 */
import type { ViewInput } from '#core/bridge/viewApi.ts'
import type { Off } from '#core/signal.ts'
import type { PageAnswer } from '#desktop/shell.ts'
import type { ForeignPage } from './page.ts'
import type { Picture } from './screencast.ts'

/**
 * Gives each application page at most one stream, which gathers the newest picture and cursor of
 * the foreign page shown there and hands them out by long polling. A new picture or cursor goes
 * through `news`, which raises `seen` and wakes the waiting request; that compares the counter
 * with its `after` and answers with what is newer. Input takes the opposite way, through `hear`.
 * Forgetting a stream wakes its request too, so it doesn't hang.
 */
export const sightPath = '/_view/'

/** One page's stream, with the newest of everything. `seen` counts what was new. */
interface Stream {
  number: number
  seen: number
  picture: Picture | null
  /**
   * The value of `seen` at which the picture last changed. With 3 here and `seen` at 5, a request
   * with `after=4` gets only the headers, one with `after=2` the picture too.
   */
  pictureAt: number
  cursor: string
  /** The person's keys go to whichever page it shows. */
  focused: boolean
  waiting: (() => void) | null
  unwatch: Off
}

export interface Sights {
  show(page: object, foreign: ForeignPage | null): void
  /** What a page's `ridavuzView` says. */
  hear(page: object, values: unknown[]): void
  answer(page: object | null, url: URL): Promise<PageAnswer>
  /** The page has another document, or none. */
  forget(page: object): void
}

export function createSights(): Sights {
  const shown = new WeakMap<object, ForeignPage>()
  const streams = new WeakMap<object, Stream>()
  const last = new WeakMap<object, number>()

  function news(stream: Stream, change: Partial<Stream>) {
    // Callers reckon `pictureAt` as `stream.seen + 1` beforehand, so it equals the new `seen`.
    Object.assign(stream, change, { seen: stream.seen + 1 })
    stream.waiting?.()
  }

  function watch(page: object, stream: Stream) {
    stream.unwatch()
    const foreign = shown.get(page)
    if (!foreign || foreign.view.closed) {
      stream.unwatch = () => {}
      // An empty place counts as a new picture, so the request learns of it through `x-empty`.
      return news(stream, { picture: null, pictureAt: stream.seen + 1, cursor: 'default' })
    }
    const unwatch = foreign.watch((sight) => {
      if ('cursor' in sight) news(stream, sight)
      else news(stream, { picture: sight.picture, pictureAt: stream.seen + 1 })
    })
    // The focus may have come before this foreign page was shown, so it is told now.
    if (stream.focused) foreign.input({ kind: 'focus', focused: true })
    const off = foreign.view.onClosed(() => {
      if (shown.get(page) === foreign) shown.delete(page)
      watch(page, stream)
    })
    stream.unwatch = () => {
      off()
      unwatch()
    }
  }

  function forget(page: object) {
    const stream = streams.get(page)
    if (!stream) return
    streams.delete(page)
    stream.unwatch()
    stream.waiting?.()
  }

  /** A page numbers its streams upwards, over its documents too; an ended one doesn't begin again. */
  function begin(page: object, number: number): Stream | null {
    // Written with `!`, so that NaN from a malformed path is refused too. After stream 3 only 4 or
    // higher begins.
    if (!(number > (last.get(page) ?? 0))) return null
    forget(page)
    last.set(page, number)
    const stream: Stream = {
      number,
      seen: 0,
      picture: null,
      pictureAt: 0,
      cursor: 'default',
      focused: false,
      waiting: null,
      unwatch: () => {},
    }
    streams.set(page, stream)
    // With nothing to show, this raises `seen` to 1, and a first request with `after=0` is
    // answered at once.
    watch(page, stream)
    return stream
  }

  return {
    forget,
    show(page, foreign) {
      if (shown.get(page) === (foreign ?? undefined)) return
      if (foreign) shown.set(page, foreign)
      else shown.delete(page)
      const stream = streams.get(page)
      if (stream) watch(page, stream)
    },
    hear(page, [what, number, value]) {
      const known = streams.get(page)
      const stream = known?.number === number ? known : null
      if (what === 'close') {
        // The close may overtake the stream's first request; with its number noted, that late
        // request gets 404 and begins nothing.
        last.set(page, Math.max(last.get(page) ?? 0, number as number))
        if (stream) forget(page)
      } else if (what === 'input' && stream) {
        const input = value as ViewInput
        if (input.kind === 'focus') stream.focused = input.focused
        shown.get(page)?.input(input)
      }
    },
    async answer(page, url) {
      const number = Number(url.pathname.slice(sightPath.length))
      const after = Number(url.searchParams.get('after'))
      const known = page && streams.get(page)
      const stream = page && (known?.number === number ? known : begin(page, number))
      if (!stream) return { status: 404 }
      if (stream.seen <= after) {
        await new Promise<void>((done) => {
          stream.waiting = done
        })
        stream.waiting = null
      }
      if (streams.get(page) !== stream) return { status: 410 }
      // Read after the wait, so changes that came together go out as one answer.
      const { seen, picture, cursor } = stream
      const headers = { 'x-sight': String(seen), 'x-cursor': cursor, 'cache-control': 'no-store' }
      if (stream.pictureAt <= after) return { status: 200, headers }
      if (!picture) return { status: 200, headers: { ...headers, 'x-empty': '1' } }
      const { data, width, height } = picture
      return {
        status: 200,
        headers: { ...headers, 'content-type': 'image/png', 'x-width': String(width), 'x-height': String(height) },
        body: Buffer.from(data, 'base64'),
      }
    },
  }
}
