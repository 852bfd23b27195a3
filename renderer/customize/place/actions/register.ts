/*
 * Importing this module gathers the actions of pages, plugins, connectors, skills and profiles and
 * adds them in one call.
 */
import { addActions } from '#renderer/shell/actions/registry.ts'
import { connectorActions } from './connectors.ts'
import { pageActions } from './pages.ts'
import { pluginActions } from './plugins.ts'
import { profileActions } from './profiles.ts'
import { skillActions } from './skills.ts'

addActions([...pageActions, ...pluginActions, ...connectorActions, ...skillActions, ...profileActions])
