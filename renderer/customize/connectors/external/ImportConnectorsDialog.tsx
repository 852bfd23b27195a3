/*
 * Puts two ways of importing connectors into one dialog: what other programs have set up, and the
 * portable import below it. A host that offers `externalSetups` gets the full panel, any other
 * gets the Engine's own list. The dialog keeps no import state and passes `onChanged` on to
 * whichever parts are shown.
 */
import { type ReactNode, useRef } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { PortableImportPanel } from '#renderer/customize/connectors/portable/PortableImportPanel.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SheetDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { EngineImports } from './EngineImports.tsx'
import { ExternalSetupsPanel } from './ExternalSetupsPanel.tsx'
import styles from './import.module.css'

interface ImportConnectorsDialogProps {
  api: HostApi
  onClose(): void
  onChanged(): void
  onOpen(name: string): void
}

export function ImportConnectorsDialog({ api, onClose, onChanged, onOpen }: ImportConnectorsDialogProps): ReactNode {
  useLocale()
  // Filled only when `ExternalSetupsPanel` is shown, as `EngineImports` takes no ref. Otherwise it
  // stays null and the focus goes to the `paste` field when the dialog opens.
  const choose = useRef<HTMLButtonElement>(null)
  const paste = useRef<HTMLTextAreaElement>(null)
  return (
    <SheetDialog
      open
      onOpenChange={(open) => open || onClose()}
      title={translate('connectors.import.title')}
      description={translate('connectors.import.line')}
      closeLabel={translate('action.close')}
      initialFocus={() => choose.current ?? paste.current}
      actions={<Button onClick={onClose}>{translate('action.close')}</Button>}
    >
      <div className={styles.import}>
        {api.externalSetups === undefined ? (
          <EngineImports {...{ api, onChanged }} />
        ) : (
          <ExternalSetupsPanel ref={choose} {...{ api, onChanged, onOpen }} />
        )}
        <PortableImportPanel ref={paste} {...{ api, onChanged }} />
      </div>
    </SheetDialog>
  )
}
