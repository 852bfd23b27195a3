/**
 * The places where a plugin may show an interface, and the names under which plugins written for the bmh harness know
 * them. Where a slot needs one of these names, they are tried in their order.
 */
export const BMH_SLOT_NAMES = {
  'customize.plugins.detail': [
    'plugins.detail.section',
    'plugins.bundle.config',
    'plugins.row.config',
    'plugins.tab',
    'plugins.item',
    'plugins.detail.actions',
    'plugins.detail.badge',
    'settings.section',
    'settings.section.icon',
    'settings.plugin.item',
    'settings.general.item',
    'settings.plugins.tab',
    'web-ui.plugin.item',
  ],
  'conversation.composer.dock': [
    'conversation.input.dock',
    'conversation.input.overlay',
    'conversation.input.right',
    'conversation.composer.dock',
  ],
  'conversation.chat.node': [
    'conversation.chat.node',
    'conversation.chat.turnTail',
    'conversation.chat.assistant-actions',
    'conversation.chat.commandview',
    'conversation.chat.text-interaction',
    'conversation.user.text.node',
    'tool.call.toolview',
    'conversation.view',
  ],
  'workpane.panel': [
    'sidebar.right.pane.tab',
    'main.conversation',
    'main.page-menu',
    'sidebar.right.pane.tab.title',
    'shell.overlay',
    'main',
  ],
  'sidebar.section': [
    'sidebar.panellist',
    'sidebar.channels',
    'sidebar.workspaces',
    'sidebar.footer.action',
    'sidebar.session.row.leading',
    'sidebar.workspaces.session.row.action',
  ],
  'command.row': [
    'conversation.session.header.actions',
    'conversation.session.header.lineage',
    'conversation.session.header.utilities',
  ],
} as const

export type PluginSlot = keyof typeof BMH_SLOT_NAMES

/** All slots in their order. Every one may hold the interfaces of several plugins. */
export const PLUGIN_SLOTS = Object.keys(BMH_SLOT_NAMES) as [PluginSlot, ...PluginSlot[]]

export const BMH_SLOT_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/

export const isPluginSlot = (value: unknown): value is PluginSlot =>
  typeof value === 'string' && Object.hasOwn(BMH_SLOT_NAMES, value)

export const isBmhSlotName = (value: unknown) => typeof value === 'string' && BMH_SLOT_PATTERN.test(value)

const hostSlots = new Map<unknown, PluginSlot>()
for (const slot of PLUGIN_SLOTS) {
  for (const name of BMH_SLOT_NAMES[slot]) if (!isPluginSlot(name)) hostSlots.set(name, slot)
}

/** The slot that a name of the harness stands for; none for our own names, even where the harness has them too. */
export const hostSlotOfBmhSlot = (name: unknown) => hostSlots.get(name)
