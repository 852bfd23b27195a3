/** How the agent is kept in its place on this computer, and how far it reaches in this folder. Another folder is another one. */
import { type ReactNode, useRef, useState } from 'react'
import { emptySandboxOverlay, SANDBOX_OVERLAY_PATH } from '#core/sandbox/overlay.ts'
import { parsePosture } from '#renderer/foundation/permissions/words.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { schemaRowValue, useSchemaRow } from '#renderer/settings/schemaRows/schema.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { settingsKitStyles as styles, SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { useFocusReload } from '#renderer/shell/pieces/usage/useFocusReload.ts'
import { DenyGlobsRow } from './DenyGlobsRow.tsx'
import { isolationState, isolationWords, type Platform, platformOf, readIsolation } from './isolation.ts'
import { useSandboxFile } from './useSandboxFile.ts'

/**
 * In the order the picker shows them. An overlay can also extend "off", which is not offered here.
 */
const PROFILES = ['workspace', 'read-only', 'strict'] as const

/**
 * The platform comes from the browser unless a caller hands one in. It decides the wording and
 * whether the network can be cut off.
 */
export function SandboxSection({ platform = platformOf(navigator.platform) }: { platform?: Platform }): ReactNode {
  const { api, host } = useSettingsWindow()
  // Null while the posture can't be told, which makes the state "unknown" below.
  const posture = parsePosture(schemaRowValue(useSchemaRow('permission_posture')))
  // Asked again when the Engine's version or commit changes, since another build may isolate
  // differently or start to obey the overlay.
  const { load, reload } = useFocusReload(() => readIsolation(api), [api, host.engine.version, host.engine.commit])
  // All rows below share this one instance, so their changes queue up behind each other. Each row
  // spreads the current overlay and replaces one rule, which keeps the other rules in the file.
  const file = useSandboxFile()

  // Still loading and failed both become null here; only the first row tells them apart, with its
  // button to try again.
  const isolation = load.kind === 'ready' ? load : null
  const state = isolationState(posture, isolation, platform)
  const words = isolationWords(state, platform)
  // While nothing is known this is true, so the "unsupported" note doesn't flash up during
  // loading. Nothing is unlocked by that: without an answer the state is never "configured".
  const isAdjustable = isolation?.isAdjustable !== false
  // Both are needed: an Engine that obeys the file, and commands that are really isolated. With
  // full access, for example, the state is "bypassed" and the overlay has no effect, however new
  // the Engine is.
  const isEnforced = isAdjustable && state === 'configured'
  // Even where the rules count, they can't be changed until the file was read and understood; a
  // save would replace rules nobody has seen.
  const isLocked = !isEnforced || !file.isOpen
  // An Engine that ignores the file is the stronger reason, so it comes before the note of the
  // state.
  const noteKey = isAdjustable ? words.note : 'settings.sandbox.overlay.unsupported'
  // Null exactly when isEnforced is true, so the rows can use it with ?? to fall back to their
  // usual line.
  const note = noteKey && translate(noteKey)

  // Already holds a change that is still being written, so the controls follow a click at once.
  const { overlay } = file
  const isOff = overlay.extends === 'off'
  // "off" and a missing value both show as "workspace". For "off" the hint under the picker says
  // that it is ignored, and the file keeps the word until a profile is picked.
  const profile = PROFILES.find((name) => name === overlay.extends) ?? 'workspace'
  // Text keys have an underscore where the profile has a hyphen: "read-only" leads to
  // settings.sandbox.profile.read_only.
  const profileKey = (name: (typeof PROFILES)[number]) =>
    `settings.sandbox.profile.${name === 'read-only' ? 'read_only' : name}` as const
  // Elsewhere the switch stays off and disabled, even if the file has restrict_network = true; the
  // rule itself is kept when another row saves.
  const canCutOff = platform === 'linux'

  return (
    <SettingsSection title={translate('sandbox.section.title')}>
      <SettingRow
        // A search for all of this leads here.
        id="sandbox"
        label={translate(`sandbox.os.${platform}.label`)}
        line={translate(words.system)}
        extra={
          <>
            {platform === 'windows' && (
              <p className={styles.hint}>{translate('settings.sandbox.windows.process_containment')}</p>
            )}
            {load.kind === 'failed' && (
              <Button variant="ghost" onClick={() => void reload()}>
                {translate('action.try_again')}
              </Button>
            )}
          </>
        }
        control={
          <Chip tone={isEnforced ? 'accent' : 'muted'} data-sandbox-state={state} data-sandbox-platform={platform}>
            {translate(`sandbox.state.${state}`)}
          </Chip>
        }
      />
      <SettingRow
        id="sandbox_credentials"
        label={translate('sandbox.credentials.label')}
        line={translate(words.credentialsLine)}
        control={<Chip tone={state === 'configured' ? 'neutral' : 'muted'}>{translate(words.credentials)}</Chip>}
      />
      <SettingRow
        id="sandbox_profile"
        label={translate('settings.sandbox.profile.label')}
        line={translate('settings.sandbox.profile.line')}
        unavailable={!isEnforced}
        extra={
          <p className={styles.hint}>
            {note ?? translate(isOff ? 'settings.sandbox.overlay.off_ignored' : `${profileKey(profile)}.detail`)}
          </p>
        }
        control={
          <Select
            className={styles.value}
            label={translate('settings.sandbox.profile.label')}
            value={profile}
            disabled={isLocked}
            options={PROFILES.map((value) => ({
              value,
              label: translate(profileKey(value)),
              detail: translate(`${profileKey(value)}.detail`),
            }))}
            onValueChange={(value) => void file.save({ ...overlay, extends: PROFILES.find((name) => name === value) })}
          />
        }
      />
      <SettingRow
        id="sandbox_network_isolation"
        label={translate('settings.sandbox.network.label')}
        line={
          canCutOff
            ? (note ?? translate('settings.sandbox.network.linux_tighten_line'))
            : translate(`settings.sandbox.network.${platform === 'windows' ? 'windows' : 'unavailable'}_line`)
        }
        unavailable={!canCutOff || !isEnforced}
        control={
          <Switch
            aria-label={translate('settings.sandbox.network.label')}
            checked={canCutOff && isEnforced && overlay.restrict_network === true}
            disabled={!canCutOff || isLocked}
            onCheckedChange={(isCut) => void file.save({ ...overlay, restrict_network: isCut })}
          />
        }
      />
      <DenyGlobsRow
        deny={overlay.deny}
        isEnforced={isEnforced}
        isLocked={isLocked}
        note={note}
        problem={file.problem}
        onChange={(deny) => void file.save({ ...overlay, deny })}
      />
      {host.workspace && (
        <SettingRow
          id="sandbox_overlay_file"
          label={<code>{SANDBOX_OVERLAY_PATH}</code>}
          line={translate('settings.sandbox.file.line')}
          control={
            <>
              {file.problem !== null && (
                <Button variant="ghost" onClick={() => void file.retry()}>
                  {translate('action.try_again')}
                </Button>
              )}
              {isEnforced && (
                <ResetFile isDisabled={!file.isReplaceable} onReset={() => void file.save(emptySandboxOverlay)} />
              )}
            </>
          }
        />
      )}
    </SettingsSection>
  )
}

