import type { ReactNode } from 'react'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import type { Skill } from '#renderer/apps/skills/groups.ts'
import { PowerSwitch } from '#renderer/customize/shared/PowerSwitch.tsx'
import { ThingRow } from '#renderer/customize/shared/ThingRow.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { MoreIcon } from '#renderer/kit/icons/icons.ts'
import { Menu } from '#renderer/kit/menu/Menu.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { ActionContextMenu, ActionMenu } from '#renderer/shell/actions/ActionMenus.tsx'

const handsFocusToSkills = handsFocusWithin('[data-skills-page]', '[data-skill] button')

interface SkillRowProps {
  row: Skill
  selected: boolean
  /** The person has to read it before agents can use it. */
  review: boolean
  onSelect(): void
  onSwitch(enabled: boolean): Promise<boolean>
}

export function SkillRow({ row, selected, review, onSelect, onSwitch }: SkillRowProps): ReactNode {
  const { name, label, enabled, plugin, description } = row
  const more = translate('customize.more', { name: label })
  const target = { kind: 'skill', name, label, enabled, turn: onSwitch } as const
  return (
    <ActionContextMenu target={target} name={more}>
      <ThingRow
        mark={null}
        name={label}
        facts={plugin && translate('plugins.from', { name: humanizeIdentifier(plugin) })}
        line={description}
        status={review && <StatusLine state="needs-you" word={translate('state.needs_you')} />}
        current={selected}
        onOpen={onSelect}
        openRef={handsFocusToSkills}
        data-skill={name}
      >
        {review ? (
          <Button data-size="compact" onClick={onSelect}>
            {translate('skills.review')}
          </Button>
        ) : (
          <PowerSwitch name={label} on={enabled} onChange={(on) => void onSwitch(on)} />
        )}
        <Menu align="end" trigger={<IconButton label={more} icon={<MoreIcon />} data-size="compact" />}>
          <ActionMenu target={target} name={more} />
        </Menu>
      </ThingRow>
    </ActionContextMenu>
  )
}
