/** A row for each plugin that has something to show here. */
import { type ReactNode, useEffect, useEffectEvent } from 'react'
import type { PluginRecord } from '#core/engine/plugins.ts'
import { openPlugins } from '#renderer/apps/cards/act.ts'
import { isRetryablePluginUiReason, pluginUiProblemText } from '#renderer/apps/frame/problems.ts'
import { pluginDisplayName, pluginLine } from '#renderer/apps/records/plugins.ts'
import { MountedPlugin } from '#renderer/apps/seats/PluginSeatFrame.tsx'
import { useMount } from '#renderer/apps/seats/useMount.ts'
import { useSeats } from '#renderer/apps/seats/useSeats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PluginsIcon } from '#renderer/kit/icons/icons.ts'
import { GlyphMark } from '#renderer/kit/marks/BrandMark.tsx'
import { handsFocusTo } from '#renderer/shell/stores/focus.ts'
import styles from './command.module.css'
import { CommandRow, CommandRowList } from './pieces.tsx'

/**
 * One name serves both useSeats and useMount, so the rows listed and the frames mounted belong to
 * the same seat.
 */
const slot = 'command.row'
/**
 * Made once, outside the component: a ref function that was new at every render would be detached
 * and attached again each time.
 */
const handsFocusToRow = handsFocusTo('li', 'button')

/**
 * Each row mounts its plugin and reports through `note` whether it draws anything, which is how
 * useSeats learns of an answer. The key joins id and content hash, so a plugin whose content has
 * changed gets a new row with fresh state instead of keeping the old mount.
 */
export function CommandPluginSeat({ refreshes }: { refreshes: number }): ReactNode {
  const { shown, most, note } = useSeats(slot)
  if (shown.length === 0) return null
  return (
    <CommandRowList label={translate('plugins.ui.title')}>
      {shown.map((plugin) => (
        <CommandPluginSeatRow
          key={`${plugin.id} ${plugin.content_hash}`}
          {...{ plugin, most, refreshes }}
          onAnswer={(draws) => note(plugin.id, draws)}
        />
      ))}
    </CommandRowList>
  )
}

/** Where it may reach on the network. */
export function pluginNetworkChip({ inventory }: Pick<PluginRecord, 'inventory'>): string | null {
  // Blank hosts go before anything is counted: 'a', 'b', ' ', 'c' leaves three, so `more` is 1 and
  // the chip reads "a, b +1".
  const hosts = inventory.network_hosts.filter((host) => host.trim() !== '')
  const more = hosts.length - 2
  // With one host `more` is -1, hence the test for more than 0. The sum is made before `||` looks
  // at it, so no hosts at all give null and no empty chip.
  return hosts.slice(0, 2).join(', ') + (more > 0 ? ` +${more}` : '') || null
}

interface RowProps {
  plugin: PluginRecord
  /** Pixels for its frame. */
  most: number
  /**
   * A counter. 0 means that nobody has asked yet; each later value asks a failed row again.
   */
  refreshes: number
  onAnswer(draws: boolean): void
}

function CommandPluginSeatRow({ plugin, most, refreshes, onAnswer }: RowProps) {
  const { shown, fail, drawn, needGrant, reload } = useMount(plugin.id, slot, false)
  const isKnown = shown.kind !== 'waiting'
  const draws = shown.kind !== 'nothing'
  // The parent passes a new function at every render. As an effect event it stays out of the
  // inputs, so the row answers when its state changes and not at each render.
  const tell = useEffectEvent(onAnswer)
  useEffect(() => {
    // While waiting, `draws` is already true; without this check the row would claim its seat
    // before anything is known.
    if (isKnown) tell(draws)
  }, [isKnown, draws])

  const problem = shown.kind === 'problem' ? shown : null
  const canRetry = problem !== null && isRetryablePluginUiReason(problem.reason)
  // Sees the current `canRetry` and `reload`, yet runs only when `refreshes` changes. A row that
  // fails later is therefore not reloaded in a loop.
  const tryAgain = useEffectEvent(() => {
    if (canRetry) reload()
  })
  useEffect(() => {
    if (refreshes > 0) tryAgain()
  }, [refreshes])

  // Waiting and 'nothing' draw no row, but the component stays mounted, so the effects above still
  // run and report. This return has to stay below the hooks.
  if (shown.kind !== 'frame' && !problem) return null
  return (
    <CommandRow
      mark={<GlyphMark size={32} icon={<PluginsIcon />} />}
      name={pluginDisplayName(plugin)}
      chip={pluginNetworkChip(plugin)}
      state={problem ? 'blocked' : 'ready'}
      line={problem ? pluginUiProblemText(problem.reason) : pluginLine(plugin)}
      levers={
        <>
          {canRetry && (
            <Button
              ref={handsFocusToRow}
              variant="ghost"
              data-size="compact"
              loading={problem.isAskedAgain ?? false}
              onClick={reload}
            >
              {translate('action.try_again')}
            </Button>
          )}
          <Button variant="ghost" data-size="compact" onClick={() => openPlugins()}>
            {translate('command.open')}
          </Button>
        </>
      }
    >
      {shown.kind === 'frame' && (
        <div className={styles.guest}>
          <MountedPlugin
            key={shown.mount.id}
            {...{ plugin, most, mount: shown.mount, isDrawn: shown.isDrawn }}
            least={16}
            onReady={drawn}
            onFail={fail}
            onNeed={needGrant}
          />
        </div>
      )}
    </CommandRow>
  )
}
