/*
 * A plugin is installed here from a source the person types or a folder they pick. Installing
 * leaves it turned off; unless the caller wants just that, turning it on follows at once and its
 * result goes to the caller. If the download's host isn't allowed yet, NetworkApproval asks about
 * it and runs the same installation again. The requests can outlast the dialog, so after each wait
 * the code asks whether it is still here, and tells the end in a toast if it isn't.
 */
import { type FormEvent, type ReactNode, useId, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { notifyPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { type PluginFlowResult, turnOnPlugin } from '#renderer/apps/plugins/flows.ts'
import { installPlugin } from '#renderer/apps/plugins/requests.ts'
import { installedContentHash, installedPluginName, installOutcome } from '#renderer/apps/records/plugins.ts'
import { sayEnd } from '#renderer/customize/plugins/review/sayEnd.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { readableId } from '#renderer/foundation/texts/names.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { FolderIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { reportNotice } from '#renderer/shell/stores/notices.ts'
import styles from './form.module.css'
import { type Approval, NetworkApproval } from './NetworkApproval.tsx'

interface InstallFromSourceDialogProps {
  api: HostApi
  /** It is only put there, and nobody is asked about it yet. */
  turnedOff?: boolean
  onClose(): void
  /**
   * The plugin is installed and turning it on was tried; the result says how that ended. With
   * turnedOff, onInstalledOff is called instead.
   */
  onInstalled(plugin: string, result: PluginFlowResult, outcome: string | null): void
  onInstalledOff(plugin: string): void
}

export function InstallFromSourceDialog(props: InstallFromSourceDialogProps): ReactNode {
  const { api, turnedOff = false, onClose, onInstalled, onInstalledOff } = props
  // Ties the submit button to the form by id, since the button sits among the dialog's actions,
  // outside the form element.
  const form = useId()
  const field = useRef<HTMLInputElement>(null)
  const [source, setSource] = useState('')
  // While this is set, the dialog ignores requests to close, the field is read-only, and the
  // buttons for leaving and for picking a folder are disabled.
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  // While this is set, this dialog ignores requests to close as well, so dismissing the question
  // about the host doesn't take the form along.
  const [approval, setApproval] = useState<Approval | null>(null)
  const isHere = useIsHere()
  const toasts = useToastManager()

  // A problem belongs to the text it was reported for, so any edit takes it away.
  function change(text: string) {
    setSource(text)
    setProblem(null)
  }

  async function pickFolder() {
    // A picker that fails counts as nothing picked, and the field keeps its text.
    const folder = await api.pickFolder().catch(() => null)
    if (folder && isHere()) change(folder)
  }

  async function install() {
    const wanted = source.trim()
    // Enter, the button and the retry after an approval all come through here, so the check for a
    // running installation and a blank source stands here and not just at the button.
    if (isBusy || !wanted) return
    setBusy(true)
    setProblem(null)
    const answer = await installPlugin(api, wanted)
    // Null covers both a refused installation and an answer from which no plugin name can be read.
    // From here on, no name means failure.
    const name = answer.ok ? installedPluginName(answer.body) : null
    // Comes before the check for the dialog, because the plugin is there now whether or not
    // anybody is still looking.
    if (name) notifyPluginsChanged()
    if (!isHere()) {
      // Turning on hasn't been tried yet and won't be without the dialog, so the message says that
      // the plugin is installed and off.
      if (name) toasts.add({ title: translateLive('plugins.installed_off', { name: readableId(name) }) })
      else reportNotice(toasts, answer.problem ?? translate('plugins.not_done'), answer.refused)
      return
    }
    if (!name) {
      // Busy ends on failure only. After a success it stays set, so nothing can be sent again
      // before the caller closes the dialog.
      setBusy(false)
      // The retry calls the install of the render it was made in, where isBusy is still false and
      // source is still the refused text. That is why it passes the check at the top and asks for
      // the same source.
      if (answer.approvalHost) setApproval({ host: answer.approvalHost, retry: () => void install() })
      else setProblem(answer.problem ?? translate('plugins.not_done'))
      return
    }
    if (turnedOff) return onInstalledOff(name)
    const result = await turnOnPlugin(api, name, installedContentHash(answer.body))
    // Turning on may take a while too, so presence is checked a second time. Without the dialog,
    // the result of the flow is told by sayEnd.
    if (isHere()) onInstalled(name, result, installOutcome(answer.body))
    else sayEnd(toasts, name, result, true)
  }

  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || isBusy || approval || onClose()}
      title={translate('plugins.from_source.title')}
      description={translate('plugins.from_source.line')}
      closeLabel={translate('action.close')}
      initialFocus={field}
      actions={
        <>
          <Button variant="ghost" disabled={isBusy} onClick={onClose}>
            {translate('plugins.not_now')}
          </Button>
          <Button variant="primary" type="submit" form={form} loading={isBusy} disabled={!source.trim()}>
            {translate(turnedOff ? 'plugins.install_off' : 'plugins.install')}
          </Button>
        </>
      }
    >
      <form
        id={form}
        className={styles.form}
        onSubmit={(event: FormEvent) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          void install()
        }}
      >
        <TextField
          ref={field}
          mono
          label={translate('plugins.from_source.label')}
          placeholder={translate('plugins.source_placeholder')}
          autoComplete="off"
          spellCheck={false}
          readOnly={isBusy}
          value={source}
          onValueChange={change}
        />
        {HOST_CAN.folders && (
          <Button icon={<FolderIcon />} disabled={isBusy} onClick={() => void pickFolder()}>
            {translate('action.choose_folder')}
          </Button>
        )}
        {!turnedOff && <p>{translate('plugins.installs_off')}</p>}
        {problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
      </form>
      <NetworkApproval
        api={api}
        approval={approval}
        onEnd={(why) => {
          // A cancelled or granted question ends with null, which also clears an old problem. When
          // granted, this runs before the retry.
          setApproval(null)
          setProblem(why)
        }}
      />
    </ModalDialog>
  )
}
