import type { ReactNode } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { NetworkAllowDialog } from '#renderer/customize/plugins/review/NetworkAllowDialog.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** A download waits for the person to allow the host it comes from. */
export interface Approval {
  host: string
  retry(): void
}

interface NetworkApprovalProps {
  api: HostApi
  approval: Approval | null
  /** Nothing is asked any more. `problem`: why the host could not be allowed. */
  onEnd(problem: string | null): void
}

export const NetworkApproval = ({ api, approval, onEnd }: NetworkApprovalProps): ReactNode => (
  <NetworkAllowDialog
    api={api}
    host={approval?.host ?? null}
    onCancel={() => onEnd(null)}
    onAllowed={() => {
      onEnd(null)
      approval?.retry()
    }}
    onUnsupported={(host) => onEnd(translate('network.needs_approval', { host }))}
    onFailed={onEnd}
  />
)