/**
 * Asks before the whole file is replaced by an empty overlay. It is also the way out of a file
 * that can't be parsed, so it depends on isReplaceable and not on isLocked.
 */
function ResetFile({ isDisabled, onReset }: { isDisabled: boolean; onReset(): void }) {
  const [isAsking, setAsking] = useState(false)
  // Gets the first focus in the dialog, so that a hasty Enter cancels rather than resets.
  const cancel = useRef<HTMLButtonElement>(null)
  const reset = translate('settings.sandbox.file.reset')
  return (
    <>
      <Button variant="ghost" disabled={isDisabled} onClick={() => setAsking(true)}>
        {reset}
      </Button>
      <ModalDialog
        open={isAsking}
        onOpenChange={setAsking}
        title={translate('settings.sandbox.file.reset_title')}
        description={translate('settings.sandbox.file.reset_body')}
        closeLabel={translate('action.close')}
        initialFocus={cancel}
        actions={
          <>
            <Button ref={cancel} onClick={() => setAsking(false)}>
              {translate('action.cancel')}
            </Button>
            <Button
              variant="danger"
              onClick={() => {
                // Closes without waiting for the write; if that is refused, the problem shows in
                // the section behind the dialog.
                setAsking(false)
                onReset()
              }}
            >
              {reset}
            </Button>
          </>
        }
      />
    </>
  )
}
