/** How runs tell the person what became of them. */
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'

export const say = ({ s }: CommandContext, key: TextKey): void => s.toast(s.says(key))

export const sayNotDone = (context: CommandContext): void => say(context, 'actions.not_done')

export const copyWithNotice = (context: CommandContext, text: string): void =>
  say(context, context.s.copy(text) ? 'action.copied' : 'actions.not_done')

/** For calls of the host, which fail when it refuses them. False is a failure too. */
export async function orNotDone(context: CommandContext, call: () => Promise<unknown>): Promise<void> {
  if ((await call().catch(() => false)) === false) sayNotDone(context)
}
