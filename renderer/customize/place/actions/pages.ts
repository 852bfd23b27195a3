/** The ways to each page, for the palette and slash names. */
import { isCustomizePageAvailable } from '#renderer/foundation/page/host.ts'
import type { CustomizePage } from '#renderer/foundation/routes/routes.ts'
import {
  browsePlugins,
  focusConnector,
  requestSetupsImport,
  selectPlugin,
  selectSkill,
} from '#renderer/foundation/state/shared/customize.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { CustomizeSlot } from '#renderer/shell/slots.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'

/**
 * The parts in which the ways differ. The rest, such as the target and the group, is the same for
 * each and is filled in by the function below.
 */
type Way = Pick<Action<'app'>, 'id' | 'label' | 'terms' | 'slash'>

/** `prepare`: what the page is to begin with. */
const to = (page: CustomizePage, way: Way, prepare: () => void = () => {}): Action<'app'> => ({
  ...way,
  on: ['app'],
  group: 0,
  hostSlash: true,
  leadsAway: true,
  opens: CustomizeSlot,
  // Asked when the action is about to be offered and not when the list is built, so it follows
  // what the host allows at that time.
  when: () => isCustomizePageAvailable(page),
  run() {
    // Has to come before the page opens, so that the page starts from the prepared selection and
    // not from the one left by an earlier visit. Ways without a preparation leave the stored state
    // as it is.
    prepare()
    openCustomize(page)
  },
})

/**
 * Splits at single spaces: 'hook trigger event' gives three terms. A term that has a space in it,
 * such as 'saved agents', must be written in an array, as the ossels entry does.
 */
const words = (text: string) => text.split(' ')

/**
 * Two entries may lead to the same page and differ in what they prepare: plugins opens either with
 * no plugin selected or for browsing, connectors either plainly or with an import requested. The
 * id therefore has to tell them apart, not the page.
 */
export const pageActions: readonly Action<'app'>[] = [
  to(
    'plugins',
    {
      id: 'customize.plugins',
      label: 'plugins.action.open',
      terms: words(
        'extension extensions add-on addon marketplace connector connectors skill skills hook hooks commands',
      ),
      slash: ['plugins'],
    },
    () => selectPlugin(null),
  ),
  to(
    'plugins',
    {
      id: 'customize.browse_plugins',
      label: 'plugins.action.browse',
      terms: words('extension extensions marketplace install discover'),
    },
    browsePlugins,
  ),
  to(
    'connectors',
    {
      id: 'customize.connectors',
      label: 'connectors.action.open',
      terms: words('mcp server servers integration integrations tools apps services'),
      slash: ['connectors', 'mcp'],
    },
    () => focusConnector(null),
  ),
  to(
    'connectors',
    {
      id: 'customize.import_setups',
      label: 'connectors.action.import',
      terms: words('mcp cursor codex claude windsurf vscode zed opencode gemini migrate setup'),
      slash: ['import'],
    },
    () => {
      // Lets go of a connector focused earlier, so that the import isn't asked for with that one
      // still chosen.
      focusConnector(null)
      requestSetupsImport()
    },
  ),
  to('ossels', {
    id: 'customize.ossels',
    label: 'customize.ossels',
    terms: ['saved agents', 'specialists', 'identities', 'profiles'],
    slash: ['ossels', 'agents'],
  }),
  to('profiles', { id: 'customize.profiles', label: 'customize.profiles', slash: ['profile'] }),
  to('hooks', {
    id: 'customize.hooks',
    label: 'hooks.action.open',
    terms: words('hook trigger event script automation'),
    slash: ['hooks'],
  }),
  to(
    'skills',
    {
      id: 'customize.skills',
      label: 'skills.action.open',
      terms: words('instructions playbook abilities'),
      slash: ['skills'],
    },
    () => selectSkill(null),
  ),
]
