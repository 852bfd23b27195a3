/** What can be done from the keyboard, to look up and to search. */
import { Fragment, type ReactNode, useId, useState } from 'react'
import type { KeyBinding } from '#core/keys/chords.ts'
import { useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { openSettings } from '#renderer/foundation/routes/navigation.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SheetDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { useShortcutOverrides } from '#renderer/shell/actions/shortcuts/overrides.ts'
import { useAfterClosing } from '#renderer/shell/pieces/afterClosing.ts'
import { SettingsSlot } from '#renderer/shell/slots.ts'
import { setPaletteOverlay, usePaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { filterShortcutGroups, type ShortcutGroup, shortcutSheetGroups } from './groups.ts'
import { keyCaps } from './keyRows.ts'
import styles from './sheet.module.css'

const close = () => setPaletteOverlay({ shortcuts: false })

/**
 * Only the other choice has to be recognized, since plain enter is the fallback given to usePref.
 */
const isOtherKey = (text: string): text is 'mod-enter' => text === 'mod-enter'

/**
 * Whether the sheet is open is kept in the palette's overlay store, not here, so it can be opened
 * from elsewhere. The dialog reports only its wish to close, which is written back to that store.
 */
export function ShortcutSheet(): ReactNode {
  useLocale()
  const open = usePaletteOverlay(({ shortcuts }) => shortcuts)
  const { afterClosing, onOpenChangeComplete } = useAfterClosing(open)
  return (
    <SheetDialog
      open={open}
      onOpenChange={(next) => next || close()}
      onOpenChangeComplete={onOpenChangeComplete}
      title={translate('actions.shortcuts')}
      description={translate('actions.shortcuts_line')}
      closeLabel={translate('action.close')}
    >
      <Shortcuts
        onSettings={() => {
          // The settings are queued before the sheet is told to close, and open once the closing
          // is complete. The two surfaces therefore don't compete for the screen or the focus.
          afterClosing(() => openSettings('shortcuts'))
          close()
        }}
      />
    </SheetDialog>
  )
}

/**
 * Holds the query and shows the groups that pass it. The groups are built anew in each render,
 * because they depend on the layout, the person's overrides and the key that sends, and each of
 * these hooks triggers a render when its value changes.
 */
function Shortcuts({ onSettings }: { onSettings(): void }) {
  // Which commands there are depends on it.
  useInterfaceLayout()
  const name = useApp(({ vuzez }) => vuzez.name)
  const overrides = useShortcutOverrides()
  const [sendKey] = usePref<'enter' | 'mod-enter'>('send-key', isOtherKey, 'enter')
  const [query, setQuery] = useState('')
  // The same function serves display and search, so a query is compared with exactly the words on
  // the screen, the name filled in.
  const says = (key: TextKey) => translate(key, { name })
  // An empty query keeps all groups. When nothing is left, the message with the button that clears
  // the query appears instead.
  const groups = filterShortcutGroups(shortcutSheetGroups(sendKey, overrides), query, says, isMac)

  return (
    <div className={styles.shortcuts} data-shortcuts="">
      <div className={styles.toolbar}>
        <SearchField
          size="small"
          label={translate('nav.search')}
          placeholder={translate('nav.search')}
          value={query}
          onValueChange={setQuery}
        />
        {isFilled(SettingsSlot) && (
          <Button variant="ghost" onClick={onSettings} data-shortcuts-settings="">
            {translate('settings.shortcuts.customize')}
          </Button>
        )}
      </div>
      {groups.length === 0 && (
        <div role="status" className={styles.nothing} data-shortcuts-empty="">
          {translate('settings.shortcuts.no_results')}
          <Button variant="ghost" data-size="compact" onClick={() => setQuery('')} data-shortcuts-reset="">
            {translate('ui.search.clear')}
          </Button>
        </div>
      )}
      {groups.map((group) => (
        <Group key={group.label} group={group} says={says} />
      ))}
    </div>
  )
}

/**
 * The section is named by the inner span alone, so the count beside it isn't read as part of its
 * name. Labels serve as React keys, so a label may come only once within a group, and the bindings
 * of a row must differ in their form for other platforms.
 */
function Group({ group: { label, rows }, says }: { group: ShortcutGroup; says(key: TextKey): string }) {
  const id = useId()
  return (
    <section aria-labelledby={id}>
      <h3 className={styles.heading}>
        <span id={id}>{says(label)}</span>
        <span className={styles.count}>{rows.length}</span>
      </h3>
      <dl>
        {rows.map((row) => (
          <div key={row.label} className={styles.row}>
            <dt className="cut">{says(row.label)}</dt>
            <dd className={styles.keys}>
              {row.keys.map((binding) => (
                <Keys key={binding.other} binding={binding} />
              ))}
            </dd>
          </div>
        ))}
      </dl>
    </section>
  )
}

/**
 * A binding of two keys pressed in turn, such as "G P", becomes two caps with an arrow between
 * them. The arrow is hidden from screen readers, and a single chord gets none.
 */
const Keys = ({ binding }: { binding: KeyBinding }) =>
  keyCaps(binding, isMac).map((cap, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the same key can come twice
    <Fragment key={at}>
      {at > 0 && <span aria-hidden>→</span>}
      <kbd className="key" data-cap="">
        {cap}
      </kbd>
    </Fragment>
  ))
