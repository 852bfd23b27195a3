/*
 * Draws one connector as a list item: a wide button that opens and closes it, a switch, and a menu
 * of further actions. It holds no state of its own; whether it is open and what switching does
 * come from the caller. `targetOf` turns the props into one action target, which both the context
 * menu and the button's menu use, so the two offer their actions on the same facts. The same
 * target also decides whether the switch is shown. What is opened below comes in as `children` and
 * is rendered only while the row is open.
 */
import { type ReactNode, useId } from 'react'
import type { McpServer } from '#core/engine/connectors.ts'
import type { ConnectorLive } from '#renderer/apps/connectors/status.ts'
import {
  connectorDisplayName,
  isBuiltinBrowserConnector,
  parsePluginServerName,
} from '#renderer/apps/records/connectors.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { catalogEntryOf } from '#renderer/customize/connectors/add/catalog.ts'
import { ConnectorStatusCell } from '#renderer/customize/connectors/detail/ConnectorStatusCell.tsx'
import { toolLabel } from '#renderer/customize/connectors/detail/tools.ts'
import things from '#renderer/customize/shared/thing.module.css'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { ChevronDownIcon, ChevronUpIcon, MoreIcon } from '#renderer/kit/icons/icons.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { Menu } from '#renderer/kit/menu/Menu.tsx'
import { ActionContextMenu, ActionMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import type { ActionTarget } from '#renderer/shell/actions/types.ts'
import styles from './page.module.css'

/**
 * The row changes nothing by itself: opening, switching and reconnecting are all handed to the
 * caller.
 */
interface ConnectorRowProps {
  server: McpServer
  /**
   * Undefined when nothing live is known about the server. It then counts as not being checked,
   * and only the server's own record can say that it needs a sign-in.
   */
  live: ConnectorLive | undefined
  /** How many tools it has; undefined while nobody knows. */
  count: number | undefined
  /** The tool by which it was found. */
  matchedTool: string | null
  /**
   * Decides the chevron, the card look and `aria-expanded`, and whether `children` are rendered at
   * all.
   */
  open: boolean
  onToggleOpen(): void
  /**
   * The switch doesn't wait for the result. It shows `server.enabled`, so it moves only when the
   * caller passes a changed server.
   */
  onSwitch(enabled: boolean): Promise<boolean>
  onReconnect: ActionTarget<'connector'>['reconnect']
  /** What is opened below it. */
  children?: ReactNode
}

/**
 * Two values are stricter or wider than the server's own record. The built-in browser connector is
 * never writable here, even if its record says so, which also hides the switch. A sign-in is
 * needed when either the record or the live connection asks for one.
 */
const targetOf = ({ server, live, onSwitch, onReconnect }: ConnectorRowProps): ActionTarget<'connector'> => ({
  kind: 'connector',
  name: server.name,
  label: connectorDisplayName(server),
  enabled: server.enabled,
  writable: server.writable && !isBuiltinBrowserConnector(server),
  plugin: parsePluginServerName(server)?.plugin ?? null,
  checking: live?.checking ?? false,
  needsSignIn: server.auth_required || live?.connection?.auth_required === true,
  turn: onSwitch,
  reconnect: onReconnect,
})

export function ConnectorRow(props: ConnectorRowProps): ReactNode {
  const { server, live, count, matchedTool, open, onToggleOpen, onSwitch, children } = props
  // The root for the ids that tie the button to its name, status, line and origin. Several rows
  // stand on one page, so fixed ids would clash.
  const id = useId()
  const name = connectorDisplayName(server)
  const plugin = parsePluginServerName(server)
  // May find nothing; the brand mark then has to go by the server's name and the shown name.
  const entry = catalogEntryOf(server)
  const target = targetOf(props)
  // Each entry is a text or something falsy. The tool count is left out for a server that is
  // turned off, and also when it is 0 or unknown.
  const facts = [
    server.enabled && !!count && translatePlural('connectors.tool_count', count),
    plugin && translate('plugins.from', { name: humanizeIdentifier(plugin.plugin) }),
    matchedTool && toolLabel(server, matchedTool),
  ]
  // Only what applies is joined. With 3 tools, no plugin and a matched tool, two parts remain with
  // one dot between them. If nothing remains the line is empty, and then neither its element nor
  // its id in `aria-describedby` is rendered.
  const line = facts.filter(Boolean).join(' · ')
  const Chevron = open ? ChevronUpIcon : ChevronDownIcon
  return (
    <li className={joinClasses(styles.connector, open && 'card')} data-connector={server.name}>
      <div className={things.thing}>
        <ActionContextMenu target={target} name={name}>
          <button
            type="button"
            className={things.open}
            aria-expanded={open}
            aria-labelledby={id}
            aria-describedby={joinClasses(`${id}-status`, line && `${id}-line`, `${id}-origin`)}
            onClick={onToggleOpen}
          >
            <BrandMark name={name} kind="connector" service={brandKeyFor(entry?.id, server.name, name)} />
            <span className={things.words}>
              <span className={things.name}>
                <span className="cut" id={id}>
                  {name}
                </span>
                <Chevron size={12} className={styles.chevron} />
                {HOST_CAN.thisComputer && (
                  <small className={styles.origin} id={`${id}-origin`}>
                    {translate(isMac ? 'connectors.this_mac' : 'connectors.this_computer')}
                  </small>
                )}
              </span>
              {line && (
                <small className="cut" id={`${id}-line`}>
                  {line}
                </small>
              )}
            </span>
            <span className={things.status} id={`${id}-status`}>
              <ConnectorStatusCell server={server} live={live} />
            </span>
          </button>
        </ActionContextMenu>
        <span className={styles.power}>
          {target.writable && (
            <Switch aria-label={name} checked={server.enabled} onCheckedChange={(on) => void onSwitch(on)} />
          )}
        </span>
        <Menu align="end" trigger={<IconButton label={translate('customize.more', { name })} icon={<MoreIcon />} />}>
          <ActionMenu target={target} name={name} />
        </Menu>
      </div>
      {open && children}
    </li>
  )
}
