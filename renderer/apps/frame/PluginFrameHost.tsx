/**
 * One plugin's interface, in a frame that the host has granted. It is told where it is and how things look there, and asks
 * through this page for whatever it may not do itself.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { systemClock } from '#core/clock.ts'
import type {
  FromPluginFrame,
  PluginAction,
  PluginFrameContext,
  PluginSettingsSnapshot,
} from '#core/plugins/messages.ts'
import type { PluginRouteAnswer, PluginUiMount } from '#core/plugins/records.ts'
import { pluginFrameName, pluginHostUrl } from '#core/plugins/urls.ts'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type HostPage, ForeignFrame, type ForeignFrameHandle } from '#renderer/kit/foreign/ForeignFrame.tsx'
import styles from './frame.module.css'
import { clampFrameHeight, createHeightLimiter } from './heights.ts'
import { readFrameMessage } from './messages.ts'
import { frameProblem, type PluginUiProblem } from './problems.ts'
import { ServiceTrouble, useService } from './service.tsx'
import { useLook } from './useLook.ts'

export interface PluginFrameHostProps {
  api: Pick<HostApi, 'pluginUi'>
  /** Another one needs another frame: give it as the key too. */
  mount: PluginUiMount
  title: string
  least: number
  most: number
  context: PluginFrameContext
  /** Undefined until it is known; the plugin waits for it. */
  settings: PluginSettingsSnapshot | null | undefined
  /** `isInside`: the person is in the frame, or was a moment ago. */
  onAction(action: PluginAction, isInside?: boolean): void
  onReady(): void
  onFail(problem: PluginUiProblem): void
  /** It has reached for the focus by itself. */
  onReach(): void
  /** It has asked for something after its grant had ended. */
  onNeed(): void
}

type Message<Type extends FromPluginFrame['type']> = Extract<FromPluginFrame, { type: Type }>

export function PluginFrameHost(props: PluginFrameHostProps): ReactNode {
  const { api, mount, title, least, most, context, settings, onAction, onReady, onFail, onReach, onNeed } = props
  const { id, slot } = mount
  const frame = useRef<ForeignFrameHandle>(null)
  const [isBound, setBound] = useState(false)
  const [wanted, push] = useLimitedHeight(least)
  const service = useService(api, id)
  const look = useLook()

  async function bind() {
    if (!(await api.pluginUi.bind(id).catch(() => false))) return onFail({ reason: 'unavailable' })
    setBound(true)
    void service.look()
  }

  const sendInit = useEffectEvent(() => {
    frame.current?.send({ type: 'ridavuz:plugin-init', slot, look, context, settings })
  })
  const isKnown = isBound && settings !== undefined
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is different is told like the first
  useEffect(() => {
    if (isKnown) sendInit()
  }, [isKnown, look, settings])
  useEffect(() => {
    if (isKnown) frame.current?.send({ type: 'ridavuz:plugin-context', context })
  }, [isKnown, context])

  const respond = (request: string, answer: PluginRouteAnswer) =>
    frame.current?.send({ type: 'ridavuz:plugin-route-response', id: request, ...answer })

  async function answer({ type: _, id: request, ...route }: Message<'ridavuz:plugin-route-request'>) {
    const told = isBound ? await api.pluginUi.requestRoute(id, route).catch(() => failed) : unavailable
    service.heard(told)
    if (told.status === ended) onNeed()
    respond(request, told)
  }

  function hear(value: unknown, isInside: boolean) {
    const message = readFrameMessage(value)
    switch (message?.type) {
      case 'ridavuz:plugin-ready':
        return message.slot === slot && onReady()
      case 'ridavuz:plugin-height':
        return push(message.height)
      case 'ridavuz:plugin-error':
        return onFail(frameProblem(message.message))
      case 'ridavuz:plugin-route-request':
        return void answer(message)
      case 'unfit-request':
        return respond(message.id, unfit)
      case 'ridavuz:plugin-action':
        return isBound && onAction(message, isInside)
    }
  }

  return (
    <div className={styles.frame}>
      {service.isInTrouble && <ServiceTrouble onAction={onAction} />}
      <div style={{ height: clampFrameHeight(wanted, least, most) }}>
        <ForeignFrame
          ref={frame}
          name={pluginFrameName(id)}
          title={title}
          shows={{ host: pluginHostUrl(mount, location.href) as HostPage }}
          onShow={() => void bind()}
          onMessage={hear}
          onReach={onReach}
        />
      </div>
    </div>
  )
}

/** What the host says when the grant doesn't hold any more. */
const ended = 412

const refusal = (status: number, statusText: string, error: string): PluginRouteAnswer => ({
  ...{ ok: false, status, statusText, headers: {}, body: '', error },
})
const unfit = refusal(400, 'Bad Request', 'plugin route request is invalid or too large')
const unavailable = refusal(503, 'Service Unavailable', 'plugin routes are unavailable')
const failed = refusal(502, 'Bad Gateway', 'plugin route request failed')

function useLimitedHeight(first: number) {
  const [height, setHeight] = useState(first)
  const [limiter] = useState(() => createHeightLimiter(setHeight, systemClock))
  useEffect(() => limiter.stop, [limiter])
  return [height, limiter.push] as const
}
