/*
 * Switches a skill on or off, or leads to its audit, using the api and the messages that the
 * command context carries. Turning off hands over a callback that calls the same function again
 * with true, so the way back tells its result like any other turn.
 */
import { notifySkillsChanged } from '#renderer/apps/skills/changes.ts'
import { readSkillAudit, setSkillEnabled } from '#renderer/apps/skills/requests.ts'
import { selectSkill } from '#renderer/foundation/state/shared/customize.ts'
import type { ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { sayResult } from './outcome.ts'

type Skill = ActionTarget<'skill'>

export async function turn(context: CommandContext, skill: Skill, on: boolean): Promise<void> {
  const { name, label } = skill
  const result = await setSkillEnabled(context.api, name, on)
  // Comes before the result is looked at, so listeners hear of it whichever result came back.
  notifySkillsChanged()
  if (on) sayResult(context, result, 'skills.now_on', { name: label })
  else sayResult(context, result, 'toast.off', { thing: label }, () => void turn(context, skill, true))
}

/** Nobody trusts what they haven't read: this only leads to where they can. */
export async function trust({ api, s }: CommandContext, { name }: Skill): Promise<void> {
  const audit = await readSkillAudit(api, name)
  if (!audit?.available_actions.includes('trust')) return s.toast(s.says('skills.trust_not_needed'))
  selectSkill(name, 'audit')
  openCustomize('skills')
}
