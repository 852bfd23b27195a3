/** Whose plugins and connectors the place shows: those of this computer, or those that the person's account holds. */
import { type ReactNode, useEffect } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import {
  focusConnector,
  selectPlugin,
  useAskConnect,
  useConnectorFocus,
  usePluginSelection,
  useSetupsImportRequest,
} from '#renderer/foundation/state/shared/customize.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { setCustomizeScopeAccount, useCustomizeOverlay } from '#renderer/shell/stores/customize.ts'
import styles from './place.module.css'

export type CustomizeScope = 'local' | 'account'

const usePerson = () => useHost(({ state }) => (HOST_CAN.platform ? (state.account.person?.id ?? null) : null))

/** The account whose pages are shown; null for this computer. Where there is none, an account is all that one has. */
export function useScopeAccount(): string | null {
  const person = usePerson()
  const chosen = useCustomizeOverlay(({ scopeAccountId }) => scopeAccountId)
  return !HOST_CAN.thisComputer || chosen === person ? person : null
}

/** Back to this computer when somebody else is there, and when something of this computer is asked for. */
export function useScopeUpkeep(): void {
  const person = usePerson()
  const chosen = useCustomizeOverlay(({ scopeAccountId }) => scopeAccountId)
  useEffect(() => {
    if (chosen !== null && chosen !== person) setCustomizeScopeAccount(null)
  }, [chosen, person])

  const { focus } = useConnectorFocus()
  const { selected, browse } = usePluginSelection()
  const asked = useAskConnect()
  const imports = useSetupsImportRequest()
  useEffect(() => {
    if (asked || imports || focus || selected || browse) setCustomizeScopeAccount(null)
  }, [asked, imports, focus, selected, browse])
}

export function ScopeSwitch(): ReactNode {
  const person = usePerson()
  const scope: CustomizeScope = useScopeAccount() ? 'account' : 'local'
  if (!HOST_CAN.thisComputer || !person) return null
  function show(next: CustomizeScope) {
    // Whatever is opened from elsewhere now is asked for anew.
    focusConnector(null)
    selectPlugin(null)
    setCustomizeScopeAccount(next === 'account' ? person : null)
  }
  return (
    <div className={styles.scope}>
      <SegmentedControl
        aria-label={translate('customize.scope')}
        value={scope}
        onValueChange={show}
        options={[
          { value: 'local', label: translate('settings.row.this_computer') },
          { value: 'account', label: translate('settings.page.account') },
        ]}
      />
    </div>
  )
}
