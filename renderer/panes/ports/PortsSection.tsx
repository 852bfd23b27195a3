/** The programs of this folder that wait on a port, each with a way to its page. */
import { type ReactNode, useEffect, useEffectEvent, useId } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { PortListener } from '#core/records/terminals.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import {
  joined,
  listenerPlaceLabel,
  listenerReachText,
  listenerTitle,
  portsAmbiguousText,
  urlMatchesListener,
} from './listener.ts'
import styles from './ports.module.css'
import { usePorts } from './usePorts.ts'

interface PortsSectionProps {
  /** Of the page that the person sees. */
  activeUrl?: string | null
  onOpen(url: string): void
  /** From now on a program waits where that page comes from. */
  onServed?(): void
}

/**
 * A host without ports shows nothing. The check sits outside Ports so that its hooks run only with
 * a real api.
 */
export function PortsSection(props: PortsSectionProps): ReactNode {
  const ports = useHost(({ api }) => api.ports)
  return ports && <Ports {...props} ports={ports} />
}

interface PortsProps extends PortsSectionProps {
  ports: NonNullable<HostApi['ports']>
}

function Ports({ ports, activeUrl = null, onOpen, onServed }: PortsProps) {
  useLocale()
  const heading = useId()
  const { answer, open } = usePorts(ports, onOpen)
  // Before the first answer this is empty, and so the section is absent rather than shown as
  // loading.
  const listeners = answer?.kind === 'listening' ? answer.listeners : []
  const isUnknown = answer?.kind === 'unavailable'
  const isServed = listeners.some((listener) => urlMatchesListener(activeUrl, listener))
  // Reads the latest onServed without making it a reason to run the effect: a parent that passes a
  // new function on each drawing causes no extra call.
  const tellServed = useEffectEvent(() => onServed?.())
  // Tells when the page's program turns up, also if it is there from the first drawing. If it
  // drops out of the list and comes back later, this tells again.
  useEffect(() => {
    if (isServed) tellServed()
  }, [isServed])
  // An answer of unavailable is said in words; an empty list leaves no heading behind.
  if (!isUnknown && listeners.length === 0) return null
  return (
    <section aria-labelledby={heading} data-overview-section="ports" className={styles.section}>
      <h3 id={heading}>{translate('ports.title')}</h3>
      {isUnknown ? (
        <p role="status">{translate('ports.unavailable')}</p>
      ) : (
        <div className={styles.chips}>
          {listeners.map((listener) => (
            <PortChip
              key={`${listener.pid} ${listener.port}`}
              listener={listener}
              isActive={urlMatchesListener(activeUrl, listener)}
              onOpen={() => void open(listener)}
            />
          ))}
        </div>
      )}
    </section>
  )
}

interface PortChipProps {
  listener: PortListener
  isActive: boolean
  onOpen(): unknown
}

/**
 * Draws one program. The label for screen readers names the process and adds place and warning,
 * while the chip itself stays short: the port, the name, then where it can be reached.
 */
function PortChip({ listener, isActive, onOpen }: PortChipProps) {
  const { port, pid, name, ambiguous } = listener
  const reach = listenerReachText(listener)
  const place = listenerPlaceLabel(listener)
  // A program without a name is read out as "?", so the sentence has no gap.
  const label = translate('ports.open', { port, name: name || '?', pid, host: reach })
  return (
    <Chip
      tone={isActive ? 'accent' : 'neutral'}
      aria-pressed={isActive}
      aria-label={joined(label, place, ambiguous ? portsAmbiguousText() : '')}
      title={listenerTitle(listener, reach)}
      data-port={port}
      className={styles.port}
      onClick={onOpen}
    >
      <i className={styles.dot} />
      <b>:{port}</b>
      <span>{name}</span>
      <small className="cut">{joined(reach, place)}</small>
      {ambiguous && <small>⚠ {portsAmbiguousText()}</small>}
    </Chip>
  )
}
