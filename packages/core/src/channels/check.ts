import { z } from '#core/schema.ts'
import { channels } from './table.ts'
import type { Invocation, Message, Values } from './types.ts'

/** What a page sent on a channel, once it is what the table says; otherwise throws which value is wrong, and how. */
export function checkValues<Name extends Invocation | Message>(name: Name, sent: readonly unknown[]) {
  const { data, error } = channels[name].values.safeParse(sent)
  if (error) throw new Error(z.prettifyError(error))
  return data as Values<Name>
}
