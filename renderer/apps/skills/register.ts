/*
 * Has the slash sources forgotten whenever plugins or skills change, through its import alone.
 */
import { onPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { forgetSlashSources } from '#renderer/composer/slash/sources.ts'
import { onSkillsChanged } from './changes.ts'

onPluginsChanged(forgetSlashSources)
onSkillsChanged(forgetSlashSources)
