/*
 * Draws the list's title row and, below it, the field that filters the list. Both work on one
 * shared value, the query in `list.filter`: null means that the field is shut, an empty string
 * that it's open with nothing typed, and any other text that it's open with something to look for.
 * The title row's toggle switches between null and empty, while the field writes what is typed.
 * Closing the field from within also hands focus back to the toggle, which is found in the page by
 * its data attribute.
 */
import type { KeyboardEvent } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { isImeComposing } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CloseIcon, FilterIcon, FolderPlusIcon, SearchIcon, SortIcon } from '#renderer/kit/icons/icons.ts'
import { Menu } from '#renderer/kit/menu/Menu.tsx'
import { sessionListStyles as styles } from '#renderer/sidebar/styles.ts'
import { OrganizeMenu } from './ListMenus.tsx'
import type { ListView } from './useListView.ts'

/** For what goes away together with the filter. */
export const focusFilterToggle = () => document.querySelector<HTMLElement>('[data-sessions-filter]')?.focus()

/**
 * Shutting the field with the toggle discards its text: "abc" becomes null, and the next press
 * opens it empty. The folder button needs both a host on this computer and an `api` that has the
 * method.
 */
export function ListHeader({ list, marking }: { list: ListView; marking: ReadonlySet<string> }) {
  const api = useHost(({ api }) => api)
  const { query, setQuery } = list.filter
  const organize = translate('sessions.organize')
  return (
    <>
      <div className={styles.head}>
        <h2>{translate('sessions.title')}</h2>
        <IconButton
          label={translate('sessions.filter')}
          icon={<FilterIcon />}
          aria-expanded={query !== null}
          onClick={() => setQuery(query === null ? '' : null)}
          data-size="compact"
          data-sessions-filter
        />
        <Menu align="end" trigger={<IconButton label={organize} icon={<SortIcon />} data-size="compact" />}>
          <OrganizeMenu list={list} marking={marking} />
        </Menu>
        {HOST_CAN.thisComputer && api.chooseFolder && (
          <IconButton
            label={translate('action.choose_folder')}
            icon={<FolderPlusIcon />}
            onClick={() => void api.chooseFolder().catch(() => {})}
            data-size="compact"
          />
        )}
      </div>
      {query !== null && <FilterBar query={query} setQuery={setQuery} />}
    </>
  )
}

/**
 * Mounted only while the query isn't null, so each opening is a fresh mount and `autoFocus` works
 * every time.
 */
function FilterBar({ query, setQuery }: { query: string; setQuery(query: string | null): void }) {
  function close() {
    setQuery(null)
    focusFilterToggle()
  }

  function hearKey(event: KeyboardEvent) {
    // While an input method is composing, Escape belongs to it and must not touch the query.
    if (event.key !== 'Escape' || isImeComposing(event)) return
    // The drawer around must not close as well.
    event.preventDefault()
    event.stopPropagation()
    // Escape works in two steps: with "abc" typed, the first press leaves an empty field and the
    // second closes it.
    if (query) setQuery('')
    else close()
  }

  return (
    <div className={`${styles.field} ${styles.filter}`}>
      <SearchIcon />
      <input
        // biome-ignore lint/a11y/noAutofocus: the bar opens because the person wants to type
        autoFocus
        dir="auto"
        spellCheck={false}
        aria-label={translate('nav.search')}
        placeholder={translate('nav.search')}
        value={query}
        onChange={({ target }) => setQuery(target.value)}
        onKeyDown={hearKey}
      />
      <IconButton
        label={translate('action.close')}
        icon={<CloseIcon size={14} />}
        onClick={close}
        data-size="compact"
      />
    </div>
  )
}
