import { readLocalProjects } from '#renderer/foundation/projects/localProjects.ts'
import { closePlace } from '#renderer/foundation/slots.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { FolderIcon } from '#renderer/kit/icons/icons.ts'
import type { ThingItem } from './items.ts'
import { normalizePaletteText } from './score.ts'

/** The person's projects on this computer: choosing one goes to its folder, where a new conversation can begin. */
export function projectItems({ api, state }: HostView): ThingItem[] {
  if (!('openFolder' in api)) return []
  return readLocalProjects(state.account.person?.id).map(({ id, name, folder }) => ({
    ...{ kind: 'thing', value: `proj:local:${id}`, label: name, detail: folder },
    badge: translate('projects.title'),
    terms: ['project', 'folder', ...normalizePaletteText(`${name} ${folder.replaceAll('/', ' ')}`).split(' ')],
    mark: <FolderIcon />,
    marks: { 'data-palette-project': id },
    async run({ app }) {
      const isThere = await api.openFolder(folder).catch(() => false)
      if (!isThere) return
      closePlace()
      app.startNew()
    },
  }))
}
