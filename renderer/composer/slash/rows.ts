/** One list of everything that a slash can begin: the Engine's commands, the window's actions, and skills. */
import type { EngineCommand } from '#core/engine/commands.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { actionAvailability, findAction, isActionOffered } from '#renderer/shell/actions/registry.ts'
import { allSlashNames, canonicalSlashName, hostSlashNames, lookupSlashName } from '#renderer/shell/actions/slash.ts'
import type { Action, ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'
import { RoutinesSlot } from '#renderer/shell/slots.ts'
import { commandSourceLabel, skillSourceLabel } from './labels.ts'
import type { PluginRow, SkillRow } from './slots.ts'
import type { SkillsAndPlugins } from './sources.ts'

export interface SlashRow {
  name: string
  aliases: readonly string[]
  /** Without one it shows its name. */
  text: string
  /** Why it can't run here. */
  reason: string | null
  /** 'later' isn't listed: it only explains itself to whoever types it. */
  reasonKind: 'unavailable' | 'terminal' | 'later' | null
  action: Action | null
  entry: EngineCommand | null
  /** Something is meant to follow the name. */
  wantsSpace: boolean
  /** It is listed before a letter is typed. */
  discover: boolean
  source: string | null
  skill: SkillRow | null
  compose?: 'automation'
}

const alwaysSpaced = new Set(['setup-linux', 'compact', 'goal', 'review'])
/** These mean different things here, whatever the Engine makes one of the other. */
const neverAlias = new Set(['agents', 'ossels', 'subagents', 'fleet'])

const plainRow = (name: string, more: Partial<SlashRow>): SlashRow => ({
  ...{ name, aliases: [], text: '', reason: null, reasonKind: null, action: null, entry: null },
  ...{ wantsSpace: false, discover: false, source: null, skill: null },
  ...more,
})

const later = (name: string): Partial<SlashRow> => ({
  reason: translate('slash.later_toast', { name }),
  reasonKind: 'later',
})

const terminalOnly = (): Partial<SlashRow> => ({ reason: translate('slash.terminal_only'), reasonKind: 'terminal' })

const isBuiltIn = ({ kind }: EngineCommand) => kind !== 'extension' && kind !== 'user'

export const isPromptCommand = ({ entry }: SlashRow): boolean => entry?.kind === 'user' && entry.binding === 'prompt'

/** `commands` is null while the Engine has given no list. */
export function slashRows(
  context: CommandContext,
  commands: readonly EngineCommand[] | null,
  plugins: readonly PluginRow[],
  cloud: boolean,
): SlashRow[] {
  const listed = commands?.map((command) => (isBuiltIn(command) ? canonicalSlashName(command.name) : command.name))
  const names = listed ? [...new Set([...listed, ...hostSlashNames()])] : allSlashNames()
  const rows = names.flatMap((name) => {
    const same = commands?.filter((command) => command.name === name) ?? []
    // What hides a command may well have its name.
    return slashRowFor(context, name, same.find(({ shadowed_by }) => !shadowed_by) ?? same[0] ?? null, plugins) ?? []
  })
  if (cloud || !isFilled(RoutinesSlot)) return rows
  const text = translate('composer.automation_command')
  const automation = plainRow('automation', { text, discover: true, compose: 'automation' })
  return [automation, ...rows.filter(({ name }) => name !== automation.name)]
}

export function slashRowFor(
  context: CommandContext,
  name: string,
  entry: EngineCommand | null,
  plugins: readonly PluginRow[] = [],
): SlashRow | null {
  if (entry?.hidden || entry?.shadowed_by) return null
  const isOwn = entry !== null && !isBuiltIn(entry)
  const aliases = (entry?.aliases ?? []).filter(
    (alias) => !neverAlias.has(alias) && (isOwn || canonicalSlashName(alias) === alias),
  )
  const facts = isOwn ? addedCommand(context, entry, plugins) : builtInCommand(context, name, entry)
  return facts && plainRow(name, { aliases, entry, text: entry?.summary ?? '', ...facts })
}

/** One of an extension, or of the person. */
function addedCommand({ conversation }: CommandContext, entry: EngineCommand, plugins: readonly PluginRow[]) {
  const runs = { wantsSpace: entry.composer_wants_trailing_space, source: commandSourceLabel(entry, plugins) }
  if (entry.kind === 'user') {
    if (entry.binding !== 'prompt') return later(entry.name)
    return entry.runtime_expands ? { ...runs, discover: entry.show_in_empty_discovery } : terminalOnly()
  }
  if (!conversation) {
    return { ...runs, discover: true, reason: translate('slash.no_conversation'), reasonKind: 'unavailable' as const }
  }
  return conversation.meta.conversationId || !entry.registration_id ? later(entry.name) : { ...runs, discover: true }
}

function builtInCommand(context: CommandContext, name: string, entry: EngineCommand | null): Partial<SlashRow> | null {
  const found = lookupSlashName(name)
  if (!found || found.kind === 'later') return null
  if (found.kind !== 'action') return terminalOnly()
  const action = findAction(found.id)
  if (!action || !isActionOffered(action)) return null

  const target = actionTarget(action, context)
  const availability = target !== null && actionAvailability(action, context, target)
  if (availability === false) return later(name)
  const followsEngine = !action.hostSlash && !neverAlias.has(name)
  return {
    action,
    text: translate(titleOf(action, target), { name: context.app.vuzez.name }),
    ...(availability !== true && { reason: translate(availability), reasonKind: 'unavailable' }),
    wantsSpace: alwaysSpaced.has(name) || (followsEngine && entry?.composer_wants_trailing_space === true),
    discover: availability === true && (entry?.discovery ?? 'primary') === 'primary',
  }
}

/** A state that asks for another word goes before the fuller title. */
function titleOf({ label, title = label, menuLabel }: Action, target: ActionTarget | null): TextKey {
  const word = target === null ? label : (menuLabel?.(target) ?? label)
  return word === label ? title : word
}

/** An action for messages finds its own in the open conversation. */
export function actionTarget({ on }: Action, { app, conversation }: CommandContext): ActionTarget | null {
  if (on.includes('app')) return { kind: 'app' }
  if (on.includes('conversation')) return app.activeId ? { kind: 'conversation', ids: [app.activeId] } : null
  return on.includes('message') && conversation ? { kind: 'app' } : null
}

/** Its name and its aliases, as they are compared. */
export const namesOf = ({ name, aliases }: SlashRow): string[] => [name, ...aliases].map((one) => one.toLowerCase())

/** A skill that is named like a command of the person can also be asked for in words. */
export function skillSlashRows(rows: readonly SlashRow[], { skills, plugins }: SkillsAndPlugins): SlashRow[] {
  const usable = skills.filter(
    ({ enabled, invocation }) => enabled && ['model+user', 'model-only'].includes(invocation),
  )
  const left = new Set(usable)
  const shortName = ({ name }: SkillRow) => name.slice(name.indexOf(':') + 1).toLowerCase()
  return rows
    .filter(({ entry }) => entry?.kind === 'user')
    .flatMap((row) => {
      const own = [...left].filter((skill) => namesOf(row).includes(shortName(skill)))
      for (const skill of own) left.delete(skill)
      const { name, aliases } = row
      return own.map((skill) =>
        plainRow(name, { aliases, skill, text: skill.label, source: skillSourceLabel(skill, plugins) }),
      )
    })
}
