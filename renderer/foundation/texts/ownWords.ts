/**
 * What comes with the program brings English words, which agents read as well. People read them in their own language: the
 * catalog has a name and a line for each, by its id.
 */
import { hasTranslation, translate } from './texts.ts'

type Kind = 'skills' | 'plugins' | 'plugins.features' | 'customize.profiles' | 'connectors'

const word = (key: string) => (hasTranslation(key) ? translate(key) : undefined)

/** Undefined for what the catalog doesn't know: a newer Engine may bring more. */
export const ownName = (kind: Kind, id: string): string | undefined => word(`${kind}.own.${id}.name`)
export const ownLine = (kind: Kind, id: string): string | undefined => word(`${kind}.own.${id}.line`)
