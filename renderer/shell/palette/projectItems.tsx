/*
 * Builds palette entries from two stores of projects, local folders first and account projects
 * after them. The prefixes `proj:local:` and `proj:cloud:` keep their values apart even if the ids
 * are equal. Both stores are read anew at each call, for the same person.
 */
import { knownAccountProjects } from '#renderer/foundation/projects/accountProjects.ts'
import { readLocalProjects } from '#renderer/foundation/projects/localProjects.ts'
import { closePlace } from '#renderer/foundation/slots.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { FolderIcon, ProjectsIcon } from '#renderer/kit/icons/icons.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'
import type { ThingItem } from './items.ts'
import { normalizePaletteText } from './score.ts'

/**
 * The person's projects. One of this computer goes to its folder, where a new conversation can begin; one of their account
 * opens its page. Of the latter, those are offered that this window has shown.
 */
export function projectItems({ api, state }: HostView): ThingItem[] {
  // Undefined without a person; both stores are then asked with that.
  const person = state.account.person?.id
  const badge = translate('projects.title')
  // A host without `openFolder` gets no local projects, since choosing one couldn't lead to its
  // folder.
  const local = 'openFolder' in api ? readLocalProjects(person) : []
  // Slashes in the folder become spaces because normalizing would keep them: '/home/ann/tidepool'
  // gives 'home', 'ann' and 'tidepool', so 'tidep' finds it by prefix.
  return [
    ...local.map(
      ({ id, name, folder }): ThingItem => ({
        ...{ kind: 'thing', value: `proj:local:${id}`, label: name, detail: folder, badge },
        terms: ['project', 'folder', ...normalizePaletteText(`${name} ${folder.replaceAll('/', ' ')}`).split(' ')],
        mark: <FolderIcon />,
        marks: { 'data-palette-project': id },
        async run({ app }) {
          // A failure counts like a refusal. The place is closed and the new conversation begun
          // only after the folder has opened; otherwise the window stays as it was.
          const isThere = await api.openFolder(folder).catch(() => false)
          if (!isThere) return
          closePlace()
          app.startNew()
        },
      }),
    ),
    ...knownAccountProjects(person).map(
      ({ id, name, owner }): ThingItem => ({
        ...{ kind: 'thing', value: `proj:cloud:${id}`, label: name, badge },
        detail: owner ? translate('projects.shared_by', { name: owner }) : undefined,
        terms: ['project', ...normalizePaletteText(`${name} ${owner ?? ''}`).split(' ')],
        mark: <ProjectsIcon />,
        marks: { 'data-palette-project': id },
        run: () => openPlace({ kind: 'project', id }),
      }),
    ),
  ]
}
