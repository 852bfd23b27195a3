/** What one does with the page: see it in another size, and show the agent what is meant. */
import { type ReactNode, useState } from 'react'
import { activeComposer } from '#renderer/foundation/kept/composer.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import {
  CameraIcon,
  ConsoleIcon,
  DevToolsIcon,
  type Icon,
  MaximizeIcon,
  PickElementIcon,
  RotateIcon,
  SmartphoneIcon,
  TabletIcon,
} from '#renderer/kit/icons/icons.ts'
import { AnnotateButton } from './annotate/AnnotateButton.tsx'
import styles from './browser.module.css'
import type { Viewport, ViewportPreset } from './place.ts'
import type { BrowserHost, SideBrowser, SideBrowserState } from './sideBrowser.ts'
import { activeBrowserTab } from './tabs.ts'
import { type PictureToMessage, useMessage } from './usePictureToMessage.ts'

interface PageToolsProps {
  host: BrowserHost
  browser: SideBrowser
  state: SideBrowserState
  viewport: Viewport
  picture: PictureToMessage
  hasConsole: boolean
  onViewport(viewport: Viewport): void
  onConsole(): void
}

/**
 * Spread into the buttons of this row, so that they keep one size.
 */
const small = { 'data-size': 'compact' }

/**
 * Most of these tools need a page, so a tab without an address disables them; size and console
 * remain. `PickElement` has the tab's id as its key, and with another tab in front it starts anew
 * and no longer shows a pick that belongs to the former one.
 */
export function PageTools(props: PageToolsProps): ReactNode {
  const { host, browser, state, viewport, picture, hasConsole, onViewport, onConsole } = props
  const { id, url } = activeBrowserTab(state.tabs)
  const isEmpty = url === null
  // Counted over what the state holds now. The badge is absent at 0, shows 99 as `99`, and 100 as
  // `99+`.
  const errors = state.console.filter(({ level }) => level === 'error').length
  return (
    <div className={styles.tools}>
      <PageSize viewport={viewport} onChange={onViewport} />
      <span className="space" />
      <PickElement key={id} host={host} browser={browser} isEmpty={isEmpty} />
      <AnnotateButton disabled={isEmpty || picture.isBusy} take={picture.take} attach={picture.attach} />
      <IconButton
        {...small}
        label={translate('browser.screenshot_to_chat')}
        icon={<CameraIcon size={16} />}
        disabled={isEmpty || picture.isBusy}
        onClick={() => void picture.send()}
      />
      {host.toggleDevTools && (
        <IconButton
          {...small}
          label={translate('browser.devtools')}
          icon={<DevToolsIcon size={16} />}
          aria-pressed={state.page?.devtoolsOpen ?? false}
          disabled={isEmpty}
          onClick={() => void host.toggleDevTools?.(id).catch(() => {})}
        />
      )}
      <IconButton
        {...small}
        label={translate('browser.console.toggle')}
        icon={
          <>
            <ConsoleIcon size={16} />
            {errors > 0 && <b>{errors > 99 ? '99+' : errors}</b>}
          </>
        }
        aria-pressed={hasConsole}
        aria-expanded={hasConsole}
        className={styles.counted}
        onClick={onConsole}
      />
    </div>
  )
}

/**
 * The order of these keys is the order of the buttons. The type demands an icon for each preset,
 * so a new one can't be forgotten here.
 */
const presetIcons: Readonly<Record<ViewportPreset, Icon>> = {
  full: MaximizeIcon,
  tablet: TabletIcon,
  phone: SmartphoneIcon,
}

/**
 * Choosing a preset hands on `isLandscape` as it was. A phone that was turned, then `full`, then a
 * tablet, gives a turned tablet, although `full` itself has no button for turning.
 */
function PageSize({ viewport, onChange }: { viewport: Viewport; onChange(viewport: Viewport): void }) {
  const { preset, isLandscape } = viewport
  return (
    <fieldset aria-label={translate('browser.viewport')} className={styles.sizes}>
      {(Object.keys(presetIcons) as ViewportPreset[]).map((name) => {
        // JSX takes a lower-case name for an HTML element, so the icon needs a capitalised one.
        const Mark = presetIcons[name]
        return (
          <IconButton
            {...small}
            key={name}
            label={translate(`browser.viewport.${name}`)}
            icon={<Mark size={16} />}
            aria-pressed={name === preset}
            onClick={() => onChange({ preset: name, isLandscape })}
          />
        )
      })}
      {preset !== 'full' && (
        <IconButton
          {...small}
          label={translate('browser.viewport.rotate')}
          icon={<RotateIcon size={16} />}
          onClick={() => onChange({ preset, isLandscape: !isLandscape })}
        />
      )}
    </fieldset>
  )
}

interface PickElementProps {
  host: BrowserHost
  browser: SideBrowser
  isEmpty: boolean
}

/** The next click in the page names what was clicked, in the person's message. */
function PickElement({ host, browser, isEmpty }: PickElementProps) {
  const message = useMessage()
  const [isPicking, setPicking] = useState(false)
  // Reads the store at the moment of the call. The tabs of the last render would be out of date
  // after the wait in `pick`.
  const tabOf = () => activeBrowserTab(browser.store.getState().tabs).id
  // Leaves `isPicking` alone: the `finally` in `pick` resets it once the pending call has settled.
  // A cancelling that fails is passed over.
  const cancel = () => void host.pickElement(tabOf(), false).catch(() => {})

  // One call to the host stays pending from the button until the click in the page. Without a
  // composer to receive the text it isn't begun at all.
  async function pick() {
    const composer = message.find()
    if (!composer) return
    const tab = tabOf()
    setPicking(true)
    try {
      const text = await host.pickElement(tab, true)
      // The person may have changed the tab or the message meanwhile. The text is then dropped
      // without a word, as it is when the host answers null.
      if (text === null || tabOf() !== tab || activeComposer() !== composer) return
      composer.insert(text)
      composer.focus()
    } catch {
      message.fail('browser.pick_failed')
    } finally {
      // Reached after the early return as well, so the button is released on each way out.
      setPicking(false)
    }
  }

  const label = translate(isPicking ? 'browser.cancel_pick' : 'browser.pick_element')
  return (
    <Button
      {...small}
      variant="ghost"
      aria-label={label}
      title={label}
      aria-pressed={isPicking}
      icon={<PickElementIcon size={16} />}
      disabled={isEmpty}
      className={styles.dial}
      onClick={() => (isPicking ? cancel() : void pick())}
      onKeyDown={(event) => {
        // An Escape without a pick under way goes on to whoever else listens for it.
        if (event.key !== 'Escape' || !isPicking) return
        event.preventDefault()
        cancel()
      }}
    >
      <span>{label}</span>
    </Button>
  )
}
