/** One plugin in one place. */
import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react'
import type { PluginRecord } from '#core/engine/plugins.ts'
import type { PluginUiMount } from '#core/plugins/records.ts'
import type { PluginSlot } from '#core/plugins/slots.ts'
import { useFrameContext } from '#renderer/apps/bridge/useFrameContext.ts'
import { usePluginActions } from '#renderer/apps/bridge/useActions.ts'
import { usePluginSettings } from '#renderer/apps/bridge/useSettings.ts'
import { PluginFrameHost } from '#renderer/apps/frame/PluginFrameHost.tsx'
import { isRetryablePluginUiReason, type PluginUiProblem, pluginUiProblemText } from '#renderer/apps/frame/problems.ts'
import { pluginCanUseSettings, pluginDisplayName } from '#renderer/apps/records/plugins.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { RefreshIcon } from '#renderer/kit/icons/icons.ts'
import styles from './seats.module.css'
import { type Shown, useMount } from './useMount.ts'

export interface PluginSeatFrameProps {
  plugin: PluginRecord
  slot: PluginSlot
  /** Its height, in pixels. */
  least?: number
  most: number
  /** The person has opened it, and is told why none comes. Elsewhere only one that has come says what is wrong. */
  isAsked?: boolean
  /** Whether it has anything to show. */
  onAnswer?(draws: boolean): void
}

/** Give it the plugin's `content_hash` in its key: another content is another interface. */
export function PluginSeatFrame(props: PluginSeatFrameProps): ReactNode {
  // A frame is at least 16 pixels high unless the place asks for more or less.
  const { plugin, slot, least = 16, most, isAsked = false, onAnswer } = props
  // `useMount` holds the state of this plugin in this place, and the frame's events go back to it
  // through `drawn`, `fail` and `needGrant`. What is rendered below follows from `shown` alone.
  const { shown, fail, drawn, needGrant, reload } = useMount(plugin.id, slot, isAsked)
  // While it is waiting there is no answer yet, so nothing is reported to the parent.
  const isKnown = shown.kind !== 'waiting'
  // A problem counts as drawing too, because its message needs the room.
  const draws = shown.kind !== 'nothing'
  // An effect event calls the latest `onAnswer` without being a dependency. `PluginSeat` passes a
  // new function on each render, which would otherwise run the effect again every time.
  const tell = useEffectEvent((draws: boolean) => onAnswer?.(draws))
  useEffect(() => {
    if (isKnown) tell(draws)
  }, [isKnown, draws])

  if (shown.kind === 'problem') return <Problem plugin={plugin} problem={shown} onReload={reload} />
  // Both 'waiting' and 'nothing' render nothing; they differ only in what the parent is told.
  if (shown.kind !== 'frame') return null
  const { mount, isDrawn } = shown
  const hears = { onReady: drawn, onFail: fail, onNeed: needGrant }
  // A new mount gets a new component, so its count of thefts starts again from 0.
  return <MountedPlugin key={mount.id} {...{ plugin, mount, isDrawn, least, most }} {...hears} />
}

interface MountedProps extends Required<Pick<PluginSeatFrameProps, 'plugin' | 'least' | 'most'>> {
  mount: PluginUiMount
  isDrawn: boolean
  onReady(): void
  onFail(problem: PluginUiProblem): void
  onNeed(): void
}

/** A frame that the host has granted. */
export function MountedPlugin({ plugin, isDrawn, onFail, ...frame }: MountedProps) {
  const api = useHost(({ api }) => api)
  // A ref, since the count is never shown and needs no render.
  const thefts = useRef(0)
  const context = useFrameContext()
  // Null stands for a plugin that may not use the settings, so its name is not handed on.
  const { settings, save } = usePluginSettings(pluginCanUseSettings(plugin) ? plugin.name : null)
  // Actions get the same `save` that belongs to the settings above, so both work on one plugin's
  // settings.
  const act = usePluginActions(plugin.id, save)
  /** Once can be an accident. */
  function noteTheft() {
    // The first reach is only counted; from the second on, each reports the frame as
    // 'unavailable', and the owner decides what is shown instead.
    thefts.current++
    if (thefts.current > 1) onFail({ reason: 'unavailable' })
  }
  // Until it has drawn, the frame is mounted but inert, so it can take neither clicks nor focus.
  return (
    <div className={styles.mounted} inert={!isDrawn} data-drawn={isDrawn ? '' : undefined}>
      <PluginFrameHost
        {...{ api, context, settings, onFail, ...frame }}
        title={pluginDisplayName(plugin)}
        onAction={act}
        onReach={noteTheft}
      />
    </div>
  )
}

interface ProblemProps {
  plugin: PluginRecord
  problem: Extract<Shown, { kind: 'problem' }>
  onReload(): void
}

/**
 * The button appears only for reasons that a new try can mend, and shows as loading while one is
 * under way. The status role lets a screen reader announce the message without moving the focus.
 */
function Problem({ plugin, problem: { reason, detail, isAskedAgain = false }, onReload }: ProblemProps) {
  return (
    <div role="status" className={styles.problem}>
      <b>{pluginDisplayName(plugin)}</b>
      <span data-plugin-diagnostic-reason="">{pluginUiProblemText(reason)}</span>
      {detail && (
        <span data-plugin-diagnostic-detail="" className={styles.detail}>
          {detail}
        </span>
      )}
      {isRetryablePluginUiReason(reason) && (
        <Button icon={<RefreshIcon />} loading={isAskedAgain} data-plugin-seat-retry={plugin.name} onClick={onReload}>
          {translate('plugins.seat.reload')}
        </Button>
      )}
    </div>
  )
}
