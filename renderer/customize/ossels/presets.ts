/** Examples to begin a specialist with. What they are told stays in English, as models know it best. */
import type { VuzezColorway } from '#core/templates/template.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { PermissionPosture } from '#renderer/vuzez/crew/postures.ts'

/**
 * Name and purpose aren't here: they are translated, and found through `key`.
 */
interface Preset {
  color: VuzezColorway
  /**
   * A closed union, so that `presetText` can promise a key that the texts really have.
   */
  key: 'pr_shepherd' | 'ci_medic' | 'steward' | 'auditor'
  /**
   * Set for each example on its own: the two that work on pull requests and CI share
   * 'auto_review', the steward has 'accept_edits' and the auditor 'ask'.
   */
  permissionPosture: PermissionPosture
  instructions: string
}

export const CREW_PRESETS: readonly Preset[] = [
  {
    ...{ key: 'pr_shepherd', color: 'scout', permissionPosture: 'auto_review' },
    instructions:
      'Review open pull requests, run and inspect CI checks, summarize blockers concisely, and propose minimal fixes.',
  },
  {
    ...{ key: 'ci_medic', color: 'patch', permissionPosture: 'auto_review' },
    instructions:
      'Reproduce failing CI jobs in an isolated branch, identify the root cause, and prepare a small verified patch.',
  },
  {
    ...{ key: 'steward', color: 'violet', permissionPosture: 'accept_edits' },
    instructions:
      'Keep user documentation, changelogs, and release notes accurate and aligned with landed code changes.',
  },
  {
    ...{ key: 'auditor', color: 'amber', permissionPosture: 'ask' },
    instructions: 'Audit trust boundaries, credentials, permission checks, and dependency changes before release.',
  },
]

/**
 * Turns 'ci_medic' and 'name' into 'crew.presets.ci_medic.name'. It returns the key, not the text,
 * so translating is up to the caller.
 */
export const presetText = (key: Preset['key'], what: 'name' | 'purpose'): TextKey => `crew.presets.${key}.${what}`
