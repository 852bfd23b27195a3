/** Every shortcut of the main window, and the person's own in place of the usual ones. */
import { type ReactNode, useRef, useState } from 'react'
import { useSendKey } from '#renderer/composer/box/preferences.ts'
import { useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { useShortcutOverrides } from '#renderer/shell/actions/shortcuts/overrides.ts'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { GlobalRow } from './GlobalRow.tsx'
import { buildShortcutGroups, filterShortcutGroups } from './groups.ts'
import { ActionRow, FixedRow, OutcomeNotice } from './ShortcutRows.tsx'
import styles from './shortcuts.module.css'
import { useGlobalShortcut } from './useGlobalShortcut.ts'
import { useShortcutEdits } from './useShortcutEdits.ts'

/**
 * Brings together two kinds of keys: the overrides of the main window, changed through edits, and
 * the global one, changed through globalKeys. Each render builds all groups anew from these and
 * then filters them, so the list holds no state apart from the query.
 */
export function ShortcutsPage(): ReactNode {
  useLocale()
  // Which commands there are depends on it.
  useInterfaceLayout()
  const { visible } = useSettingsWindow()
  const name = useApp(({ vuzez }) => vuzez.name)
  const overrides = useShortcutOverrides()
  // Called once for the whole page and passed to each action row, so that the rows share one
  // recording and one last outcome.
  const edits = useShortcutEdits()
  const globalKeys = useGlobalShortcut()
  const [query, setQuery] = useState('')
  const field = useRef<HTMLInputElement>(null)
  // Built before the check below because useSendKey is a hook and has to run on every render.
  // Without prefs or an accelerator, null is passed and the global group drops out.
  const all = buildShortcutGroups(useSendKey(), overrides, globalKeys.prefs?.accelerator ?? null)
  // No hook may stand below this line: React needs the same hooks in the same order, also when the
  // page becomes visible or hidden.
  if (!visible('keyboard_shortcuts')) return null

  // The filter gets the same translation as the rows, name included, so what can be read on the
  // page can be found.
  const groups = filterShortcutGroups(all, query, (key) => translate(key, { name }), isMac)
  // The button is enabled if either kind differs from the usual, so each may have nothing to
  // reset. The global keys are asked to change only if they did; the promise isn't awaited here.
  function resetAll() {
    edits.resetAll()
    if (globalKeys.isChanged) void globalKeys.set(null)
  }
  function clear() {
    setQuery('')
    // The button that was pressed disappears with the empty result, and the focus would be lost
    // with it.
    field.current?.focus()
  }
  return (
    <div className={styles.page} data-setting="keyboard_shortcuts">
      <div className={styles.toolbar}>
        <SearchField
          ref={field}
          label={translate('settings.shortcuts.search')}
          placeholder={translate('settings.shortcuts.search')}
          value={query}
          onValueChange={setQuery}
        />
        <Button
          variant="ghost"
          disabled={Object.keys(overrides).length === 0 && !globalKeys.isChanged}
          focusableWhenDisabled
          onClick={resetAll}
        >
          {translate('settings.shortcuts.reset_all')}
        </Button>
      </div>
      {edits.last?.at === null && <OutcomeNotice outcome={edits.last.outcome} />}
      {groups.map(({ id, title, line, rows }) => (
        <SettingsSection key={id} title={translate(title)} line={line && translate(line)}>
          {rows.map((row) => {
            // The kind tells the rows apart. After the first two checks only a fixed row is left,
            // which TypeScript relies on for the last return.
            if (row.kind === 'action') return <ActionRow key={row.id} {...{ row, edits }} />
            if (row.kind === 'global') return <GlobalRow key={row.id} row={row} keys={globalKeys} />
            return <FixedRow key={row.id} row={row} />
          })}
        </SettingsSection>
      ))}
      {groups.length === 0 && (
        <div className={styles.nothing}>
          <p role="status">{translate('settings.shortcuts.no_results')}</p>
          <Button variant="ghost" onClick={clear}>
            {translate('ui.search.clear')}
          </Button>
        </div>
      )}
    </div>
  )
}
