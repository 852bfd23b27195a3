/*
 * Shows a web or mail address as an anchor whose clicks never navigate. A click toggles the
 * confirming popover, and the context menu offers to open, hand over or copy the address. LinkMenu
 * holds the state of both popovers, and the menu's items report back through callbacks. Handing
 * over writes into the composer, either at once or after the person has signed in.
 */
import { type MouseEvent, type ReactNode, useContext, useRef, useState } from 'react'
import { useComposer } from '#renderer/foundation/kept/composer.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { HostContext, RegistryContext } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ContextMenu, MenuDivider, MenuHeader, MenuItem, Submenu } from '#renderer/kit/menu/Menu.tsx'
import { LinkConfirm } from './LinkConfirm.tsx'
import styles from './links.module.css'
import { isIssueUrl } from './openLink.ts'
import { copyAloud } from '#renderer/shell/pieces/useCopied.ts'
import { SignInAskPopover } from '#renderer/shell/signIn/signInAsk.ts'
import { useLinkOpener } from './useOpeners.ts'

export interface LinkMenuProps {
  href: string
  className?: string
  children?: ReactNode
}

/** A link that the browser never follows: a click asks first, and its menu has the rest. */
export function LinkMenu({ href, className, children }: LinkMenuProps): ReactNode {
  const anchor = useRef<HTMLAnchorElement>(null)
  /** Null until it is first asked: most links are never pressed, and need no popover. */
  const [isConfirming, setConfirming] = useState<boolean | null>(null)
  const [asksToSignIn, setAsksToSignIn] = useState(false)
  // Has to stay above the return below, since hooks must run on each render.
  const handOver = useHandOver(href)
  // Anything but http, https and mailto becomes plain text: `docs/a` gives a span with the same
  // children, without click or menu.
  if (!/^(?:https?|mailto):/i.test(href)) return <span className={className}>{children}</span>

  function toggle(event: MouseEvent) {
    event.preventDefault()
    // Null and false both turn to true, so the first click opens like any later one, and a click
    // while it is open closes it.
    setConfirming(!isConfirming)
  }

  /** A press on the link lies outside its popover too. That one is left to the click, which would open it again. */
  function confirmChanges(open: boolean) {
    // Cancel and the opening button also come through here. The link isn't pressed at that moment,
    // so their closing counts.
    if (!anchor.current?.matches(':active')) setConfirming(open)
  }

  // In onOpen, `before && false` turns true to false but leaves null alone. So opening from the
  // menu closes a popover that is there and doesn't mount one that nobody asked for.
  const menu = (
    <LinkItems
      href={href}
      onOpen={() => setConfirming((before) => before && false)}
      onHandOver={handOver}
      onSignInNeeded={() => setAsksToSignIn(true)}
    />
  )
  // A middle click raises auxclick and not click, so it has its own handler. Without that it could
  // follow the address unasked.
  return (
    <>
      <ContextMenu menu={menu}>
        <a
          ref={anchor}
          href={href}
          aria-description={href}
          draggable={false}
          className={joinClasses(styles.link, className)}
          onClick={toggle}
          onAuxClick={(event) => event.preventDefault()}
        >
          {children}
        </a>
      </ContextMenu>
      {isConfirming !== null && (
        <LinkConfirm href={href} open={isConfirming} onOpenChange={confirmChanges} anchor={anchor.current} />
      )}
      {asksToSignIn && handOver && (
        <SignInAskPopover
          open
          onOpenChange={setAsksToSignIn}
          anchor={anchor.current}
          title={translate('signin.agent_title')}
          body={translate('signin.agent_body')}
          onSignedIn={handOver}
        />
      )}
    </>
  )
}

/** Writes into the composer that the Vuzez should look at an issue. Null for other links, and without a composer. */
function useHandOver(url: string): (() => void) | null {
  const composer = useComposer()
  const registry = useContext(RegistryContext)
  if (!composer || !registry || !isIssueUrl(url)) return null
  // The name is read when the item is chosen, not when the link is drawn.
  return () => composer.insert(translate('composer.send_agent_text', { name: registry.vuzezName().toLowerCase(), url }))
}

interface LinkItemsProps {
  href: string
  onOpen(): void
  /**
   * Null takes the item off the menu.
   */
  onHandOver: (() => void) | null
  onSignInNeeded(): void
}

function LinkItems({ href, onOpen, onHandOver, onSignInNeeded }: LinkItemsProps) {
  const openLink = useLinkOpener(href)
  // Undefined without a host, which counts as not signed in.
  const isSignedIn = useContext(HostContext)?.getState().state.account.signedIn

  function open() {
    onOpen()
    openLink?.()
  }
  return (
    <>
      <MenuHeader>
        <span className={styles.menuAddress}>{href}</span>
      </MenuHeader>
      {openLink && <MenuItem label={translate('action.open_browser')} shortcut="↩" onClick={open} />}
      {onHandOver && (isSignedIn || HOST_CAN.platform) && (
        <MenuItem
          label={translate('action.send_agent')}
          shortcut="G"
          onClick={isSignedIn ? onHandOver : onSignInNeeded}
        />
      )}
      <MenuDivider />
      <Submenu label={translate('action.copy')} shortcut="C">
        <MenuItem label={translate('copy.link')} shortcut="L" onClick={() => copyAloud(href)} />
      </Submenu>
    </>
  )
}
