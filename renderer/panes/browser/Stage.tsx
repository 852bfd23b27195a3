/** The page itself, or why there is none. */
import {
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import bar from '#renderer/kit/slider/progress.module.css'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import styles from './browser.module.css'
import { PageView } from './page/PageView.tsx'
import { PageQuestion } from './PageQuestion.tsx'
import { type Placement, placeBrowserView, type Viewport } from './place.ts'
import type { BrowserHost, SideBrowser, SideBrowserState } from './sideBrowser.ts'
import { activeBrowserTab, browserTabLabel } from './tabs.ts'
import { browserErrorWordKey } from './words.ts'

interface StageProps {
  host: BrowserHost
  browser: SideBrowser
  state: SideBrowserState
  viewport: Viewport
}

/**
 * Shows one of three things: a hint for a tab without an address, the failure with a button to
 * retry, or the page with its question and size. The page also has to wait for a placement, which
 * exists once the stage has been measured.
 */
export function Stage({ host, browser, state, viewport }: StageProps): ReactNode {
  const stage = useRef<HTMLElement>(null)
  const size = useSize(stage)
  const tab = activeBrowserTab(state.tabs)
  const { page } = state
  // The hook stands first on purpose. Behind `&&` it would be skipped for an empty tab, and React
  // needs the same hooks in each render.
  const isSeen = usePageVisible() && tab.url !== null
  const placement = size && placeBrowserView(size, viewport)
  useShownPage(host, placement, isSeen)
  const question = page?.question ?? null
  // Only a change of this string matters. It changes when a question comes, goes or gives way to
  // another, and when the problem does.
  useKeptFocus(stage, `${question?.id} ${page?.problem}`)

  const isLoading = page?.loading ?? false
  const isUnreachable = page?.problem === 'unreachable'
  const name = translate('common.pair', { a: translate('browser.page'), b: browserTabLabel(tab, '') })
  return (
    <section ref={stage} aria-label={translate('browser.page')} aria-busy={isLoading} className={styles.stage}>
      {isLoading && (
        <div className={joinClasses(bar.root, styles.loading)} data-size="small">
          <div className={bar.track}>
            <div className={bar.fill} data-indeterminate="" />
          </div>
        </div>
      )}
      {tab.url === null && <p>{translate('browser.start')}</p>}
      {tab.url !== null && isUnreachable && (
        <Unreachable
          code={page?.errorCode ?? null}
          description={page?.errorDescription ?? null}
          onRetry={() => void browser.go('reload')}
        />
      )}
      {tab.url !== null && !isUnreachable && placement && (
        <>
          <PageView
            name={name}
            isSeen={isSeen}
            isWaiting={question !== null}
            style={boxOf(placement)}
            onTouch={browser.touch}
          />
          {question && <PageQuestion key={question.id} question={question} browser={browser} />}
          {viewport.preset !== 'full' && <Readout placement={placement} />}
        </>
      )}
    </section>
  )
}

/**
 * Picks the four values that CSS knows and leaves out the rest of the placement, such as the zoom.
 */
const boxOf = ({ x, y, width, height }: Placement) => ({ left: x, top: y, width, height })

/**
 * Null until the first report. An observer reports once when it begins to observe, so the size
 * arrives without anybody resizing the window.
 */
function useSize(element: RefObject<HTMLElement | null>) {
  const [size, setSize] = useState<{ width: number; height: number } | null>(null)
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect
      setSize({ width, height })
    })
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [element])
  return size
}

/** Page, question and failure take turns, and whose hands were in one goes on in the other. */
function useKeptFocus(stage: RefObject<HTMLElement | null>, turn: string) {
  // A ref, because nothing drawn depends on it and a change needs no render.
  const isInside = useRef(false)
  useEffect(() => {
    const look = () => {
      // An element that is removed takes the focus with it, but no `focusin` follows. The last
      // value therefore still tells that the keyboard was in the stage, which is what the effect
      // below relies on.
      isInside.current = stage.current!.contains(focusedElement())
    }
    document.addEventListener('focusin', look)
    return () => document.removeEventListener('focusin', look)
  }, [stage])
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is about the moment in which they change places.
  useLayoutEffect(() => {
    const focused = focusedElement()
    // Focus that rests on something usable stays there. Within an inert part it counts as lost,
    // since no key arrives there.
    if (!isInside.current || (focused && !focused.closest('[inert]'))) return
    // The first field or button in the order of the document. While a question stands,
    // `:not([inert] *)` is what passes over an inert page before it.
    giveFocus(stage.current!.querySelector<HTMLElement>(':is(input, button, textarea):not([inert] *)'))
  }, [stage, turn])
}

/**
 * Outside the component, so it is the same function in each render. A new one each time would make
 * React subscribe again and again.
 */
function hearVisibility(listener: () => void) {
  document.addEventListener('visibilitychange', listener)
  return () => document.removeEventListener('visibilitychange', listener)
}

const usePageVisible = () => useSyncExternalStore(hearVisibility, () => !document.hidden)

/** The host draws nothing that nobody sees, and gives the page the room that it has here. */
function useShownPage(host: BrowserHost, placement: Placement | null, isSeen: boolean) {
  // Plain numbers, so that the effect compares values. The placement is a new object after a
  // render and would send the same bounds again.
  const { width = 0, height = 0, zoomFactor = 1 } = placement ?? {}
  useEffect(() => {
    // Without a placement, or in a stage folded to nothing, the host keeps the last size.
    if (width === 0 || height === 0) return
    void host.command({ op: 'bounds', x: 0, y: 0, width, height, zoomFactor }).catch(() => {})
  }, [host, width, height, zoomFactor])
  useEffect(() => {
    if (!isSeen) return
    const tell = (visible: boolean) => void host.command({ op: 'visible', visible }).catch(() => {})
    tell(true)
    // Runs when the window is hidden, the tab becomes empty or the pane goes away, so each `true`
    // is followed by its `false`.
    return () => tell(false)
  }, [host, isSeen])
}

interface UnreachableProps {
  code: number | null
  description: string | null
  onRetry(): void
}

function Unreachable({ code, description, onRetry }: UnreachableProps) {
  // A missing part falls out together with its space. `ERR_CONNECTION_REFUSED` and -102 give
  // `ERR_CONNECTION_REFUSED (-102)`; a code of 0 would still be shown, as `(0)`.
  const details = [description, code !== null && `(${code})`].filter(Boolean).join(' ')
  return (
    <div className={styles.unreachable}>
      <div role="status">
        <p>{translate(browserErrorWordKey(code))}</p>
        {details && <small>{details}</small>}
      </div>
      <Button onClick={onRetry}>{translate('action.try_again')}</Button>
    </div>
  )
}

/** A page that is smaller than the stage says at which size it is shown. */
function Readout({ placement }: { placement: Placement }) {
  const { width, height, logicalWidth, logicalHeight, clamped, zoomFactor } = placement
  // A factor of 0.75 reads as 75%. One of 0.996 rounds to 100, and the readout then leaves the
  // percentage out even when `clamped` is set.
  const zoom = Math.round(zoomFactor * 100)
  const hint = { targetWidth: logicalWidth, targetHeight: logicalHeight, zoom }
  return (
    <span className={styles.readout} title={clamped ? translate('browser.viewport.clamped_hint', hint) : undefined}>
      {Math.round(width)} × {Math.round(height)}
      {clamped && zoom < 100 && ` · ${zoom}%`}
    </span>
  )
}
