/** Skills that come with the program. */
import { pluginCreator } from './program/pluginCreator.ts'
import { skillCreator } from './program/skillCreator.ts'
import type { Skill } from './readSkills.ts'

/** They lie in no folder. */
export const builtInSkills: readonly Skill[] = [skillCreator, pluginCreator].map((skill) => ({
  ...skill,
  folder: '',
  invocation: 'model+user',
}))
