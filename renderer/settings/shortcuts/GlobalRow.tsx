import { type KeyboardEvent, type ReactNode, useState } from 'react'
import { chordBinding, formatKeyBinding } from '#core/keys/chords.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { PlusIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { checkShortcut } from '#renderer/shell/actions/shortcuts/edits.ts'
import { getShortcutOverrides, MAX_SHORTCUTS } from '#renderer/shell/actions/shortcuts/overrides.ts'
import { settingsKitStyles as kit } from '#renderer/shell/pieces/settings/pageParts.tsx'
import type { GlobalShortcut } from './groups.ts'
import { KeyCaps, useKeptFocus } from './ShortcutRows.tsx'
import styles from './shortcuts.module.css'
import type { GlobalKeys } from './useGlobalShortcut.ts'
import { chordOf, recordedKeys, refusals } from './useShortcutEdits.ts'

export function GlobalRow({ row, keys }: { row: GlobalShortcut; keys: GlobalKeys }): ReactNode {
  const name = useApp(({ vuzez }) => vuzez.name)
  const [isRecording, setRecording] = useState(false)
  /** Why the keys weren't even tried. */
  const [refusal, setRefusal] = useState<string | null>(null)
  const action = translate(row.label, { name })
  const shortcut = formatKeyBinding(row.keys, isMac)

  function record() {
    setRefusal(null)
    keys.dismiss()
    setRecording(true)
  }

  function hear(event: KeyboardEvent) {
    const recorded = recordedKeys(event)
    if (!recorded) return
    setRecording(false)
    if (recorded === 'cancel') return
    const chord = chordOf(recorded.accelerator)
    const check = checkShortcut(row.id, chord, isMac, getShortcutOverrides(), null)
    if (check.ok || check.reason === 'duplicate' || check.reason === 'floating_conflict') {
      return void keys.set(recorded.accelerator)
    }
    setRefusal(
      check.reason === 'conflict'
        ? translate('settings.vuzez_shortcut.in_use', {
            shortcut: formatKeyBinding(chordBinding(chord), isMac),
            action: translate(check.conflictLabel, { name }),
          })
        : translate(refusals[check.reason], { max: MAX_SHORTCUTS, name }),
    )
  }

  function problemText() {
    if (refusal) return refusal
    if (keys.problem === 'not_saved') return translate('settings.not_saved')
    if (keys.problem) return translate(`settings.vuzez_shortcut.${keys.problem}`, { shortcut })
    return keys.prefs?.held ? null : translate('settings.vuzez_shortcut.inactive', { shortcut })
  }
  const problem = problemText()

  return (
    <div className={joinClasses(kit.row, styles.row)} data-shortcut={row.id} {...useKeptFocus()}>
      <div className={joinClasses(kit.label, styles.name)}>
        <span>{action}</span>
      </div>
      <div className={styles.keys}>
        <span className={styles.combo}>
          <KeyCaps keys={row.keys} />
        </span>
        {isRecording ? (
          <Button
            autoFocus
            data-size="compact"
            data-add-shortcut=""
            aria-description={translate('settings.vuzez_shortcut.listening')}
            onKeyDown={hear}
            onBlur={() => setRecording(false)}
          >
            {translate('settings.shortcuts.recording')}
          </Button>
        ) : (
          <IconButton
            className={styles.add}
            data-size="compact"
            data-add-shortcut=""
            label={translate('settings.shortcuts.add', { action })}
            icon={<PlusIcon size={14} />}
            tooltipSide="top"
            onClick={record}
          />
        )}
        {keys.isChanged && (
          <Button variant="ghost" data-size="compact" className={styles.reset} onClick={() => void keys.set(null)}>
            {translate('settings.reset')}
          </Button>
        )}
      </div>
      {problem && (
        <div className={kit.below}>
          <Notice key={problem} tone={refusal || keys.problem ? 'error' : 'warning'}>
            {problem}
          </Notice>
        </div>
      )}
    </div>
  )
}
