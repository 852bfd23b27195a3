/** Asks whether plugins and skills may be downloaded from a host. Where the Engine can't be told, the terminal has to. */
import { type ReactNode, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { allowNetworkHost } from '#renderer/apps/plugins/requests.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'

interface NetworkAllowDialogProps {
  api: HostApi
  /** Null while nothing is asked. */
  host: string | null
  /**
   * Not called through the dialog's own closing while a request is under way.
   */
  onCancel(): void
  onAllowed(host: string): void
  /** Only the terminal can allow it. */
  onUnsupported(host: string): void
  onFailed(problem: string): void
}

/** Since 0.10.5. One that doesn't say is asked. */
export function networkAllowSupported(version: string | null | undefined): boolean {
  // No version, or a blank one, counts as supported: the request itself then shows whether the
  // Engine knows it.
  if (!version?.trim()) return true
  const found = /^v?(\d+)\.(\d+)\.(\d+)/.exec(version.trim())
  // A version that is given but doesn't begin with three numbers, such as '0.11', counts as
  // unsupported.
  if (!found) return false
  const [major = 0, minor = 0, patch = 0] = found.slice(1).map(Number)
  // 0.10.5 and 0.11.0 pass, 0.10.4 and 0.9.12 don't, and 1.0.0 passes by its major number alone.
  // What follows the third number is ignored.
  return major > 0 || minor > 10 || (minor === 10 && patch >= 5)
}

export function NetworkAllowDialog(props: NetworkAllowDialogProps): ReactNode {
  const { api, host, onCancel, onAllowed, onUnsupported, onFailed } = props
  const version = useHost(({ state }) => state.engine.version)
  // Set once the Engine has answered that it doesn't know the request. It is never set back, so
  // later hosts get the terminal form at once for as long as this component stays mounted.
  const [isUnknown, setUnknown] = useState(false)
  const [isBusy, setBusy] = useState(false)
  // A ref beside the state, since `isBusy` only changes with the next render and two quick clicks
  // could both get past it.
  const isAsking = useRef(false)
  // Stands below the hooks, which must run in the same order whether or not a host is asked about.
  if (host === null) return null
  if (isUnknown || !networkAllowSupported(version)) return <TerminalForm host={host} onClose={onCancel} />

  // `wanted` keeps the host that was on the button, so the callbacks name that one even if the
  // prop has changed during the wait.
  async function allow(wanted: string) {
    if (isAsking.current) return
    isAsking.current = true
    setBusy(true)
    const { ok, unsupported, problem } = await allowNetworkHost(api, wanted)
    isAsking.current = false
    setBusy(false)
    if (ok) return onAllowed(wanted)
    if (!unsupported) return onFailed(problem ?? translate('network.allow_failed', { host: wanted }))
    // Switches this dialog to the terminal form, and only then tells the caller, who needn't open
    // anything else.
    setUnknown(true)
    onUnsupported(wanted)
  }

  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || isBusy || onCancel()}
      title={translate('network.allow_title')}
      description={translate('network.allow_body', { host })}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button variant="ghost" disabled={isBusy} onClick={onCancel}>
            {translate('action.cancel')}
          </Button>
          <Button variant="primary" loading={isBusy} onClick={() => void allow(host)}>
            {translate('network.allow_confirm', { host })}
          </Button>
        </>
      }
    />
  )
}

/**
 * Sends nothing itself: it shows the command for the person to copy and run, and both ways of
 * closing it count as cancelling.
 */
function TerminalForm({ host, onClose }: { host: string; onClose(): void }) {
  const command = `/network allow ${host}`
  const { copied, copy } = useCopied(command)
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || onClose()}
      title={translate('network.allow_terminal_title')}
      description={translate('network.needs_approval', { host })}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button variant="ghost" onClick={onClose}>
            {translate('action.close')}
          </Button>
          <Button variant="primary" onClick={copy}>
            {translate(copied ? 'action.copied' : 'network.allow_copy_command')}
          </Button>
        </>
      }
    >
      <code>{command}</code>
    </ModalDialog>
  )
}
