/** The page of models, under a word of warning while nobody could answer. */
import type { ReactNode } from 'react'
import { NeedsEngine } from '#renderer/connect/gate/NeedsEngine.tsx'
import { ModelsPage } from '#renderer/customize/models/ModelsPage.tsx'
import { connectedProviders, hasFailed, isKeyReplaceable } from '#renderer/customize/models/providers.ts'
import { routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { WarningIcon } from '#renderer/kit/icons/icons.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { SettingsPageHeader } from '#renderer/shell/pieces/settings/pageParts.tsx'
import styles from './models.module.css'

export function ModelsSettingsPage(): ReactNode {
  useLocale()
  const { visible, matches, host, api, ready } = useSettingsWindow()
  if (!visible('models')) return null
  // Among what a search has found, each page is named by the window.
  const titled = matches === null
  const content = (
    <>
      <Warning />
      <ModelsPage titled={titled} />
    </>
  )
  return (
    <div className={styles.page} data-setting="models">
      {HOST_CAN.thisComputer ? (
        <NeedsEngine
          {...{ host, api, ready }}
          heading={titled && <SettingsPageHeader title={translate('customize.models')} />}
          folderNotice={translate('settings.needs_folder')}
          elsewhereNotice={translate('settings.open_desktop')}
        >
          {content}
        </NeedsEngine>
      ) : (
        content
      )}
    </div>
  )
}

function Warning() {
  const { providers, reload } = useSettingsWindow()
  if (!providers) return null
  const connected = connectedProviders(providers.providers, providers.current)
  const failing = connected.find(hasFailed)
  if (connected.some((provider) => !hasFailed(provider))) return null

  const fix = () =>
    openConnect({
      ...(failing && { provider: routeIdOf(failing), replace: isKeyReplaceable(failing) }),
      onConnected: reload,
    })
  return (
    <div role="status" className={styles.warning} data-models-ready-warning="">
      <WarningIcon />
      <p>
        <strong>{translate('settings.models.summary_ready', { n: 0 })}</strong>
        {failing ? translate('settings.models.summary_attention', { n: connected.length }) : translate('models.none')}
      </p>
      <Button data-models-quick-fix="" onClick={fix}>
        {translate(failing ? 'models.fix_connection' : 'models.add')}
      </Button>
    </div>
  )
}
