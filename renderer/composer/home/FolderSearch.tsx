/*
 * Draws a controlled search field whose text belongs to the caller, and decides key by key whether
 * the field or the surrounding menu reacts.
 */
import { type KeyboardEvent, useRef } from 'react'
import { isImeComposing } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { CloseIcon, SearchIcon } from '#renderer/kit/icons/icons.ts'
import styles from './folderSearch.module.css'

const enabledItem = '[role="menuitem"]:not([aria-disabled="true"])'

/** The field at the top of the folder menu. It shares the keys with the menu around it. */
export function FolderSearch({ text, onChange }: { text: string; onChange(text: string): void }) {
  const field = useRef<HTMLInputElement>(null)
  const label = translate('folder.search')

  function hearKey(event: KeyboardEvent<HTMLInputElement>) {
    // While an input method is composing, the key counts as null: the menu doesn't hear it, and
    // the input method keeps its arrows and Escape.
    const key = isImeComposing(event) ? null : event.key
    // These go on to the menu. With "ab" in the field, the first Escape clears it and stops here;
    // the second finds it empty and reaches the menu.
    if (key === 'ArrowUp' || key === 'Tab' || (key === 'Escape' && !text)) return
    // From here on the menu hears nothing, so typed letters stay with the field.
    event.stopPropagation()
    if (key !== 'ArrowDown' && key !== 'Escape') return
    event.preventDefault()
    if (key === 'Escape') onChange('')
    else event.currentTarget.closest('[role="menu"]')?.querySelector<HTMLElement>(enabledItem)?.focus()
  }

  function clear() {
    onChange('')
    // The clear button disappears with the text, so the focus returns to the field.
    field.current?.focus()
  }

  return (
    <div className={styles.search}>
      <SearchIcon />
      <input
        ref={field}
        type="text"
        dir="auto"
        autoComplete="off"
        spellCheck={false}
        aria-label={label}
        placeholder={label}
        value={text}
        data-autofocus=""
        data-folder-search=""
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={hearKey}
      />
      {text && (
        <button
          type="button"
          tabIndex={-1}
          aria-label={translate('ui.search.clear')}
          data-folder-search-clear=""
          onClick={clear}
        >
          <CloseIcon size={14} />
        </button>
      )}
    </div>
  )
}
