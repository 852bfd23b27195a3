import type { TextKey } from '#renderer/locales/en/index.ts'
import type { ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'

/** From a menu, which has covered the switch that shows it. */
export async function turnOn(
  { s }: CommandContext,
  { label, turn }: ActionTarget<'plugin' | 'connector' | 'skill'>,
  said: TextKey,
): Promise<void> {
  if (await turn(true)) s.toast(s.says(said, { name: label }))
}
