import { createSignal } from '#core/signal.ts'
import type { Rectangle, ShellWindow, Unsupported, WebView, WebViews } from '#desktop/shell.ts'
import { soon } from './clock.ts'

/** An embedded web page as the person sees it. */
export interface ShownView {
  readonly view: WebView
  readonly window: ShellWindow
  readonly partition: string
  readonly bounds: Rectangle
  readonly visible: boolean
  /** The page leads to another address by itself. */
  goTo(url: string, title?: string): Promise<void>
}

export function createFakeViews(unsupported: (what: 'views') => Unsupported | null) {
  const open: ShownView[] = []
  const cleared: string[] = []
  const host: WebViews = {
    async open(options) {
      await soon()
      const lacking = unsupported('views')
      if (lacking) return lacking
      const { window, partition } = options
      const navigated = createSignal<[string]>()
      const closed = createSignal()
      const state = { url: options.url, title: '', bounds: options.bounds, visible: true }
      const goTo = async (url: string, title = '') => {
        await soon()
        if (!open.includes(shown)) return
        Object.assign(state, { url, title })
        navigated.tell(url)
      }
      const close = () => {
        if (!open.includes(shown)) return
        open.splice(open.indexOf(shown), 1)
        closed.tell()
      }
      const view: WebView = {
        get url() {
          return state.url
        },
        get title() {
          return state.title
        },
        load: (url) => goTo(url),
        setBounds: (bounds) => void (state.bounds = bounds),
        setVisible: (visible) => void (state.visible = visible),
        close: async () => {
          await soon()
          close()
        },
        onNavigated: navigated.on,
        onClosed: closed.on,
      }
      const shown: ShownView = {
        view,
        window,
        partition,
        get bounds() {
          return state.bounds
        },
        get visible() {
          return state.visible
        },
        goTo,
      }
      open.push(shown)
      window.onClosed(close)
      return view
    },
    async clear(partition) {
      await soon()
      const lacking = unsupported('views')
      if (lacking) return lacking
      cleared.push(partition)
    },
  }
  return { host, open, cleared }
}
