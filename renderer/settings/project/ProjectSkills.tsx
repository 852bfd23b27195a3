/*
 * Lists a project's skills in a section that folds, with their count in its title. Skills from a
 * measured inventory are preferred; without them, and only while the host's workspace belongs to
 * this project, the Engine is asked for its list instead. Both sources are brought to one row
 * shape, so a row needn't know where it came from. A project that is neither measured nor open
 * shows a note in place of rows.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { listSkills } from '#renderer/apps/skills/requests.ts'
import { projectForFolder } from '#renderer/foundation/projects/localProjects.ts'
import { ownLine } from '#renderer/foundation/texts/ownWords.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon, CopyIcon } from '#renderer/kit/icons/icons.ts'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import type { SettingsProject } from '#renderer/settings/window/projects.ts'
import { MeasuredList } from '#renderer/shell/pieces/MeasuredList.tsx'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'
import type { CustomizationInventory } from './inventory.ts'
import styles from './project.module.css'
import { skillScopeLabel } from './scopes.ts'

interface ShownSkill {
  name: string
  scope: string
  plugin?: string | null | undefined
  description: string
}

/**
 * One array for the first state and the reset: setting it over itself is no change to React, so
 * the effect can do it freely.
 */
const none: readonly ShownSkill[] = []

/** An Engine that can't measure a folder still lists the skills of its own. */
function useListedSkills(folder: string, isNeeded: boolean): readonly ShownSkill[] {
  const { api } = useSettingsWindow()
  const [skills, setSkills] = useState(none)
  useEffect(() => {
    // Once there are measured skills, or the project is no longer the open one, what was listed is
    // let go.
    if (!isNeeded) return setSkills(none)
    let isOver = false
    void listSkills(api, folder).then((list) => {
      // An answer that comes after the folder changed or the section went away is dropped, or one
      // project's skills would show under another.
      if (isOver || !list) return
      // Two groups become the one scope 'global'; any other group passes through under its own
      // name for skillScopeLabel to word.
      const isOfPerson = (group: string) => group === 'yours' || group === 'other_apps'
      setSkills(
        list.rows.map(({ name, group, plugin, description }) => ({
          ...{ name, plugin, description, scope: isOfPerson(group) ? 'global' : group },
        })),
      )
    })
    return () => {
      isOver = true
    }
  }, [api, folder, isNeeded])
  return skills
}

interface ProjectSkillsProps {
  project: SettingsProject
  inventory: CustomizationInventory | null
}

export function ProjectSkills({ project, inventory }: ProjectSkillsProps): ReactNode {
  const { host, ready, matches, targetRow } = useSettingsWindow()
  const isHere = projectForFolder(host.workspace, { projects: [project], scratchFolder: host.scratchFolder }) !== null
  const measured = inventory?.skills?.items
  // A measured list counts even when it is empty, so nothing is asked for then.
  const listed = useListedSkills(project.folder, !measured && ready && isHere)
  const skills = measured ?? listed
  // Whoever is led here by a target row or by a search finds the section already open.
  const isSought = targetRow === 'project_skills' || matches?.has('project_skills') === true
  return (
    <div data-setting="project_skills">
      <CollapsibleSection
        headingLevel={2}
        title={translate('settings.project.skills')}
        count={skills.length}
        defaultOpen={isSought}
      >
        {!measured && !isHere && <p className={styles.note}>{translate('settings.project.open_for_skills')}</p>}
        {skills.length > 0 && (
          <MeasuredList count={skills.length} label={translate('settings.project.skills')}>
            {skills.map((skill) => (
              <SkillRow key={skill.name} skill={skill} />
            ))}
          </MeasuredList>
        )}
      </CollapsibleSection>
    </div>
  )
}

function SkillRow({ skill: { name, scope, plugin, description } }: { skill: ShownSkill }) {
  // Own words are looked up for built-in skills alone; the rest show their description. Where that
  // is empty, as standingInventory leaves it, the small line is left out.
  const line = (scope === 'built_in' && ownLine('skills', name)) || description
  const { copied, copy } = useCopied(name)
  return (
    <li className={styles.skill}>
      <p>
        <b className="cut">{name}</b>
        <Chip tone="muted">{skillScopeLabel(scope, plugin)}</Chip>
      </p>
      <IconButton
        label={translate('common.pair', { a: translate(copied ? 'action.copied' : 'action.copy'), b: name })}
        icon={copied ? <CheckIcon size={14} /> : <CopyIcon size={14} />}
        data-size="compact"
        onClick={copy}
      />
      {line && (
        <small className="cut" title={line}>
          {line}
        </small>
      )}
    </li>
  )
}
