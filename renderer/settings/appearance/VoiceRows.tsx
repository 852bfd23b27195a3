/** Live speech with the Vuzez: whether, with whose model, and the person's own key for it. */
import { type ReactNode, useState } from 'react'
import { LIVE_VOICE_DEFAULT_MODELS, LiveVoiceProvider, LiveVoiceWorkspaceId } from '#core/records/voice.ts'
import { SecretInput } from '#renderer/customize/connectors/settings/SecretInput.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { settingsKitStyles as styles } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { openVoiceLauncher } from '#renderer/shell/stores/voiceLauncher.ts'
import { VOICE_PROVIDER_NAMES } from '#renderer/shell/voice/history.ts'
import { type LiveVoice, useLiveVoice } from './useLiveVoice.ts'
import voice from './voice.module.css'

/**
 * One flat list over all providers, in their order. The picker's value is the model's name alone,
 * so a name has to belong to a single provider to be found again.
 */
const models = LiveVoiceProvider.options.flatMap((provider) =>
  LIVE_VOICE_DEFAULT_MODELS[provider].map((model) => ({ provider, model })),
)

/** Another person has settings of their own. */
export function VoiceRows(): ReactNode {
  const { account } = useSettingsWindow().host
  // A changed id or incarnation makes React build the rows anew, so neither the settings held by
  // the hook nor a half-typed key passes from one person to the next.
  return <Rows key={`${account.person?.id} ${account.incarnation}`} />
}

function Rows() {
  const { settings, problem, isBusy, run } = useLiveVoice()
  const label = translate('vuzez.voice.title')
  // The model and the key show once voice is on or a key is kept for any provider. Switched off
  // with keys for none, only the switch is left; switched off with one key, that key can still be
  // removed.
  const isShown = settings && (settings.enabled || Object.values(settings.keys).some(Boolean))
  // The control has three forms: the switch once there are settings, a button to ask again if
  // loading them failed, and a status while neither is known. A problem that comes later shows
  // below the switch, which stays.
  return (
    <>
      <SettingRow
        id="vuzez_voice"
        label={label}
        line={translate('vuzez.voice.setting')}
        extra={
          problem && (
            <p role="alert" className={styles.problem}>
              {translate(problem)}
            </p>
          )
        }
        control={
          settings ? (
            <Switch
              aria-label={label}
              checked={settings.enabled}
              disabled={isBusy}
              onCheckedChange={(enabled) => void run({ command: 'select', ...chosen(settings), enabled })}
            />
          ) : problem ? (
            <Button variant="ghost" loading={isBusy} onClick={() => void run({ command: 'get' })}>
              {translate('action.try_again')}
            </Button>
          ) : (
            <span role="status">{translate('settings.loading')}</span>
          )
        }
      />
      {isShown && (
        <>
          <SettingRow
            id="vuzez_voice_model"
            label={translate('routines.form.model')}
            control={
              <Select
                className={styles.value}
                label={translate('routines.form.model')}
                value={settings.model}
                disabled={isBusy}
                options={models.map(({ provider, model }) => ({
                  value: model,
                  label: `${VOICE_PROVIDER_NAMES[provider]} · ${model}`,
                }))}
                onValueChange={(model) => {
                  // The picker hands back a name only, so the provider is looked up with it.
                  // Choosing a model can thus change the provider, and with it the key that is
                  // asked for.
                  const next = models.find((one) => one.model === model)
                  // A 'select' carries the switch, the provider and the model together. Here the
                  // switch is repeated as it is; the switch, in turn, repeats the model.
                  if (next) void run({ command: 'select', enabled: settings.enabled, ...next })
                }}
              />
            }
          />
          <KeyRow
            key={`${settings.provider} ${settings.enabled} ${settings.workspace}`}
            {...{ settings, isBusy, run }}
          />
        </>
      )}
    </>
  )
}

/**
 * Takes only these two from the settings, so the keys and the workspace don't travel along with
 * the command.
 */
const chosen = ({ provider, model }: LiveVoice) => ({ provider, model })

type KeyRowProps = Pick<ReturnType<typeof useLiveVoice>, 'isBusy' | 'run'> & { settings: LiveVoice }

/**
 * Its parent gives it a key of provider, switch and workspace. When one of them changes, the row
 * starts afresh: a key typed for one provider isn't left in the field for another, and the
 * workspace field shows the stored one.
 */
function KeyRow({ settings, isBusy, run }: KeyRowProps) {
  const { provider, enabled } = settings
  const [key, setKey] = useState('')
  const [workspace, setWorkspace] = useState(settings.workspace ?? '')
  const name = { provider: VOICE_PROVIDER_NAMES[provider] }
  const hasKey = settings.keys[provider]
  const needsWorkspace = provider === 'alibaba'
  // The same trimmed, lower-case form is judged and sent, so ' Team-A ' counts as 'team-a'.
  const place = workspace.trim().toLowerCase()
  // Other providers have no workspace, so for them this is true whatever the state holds. For
  // 'alibaba' an empty place is expected to hold the form back, yet the field is marked invalid
  // only once something is typed.
  const isPlace = !needsWorkspace || LiveVoiceWorkspaceId.safeParse(place).success

  // A blank key, an unfit workspace or a command still running stops it here, and what was typed
  // stays in the field.
  function save() {
    const given = key.trim()
    if (!given || !isPlace || isBusy) return
    // Emptied before the command goes out, so the key doesn't stay in the field. If the command
    // fails, it has to be typed again.
    setKey('')
    // The workspace is added for 'alibaba' alone; spreading `false` adds nothing to the command
    // for the others.
    void run({ command: 'setKey', provider, key: given, ...(needsWorkspace && { workspace: place }) })
  }

  // Remove shows only when a key is kept for this provider, and the button that starts voice needs
  // the switch to be on as well. A kept key is never put into the field: the line says that it is
  // there, and a new one replaces it.
  return (
    <SettingRow
      id="vuzez_voice_key"
      label={translate('connect.key_label')}
      line={hasKey ? translate('vuzez.voice.key_saved') : translate('vuzez.voice.key_needed', name)}
      control={
        hasKey && (
          <Button variant="ghost" disabled={isBusy} onClick={() => void run({ command: 'clearKey', provider })}>
            {translate('action.remove')}
          </Button>
        )
      }
      below={
        <form
          className={voice.key}
          onSubmit={(event) => {
            // Otherwise the browser would submit the form itself and load the page anew.
            event.preventDefault()
            save()
          }}
        >
          {needsWorkspace && (
            <input
              className={fields.box}
              value={workspace}
              maxLength={63}
              placeholder={translate('vuzez.voice.workspace')}
              aria-label={translate('vuzez.voice.workspace')}
              aria-invalid={(place !== '' && !isPlace) || undefined}
              onChange={({ currentTarget }) => setWorkspace(currentTarget.value)}
            />
          )}
          <SecretInput
            value={key}
            onValueChange={setKey}
            minLength={8}
            maxLength={2048}
            placeholder={translate('cloud_key.title', name)}
            aria-label={translate('cloud_key.title', name)}
          />
          <Button type="submit" disabled={isBusy || key.trim() === '' || !isPlace}>
            {translate(hasKey ? 'settings.replace_key' : 'editor.save')}
          </Button>
          {hasKey && enabled && (
            <Button onClick={openVoiceLauncher} data-vuzez-voice-open="">
              {translate('vuzez.voice.start')}
            </Button>
          )}
        </form>
      }
    />
  )
}
