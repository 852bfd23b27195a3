/** The pages stand in three groups: the rail names these, tabs the pages of each. */
import { isCustomizePageAvailable } from '#renderer/foundation/page/host.ts'
import type { CustomizePage } from '#renderer/foundation/routes/routes.ts'
import type { Icon } from '#renderer/kit/icons/icon.tsx'
import { AgentIcon, ModelsIcon, PluginsIcon } from '#renderer/kit/icons/icons.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

export interface PageGroup {
  id: 'models' | 'agents' | 'plugins'
  label: TextKey
  icon: Icon
  pages: readonly CustomizePage[]
}

const groups: readonly PageGroup[] = [
  { id: 'models', label: 'customize.models', icon: ModelsIcon, pages: ['models'] },
  { id: 'agents', label: 'customize.agents', icon: AgentIcon, pages: ['ossels', 'profiles'] },
  {
    id: 'plugins',
    label: 'customize.plugins',
    icon: PluginsIcon,
    pages: ['plugins', 'connectors', 'skills', 'hooks'],
  },
]

/** Those with a page that this window has, and only such pages. */
export const groupsHere = (): PageGroup[] =>
  groups
    .map((group) => ({ ...group, pages: group.pages.filter(isCustomizePageAvailable) }))
    .filter(({ pages }) => pages.length > 0)

/** The page itself, or the nearest one that this window has. */
export function customizePageHere(page: CustomizePage): CustomizePage {
  if (isCustomizePageAvailable(page)) return page
  const here = groupsHere()
  const siblings = here.find(({ id }) => groups.find((group) => group.id === id)?.pages.includes(page))
  return siblings?.pages[0] ?? here[0]?.pages[0] ?? page
}
