/** The sizes of cloud computers, by their names here or else by those of the platform. */
import type { CloudEnvironment } from '#renderer/foundation/cloud/environmentRecords.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

export type OfferedSize = CloudEnvironment['sizes'][number]

/**
 * Sizes that have texts of their own. Each id added here needs a name and a '.line' text under
 * 'environments.size'.
 */
const known = ['small', 'default', 'build', 'large'] as const
const isKnown = (id: string): id is (typeof known)[number] => (known as readonly string[]).includes(id)

export const sizeName = ({ id, label }: Pick<OfferedSize, 'id' | 'label'>): string =>
  isKnown(id) ? translate(`environments.size.${id}`) : label

/**
 * Facts that are null are left out. An unknown id has no closing phrase, so with 2 CPUs and no
 * memory given only the CPU text remains, without a dash.
 */
export function sizeFacts({ id, cpu, memoryGb }: OfferedSize): string {
  const facts = [
    cpu !== null && translate('environments.size.cpu', { n: cpu }),
    memoryGb !== null && translate('environments.size.memory', { n: memoryGb }),
  ]
  const suits = isKnown(id) && translate(`environments.size.${id}.line`)
  return [facts.filter(Boolean).join(' · '), suits].filter(Boolean).join(' — ')
}

/**
 * A size that is no longer offered is looked up by its id, which then also serves as its label. An
 * empty size is returned as it is.
 */
export function environmentSizeLabel({ size, sizes }: CloudEnvironment): string | null {
  return size && sizeName(sizes.find(({ id }) => id === size) ?? { id: size, label: size })
}
