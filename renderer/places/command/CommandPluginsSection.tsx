/** The plugins and connectors that are installed, and what plugins show of themselves. */
import { type ReactNode, useEffect, useSyncExternalStore } from 'react'
import type { McpServer } from '#core/engine/connectors.ts'
import { openPlugins } from '#renderer/apps/cards/act.ts'
import { listMcpServers } from '#renderer/apps/connectors/requests.ts'
import { pluginsStoreFor } from '#renderer/apps/plugins/installed.ts'
import { useSeatPlugins } from '#renderer/apps/seats/usePlugins.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PluginsIcon } from '#renderer/kit/icons/icons.ts'
import { GlyphMark } from '#renderer/kit/marks/BrandMark.tsx'
import { CommandPluginSeat } from './CommandPluginSeat.tsx'
import { CommandComing, CommandFailure, CommandNotice, CommandRow, CommandRowList, CommandSection } from './pieces.tsx'
import { thingsRow } from './pluginCounts.ts'
import { useSectionLoad } from './useSectionLoad.ts'

/**
 * Joins two sources, the plugin store and the connector request, into one summary row. The
 * plugins' own rows come after it and are drawn whatever has become of the summary, so a failed
 * request doesn't take them away.
 */
export function CommandPluginsSection({ refreshes }: { refreshes: number }): ReactNode {
  const api = useHost(({ api }) => api)
  const store = pluginsStoreFor(api)
  const plugins = useSeatPlugins()
  const { blocked } = useSyncExternalStore(store.subscribe, store.getState)
  useEffect(() => {
    // The counter starts at 0, which is the first showing and no request to refresh.
    if (refreshes > 0) void store.refresh()
  }, [store, refreshes])

  // An empty answer from listMcpServers becomes 'failed' here. `refreshes` is among the inputs, so
  // the connectors are asked again together with the store above.
  const { load, reload } = useSectionLoad<{ kind: 'ready'; servers: readonly McpServer[] }>(async () => {
    const list = await listMcpServers(api)
    return list ? { kind: 'ready', servers: list.servers } : { kind: 'failed' }
  }, [api, refreshes])

  // The failure text doesn't tell which source failed, so a retry asks both.
  function again() {
    void store.refresh()
    void reload()
  }
  // A blocked store counts only while there is no plugin list; one that has arrived stays in use.
  // Failed connectors count even when the plugins are there, since the row needs both.
  const hasFailed = (!plugins && blocked) || load.kind === 'failed'
  // Three outcomes: undefined is not known yet, null is nothing installed, an object is the row.
  // Either failure leaves this undefined, so of failure, loading, notice and row just one is
  // drawn.
  const row = plugins && load.kind === 'ready' ? thingsRow(plugins, load.servers) : undefined
  return (
    <CommandSection title={translate('command.plugins')} line={translate('command.plugins.line')}>
      {hasFailed && <CommandFailure text={translate('command.plugins.unreachable')} onRetry={again} />}
      {!hasFailed && row === undefined && <CommandComing />}
      {row === null && (
        <CommandNotice>
          {translate('command.plugins.none')}
          <Button variant="ghost" onClick={() => openPlugins()}>
            {translate('command.plugins.open')}
          </Button>
        </CommandNotice>
      )}
      {row && (
        <CommandRowList label={translate('command.plugins')}>
          <CommandRow
            mark={<GlyphMark size={32} icon={<PluginsIcon />} />}
            {...{ ...row, meter: row.meter === null ? null : { value: row.meter, isQuiet: true } }}
            receipt={translate('command.plugins.source')}
            levers={
              <Button variant="ghost" data-size="compact" onClick={() => openPlugins()}>
                {translate('command.open')}
              </Button>
            }
          />
        </CommandRowList>
      )}
      <CommandPluginSeat refreshes={refreshes} />
    </CommandSection>
  )
}
