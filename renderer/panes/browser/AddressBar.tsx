/*
 * Draws the address row of the side browser: history and reload buttons, a field for the address
 * and tools for the link. The buttons pass commands to `browser`, and what they show comes back
 * through `state`. The field shows the tab's own address unless something was written at the
 * current place. Submitting keeps the written text until navigation has answered, then clears it
 * and hands the focus to the page.
 */
import { type FormEvent, type KeyboardEvent, type ReactNode, useRef, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { isImeComposing } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import {
  ArrowLeftIcon,
  ArrowRightIcon,
  CheckIcon,
  CloseIcon,
  ExternalLinkIcon,
  LinkIcon,
  RefreshIcon,
} from '#renderer/kit/icons/icons.ts'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'
import { giveFocus } from '#renderer/shell/stores/elements.ts'
import styles from './browser.module.css'
import { pageField } from './page/PageView.tsx'
import { placeOf, type SideBrowser, type SideBrowserState } from './sideBrowser.ts'
import { activeBrowserTab, isHttpUrl } from './tabs.ts'

/**
 * Matches the attribute on the input below; the two must change together.
 */
export const addressField = '[data-browser-address]'

interface AddressBarProps {
  browser: SideBrowser
  state: SideBrowserState
}

const small = { 'data-size': 'compact' }

export function AddressBar({ browser, state }: AddressBarProps): ReactNode {
  const { page } = state
  // A null address means an empty tab. It turns off back, forward and reload whatever `page` says,
  // and `page` itself may be absent.
  const { url } = activeBrowserTab(state.tabs)
  return (
    <div className={styles.address}>
      <IconButton
        {...small}
        label={translate('nav.back')}
        icon={<ArrowLeftIcon size={16} />}
        disabled={url === null || !page?.canGoBack}
        onClick={() => void browser.go('back')}
      />
      <IconButton
        {...small}
        label={translate('nav.forward')}
        icon={<ArrowRightIcon size={16} />}
        disabled={url === null || !page?.canGoForward}
        onClick={() => void browser.go('forward')}
      />
      {page?.loading ? (
        <IconButton
          {...small}
          label={translate('action.stop')}
          icon={<CloseIcon size={16} />}
          onClick={() => void browser.go('stop')}
        />
      ) : (
        <IconButton
          {...small}
          label={translate('action.reload')}
          icon={<RefreshIcon size={16} />}
          disabled={url === null}
          onClick={() => void browser.go('reload')}
        />
      )}
      <AddressField browser={browser} state={state} />
    </div>
  )
}

/**
 * Holds what is written together with the place where it was written, so a change of place needs
 * no effect to reset the field.
 */
function AddressField({ browser, state }: AddressBarProps) {
  const { url, title } = activeBrowserTab(state.tabs)
  const own = url ?? ''
  const field = useRef<HTMLInputElement>(null)
  // What is written there ends when the person goes elsewhere.
  const [written, write] = useState({ text: '', at: '' })
  // Text written at one place isn't shown at another: after a switch from a tab with a half-typed
  // address, `at` no longer matches and the new tab's own address appears. An empty tab gives an
  // empty field.
  const text = written.at === placeOf(state) ? written.text : own

  /** The keys go on in the page, as far as there is one. */
  function leave() {
    // Navigation may answer late. If the person has moved on to another element by then, the focus
    // stays there.
    if (document.activeElement !== field.current) return
    // Without a page to take the focus, the field at least gives it up.
    if (!giveFocus(document.querySelector<HTMLElement>(pageField))) field.current?.blur()
  }
  async function submit(event: FormEvent) {
    event.preventDefault()
    if (!text.trim()) return
    // Started before the text is written down, so that the place is read from the store after
    // whatever `navigate` changes at once. The `state` of this render would be too old for that.
    const going = browser.navigate(text)
    // Until the host has said where that leads.
    write({ text, at: placeOf(browser.store.getState()) })
    // When navigation answers no, the words and the focus stay, and the person can correct the
    // address.
    if (!(await going)) return
    write({ text: '', at: '' })
    // A frame later, so that the cleared text and a page that has just come can be drawn before
    // the focus moves.
    requestAnimationFrame(leave)
  }
  function hearKey(event: KeyboardEvent) {
    // During composition, Escape belongs to the input method and must not throw the text away.
    if (event.key !== 'Escape' || isImeComposing(event)) return
    event.preventDefault()
    // Keeps handlers further up from acting on the same Escape.
    event.stopPropagation()
    write({ text: '', at: '' })
    leave()
  }

  return (
    <form className={joinClasses(fields.box, styles.field)} onSubmit={(event) => void submit(event)}>
      <input
        ref={field}
        aria-label={translate('browser.address')}
        placeholder={translate('browser.address_placeholder')}
        title={title || undefined}
        maxLength={2048}
        inputMode="url"
        autoComplete="off"
        autoCapitalize="off"
        spellCheck={false}
        dir="ltr"
        data-browser-address=""
        value={text}
        onFocus={({ currentTarget }) => currentTarget.select()}
        onChange={({ currentTarget }) => {
          // Runs on every change of the text, before it is stored with the place of this render.
          browser.holdTab()
          write({ text: currentTarget.value, at: placeOf(state) })
        }}
        onBlur={({ currentTarget }) => {
          // Whoever only looks into another window comes back to it.
          if (document.activeElement !== currentTarget) browser.touch('going')
        }}
        onKeyDown={hearKey}
      />
      {url !== null && isHttpUrl(url) && <LinkTools url={url} />}
    </form>
  )
}

/**
 * Works on the address of the tab, not on what is being written in the field. It is drawn only for
 * web addresses, and opening outside is offered for `https:` alone.
 */
function LinkTools({ url }: { url: string }) {
  const openExternal = useHost(({ api }) => api.openExternal)
  const { copied, copy } = useCopied(url)
  return (
    <span className={styles.later}>
      <IconButton
        {...small}
        label={translate(copied ? 'action.copied' : 'connect.copy_link')}
        icon={copied ? <CheckIcon size={14} /> : <LinkIcon size={14} />}
        onClick={() => {
          copy()
        }}
      />
      {/* The system's browser gets nothing without a safe connection. */}
      {url.startsWith('https:') && (
        <IconButton
          {...small}
          label={translate('action.open_browser')}
          icon={<ExternalLinkIcon size={14} />}
          onClick={() => void openExternal(url).catch(() => {})}
        />
      )}
    </span>
  )
}
