/*
 * Shows what a page wrote to its console, as a drawer with a row of actions over a list. Errors go
 * into the message being written as text, and a screenshot goes through `picture`. The entries
 * belong to the caller: clearing calls `browser.clearConsole`, and the list empties when new
 * `entries` come down.
 */
import { type ReactNode, useId } from 'react'
import type { ConsoleEntry } from '#core/records/browser.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CameraIcon, CloseIcon, EraserIcon, ErrorIcon, WarningIcon } from '#renderer/kit/icons/icons.ts'
import styles from './console.module.css'
import type { SideBrowser } from './sideBrowser.ts'
import { type PictureToMessage, useMessage } from './usePictureToMessage.ts'
import { consoleErrorsMessage } from './words.ts'

interface ConsoleDrawerProps {
  browser: SideBrowser
  entries: readonly ConsoleEntry[]
  /** Of the page that said all this. */
  url: string | null
  /**
   * Handed in rather than made here; while it is busy the camera button is off, so a second
   * picture can't be started from here.
   */
  picture: PictureToMessage
  onClose(): void
}

const small = { 'data-size': 'compact' }

export function ConsoleDrawer({ browser, entries, url, picture, onClose }: ConsoleDrawerProps): ReactNode {
  const heading = useId()
  const message = useMessage()
  // Null when there is nothing to send, which also turns the button off.
  const errors = consoleErrorsMessage(entries, url)

  function send() {
    // The composer is looked up at the click and may not be found; then nothing happens.
    const composer = errors === null ? null : message.find()
    // Errors can't be null here, because a composer is looked up only when there are some. The
    // focus follows, so the person can write on.
    composer?.insert(errors!)
    composer?.focus()
  }
  return (
    <section aria-labelledby={heading} className={styles.console}>
      <header>
        <h3 id={heading}>
          {translate('browser.console.title')}
          {entries.length > 0 && ` (${entries.length})`}
        </h3>
        <span className="space" />
        <Button {...small} variant="ghost" disabled={errors === null} onClick={send}>
          {translate('browser.console.send_errors')}
        </Button>
        <IconButton
          {...small}
          label={translate('browser.screenshot_to_chat')}
          icon={<CameraIcon size={14} />}
          disabled={url === null || picture.isBusy}
          onClick={() => void picture.send()}
        />
        <IconButton
          {...small}
          label={translate('browser.console.clear')}
          icon={<EraserIcon size={14} />}
          disabled={entries.length === 0}
          onClick={browser.clearConsole}
        />
        <IconButton {...small} label={translate('action.close')} icon={<CloseIcon size={14} />} onClick={onClose} />
      </header>
      {entries.length === 0 ? (
        <p>{translate('browser.console.empty')}</p>
      ) : (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls
        <ol tabIndex={0} aria-labelledby={heading} data-ring="inside" className="scroll">
          {entries.map((entry) => (
            <Entry key={entry.id} entry={entry} />
          ))}
        </ol>
      )}
    </section>
  )
}

/**
 * Levels with null get no icon; their row still carries the level in `data-level`.
 */
const levelIcons = { error: ErrorIcon, warning: WarningIcon, info: null, debug: null }

function Entry({ entry: { level, message, source, line } }: { entry: ConsoleEntry }) {
  const Mark = levelIcons[level]
  return (
    <li data-level={level}>
      {Mark && <Mark size={14} />}
      <span>{message}</span>
      {source && (
        <small className="cut" title={source}>
          {source}
          {line > 0 && `:${line}`}
        </small>
      )}
    </li>
  )
}
