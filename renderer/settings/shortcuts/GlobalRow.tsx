/*
 * Draws the row of the one shortcut that works in every program: its name, its keys, a button that
 * records others and, once changed, a button to reset. A press on the plus starts the recorder,
 * which swaps that button for one that takes the focus and passes key presses on; losing the focus
 * ends the recording. The keys themselves belong to the caller, and a problem from the recorder is
 * shown below.
 */
import type { ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { PlusIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { settingsKitStyles as kit } from '#renderer/shell/pieces/settings/pageParts.tsx'
import type { GlobalShortcut } from './groups.ts'
import { KeyCaps, useKeptFocus } from './ShortcutRows.tsx'
import styles from './shortcuts.module.css'
import { useGlobalRecorder } from './useGlobalRecorder.ts'
import type { GlobalKeys } from './useGlobalShortcut.ts'

export function GlobalRow({ row, keys }: { row: GlobalShortcut; keys: GlobalKeys }): ReactNode {
  const name = useApp(({ vuzez }) => vuzez.name)
  // The recorder works on the same keys object that the reset button uses, so both change one
  // value. Whether this row is recording is known here only, apart from the edits of the other
  // rows.
  const { isRecording, record, endRecording, hear, problem } = useGlobalRecorder(keys)
  const action = translate(row.label, { name })

  // Both forms of the add button carry data-add-shortcut. When one replaces the other,
  // useKeptFocus finds the new one by it; without the attribute the focus would go to the first
  // button of the row.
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
            onBlur={endRecording}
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
          <Notice key={problem.text} tone={problem.tone}>
            {problem.text}
          </Notice>
        </div>
      )}
    </div>
  )
}
