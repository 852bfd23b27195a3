/** Skills, plugins and connectors in the composer's menu. */
import type { ComponentProps, ReactNode } from 'react'
import type { ToolSubmenus as Slot } from '#renderer/composer/add/slots.ts'
import { isCustomizePageAvailable } from '#renderer/foundation/page/host.ts'
import { focusConnector, selectPlugin } from '#renderer/foundation/state/shared/customize.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { Icon } from '#renderer/kit/icons/icon.tsx'
import { ConnectorIcon, PluginsIcon, SkillIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { MenuDivider, MenuItem, Submenu } from '#renderer/kit/menu/Menu.tsx'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { type NamedTool, TOOL_KINDS, type ToolKind, type ToolList, useToolLists } from './useToolLists.ts'

const icons: Record<ToolKind, Icon> = { skills: SkillIcon, plugins: PluginsIcon, connectors: ConnectorIcon }

/** On its page it can be turned on. */
const show: Record<ToolKind, (name: string) => void> = {
  // A skill has nothing selected for it: picking one that is off just opens the skills page.
  skills: () => {},
  plugins: (name) => selectPlugin(name),
  connectors: (name) => focusConnector(name),
}

/**
 * Draws one submenu for each kind of tool. The lists come from useToolLists, Tools turns each into
 * rows, and a press comes back through pick, which either inserts the tool into the message or
 * opens Customize.
 */
export function ToolSubmenus({ cloud, onSkill, onPlugin, onConnector }: ComponentProps<typeof Slot>): ReactNode {
  const lists = useToolLists(cloud)
  // Skills are passed on by name, plugins and connectors by the label that the menu shows.
  const insert: Record<ToolKind, (tool: NamedTool) => void> = {
    skills: ({ name }) => onSkill(name),
    plugins: ({ label }) => onPlugin(label),
    connectors: ({ label }) => onConnector(label),
  }

  // A tool that is on is inserted and nothing opens. One that is off is never inserted: it is
  // selected first, then its page opens, so the page can already find the selection.
  function pick(kind: ToolKind, tool: NamedTool) {
    if (tool.enabled) return insert[kind](tool)
    show[kind](tool.name)
    openCustomize(kind)
  }

  // With cloud all three kinds are shown, whatever pages this window has. Without it a kind needs
  // its page, since both picking a disabled tool and the last row lead there.
  return TOOL_KINDS.filter((kind) => cloud || isCustomizePageAvailable(kind)).map((kind) => {
    // May still be a word instead of a list, so the count is drawn only for an array. An empty
    // list passes that check with 0.
    const list = lists[kind]
    const Icon = icons[kind]
    return (
      <Submenu
        key={kind}
        icon={<Icon />}
        label={
          <span data-menu={kind}>
            {translate(`customize.${kind}`)} {Array.isArray(list) && <CountTicker value={list.length} max={999} />}
          </span>
        }
      >
        <Tools kind={kind} list={list} onPick={(tool) => pick(kind, tool)} />
        {!cloud && (
          <>
            <MenuDivider />
            <MenuItem label={translate('composer.manage_in_customize')} onClick={() => openCustomize(kind)} />
          </>
        )}
      </Submenu>
    )
  })
}

/**
 * The two words must be ruled out before the length is asked for: 'loading' has length 7 and
 * 'failed' 6, so neither would be caught as empty, and neither can be mapped to rows. Each of
 * these cases gives a single disabled row.
 */
function Tools({ kind, list, onPick }: { kind: ToolKind; list: ToolList; onPick(tool: NamedTool): void }) {
  if (list === 'loading') return <MenuItem label={translate('composer.menu_loading')} disabled aria-busy />
  if (list === 'failed') return <MenuItem label={translate('composer.menu_failed')} disabled />
  if (list.length === 0) return <MenuItem label={translate(`composer.${kind}_none`)} disabled />
  return list.map((tool) => (
    <MenuItem
      key={tool.name}
      label={tool.label}
      detail={!tool.enabled && translate('composer.off')}
      onClick={() => onPick(tool)}
    />
  ))
}
