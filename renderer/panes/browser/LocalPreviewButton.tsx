/** Under the agent's changes: the page of a web server that runs in the folder. */
import type { ReactNode } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { PortListener, PortsAnswer } from '#core/records/terminals.ts'
import { useHost, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { GlobeIcon } from '#renderer/kit/icons/icons.ts'
import { joined, listenerTitle, portsAmbiguousText } from '#renderer/panes/ports/listener.ts'
import { usePorts } from '#renderer/panes/ports/usePorts.ts'
import { openInSideBrowser } from '#renderer/shell/stores/workPane.ts'

/**
 * Matches the whole host name, so `localhost.example.com` doesn't pass. The brackets are needed
 * because `hostname` keeps them for IPv6.
 */
const previewHost = /^(?:localhost|127\.0\.0\.1|\[::1\])$/i

/**
 * The first listener on plain HTTP at a loopback name wins, in the order of the answer. Any other
 * kind of answer, or none yet, gives null.
 */
export function pickLocalPreviewListener(answer: PortsAnswer | null): { listener: PortListener; label: string } | null {
  if (answer?.kind !== 'listening') return null
  for (const listener of answer.listeners) {
    // Gives null for an address that doesn't parse, where the constructor would throw and end the
    // search.
    const url = URL.parse(listener.url)
    if (url?.protocol !== 'http:' || !previewHost.test(url.hostname)) continue
    return { listener, label: `${url.hostname}:${url.port || 80}` }
  }
  return null
}

/**
 * `Preview` is a component of its own so that `usePorts` runs only while this is active and the
 * host has ports.
 */
export function LocalPreviewButton({ active }: { active: boolean }): ReactNode {
  const ports = useHost(({ api }) => api.ports)
  return active && ports && <Preview ports={ports} />
}

function Preview({ ports }: { ports: NonNullable<HostApi['ports']> }) {
  const openPane = useOpenPane()
  const { answer, open } = usePorts(ports, (url) => openInSideBrowser(openPane, url))
  // Worked out on each render, so the button follows the latest answer and goes when no listener
  // fits.
  const found = pickLocalPreviewListener(answer)
  if (!found) return null
  const { listener, label } = found
  return (
    <Button
      icon={<GlobeIcon size={14} />}
      title={listenerTitle(listener)}
      aria-label={joined(translate('preview.open', { url: label }), listener.ambiguous ? portsAmbiguousText() : '')}
      data-preview-ambiguous={listener.ambiguous ? '' : undefined}
      data-turn-preview={listener.port}
      onClick={() => void open(listener)}
    >
      {label}
    </Button>
  )
}
