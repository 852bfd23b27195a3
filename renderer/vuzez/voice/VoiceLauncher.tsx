/** Asks before a call who may hear the person, and then steps aside: a call locks nothing. */
import { type ReactNode, useEffect, useState } from 'react'
import type { LiveVoiceSettingsView } from '#core/records/voice.ts'
import { closeSettings, currentRoute, openSettings } from '#renderer/foundation/routes/navigation.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { focusComposerOrMain } from '#renderer/shell/stores/focus.ts'
import { closeVoiceLauncher } from '#renderer/shell/stores/voiceLauncher.ts'
import { VOICE_PROVIDER_NAMES } from '#renderer/shell/voice/history.ts'
import { useVoiceTarget } from '#renderer/shell/voice/target.ts'
import { VoiceCallPanel } from './VoiceCallPanel.tsx'
import styles from './voice.module.css'

type Settings = Extract<LiveVoiceSettingsView, { ok: true }>['settings']

/**
 * Three stages follow each other: the settings are read, the person confirms in the dialog, and
 * VoiceCallPanel takes the dialog's place with the provider and model from those settings.
 */
export function VoiceLauncher(): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  // One string for person, incarnation and workspace lets a plain comparison notice a change in
  // any of them; a fresh array would differ from the last one even with equal contents.
  const owner = useHost(({ state: { account, workspace } }) =>
    JSON.stringify([account.person?.id ?? null, account.incarnation ?? null, workspace]),
  )
  // Keeps the owner from the first draw and has no setter, as the mark against which isElsewhere
  // is measured.
  const [first] = useState(owner)
  const [settings, setSettings] = useState<Settings | null>(null)
  const [hasBegun, setBegun] = useState(false)
  const { target, finish } = useVoiceTarget()
  const isElsewhere = owner !== first

  useEffect(() => {
    let isGone = false
    async function read() {
      // A host without this method gives undefined and a rejected request gives null; both lead to
      // the settings page below.
      const view = await api.liveVoiceSettings?.({ command: 'get' }).catch(() => null)
      if (isGone) return
      // The key must belong to the chosen provider: with openai chosen and a key for google alone,
      // the person is sent to the settings instead.
      if (view?.ok && view.settings.enabled && view.settings.keys[view.settings.provider]) {
        // Beneath them nobody could mute or end the call.
        if (currentRoute().kind === 'settings') closeSettings()
        return setSettings(view.settings)
      }
      closeVoiceLauncher()
      openSettings({ page: 'appearance', row: 'vuzez_voice' })
    }
    void read()
    return () => {
      isGone = true
    }
  }, [api])
  useEffect(() => {
    // Before the call there is nothing to keep, so the question just closes. Once it has begun,
    // the panel learns of the change through isElsewhere and ends the call itself.
    if (isElsewhere && !hasBegun) closeVoiceLauncher()
  }, [isElsewhere, hasBegun])

  if (settings && hasBegun) {
    return (
      <VoiceCallPanel
        provider={settings.provider}
        model={settings.model}
        target={target}
        isElsewhere={isElsewhere}
        onClose={() => {
          // A plain close moves the focus back to the page, while going on in text calls the
          // target's finish instead.
          closeVoiceLauncher()
          focusComposerOrMain()
        }}
        onContinue={() => {
          closeVoiceLauncher()
          finish()
        }}
      />
    )
  }
  // Until the settings are there the dialog says it is loading and its button is disabled, so
  // nobody agrees before the provider is named. The transcript notice appears only with a target,
  // matching the panel, which records nothing without one.
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || closeVoiceLauncher()}
      title={translate('vuzez.voice.title')}
      closeLabel={translate('action.close')}
      description={
        settings
          ? translate('vuzez.voice.disclosure', { provider: VOICE_PROVIDER_NAMES[settings.provider] })
          : translate('settings.loading')
      }
      actions={
        <>
          <span className={styles.model}>{settings?.model}</span>
          <Button variant="primary" disabled={!settings} onClick={() => setBegun(true)} data-vuzez-voice-start="">
            {translate('vuzez.voice.start')}
          </Button>
        </>
      }
    >
      {target && <Notice>{translate('vuzez.call.transcript_notice')}</Notice>}
    </ModalDialog>
  )
}
