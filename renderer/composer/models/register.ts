/*
 * Works by being imported: it fills both chip slots with components behind dynamic imports, and
 * adds the two model actions, whose code is loaded at once.
 */
import { CloudModelChip as CloudChipSlot, ModelChip as ChipSlot } from '#renderer/composer/box/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { addActions } from '#renderer/shell/actions/registry.ts'
import { chooseModel, thinking } from './commands.ts'

fill(
  ChipSlot,
  lazyPart(async () => (await import('./chip/ModelChip.tsx')).ModelChip),
)
fill(
  CloudChipSlot,
  lazyPart(async () => (await import('./cloud/CloudModelChip.tsx')).CloudModelChip),
)
addActions([chooseModel, thinking])
