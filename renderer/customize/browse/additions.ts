/** What a plugin of a catalog would add, and where it runs, as far as the catalog says so. */
import type { PluginCandidate } from '#core/engine/plugins.ts'
import { humanizeWords } from '#renderer/foundation/texts/names.ts'
import type { Addition } from '#renderer/customize/shared/AdditionsTable.tsx'
import { uniqueTexts } from './categories.ts'

export function candidateAdditions({ adds }: PluginCandidate): Addition[] {
  // A catalog may leave out adds or any of its lists. Each then counts as empty, and with no rows
  // at all the page drops the section.
  const { commands = [], connectors = [], skills = [], hooks = [] } = adds ?? {}
  return [
    ...commands.map((name): Addition => {
      // A command may come with or without its slash: "take-note" and "/take-note" both get the id
      // "/take-note" and a label made from "take-note".
      return {
        kind: 'plugins.kind.command',
        label: humanizeWords(name.replace(/^\//, '')),
        id: name.replace(/^\/?/, '/'),
      }
    }),
    ...connectors.map((name): Addition => ({ kind: 'plugins.kind.connector', label: name, id: name })),
    ...skills.map((name): Addition => ({ kind: 'plugins.kind.skill', label: humanizeWords(name), id: name })),
    ...hooks.map((name): Addition => ({ kind: 'plugins.kind.hook', label: humanizeWords(name), id: name })),
  ]
}

/**
 * The keys are in lower case, as the lookup below lowers each word first.
 */
const PLATFORM_NAMES = new Map([
  ...['macos', 'darwin', 'mac'].map((word) => [word, 'macOS'] as const),
  ...['windows', 'win32', 'win'].map((word) => [word, 'Windows'] as const),
  ['linux', 'Linux'],
])

/**
 * " Darwin " is trimmed and lowered to "darwin" and becomes "macOS"; a word that isn't in the map
 * is just made readable. "mac" and "darwin" give the same label, so the result goes through
 * uniqueTexts.
 */
export const platformLabels = (platforms: readonly string[]): string[] =>
  uniqueTexts(platforms.map((word) => PLATFORM_NAMES.get(word.trim().toLowerCase()) ?? humanizeWords(word)))
