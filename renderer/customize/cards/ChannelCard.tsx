/** A service over which the agent writes to people. */
import { type ReactNode, useState } from 'react'
import { notifyConnectorsChanged } from '#renderer/apps/connectors/changes.ts'
import { listMcpServers, setMcpServerEnabled } from '#renderer/apps/connectors/requests.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { ChannelCard as Card } from '#renderer/transcript/cardRecords/cards.ts'
import { CardFrame } from './CardFrame.tsx'
import styles from './cards.module.css'

/**
 * From a card's status to the state of its status line. A delivered message reads as ready, just
 * as a connected channel does.
 */
const states = { needs_auth: 'needs-you', muted: 'resting', connected: 'ready', delivered: 'ready' } as const

export function ChannelCard({ card }: { card: Card }): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  const { kind, channel, target, detail } = card
  // Known to this component alone: the card's record keeps its old status, so a card mounted anew
  // starts from that again.
  const [isOff, setOff] = useState(false)
  const [isBusy, setBusy] = useState(false)
  // Once cut off, the card counts as muted whatever its record says. That turns the status line to
  // resting and takes away the button, which shows for `connected` and `delivered` alone.
  const status = isOff ? 'muted' : card.status
  const service = translate(`vuzez_card.channel.${channel}`)
  const name = translate('vuzez_card.channel', { channel: service })

  /** Answers whether nothing leads there any more. */
  async function turnOff(): Promise<boolean> {
    const list = await listMcpServers(api)
    // A card knows its channel but not the server's name, so the first server whose lower-cased
    // name contains the channel is taken: `slack` finds `my-slack`.
    const server = list?.servers.find(({ name }) => name.toLowerCase().includes(channel))
    // With no list nothing is known, so the answer is false. With a list, a server that is absent
    // or already off means there is nothing to turn off, and the answer is true.
    if (!list || !server?.enabled) return list !== null
    // The revision must come from the list just read, which is why each press reads the list again
    // instead of keeping one.
    const answer = await setMcpServerEnabled(api, server.name, false, list.revision)
    // Told before the answer is judged, so a refused change is announced as well.
    notifyConnectorsChanged()
    return answer !== null && isDone(answer)
  }
  // Works through `turnOff` and reports its answer in a toast. A failure leaves `isOff` false, so
  // the button stays and the person can press it again.
  async function disconnect() {
    setBusy(true)
    const isCut = await turnOff()
    setBusy(false)
    setOff(isCut)
    const title = isCut
      ? translateLive('vuzez_card.disconnected_toast', { channel: service })
      : translateLive('actions.not_done')
    toasts.add({ title })
  }
  return (
    <CardFrame
      {...{ kind, name }}
      source={
        <>
          <BrandMark name={channel} service={brandKeyFor(channel)} kind="connector" size={16} />
          {name}
        </>
      }
    >
      <StatusLine state={states[status]} word={target} />
      {detail && <p>{detail}</p>}
      {(status === 'connected' || status === 'delivered') && (
        <div className={styles.actions}>
          <Button variant="ghost" loading={isBusy} onClick={() => void disconnect()} data-channel-disconnect={channel}>
            {translate('vuzez_card.disconnect')}
          </Button>
        </div>
      )}
    </CardFrame>
  )
}
