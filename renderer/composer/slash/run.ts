/** What choosing a row does. */
import type { EngineCommand } from '#core/engine/commands.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import { readThreadWorkspace } from '#renderer/foundation/state/useThreadFolder.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'
import { actionTarget, isPromptCommand, type SlashRow } from './rows.ts'

/** What a row can do to the composer. */
export interface SlashField {
  /** `isDone`: the menu stays closed on this text. */
  write(text: string, isDone?: boolean): void
  startAutomation(wish: string): void
}

/**
 * A skill is asked for in words, because its row bears the name of a command and "/name" would
 * mean that command. When a space should follow, the text isn't marked as done, as arguments are
 * still to come.
 */
export function completeSlashRow({ skill, name, wantsSpace }: SlashRow, field: SlashField): void {
  if (skill) field.write(translate('composer.use_skill', { name: skill.label }))
  else field.write(wantsSpace ? `/${name} ` : `/${name}`, !wantsSpace)
}

/**
 * The order of the branches matters: a refused row leaves the field alone, so the typed line isn't
 * lost, and a prompt command is only completed here, not run.
 */
export function runSlashRow(context: CommandContext, row: SlashRow, args: string, field: SlashField): void {
  const refusal = refusalOf(row, args)
  if (row.compose === 'automation') field.startAutomation(args)
  else if (refusal) context.s.toast(refusal)
  else if (row.skill || isPromptCommand(row)) completeSlashRow(row, field)
  else {
    // Emptied before the run, whose outcome isn't awaited: a later failure doesn't bring the words
    // back.
    field.write('')
    const target = row.action && actionTarget(row.action, context)
    if (row.entry?.kind === 'extension') void runEngineCommand(context, row.entry, args)
    else if (target) void row.action?.run?.(context, target, args)
  }
}

/**
 * A terminal row also has a reason, the general one, so its kind is checked first to get the text
 * that names the command.
 */
function refusalOf({ name, reason, reasonKind, action }: SlashRow, args: string): string | null {
  if (reasonKind === 'terminal') return translate('slash.terminal_toast', { name })
  if (reason) return reason
  return name === 'setup-linux' && action && !namesRepositories(args) ? translate('setup.guide.usage') : null
}

/**
 * The first group leaves out the branch.
 */
const repository = /^([a-z0-9][\w.-]{0,99}\/[\w.][\w.-]{0,99})(?:@[^\s@]+)?$/i

/** "owner/name" or "owner/name@branch", at least one, and none twice. */
export function namesRepositories(args: string): boolean {
  // Empty input splits into one empty word, which doesn't match and so fails. "a/b A/B@main" gives
  // "a/b" twice and fails too.
  const names = args.split(/\s+/).map((word) => repository.exec(word)?.[1]?.toLowerCase())
  return !names.includes(undefined) && new Set(names).size === names.length
}

const LONGEST_TOAST = 160

/** Runs the command of an extension, in the folder that the conversation is known to work in. */
export async function runEngineCommand(context: CommandContext, command: EngineCommand, args: string): Promise<void> {
  const { api, conversation, s } = context
  const { name, registration_id } = command
  if (!conversation || !registration_id) return
  const { threadId: id } = conversation.meta
  const workspace = await readThreadWorkspace(api, id)
  if (workspace === null) return s.toast(translate('actions.not_done'))

  // One key goes both into the body and to `ask`, so that the two agree.
  const operationKey = newOperationKey()
  const body = { name, args, registration_id, operation_key: operationKey, expected_workspace: workspace }
  const told = await ask(api, 'POST /v1/threads/{id}/commands', { params: { id }, body, operationKey })
  if (told.kind !== 'done') return s.toast(translate('actions.not_done'))
  // Only the first line of the answer is told; a blank answer says nothing.
  const [line] = told.body?.text.trim().split(/\r?\n/, 1) ?? []
  if (line) s.toast(line.slice(0, LONGEST_TOAST))
}
