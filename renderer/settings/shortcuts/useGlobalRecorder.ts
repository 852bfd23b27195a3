/** Choosing the keys that ask the Vuzez from every program, and what stands in the way of those that were pressed. */
import { type KeyboardEvent, useState } from 'react'
import { acceleratorKeys } from '#core/keys/accelerators.ts'
import { chordBinding, formatKeyBinding } from '#core/keys/chords.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { checkShortcut } from '#renderer/shell/actions/shortcuts/edits.ts'
import { getShortcutOverrides, MAX_SHORTCUTS } from '#renderer/shell/actions/shortcuts/overrides.ts'
import type { GlobalKeys } from './useGlobalShortcut.ts'
import { chordOf, recordedKeys, refusals } from './useShortcutEdits.ts'

/**
 * Two sources of trouble meet here. `refusal` is local and holds the text for a press that failed
 * the check before anything was sent, while `keys.problem` is what came back from an attempt by
 * `keys.set`. Only the first is a finished text; the second is turned into one by `problemText`.
 */
export function useGlobalRecorder(keys: GlobalKeys) {
  const name = useApp(({ vuzez }) => vuzez.name)
  const [isRecording, setRecording] = useState(false)
  /** Why the keys weren't even tried. */
  const [refusal, setRefusal] = useState<string | null>(null)
  const shortcut = keys.prefs ? formatKeyBinding(acceleratorKeys(keys.prefs.accelerator), isMac) : ''

  function hear(event: KeyboardEvent) {
    const recorded = recordedKeys(event)
    // Null means that the press is incomplete or a repeat, so recording goes on.
    if (!recorded) return
    // Any complete press ends the recording, also one that is refused below; another try has to
    // begin with `record`.
    setRecording(false)
    if (recorded === 'cancel') return
    const chord = chordOf(recorded.accelerator)
    const check = checkShortcut('vuzez.ask', chord, isMac, getShortcutOverrides(), null)
    // Of the failed checks these two don't stop the keys: they still go to `keys.set`, and its
    // answer decides what is shown. The other reasons end as a refusal.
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
    const { problem, prefs } = keys
    // The order matters: a refusal hides whatever `keys` reports. After it, 'taken' has its own
    // text if the old keys aren't held either, and keys that aren't held without any problem give
    // the 'inactive' text, which is toned as a warning.
    if (refusal) return refusal
    if (problem === 'not_saved') return translate('settings.not_saved')
    if (problem === 'taken' && !prefs?.held) return translate('settings.vuzez_shortcut.both_taken', { shortcut })
    if (problem) return translate(`settings.vuzez_shortcut.${problem}`, { shortcut })
    return !prefs || prefs.held ? null : translate('settings.vuzez_shortcut.inactive', { shortcut })
  }
  const text = problemText()

  return {
    /** The keys as they are now. */
    shortcut,
    isRecording,
    record() {
      // `hear` never clears an old refusal, so without this it would still cover the result of the
      // next attempt.
      setRefusal(null)
      keys.dismiss()
      setRecording(true)
    },
    endRecording: () => setRecording(false),
    hear,
    problem: text && { text, tone: refusal || keys.problem ? ('error' as const) : ('warning' as const) },
  }
}
