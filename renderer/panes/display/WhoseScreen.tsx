/** The browser's pane shows the person's pages, or the screen that the agent works on. */
import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import { useBrowserMode } from '#renderer/foundation/state/contexts.ts'
import type { BrowserMode } from '#renderer/foundation/state/layout/layout.ts'
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { addressField } from '#renderer/panes/browser/AddressBar.tsx'
import type { WhoseBrowserProps } from '#renderer/panes/browser/slots.ts'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import { useWorkPane } from '#renderer/shell/stores/workPane.ts'
import { AgentDisplayView } from './AgentDisplayView.tsx'
import styles from './display.module.css'

const lookEvery = 5000

export function WhoseScreen({ visible, own, children }: WhoseBrowserProps): ReactNode {
  const hasDisplay = useHasDisplay(visible)
  const [choice, choose] = useBrowserMode()
  const isAsked = useWorkPane(({ pendingBrowserUrl }) => pendingBrowserUrl !== null)
  const control = useRef<HTMLDivElement>(null)
  const first = useFirstMode(hasDisplay, own, control)
  const mode: BrowserMode = own === 'none' ? 'vuzez' : (choice ?? first)
  useEffect(() => {
    if (isAsked && own !== 'none') choose('mine')
  }, [isAsked, own, choose])

  // The person's browser keeps its place in here, and with it its state, whether there is a choice or not.
  return (
    <>
      {hasDisplay && own !== 'none' && (
        <div ref={control} className={styles.whose} data-browser-mode={mode}>
          <SegmentedControl<BrowserMode>
            aria-label={translate('browser.mode_label')}
            value={mode}
            onValueChange={choose}
            options={[
              { value: 'vuzez', label: translate('browser.mode_vuzez') },
              { value: 'mine', label: translate('browser.mode_mine') },
            ]}
          />
        </div>
      )}
      {hasDisplay && mode === 'vuzez' ? <AgentDisplayView active={visible} /> : children}
    </>
  )
}

/**
 * Until the person chooses, or follows the agent: what they have open or begun to write stays, an empty browser gives way. This
 * is settled once, when the screen comes; the browser that is put away by it no longer says what it holds.
 */
function useFirstMode(hasDisplay: boolean, own: WhoseBrowserProps['own'], control: RefObject<HTMLElement | null>) {
  const [first, setFirst] = useState<BrowserMode | null>(null)
  useEffect(() => {
    if (!hasDisplay) return setFirst(null)
    if (first !== null || own === null) return
    const hasWords = document.querySelector<HTMLInputElement>(addressField)?.value
    const givesWay = own === 'empty' && !hasWords
    setFirst(givesWay ? 'vuzez' : 'mine')
    if (!givesWay || !focusedElement()?.closest('[data-pane="browser"]')) return
    requestAnimationFrame(() => {
      if (!focusedElement()) giveFocus(control.current?.querySelector<HTMLElement>('[aria-pressed="true"]'))
    })
  }, [hasDisplay, own, first, control])
  return first ?? 'mine'
}

function useHasDisplay(visible: boolean): boolean {
  const canShow = (globalThis as Partial<PageGlobals>).ridavuzDisplay !== undefined
  const { data, status } = usePolledEngineResource('GET /v1/computer', canShow && visible ? {} : null, {
    poll: lookEvery,
  })
  return status === 200 && data?.display.available === true
}
