/** What can be done with a terminal and with what is selected in it. */
import { type ReactNode, useEffect, useState } from 'react'
import { chordBinding, formatKeyBinding } from '#core/keys/chords.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { MenuDivider, MenuItem } from '#renderer/kit/menu/Menu.tsx'

/**
 * A null or undefined deed leaves its item out of the menu, while the four plain methods are
 * offered whatever state the terminal is in. TerminalScreen builds a new set on each render.
 */
export interface ScreenDeeds {
  /** These need selected text. */
  copy: (() => void) | null
  /**
   * Needs more than copy does: a selection of blanks alone can be copied but not quoted, and there
   * must be an active composer.
   */
  quote: (() => void) | null
  paste: ((text: string) => void) | null
  find(): void
  selectAll(): void
  clear(): void
  reset(): void
  /** While it runs. */
  interrupt: (() => void) | null
  end: (() => void) | null
  /** Once it has ended. */
  restart: (() => void) | null | undefined
  close: (() => void) | null | undefined
}

const keys = (chord: string) => formatKeyBinding(chordBinding(chord), isMac)

export function ScreenMenu({ deeds }: { deeds: ScreenDeeds }): ReactNode {
  // The hook has to stay on the left of the &&. On the right it would be skipped whenever paste is
  // null, and React needs the same hooks in the same order on every render.
  const canPaste = useClipboard() && deeds.paste !== null
  async function paste() {
    // A refused or failed read becomes an empty text, so nothing is pasted and no rejection
    // escapes from the click.
    const text = await navigator.clipboard.readText().catch(() => '')
    if (text) deeds.paste?.(text)
  }
  return (
    <>
      {deeds.copy && <MenuItem label={translate('action.copy')} shortcut={keys('Mod+C')} onClick={deeds.copy} />}
      {deeds.quote && <MenuItem label={translate('action.quote')} data-letter="Q" onClick={deeds.quote} />}
      {canPaste && (
        <MenuItem
          label={translate('terminal.paste')}
          shortcut={keys(isMac ? 'Mod+V' : 'Shift+Mod+V')}
          onClick={() => void paste()}
        />
      )}
      {(deeds.copy || canPaste) && <MenuDivider />}
      <MenuItem label={translate('terminal.find')} shortcut={isMac ? keys('Mod+F') : ''} onClick={deeds.find} />
      <MenuItem label={translate('terminal.select_all')} onClick={deeds.selectAll} />
      <MenuItem label={translate('terminal.clear')} data-letter="L" onClick={deeds.clear} />
      <MenuItem label={translate('terminal.reset_terminal')} onClick={deeds.reset} />
      {(deeds.interrupt || deeds.restart || deeds.close) && <MenuDivider />}
      {deeds.interrupt && (
        <MenuItem
          label={translate('terminal.interrupt')}
          // With selected text that key copies, but on macOS.
          shortcut={isMac || !deeds.copy ? formatKeyBinding({ mac: 'Ctrl+C', other: 'Ctrl+C' }, isMac) : ''}
          onClick={deeds.interrupt}
        />
      )}
      {deeds.end && <MenuItem label={translate('terminal.end')} data-letter="E" tone="danger" onClick={deeds.end} />}
      {deeds.restart && <MenuItem label={translate('terminal.restart')} onClick={deeds.restart} />}
      {deeds.close && <MenuItem label={translate('terminal.close')} tone="danger" onClick={deeds.close} />}
    </>
  )
}

/** Most hosts let no page read it; pasting by keys works everywhere. */
function useClipboard(): boolean {
  // False until the query answers, so the paste item is missing at first and comes in once
  // permission is known.
  const [isOpen, setOpen] = useState(false)
  useEffect(() => {
    const name = 'clipboard-read' as PermissionName
    // Only "granted" counts; "prompt" leaves the item hidden. A browser that doesn't know this
    // permission name rejects the query, which leaves the state false. It is asked once for each
    // mounting, so a later grant shows when the menu is mounted anew.
    void navigator.permissions
      .query({ name })
      .then(({ state }) => setOpen(state === 'granted'))
      .catch(() => {})
  }, [])
  return isOpen
}
