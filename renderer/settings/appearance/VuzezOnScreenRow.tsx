/** The small window on the desktop: whether it is there, and by which keys one asks from any app. */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { useGlobalRecorder } from '#renderer/settings/shortcuts/useGlobalRecorder.ts'
import { useGlobalShortcut } from '#renderer/settings/shortcuts/useGlobalShortcut.ts'
import { settingsKitStyles as styles } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'

export function VuzezOnScreenRow(): ReactNode {
  const keys = useGlobalShortcut()
  // The recorder gets the same `keys` that the switch and the reset use, so all of them work on
  // one shortcut. It is called before the early return, as hooks have to run on every draw.
  const { shortcut, isRecording, record, endRecording, hear, problem } = useGlobalRecorder(keys)
  // Null means that it isn't known whether the window is shown. Then the row is left out if
  // hasNone is set, and otherwise a placeholder holds its place. Below this, isShown can go
  // straight to the switch.
  if (keys.isShown === null) {
    return keys.hasNone ? null : (
      <div role="status" aria-busy aria-label={translate('settings.loading')}>
        <Skeleton height={60} delay={0} />
      </div>
    )
  }
  const label = translate('settings.row.vuzez_on_screen')
  const keysLabel = translate('settings.row.vuzez_shortcut')
  // The keys can be changed only when there are prefs; the switch is there regardless. One button
  // both starts and ends recording: key presses reach `hear` only while it records, and losing
  // focus ends it, so that it doesn't go on listening unseen. Its label names the shortcut even
  // while '…' shows, and a reset sets null.
  return (
    <SettingRow
      id="vuzez_on_screen"
      label={label}
      line={translate(isRecording ? 'settings.vuzez_shortcut.listening' : 'settings.row.vuzez_on_screen.line')}
      extra={
        problem && (
          <p role="alert" className={styles.problem}>
            {problem.text}
          </p>
        )
      }
      control={
        <>
          {keys.prefs && keys.isChanged && (
            <Button variant="ghost" data-size="compact" onClick={() => void keys.set(null)}>
              {translate('settings.reset')}
            </Button>
          )}
          {keys.prefs && (
            <Button
              data-size="compact"
              title={keysLabel}
              aria-label={translate('common.pair', { a: keysLabel, b: shortcut })}
              aria-pressed={isRecording}
              onClick={isRecording ? endRecording : record}
              onKeyDown={(event) => isRecording && hear(event)}
              onBlur={endRecording}
            >
              {isRecording ? '…' : shortcut}
            </Button>
          )}
          <Switch aria-label={label} checked={keys.isShown} onCheckedChange={(shown) => void keys.show(shown)} />
        </>
      }
    />
  )
}
